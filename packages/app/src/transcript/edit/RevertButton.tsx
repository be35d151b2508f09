import { Undo2 } from "lucide-react";
import { useRef, useState } from "react";
import { useHistoricalDraftBusy } from "../../composer/drafts/draftLock";
import { HistoricalDraftError, historicalDraftErrorMessage } from "../../composer/drafts/historicalDraftError";
import { requestFailureText } from "../../i18n/requestFailures";
import { translate } from "../../i18n/translate";
import { laterChangesText } from "../../thread/changes/LaterChangesQuestion";
import { findLaterChanges } from "../../thread/changes/laterChanges";
import { Button } from "../../ui/Button";
import { Popover } from "../../ui/Popover";
import "./RevertButton.css";
import { isBusyRefusal, isPromptLocked, type PromptPlace, revertToPrompt } from "./takeBack";

export interface RevertButtonProps {
  readonly place: PromptPlace;
  /** The text to show below the prompt; empty once it is out of date. */
  readonly onError: (text: string) => void;
  /** Shows a notice in the conversation: the prompt itself is gone by then. */
  readonly onNotice: (text: string) => void;
}

/** Takes the conversation back to before this prompt, after asking. */
export function RevertButton({ place, onError, onNotice }: RevertButtonProps) {
  const { runtime, directory, sessionID, messageID } = place;
  const triggerRef = useRef<HTMLButtonElement>(null);
  const cancelRef = useRef<HTMLButtonElement>(null);
  const isBusy = useHistoricalDraftBusy(directory, sessionID);
  const [isAsking, setAsking] = useState(false);
  const [laterChanges, setLaterChanges] = useState<readonly string[]>();
  const ask = async () => {
    setAsking(true);
    setLaterChanges(undefined);
    // The question warns of changed code in any case. Without this list it just names no files.
    setLaterChanges(await findLaterChanges(runtime, directory, sessionID, messageID).catch(() => []));
  };
  const revert = async () => {
    if (isPromptLocked(place)) return;
    onError("");
    try {
      const notice = await revertToPrompt(place);
      if (notice) onNotice(translate(notice));
    } catch (error) {
      if (error instanceof HistoricalDraftError) onError(historicalDraftErrorMessage(error));
      else if (isBusyRefusal(error)) onError(translate("conversation.editWait"));
      else onError(requestFailureText(error, translate("revert.failed")));
    }
    setAsking(false);
  };
  return (
    <>
      <Button
        ref={triggerRef}
        tone="quiet"
        size="s"
        icon
        className="revert-btn"
        data-testid="revert-btn"
        aria-label={translate("revert.title")}
        tip={translate("revert.title")}
        aria-expanded={isAsking}
        disabled={isBusy}
        onClick={() => (isAsking ? setAsking(false) : void ask())}
      >
        <Undo2 className="i i-s" />
      </Button>
      {isAsking && (
        <Popover
          label={translate("revert.title")}
          className="revert-pop"
          data-testid="revert-pop"
          triggerRef={triggerRef}
          initialFocusRef={cancelRef}
          onClose={() => setAsking(false)}
        >
          <p>{translate("revert.confirm")}</p>
          {laterChanges && laterChanges.length > 0 && <p>{laterChangesText(laterChanges)}</p>}
          <div className="revert-pop-actions">
            <Button ref={cancelRef} size="s" onClick={() => setAsking(false)}>
              {translate("revert.no")}
            </Button>
            <Button size="s" tone="danger" data-testid="revert-yes" busy={isBusy || !laterChanges} onClick={revert}>
              {translate("revert.yes")}
            </Button>
          </div>
        </Popover>
      )}
    </>
  );
}
