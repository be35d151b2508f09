import { isPlainRecord } from "@ostrel/protocol/records";
import { X } from "lucide-react";
import { useEffect, useState } from "react";
import { translate } from "../../i18n/translate";
import { useRuntime } from "../../runtime/provider/hooks";
import { Button } from "../../ui/Button";
import { onPageEvent } from "../../util/pageEvents";
import { isHistoricalDraftBusy } from "./draftLock";
import type { HistoricalDraft } from "./draftStore";
import { discardHistoricalDraft, readRecoverableDraft, restoreHistoricalDraft } from "./historicalDraft";
import { historicalDraftErrorMessage } from "./historicalDraftError";
import "./HistoricalDraftRecovery.css";

const PREVIEW_CHARS = 120;

export interface HistoricalDraftRecoveryProps {
  readonly directory: string;
  readonly sessionID: string;
}

/**
 * Offers the text of a message that was taken back but couldn't go straight into the composer. Key it by its session.
 */
export function HistoricalDraftRecovery({ directory, sessionID }: HistoricalDraftRecoveryProps) {
  const runtime = useRuntime();
  const [draft, setDraft] = useState<HistoricalDraft>();
  const [hasReadFailed, setReadFailed] = useState(false);
  const [isActing, setActing] = useState(false);
  const [error, setError] = useState("");
  const [reads, setReads] = useState(0);

  // `reads` rises with each event that concerns the stored text.
  useEffect(() => {
    let isCurrent = true;
    const show = (found: HistoricalDraft | undefined, hasFailed: boolean) => {
      if (!isCurrent) return;
      setDraft(found);
      setReadFailed(hasFailed);
    };
    // While a message is being taken back, its stored text isn't offered: it may go into the composer at any moment.
    if (isHistoricalDraftBusy(directory, sessionID)) show(undefined, false);
    else {
      readRecoverableDraft(runtime, directory, sessionID).then(
        (found) => show(found, false),
        () => show(undefined, true),
      );
    }
    return () => {
      isCurrent = false;
    };
  }, [runtime, directory, sessionID, reads]);

  useEffect(
    () =>
      onPageEvent("ostrel:historical-draft", (detail) => {
        if (!isPlainRecord(detail) || detail["directory"] !== directory || detail["sessionID"] !== sessionID) return;
        setReads((count) => count + 1);
      }),
    [directory, sessionID],
  );

  if (!draft && !hasReadFailed) return null;
  const act = async (operation: typeof discardHistoricalDraft) => {
    if (isActing) return;
    setActing(true);
    setError("");
    try {
      await operation(directory, sessionID);
    } catch (failure) {
      setError(historicalDraftErrorMessage(failure));
    }
    setActing(false);
  };
  const preview =
    draft &&
    (draft.text.slice(0, PREVIEW_CHARS) || translate("revert.attachmentCount", { n: draft.attachments.length }));
  return (
    <div className="historical-draft" role="status" data-testid="historical-draft-recovery">
      <b>{translate(hasReadFailed ? "revert.readError" : "revert.savedInput")}</b>
      <span className="cut grow muted">{preview}</span>
      {hasReadFailed && (
        <Button size="s" data-testid="historical-draft-retry" onClick={() => setReads(reads + 1)}>
          {translate("revert.retryRead")}
        </Button>
      )}
      {draft && (
        <>
          <Button
            size="s"
            data-testid="historical-draft-insert"
            disabled={isActing || hasReadFailed}
            onClick={() => act(restoreHistoricalDraft)}
          >
            {translate("revert.insert")}
          </Button>
          <Button
            size="s"
            tone="quiet"
            icon
            data-testid="historical-draft-discard"
            aria-label={translate("revert.discard")}
            tip={translate("revert.discard")}
            disabled={isActing}
            onClick={() => act(discardHistoricalDraft)}
          >
            <X className="i i-s" />
          </Button>
        </>
      )}
      {error && (
        <p role="alert" data-testid="historical-draft-error">
          {error}
        </p>
      )}
    </div>
  );
}
