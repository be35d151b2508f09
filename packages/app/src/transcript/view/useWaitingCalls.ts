import type { MessageInfo, SessionInfo } from "@ostrel/protocol/engine";
import { EMPTY_LIST, useRuntime, useRuntimeSelector } from "../../runtime/provider/hooks";
import { useOwnedSessionQuestions } from "../../session/questions/ownedQuestions";
import { isBlockingQuestion } from "../../thread/models/questions";
import { type PartsByMessage, partsOf } from "../../thread/models/records";
import { describeSubagentTask } from "../../thread/models/tasks/subagents";
import { useKeyed } from "../../ui/useKeyed";
import { sessionToolCallKey } from "../../util/ids";

export interface WaitingCalls {
  readonly hasPendingPermissions: boolean;
  readonly hasPendingQuestions: boolean;
  /** The turn waits for the answer that one of its subagents needs. */
  readonly isSubagentAsking: boolean;
  /** Tool calls that wait for the user: the one that asks, and the one whose subagent asks. */
  readonly waitingToolReferences: ReadonlySet<string>;
}

export function useWaitingCalls(
  directory: string,
  sessionID: string,
  messages: readonly MessageInfo[],
  parts: PartsByMessage,
): WaitingCalls {
  const runtime = useRuntime();
  const asking = useRuntimeSelector(
    ({ instances }) => {
      const permissions = Object.entries(instances[directory]?.permissions ?? {});
      return permissions.flatMap(([id, list]) => (list?.length ? id : [])).join("\n");
    },
    [directory],
  );
  const blocking = [...useOwnedSessionQuestions(runtime, directory)].flatMap(([, list]) =>
    list.filter(isBlockingQuestion),
  );
  const instance = runtime.store.get().instances[directory];
  const permissions = instance?.permissions[sessionID] ?? EMPTY_LIST;
  const questions = blocking.filter((question) => question.sessionID === sessionID);

  const sessions = instance?.sessions ?? EMPTY_LIST;
  const questioningIDs = blocking.map((question) => question.sessionID);
  const subagents = subagentsAbove([...asking.split("\n").filter(Boolean), ...questioningIDs], sessionID, sessions);
  const delegating =
    subagents.size === 0
      ? []
      : messages
          .filter(({ time }) => time.completed === undefined)
          .flatMap(({ id }) => partsOf(parts, id))
          .filter((part) => part.type === "tool")
          .filter((part) => subagents.has(describeSubagentTask(part, directory)?.sessionId ?? ""));
  const calls = [
    ...[...permissions, ...questions].flatMap(({ tool }) => (tool ? { sessionID, ...tool } : [])),
    ...delegating,
  ].map(sessionToolCallKey);
  return {
    hasPendingPermissions: permissions.length > 0,
    hasPendingQuestions: questions.length > 0,
    isSubagentAsking: delegating.length > 0 && subagentsAbove(questioningIDs, sessionID, sessions).size > 0,
    waitingToolReferences: useKeyed([calls.join("\n")], () => new Set(calls)),
  };
}

/** The subagents of a conversation that these sessions are, or were started by. */
function subagentsAbove(ids: readonly string[], sessionID: string, sessions: readonly SessionInfo[]): Set<string> {
  const found = new Set<string>();
  if (ids.length === 0) return found;
  const parents = new Map(sessions.map((session) => [session.id, session.parentID]));
  for (const id of ids) {
    const seen = new Set<string>();
    for (let at: string | undefined = id; at !== undefined && !seen.has(at); at = parents.get(at)) {
      if (parents.get(at) === sessionID) found.add(at);
      seen.add(at);
    }
  }
  return found;
}
