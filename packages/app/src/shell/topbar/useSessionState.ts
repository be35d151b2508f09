import { translate } from "../../i18n/translate";
import { useUnreadSessionKeys } from "../../session/lifecycle/attention";
import { useSessionWorkPhase } from "../../session/lifecycle/hooks";
import {
  displayedLifecycle,
  type SessionLifecycleState,
  type SessionWorkPhase,
  taskLifecycleLabelKey,
} from "../../session/lifecycle/state";
import { queuedEntryLabelKey, useSessionQueue } from "../../state/sendQueue";
import type { MarkState } from "../../ui/StateMark";
import { storedSessionKey } from "../../util/ids";
import type { SessionLifecycle } from "./WorkspaceTopBar";

const MARKS: Readonly<Partial<Record<SessionLifecycleState | SessionWorkPhase, MarkState>>> = {
  creating: "running",
  working: "running",
  delegated: "running",
  summarizing: "running",
  syncing: "unknown",
  "waiting-permission": "waiting",
  "waiting-question": "asking",
  paused: "paused",
  queued: "queued",
  done: "done",
  error: "error",
};

/** What the conversation on show is doing. Once an outcome has been read, work in the background is shown instead. */
export function useSessionState(
  directory: string,
  sessionID: string | undefined,
  lifecycle: SessionLifecycleState,
): SessionLifecycle | undefined {
  const phase = useSessionWorkPhase(directory, sessionID ?? null);
  const unread = useUnreadSessionKeys();
  const [first] = useSessionQueue(directory, sessionID ?? "");
  if (!sessionID) return undefined;
  const state = displayedLifecycle(lifecycle, unread.has(storedSessionKey(directory, sessionID)), phase);
  const label = queuedEntryLabelKey(state, first) ?? taskLifecycleLabelKey(state);
  return { state, label: translate(label), mark: MARKS[state] ?? "idle" };
}
