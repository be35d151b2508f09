import { useRef, useState } from "react";
import { isHistoricalDraftBusy } from "../../composer/drafts/draftLock";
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
  const runs = useRef(false);
  const [isBusy, setBusy] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const undo = async () => {
    if (runs.current || isHistoricalDraftBusy(directory, sessionID)) return;
    runs.current = true;
    setBusy(true);
    setFailed(false);
    try {
      const notice = await undoRevert({ runtime, directory, sessionID });
      if (notice) onNotice(translate(notice));
    } catch {
      setFailed(true);
    }
    runs.current = false;
    setBusy(false);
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
      {hasFailed && (
        <span role="alert" data-testid="revert-undo-error">
          {translate("revert.undoFailed")}
        </span>
      )}
    </Notice>
  );
}
