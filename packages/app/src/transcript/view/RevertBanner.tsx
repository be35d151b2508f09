import { useState } from "react";
import { useHistoricalDraftBusy } from "../../composer/drafts/draftLock";
import { requestFailureText } from "../../i18n/requestFailures";
import { translate } from "../../i18n/translate";
import { useRuntime } from "../../runtime/provider/hooks";
import { Button } from "../../ui/Button";
import { Notice } from "../../ui/Notice";
import { undoRevert } from "../edit/takeBack";

export interface RevertBannerProps {
  readonly directory: string;
  readonly sessionID: string;
  readonly onNotice: (text: string) => void;
}

/** The conversation was taken back to an earlier message, and can be brought forward again. */
export function RevertBanner({ directory, sessionID, onNotice }: RevertBannerProps) {
  const runtime = useRuntime();
  // The banner appears with the engine's event. Its button waits until the prompt's text is in the composer.
  const isBusy = useHistoricalDraftBusy(directory, sessionID);
  const [failure, setFailure] = useState("");
  const undo = async () => {
    setFailure("");
    try {
      const notice = await undoRevert({ runtime, directory, sessionID });
      if (notice) onNotice(translate(notice));
    } catch (error) {
      setFailure([translate("revert.undoFailed"), requestFailureText(error, "")].filter(Boolean).join(" · "));
    }
  };
  return (
    <Notice
      className="revert-banner"
      data-testid="revert-banner"
      title={translate("revert.banner")}
      action={
        <Button size="s" busy={isBusy} data-testid="revert-undo" onClick={undo}>
          {translate("revert.undo")}
        </Button>
      }
    >
      {failure !== "" && (
        <span role="alert" data-testid="revert-undo-error">
          {failure}
        </span>
      )}
    </Notice>
  );
}
