import { translateDynamic } from "../../i18n/translate";
import type { BackgroundActivityState } from "../../prompts/background/states";
import {
  QUIET_RESPONSE_PHASES,
  type ResponsePhase,
  resolveResponseStatus,
} from "../../prompts/turn-status/responsePhase";
import { useStableRuntimeSelector } from "../../runtime/provider/hooks";
import type { ThreadModel } from "./useThreadModel";

/** What the line below the last answer says. */
export interface StatusLine {
  readonly phase: ResponsePhase;
  readonly detail?: string | undefined;
  /** A card or a notice right above says the same. */
  readonly isTold: boolean;
  readonly backgroundState: BackgroundActivityState | undefined;
  readonly backgroundDetail: string | undefined;
  /** It tells of the work in the background, so that nothing else has to. */
  readonly tellsBackground: boolean;
  /** The line is empty. */
  readonly isFree: boolean;
}

const UNSETTLED_CONNECTIONS: ReadonlySet<string> = new Set([
  "connecting",
  "reconnecting",
  "disconnected",
  "sync-failed",
]);

export function useStatusLine(model: ThreadModel): StatusLine {
  const { background, running } = model;
  const { backgroundActivity: activity, workflowData } = background;
  const { state, states, runCount, snapshotUnknown } = activity;
  // A streamed word may be the latest thought, or the first one of the answer after it.
  const { phase, detail } = useStableRuntimeSelector(() =>
    resolveResponseStatus({
      busy: running,
      retry: model.status === "retry",
      stopping: model.stopping,
      question: model.hasPendingQuestions || model.isSubagentAsking,
      approval: model.hasPendingPermissions || model.waitingToolReferences.size > 0,
      outcome: model.outcome.outcome,
      turnID: model.currentTurnID,
      messages: model.viewMessages,
      parts: model.viewParts,
    }),
  );
  const hasNotice = model.errors.currentUnbound.length > 0 || model.errors.byRow.has(model.rows.at(-1)?.id ?? "");
  const isQuiet = QUIET_RESPONSE_PHASES.has(phase);
  const isUncertain = runCount > 0 && (snapshotUnknown || UNSETTLED_CONNECTIONS.has(workflowData.connection));
  const shown = states.filter((each) => each !== "unknown" || state === "unknown");
  const backgroundState = state === undefined ? undefined : isUncertain ? "unknown" : state;
  return {
    phase,
    detail,
    isTold: phase === "approval" || phase === "question" || (phase === "failed" && hasNotice),
    backgroundState: running && states.includes("processing-result") ? "processing-result" : backgroundState,
    backgroundDetail:
      state === undefined || isUncertain
        ? undefined
        : shown.map((each) => translateDynamic(`backgroundActivity.state.${each}`)).join(" · "),
    tellsBackground: state !== undefined && isQuiet,
    isFree: state === undefined && isQuiet,
  };
}
