import type { TaskCompletionInput } from "@ostrel/protocol/bridge";
import type { EngineState } from "../../runtime/store/engineStore";
import type { NotificationPreferences } from "../notices/preferences";
import { noticeTitle } from "../titles/autoTitle";
import type { ExecutionCandidate, ExecutionLedger } from "./executionLedger";
import { extractExecutionFinalReply } from "./executionTracker";

interface CompletionPreferences extends Pick<NotificationPreferences, "taskCompletion"> {
  readonly enabled: boolean;
}

export interface ExecutionNotifierOptions {
  readonly ledger: ExecutionLedger;
  readonly state: () => EngineState;
  readonly preferences: () => CompletionPreferences;
  /** True for a completion that isn't reported by itself, such as that of a workflow's step. */
  readonly silent?: (candidate: ExecutionCandidate) => boolean | Promise<boolean>;
  readonly notify?: ((request: TaskCompletionInput) => Promise<unknown>) | undefined;
  readonly onHandled?: (candidate: ExecutionCandidate) => void;
}

async function executionCompletionId({ key, record }: ExecutionCandidate): Promise<string> {
  const text = JSON.stringify([key, record.turnID, record.completionID]);
  const digest = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(text));
  return `e6_${Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, "0")).join("")}`;
}

/** Raises a notice for each execution that the ledger reports as done. With notices off it is only taken off the list. */
export function createExecutionCompletionNotifier(options: ExecutionNotifierOptions): {
  consume(): void;
  dispose(): void;
} {
  const { ledger, state, notify } = options;
  const inFlight = new Set<string>();
  let isDisposed = false;

  const isQuiet = async (candidate: ExecutionCandidate) =>
    candidate.scope.sessionID.startsWith("ses_workflow_") || ((await options.silent?.(candidate)) ?? false);
  const areNoticesWanted = () => {
    const { enabled, taskCompletion } = options.preferences();
    return enabled && taskCompletion !== "never";
  };

  async function handle(seen: ExecutionCandidate): Promise<void> {
    const isNews = notify !== undefined && areNoticesWanted() && !(await isQuiet(seen));
    const completionID = isNews ? await executionCompletionId(seen) : undefined;
    const candidate = ledger.candidate(seen.key);
    if (isDisposed || !candidate) return;
    const { directory, sessionID } = candidate.scope;
    const finalReply = extractExecutionFinalReply(state(), candidate);
    if (!ledger.handledCandidate(candidate.key)) return;
    options.onHandled?.(candidate);
    if (completionID === undefined || !areNoticesWanted()) return;
    await notify?.({
      completionID,
      directory,
      sessionID,
      title: noticeTitle(state().instances[directory], sessionID),
      ...(finalReply && { finalReply }),
      foreground: options.preferences().taskCompletion === "always",
    });
  }

  function consume(): void {
    if (isDisposed) return;
    for (const candidate of ledger.ready()) {
      if (inFlight.has(candidate.key)) continue;
      inFlight.add(candidate.key);
      // A notice that can't be shown is given up.
      const done = () => inFlight.delete(candidate.key);
      handle(candidate).then(done, done);
    }
  }

  const stop = ledger.subscribe(consume);
  consume();
  return {
    consume,
    dispose() {
      isDisposed = true;
      stop();
    },
  };
}
