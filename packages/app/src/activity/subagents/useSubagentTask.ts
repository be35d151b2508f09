import type { ToolPart } from "@ostrel/protocol/engine";
import { useCallback, useEffect, useSyncExternalStore } from "react";
import {
  useBackgroundTask,
  useRegisterBackgroundTaskLaunch,
  useRuntime,
  useRuntimeSelector,
} from "../../runtime/provider/hooks";
import type { EngineState } from "../../runtime/store/engineStore";
import { useStopRequestPending } from "../../state/stopRequests";
import { isSubagentPanelOpen, subscribeOpenSubagentPanels } from "../../state/subagentTabs";
import { isQuestionWaiting } from "../../thread/models/questions";
import { isVisibleTextPart, latestUserMessageID, partsOf } from "../../thread/models/records";
import { redactedHead, redactKeyValueSecrets } from "../../thread/models/redaction";
import { backgroundTaskLaunchFromToolPart, backgroundTaskRefOfToolPart } from "../../thread/models/tasks/launches";
import {
  describeSubagentTask,
  isParentTurnActive,
  isSubagentWorkActive,
  readTeamSpawnStatus,
  resolveSubagentTaskRecord,
  settleRunningTaskStatus,
} from "../../thread/models/tasks/subagents";
import type { BackgroundTaskRecord } from "../../thread/models/tasks/taskRecord";
import { buildSubagentTaskSummary } from "../../thread/models/tasks/transcriptDigest";
import type { TaskToolView } from "../../thread/models/toolView";
import { subagentIdentity } from "./identity";
import { listSessionPermissions, permissionsFingerprint, waitingToolKeys } from "./permissions";

const LATEST_TEXT_CHARS = 240;
const isWorking = (status: string | undefined) => status === "busy" || status === "retry";

/** Everything that the card of one subagent's call shows. */
export function useSubagentTask(part: ToolPart, view: TaskToolView, directory: string) {
  const { store } = useRuntime();
  const descriptor = describeSubagentTask(part, directory);
  const team = readTeamSpawnStatus(part);
  const childSessionID = descriptor?.sessionId ?? view.sessionId;
  const workerDirectory = descriptor?.workerDirectory ?? directory;
  const isStopRequested = useStopRequestPending(workerDirectory, childSessionID ?? "");

  const read = useCallback(
    (state: EngineState) => {
      const parent = state.instances[directory];
      const worker = state.instances[workerDirectory];
      const messages = parent?.messages[part.sessionID] ?? [];
      const ownMessage = messages.find(({ id }) => id === part.messageID);
      const childPermissions = listSessionPermissions(worker?.permissions, childSessionID);
      const childQuestions = (childSessionID && worker?.questions[childSessionID]) || [];
      return {
        owningTurnID: ownMessage?.role === "assistant" ? ownMessage.parentID : undefined,
        latestUserID: latestUserMessageID(messages),
        parentStatus: parent?.statuses[part.sessionID]?.type,
        childStatus: childSessionID ? worker?.statuses[childSessionID]?.type : undefined,
        childPermissions,
        waitingQuestions: childQuestions.filter(isQuestionWaiting),
        latestText: latestTextOf(worker, childSessionID),
      };
    },
    [directory, workerDirectory, childSessionID, part.sessionID, part.messageID],
  );
  // One text stands for all that is read: other changes of the store draw nothing.
  useRuntimeSelector(
    (state) => {
      const { childPermissions, waitingQuestions, ...rest } = read(state);
      return JSON.stringify([rest, permissionsFingerprint(childPermissions), waitingQuestions.map(({ id }) => id)]);
    },
    [read],
  );
  const facts = read(store.get());

  const launch = launchRecordOfToolPart(part, directory);
  const taskID = backgroundTaskRefOfToolPart(part)?.taskId ?? launch?.taskId;
  const registered = useBackgroundTask(taskID, directory);
  useLaunchRegistration(launch);
  const childBusy = isWorking(facts.childStatus);
  const parentTurnActive = isParentTurnActive(facts.parentStatus, facts.owningTurnID, facts.latestUserID);
  const record = team
    ? teamRecord(settleRunningTaskStatus(team, facts.childStatus, isStopRequested), part)
    : resolveSubagentTaskRecord(registered, launch, parentTurnActive, childBusy);
  const isAwaiting = facts.childPermissions.length > 0;
  const told = buildSubagentTaskSummary(part, isAwaiting, isSubagentWorkActive(parentTurnActive, childBusy), record);
  // The task's record still says "running", but the subagent waits for the user: that is what the card shows.
  const isHeld = isAwaiting && (told.status === "running" || told.status === "pending");
  const summary = isHeld ? { ...told, status: "waiting-approval" as const } : told;
  const isPanelOpen = useSyncExternalStore(subscribeOpenSubagentPanels, () => isSubagentPanelOpen(part.id));

  const identity = descriptor
    ? subagentIdentity(
        team?.role ?? record?.agent ?? descriptor.agent,
        record?.description ?? descriptor.label,
        descriptor.model,
      )
    : subagentIdentity(view.agent, view.label, view.model);
  return {
    identity,
    summary,
    descriptor,
    isTeam: team !== undefined,
    launch,
    registered,
    childSessionID,
    workerDirectory,
    childBusy,
    isPanelOpen,
    latestText: facts.latestText,
    waitingKeys: waitingToolKeys(facts.childPermissions),
    pendingPermissions: facts.childPermissions.length,
    pendingQuestions: facts.waitingQuestions.length,
  };
}

type Instance = EngineState["instances"][string];

/** The subagent's last words. */
function latestTextOf(instance: Instance | undefined, sessionID: string | undefined): string {
  if (!instance || !sessionID) return "";
  for (const message of (instance.messages[sessionID] ?? []).toReversed()) {
    if (message.role !== "assistant") continue;
    const texts = partsOf(instance.parts, message.id).filter(isVisibleTextPart);
    const text = texts
      .map((part) => part.text)
      .join("\n")
      .trim();
    if (text !== "") return redactedHead(text, LATEST_TEXT_CHARS, redactKeyValueSecrets);
  }
  return "";
}

function launchRecordOfToolPart(part: ToolPart, directory: string): BackgroundTaskRecord | undefined {
  const launch = backgroundTaskLaunchFromToolPart(part);
  return launch && { ...launch, directory };
}

function useLaunchRegistration(launch: BackgroundTaskRecord | undefined): void {
  const register = useRegisterBackgroundTaskLaunch();
  useEffect(() => {
    if (launch) register(launch);
  });
}

/** A team's worker has no task record: the call reports it. */
function teamRecord(team: NonNullable<ReturnType<typeof readTeamSpawnStatus>>, part: ToolPart): BackgroundTaskRecord {
  const { status, activity, result, error, role, sessionId } = team;
  return {
    taskId: part.callID,
    status,
    source: "event",
    updatedAt: 0,
    agent: role,
    ...(sessionId !== undefined && { sessionId }),
    ...(activity !== undefined && { activity }),
    ...(result !== undefined && { result }),
    ...(error !== undefined && { error }),
  };
}
