import type { MessageEntry, PermissionRequest, QuestionRecord, SessionInfo, TodoItem } from "@ostrel/protocol/engine";
import type { EngineRuntime } from "../src/runtime/core/engineRuntime";
import { createMessageID } from "../src/util/ids";

const PROMPTS = ["run echo one", "ask", "think", "write a.txt: text", "todo A; B", "read a.txt"];

/** All that is known of a workspace and of some of its sessions. */
export interface WorkspaceKnowledge {
  readonly sessions: readonly SessionInfo[];
  readonly permissions: readonly PermissionRequest[];
  readonly questions: readonly QuestionRecord[];
  readonly busy: readonly string[];
  readonly held: readonly { readonly messages: readonly MessageEntry[]; readonly todos: readonly TodoItem[] }[];
  readonly hasModels: boolean;
}

/** Somebody who keeps several conversations going, whatever fails. Works in Node.js and in a page. */
export interface BusyUser {
  open(sessionIDs: readonly string[]): Promise<void>;
  /** Sends a prompt to each session that rests, and answers what is asked. */
  work(): Promise<void>;
  /** What the window holds. */
  knowledge(): Promise<WorkspaceKnowledge>;
}

export function createBusyUser({ actions }: EngineRuntime, directory: string): BusyUser {
  const instance = actions.ensureInstance(directory);
  const isBusy = (id: string) => (instance.statuses[id]?.type ?? "idle") !== "idle";
  let opened: readonly string[] = [];
  let prompts = 0;

  function workIn(id: string): Promise<unknown>[] {
    const replies = [
      ...(instance.permissions[id] ?? []).map((request) => actions.replyPermission(directory, id, request, "once")),
      ...(instance.questions[id] ?? []).map((question) => {
        const answers = question.questions.map((each) => [each.options[0]?.label ?? "yes"]);
        return actions.replyQuestion(directory, id, question, answers);
      }),
    ];
    if (isBusy(id)) return replies;
    prompts += 1;
    const text = PROMPTS[(prompts + Math.floor(prompts / PROMPTS.length)) % PROMPTS.length] ?? "";
    const messageID = createMessageID(Date.now());
    return [...replies, actions.sendPrompt(directory, id, { messageID, parts: [{ type: "text", text }] })];
  }

  return {
    async open(sessionIDs) {
      opened = sessionIDs;
      for (const id of sessionIDs) await actions.hydrate(directory, id);
    },
    async work() {
      await Promise.allSettled(opened.flatMap(workIn));
    },
    knowledge: async () => ({
      sessions: instance.sessions,
      permissions: Object.values(instance.permissions).flatMap((requests) => requests ?? []),
      questions: Object.values(instance.questions).flatMap((questions) => questions ?? []),
      busy: Object.keys(instance.statuses).filter(isBusy),
      held: opened.map((id) => ({
        messages: (instance.messages[id] ?? []).map((info) => ({ info, parts: instance.parts[info.id] ?? [] })),
        todos: instance.todos[id] ?? [],
      })),
      hasModels: instance.providers !== undefined,
    }),
  };
}
