import { useEffect, useMemo, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime } from "../../runtime/provider/hooks";
import { digestSubagentTranscript, type TranscriptEntry } from "../../thread/models/tasks/transcriptDigest";
import { Button } from "../../ui/Button";
import { useSameWhileEqual } from "../../ui/useKeyed";
import { adjustPerformanceAuditGauge, bumpPerformanceAuditCount } from "../../util/audit";
import { directorySessionKey } from "../../util/ids";
import type { ActivityStatus } from "../model/status";
import { SubagentTranscriptPresentation } from "./SubagentTranscript";
import { fetchSubagentTranscript } from "./transcriptClient";

export interface SubagentChildActivityProps {
  readonly sessionId: string;
  readonly directory: string;
  readonly live: boolean;
  /** How often to read again. */
  readonly pollMs?: number | undefined;
  readonly permissionToolReferenceKeys: ReadonlySet<string>;
  readonly status: ActivityStatus;
}

type LoadState =
  | { readonly phase: "loading" | "error" }
  | { readonly phase: "ready"; readonly entries: readonly TranscriptEntry[] };

/** The conversation of a subagent, read from the engine while it is on show. */
export function SubagentChildActivity(props: SubagentChildActivityProps) {
  return <ChildActivity key={directorySessionKey(props.directory, props.sessionId)} {...props} />;
}

function ChildActivity(props: SubagentChildActivityProps) {
  const { sessionId, directory, live, pollMs, permissionToolReferenceKeys, status } = props;
  const locale = useLocale();
  const [retries, setRetries] = useState(0);
  const state = useTranscript(directory, sessionId, live, pollMs, retries);
  const entries = state.phase === "ready" ? state.entries : undefined;
  const waitingKeys = useSameWhileEqual(permissionToolReferenceKeys, [...permissionToolReferenceKeys]);
  // The labels follow the language.
  const digest = useMemo(
    () => entries && digestSubagentTranscript(entries, waitingKeys, live),
    [entries, waitingKeys, live, locale],
  );
  return (
    <div data-testid="task-detail" data-task-detail-variant="panel">
      {digest ? (
        <SubagentTranscriptPresentation presentation={digest} status={status} directory={directory} />
      ) : state.phase === "error" ? (
        <p role="alert">
          {translate("subagent.loadFailed")}{" "}
          <Button size="s" data-testid="subagent-child-retry" onClick={() => setRetries(retries + 1)}>
            {translate("subagent.retry")}
          </Button>
        </p>
      ) : (
        <p className="muted" role="status" aria-live="polite">
          {translate("subagent.loading")}
        </p>
      )}
    </div>
  );
}

/** What has been read stays on show while it is read again, as it is when the subagent has ended. */
function useTranscript(
  directory: string,
  sessionID: string,
  live: boolean,
  pollMs: number | undefined,
  retries: number,
): LoadState {
  const { transport } = useRuntime();
  const [state, setState] = useState<LoadState>({ phase: "loading" });
  // When the subagent ends, `live` changes: its last words are read, too. `retries` rises with the button.
  useEffect(() => {
    setState((last) => (last.phase === "ready" ? last : { phase: "loading" }));
    const controller = new AbortController();
    let isReading = false;
    const read = async () => {
      if (isReading) return;
      isReading = true;
      bumpPerformanceAuditCount("subagentPollsBySession", sessionID);
      try {
        const entries = await fetchSubagentTranscript(transport, directory, sessionID, controller.signal);
        if (!controller.signal.aborted) setState({ phase: "ready", entries });
      } catch {
        // The reason isn't shown: the reader can try again, and the next poll does so by itself.
        if (!controller.signal.aborted) setState({ phase: "error" });
      } finally {
        isReading = false;
      }
    };
    void read();
    const readIfVisible = () => {
      if (!document.hidden) void read();
    };
    const timer = pollMs === undefined ? undefined : setInterval(readIfVisible, pollMs);
    if (timer) document.addEventListener("visibilitychange", readIfVisible);
    if (timer) adjustPerformanceAuditGauge("activeSubagentPollers", sessionID, 1);
    return () => {
      controller.abort();
      document.removeEventListener("visibilitychange", readIfVisible);
      if (!timer) return;
      clearInterval(timer);
      adjustPerformanceAuditGauge("activeSubagentPollers", sessionID, -1);
    };
  }, [transport, directory, sessionID, live, pollMs, retries]);
  return state;
}
