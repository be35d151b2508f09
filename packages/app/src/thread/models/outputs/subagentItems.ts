import type { MessageInfo, ToolPart } from "@ostrel/protocol/engine";
import type { PlainRecord } from "@ostrel/protocol/records";
import { translate } from "../../../i18n/translate";
import { firstFilledText, toolFields, toolOutputRecord } from "../records";
import { redactAndTruncateText } from "../redaction";
import { backgroundTaskLaunchFromToolPart, backgroundTaskRefOfToolPart } from "../tasks/launches";
import { resolveSubagentTaskRecord } from "../tasks/subagents";
import { type BackgroundTaskRecord, isTerminalTaskStatus } from "../tasks/taskRecord";
import { normalizeToolName } from "../toolFamilies";

/** A subagent's call in the summary of what a session has produced. */
export interface SubagentOutputItem {
  readonly partID: string;
  readonly messageID: string;
  /** With "@" in front. */
  readonly agent: string;
  readonly label: string;
  readonly status: SubagentItemStatus;
  readonly background?: true;
  readonly workflow?: true;
  readonly updatedAt: number;
  /** Its number among the session's calls, from 1. */
  readonly order: number;
  readonly sessionId?: string;
  readonly taskID?: string;
  readonly durationMs?: number;
}

export type SubagentItemStatus = "running" | "completed" | "failed" | "interrupted" | "unknown" | "warning";

/** What is going on now, beside the messages. */
export interface SessionLiveness {
  readonly directory: string;
  readonly sessionID: string;
  /** The sessions that are busy, children among them. */
  readonly activeSessionIDs?: ReadonlySet<string> | undefined;
  /** The user message whose turn runs. */
  readonly activeTurnParentID?: string | undefined;
  readonly backgroundTask?: ((taskID: string, directory: string) => BackgroundTaskRecord | undefined) | undefined;
}

export interface SubagentCallRefs {
  readonly childSessionID: string | undefined;
  readonly taskID: string | undefined;
}

export function subagentCallRefs(part: ToolPart): SubagentCallRefs {
  const { metadata, output: rawOutput } = toolFields(part);
  const output = toolOutputRecord(rawOutput);
  return {
    childSessionID: firstFilledText(
      metadata["sessionId"],
      metadata["sessionID"],
      output["sessionId"],
      output["sessionID"],
    ),
    taskID: backgroundTaskRefOfToolPart(part)?.taskId ?? firstFilledText(metadata["taskId"], metadata["taskID"]),
  };
}

export function subagentOutputItem(
  part: ToolPart,
  message: MessageInfo,
  order: number,
  liveness: SessionLiveness,
): SubagentOutputItem {
  const { directory, activeSessionIDs, backgroundTask } = liveness;
  const { input, metadata, title, start, end } = toolFields(part);
  const { childSessionID, taskID } = subagentCallRefs(part);
  const parentActive = isParentActive(part, message, liveness);
  const childBusy = childSessionID !== undefined && activeSessionIDs?.has(childSessionID) === true;
  const reported = backgroundTaskLaunchFromToolPart(part);
  const launch = reported && { ...reported, directory };
  const registered = taskID === undefined ? undefined : backgroundTask?.(taskID, directory);
  const shown = resolveSubagentTaskRecord(registered, launch, parentActive, childBusy);
  const durationMs = callDuration(part, message, { registered, launch, childSessionID, taskID }, liveness);
  const agent = shown?.agent ?? firstFilledText(input["subagent_type"], input["role"], input["agent"]) ?? "subagent";
  const label = shown?.description ?? firstFilledText(input["description"], input["prompt"], title);
  const isBackground = shown?.mode === "background" || launch?.mode === "background";
  return {
    partID: part.id,
    messageID: message.id,
    agent: agent.startsWith("@") ? agent : `@${agent}`,
    // Looked up when it is read, since the summary outlives a change of language.
    get label() {
      return label === undefined ? translate("shell.subagentTask") : redactAndTruncateText(label).text;
    },
    status: subagentItemStatus(part, metadata, parentActive || childBusy, shown),
    updatedAt: end ?? start ?? message.time.completed ?? message.time.created ?? 0,
    order,
    ...(isBackground && { background: true }),
    ...(shown?.workflow && { workflow: true }),
    ...(childSessionID !== undefined && { sessionId: childSessionID }),
    ...(taskID !== undefined && { taskID }),
    ...(durationMs !== undefined && { durationMs }),
  };
}

function isParentActive(part: ToolPart, message: MessageInfo, liveness: SessionLiveness): boolean {
  const { sessionID, activeSessionIDs, activeTurnParentID } = liveness;
  if (activeTurnParentID === undefined) return activeSessionIDs?.has(part.sessionID) ?? true;
  const isOfTurn = message.parentID === activeTurnParentID || message.id === activeTurnParentID;
  return isOfTurn && activeSessionIDs?.has(sessionID) === true;
}

const LIVE_PHASES: ReadonlySet<string> = new Set(["working", "editing", "exploring", "committing"]);

/** From the task's record when there is one to show, else from what the call says. */
function subagentItemStatus(
  part: ToolPart,
  metadata: PlainRecord,
  active: boolean,
  shown: Pick<BackgroundTaskRecord, "status"> | undefined,
): SubagentItemStatus {
  if (shown) return shown.status === "killed" ? "interrupted" : shown.status;
  const { status: state } = part.state;
  const status = normalizeToolName(metadata["status"]);
  const phase = normalizeToolName(metadata["phase"]);
  if (state === "error" || status === "failed" || status === "error") return "failed";
  if (status === "completed" || phase === "done" || phase === "merged") return "completed";
  if (status === "killed" || status === "interrupted" || phase === "terminated") return "interrupted";
  if (status === "warning" || status === "unknown") return status;
  if (status === "running" || LIVE_PHASES.has(phase) || phase.startsWith("retrying")) return "running";
  if (state === "completed") return "completed";
  return active ? "running" : "interrupted";
}

interface TaskOfCall extends SubagentCallRefs {
  readonly registered: BackgroundTaskRecord | undefined;
  readonly launch: BackgroundTaskRecord | undefined;
}

/** A background task's own times, as long as its record is surely that of this call; else the call's. */
function callDuration(
  part: ToolPart,
  message: MessageInfo,
  task: TaskOfCall,
  { directory, sessionID }: SessionLiveness,
): number | undefined {
  const { start, end, metadata } = toolFields(part);
  const { registered, launch, taskID, childSessionID } = task;
  const isBackground = taskID !== undefined || launch?.mode === "background" || metadata["background"] === true;
  if (!isBackground) return durationBetween(start, end);
  if (!registered || registered.source === "launch" || !isTerminalTaskStatus(registered.status)) return undefined;
  const { parentMessageID, parentPartID, parentCallID, attempt, startedAt, completedAt } = registered;
  const fits = (value: unknown, wanted: unknown) => value === undefined || value === wanted;
  const isOfCall =
    registered.taskId === taskID &&
    registered.directory === directory &&
    registered.parentSessionId === sessionID &&
    (childSessionID === undefined || registered.sessionId === childSessionID) &&
    fits(parentMessageID, message.id) &&
    fits(parentPartID, part.id) &&
    fits(parentCallID, part.callID);
  const isNamed = parentPartID === part.id && parentCallID === part.callID;
  const hasRun = launch?.attempt !== undefined || launch?.startedAt !== undefined;
  const isSameRun = hasRun && fits(launch?.attempt, attempt) && fits(launch?.startedAt, startedAt);
  const contradicts = hasRun && !isSameRun;
  return isOfCall && !contradicts && (isNamed || isSameRun) ? durationBetween(startedAt, completedAt) : undefined;
}

function durationBetween(start: number | undefined, end: number | undefined): number | undefined {
  return start !== undefined && end !== undefined && start >= 0 && end >= start ? end - start : undefined;
}
