import { waitWithAbort } from "@ostrel/protocol/async";
import type { BackgroundTask, Fields, ToolPart } from "@ostrel/protocol/engine";
import { describeDelegation } from "./delegation";
import { type Call, HttpError, queryNumber, type Routes, requiredText } from "./http";
import type { EventHub } from "./hub";
import { createID } from "./ids";
import type { Requests } from "./requests";
import type { TaskStep } from "./steps";
import type { Session, Store } from "./store";
import type { PreparedCall } from "./tools";
import { ABORTED, type Turn, type Turns } from "./turns";

const MAX_RESULT_CHARACTERS = 20_000;

export interface Tasks {
  /** Lets a subagent play the steps in a session of its own. */
  delegate(turn: Turn, part: ToolPart, step: TaskStep, report: (metadata: Fields) => void): Promise<PreparedCall>;
  routes: Routes;
}

export interface TaskParts {
  store: Store;
  hub: EventHub;
  turns: Turns;
  requests: Pick<Requests, "isWaiting">;
}

/** What the last reply of a session says, and the error it ended with. Without a reply the session was stopped. */
export function lastResult(session: Session): { text: string; error?: string } {
  const reply = session.messages.findLast((message) => message.info.role === "assistant");
  const text = (reply?.parts ?? []).flatMap((part) => (part.type === "text" ? [part.text] : [])).join("\n\n");
  const error = (reply ? reply.info.error : ABORTED)?.data.message;
  return { text, ...(error === undefined ? {} : { error }) };
}

export function createTasks({ store, hub, turns, requests }: TaskParts): Tasks {
  /** For each running task that its turn waits for: lets it go on in the background. */
  const promotions = new Map<string, () => void>();

  function publish(session: Session, task: BackgroundTask, kind: "started" | "completed" | "failed" | "killed"): void {
    hub.publish(session.info.directory, `background_task.${kind}`, { ...task, timestamp: Date.now() });
    store.changed(session);
  }

  function settle(parent: Session, child: Session, task: BackgroundTask): void {
    const { text, error } = lastResult(child);
    const status = error === undefined ? "completed" : error === ABORTED.data.message ? "killed" : "failed";
    Object.assign(task, {
      status,
      completedAt: Date.now(),
      lastActivityAt: Date.now(),
      result: text.slice(0, MAX_RESULT_CHARACTERS),
      ...(text.length > MAX_RESULT_CHARACTERS ? { resultTruncated: true } : {}),
      ...(error === undefined ? {} : { error }),
    });
    publish(parent, task, status);
  }

  /** Tells the session what came out of a task that it no longer waits for. */
  function remind(parent: Session, task: BackgroundTask, userID: string): void {
    if (!store.sessions.has(parent.info.id)) return;
    const outcome = task.error === undefined ? "has finished" : `has failed: ${task.error}`;
    const text = [
      `orvane-background-task-reminder: ${task.id}`,
      `background task ${task.id} (${task.description}) ${outcome}`,
      task.result ?? "",
    ].join("\n");
    task.delivery = "reminder";
    turns.post(parent, {
      parts: [{ type: "text", text, synthetic: true }],
      info: { turn: "continuation", turnOwner: { messageID: userID, sessionID: parent.info.id } },
      steps: [{ say: `The subagent for “${task.description}” ${outcome}.\n\n${task.result ?? ""}` }],
    });
  }

  function findTask(call: Call): { parent: Session; task: BackgroundTask } {
    for (const parent of store.sessions.values()) {
      const task = parent.tasks.find((each) => each.id === call.params.id);
      if (task) return { parent, task };
    }
    throw new HttpError(404, "Background task not found");
  }

  return {
    async delegate(turn, part, step, report) {
      const { session: parent, user, signal } = turn;
      const { description, agent = "general", background = false } = step;
      const target = { kind: "task", agent } as const;
      const described = describeDelegation(user, target);
      return {
        title: description,
        async run() {
          const { directory, projectID } = parent.info;
          const title = `${description} (@${agent} subagent)`;
          const child = store.create({ directory, projectID, parentID: parent.info.id, title });
          const task = { ...newTask(part, child, background), agent, description, ...described };
          parent.tasks.push(task);
          // As soon as the task is announced, the user may send it to the background.
          const promoted = new Promise<"promoted">((resolve) => promotions.set(task.id, () => resolve("promoted")));
          const metadata = { sessionId: child.info.id, taskId: task.id, model: user.model, ...described };
          report(metadata);
          publish(parent, task, "started");

          const model = described.delegation?.effective.model ?? user.model;
          await turns.accept(child, {
            parts: [{ type: "text", text: description }],
            info: { agent, turn: "intent", ...(model === undefined ? {} : { model }) },
            steps: step.task,
          });
          const ended = turns.settled(child).then(() => {
            promotions.delete(task.id);
            settle(parent, child, task);
          });
          try {
            if (background || (await waitWithAbort(Promise.race([ended, promoted]), signal)) === "promoted") {
              void ended.then(() => remind(parent, task, user.id));
              const output = { taskId: task.id, sessionId: child.info.id, status: "running" };
              return { output, metadata: { ...metadata, background: true } };
            }
          } catch (error) {
            await turns.stop(child);
            throw error;
          }
          if (task.error !== undefined) throw new Error(task.error);
          return { output: task.result ?? "", metadata };
        },
      };
    },
    routes: {
      "GET /background-task": (call) => {
        const limit = queryNumber(call, "limit", 500, 1, 500);
        const all = call.query.get("includeTerminal") === "true";
        const tasks = store
          .inDirectory(call.directory)
          .flatMap((session) => session.tasks)
          .filter((task) => all || task.status === "running" || task.status === "warning");
        return { tasks: tasks.sort((a, b) => b.startedAt - a.startedAt).slice(0, limit) };
      },
      "GET /background-task/:id": (call) => findTask(call).task,
      "POST /background-task/:id/promote": (call) => {
        const { parent, task } = findTask(call);
        if (requiredText(call.body, "parentSessionID") !== parent.info.id) throw new HttpError(404, "not found");
        if (task.status !== "running") throw new HttpError(409, "not running");
        if (task.mode === "background") throw new HttpError(409, "already running in background mode");
        const waiting = requests.isWaiting(store.get(task.sessionID));
        if (waiting)
          throw new HttpError(409, waiting === "permission" ? "pending permission request" : "pending question");
        task.mode = "background";
        task.delivery = "pending";
        promotions.get(task.id)?.();
        const { id, sessionID, parentSessionID, mode, status } = task;
        return { id, sessionID, parentSessionID, mode, status };
      },
    },
  };
}

function newTask(part: ToolPart, child: Session, background: boolean): BackgroundTask {
  const now = Date.now();
  return {
    id: createID("tool"),
    directory: child.info.directory,
    sessionID: child.info.id,
    parentSessionID: part.sessionID,
    parentMessageID: part.messageID,
    parentPartID: part.id,
    parentCallID: part.callID,
    status: "running",
    mode: background ? "background" : "foreground",
    delivery: background ? "pending" : "tool",
    attempt: 1,
    startedAt: now,
    lastActivityAt: now,
  };
}
