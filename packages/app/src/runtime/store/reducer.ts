import type {
  EngineEvent,
  EngineEventType,
  KnownEngineEvent,
  MessageInfo,
  MessagePart,
  Pty,
} from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { directorySessionKey } from "../../util/ids";
import type { EngineInstance } from "./engineStore";
import { sessionOfEvent } from "./eventEffects";
import { conversationUnchanged, idOf, mergeShell, putMessage, type StoreRecords } from "./records";
import { endNotes, isSessionNote, takeNote } from "./sessionNotes";
import { sortedArray } from "./sortedArray";

const SHELL_OUTPUT_MAX_CHARS = 200_000;

/** The store keeps nothing of these, or keeps it elsewhere: other modules listen to them. */
type EventOfOthers = Extract<
  EngineEventType,
  | `${"server" | "provider" | "background_task" | "workflow"}.${string}`
  | `session.${"archived" | "unarchived" | "visibility" | "idle" | "execution.updated" | "goal.paused"}`
  | "message.part.delta"
  | "permission.updated"
  | "file.watcher.updated"
>;

export interface ReducerOptions {
  readonly records: StoreRecords;
  readonly now: () => number;
  /** How many messages are kept of a session that isn't on show. */
  readonly messageCap: number;
  readonly isSelected: (directory: string, sessionID: string) => boolean;
  /** Reads that an event asks for; their failures don't matter to it. */
  readonly loadSession: (directory: string, sessionID: string) => void;
  readonly holdWork: (directory: string) => void;
  readonly refreshProviders: (directory: string) => void;
  readonly refreshFileStatus: (directory: string) => void;
}

/** Applies one event of the engine to the store. A broken event is logged and costs nothing but itself. */
export function createReducer(options: ReducerOptions): (event: EngineEvent) => void {
  const { records, now, messageCap, isSelected, loadSession } = options;
  const { box, questions } = records;

  function reduce(directory: string, instance: EngineInstance, payload: KnownEngineEvent): void {
    const change = (mutate: () => void) => box.update(mutate);
    if (isSessionNote(payload)) {
      change(() => takeNote(instance, payload, now()));
      return;
    }
    switch (payload.type) {
      case "session.created":
      case "session.updated":
        records.upsertSession(directory, payload.properties.info);
        return;
      case "session.deleted": {
        const sessionID = payload.properties.info?.id ?? Reflect.get(payload.properties, "sessionID");
        if (typeof sessionID !== "string") return;
        const pending = records.pendingDeletes.get(directorySessionKey(directory, sessionID));
        if (pending) pending.confirmedByEvent = true;
        records.markDeleted(directory, sessionID);
        change(() => records.removeSessionData(directory, instance, sessionID));
        return;
      }
      case "session.status": {
        const { sessionID, status } = payload.properties;
        change(() => {
          instance.statuses[sessionID] = status;
          endNotes(instance, sessionID, status);
          if (status.type === "idle") instance.permissions[sessionID] = [];
        });
        records.touchSession(directory, sessionID);
        options.holdWork(directory);
        return;
      }
      case "session.diff": {
        const { sessionID, diff } = payload.properties;
        change(() => {
          instance.sessionDiff[sessionID] = diff ?? Reflect.get(payload.properties, "files") ?? [];
          records.noteDiff(directory, instance, sessionID);
        });
        return;
      }
      case "message.updated":
        updateMessage(directory, instance, payload.properties.info);
        return;
      case "message.removed": {
        const { sessionID, messageID } = payload.properties;
        if (!instance.hydrated[sessionID]) return;
        change(() => {
          const messages = instance.messages[sessionID] ?? [];
          instance.messages[sessionID] = messages.filter((message) => message.id !== messageID);
          delete instance.parts[messageID];
        });
        return;
      }
      case "message.part.updated": {
        const { part, delta } = payload.properties;
        if (instance.hydrated[part.sessionID]) change(() => updatePart(instance, part, delta));
        else loadSession(directory, part.sessionID);
        return;
      }
      case "message.part.removed": {
        const { messageID, partID } = payload.properties;
        if (!messageID) return;
        change(() => {
          const parts = instance.parts[messageID];
          if (parts) instance.parts[messageID] = parts.filter((part) => part.id !== partID);
        });
        return;
      }
      case "permission.asked": {
        const request = payload.properties;
        change(() => {
          const pending = instance.permissions[request.sessionID] ?? [];
          const isKnown = pending.some((each) => each.id === request.id);
          instance.permissions[request.sessionID] = isKnown ? pending : [...pending, request];
        });
        return;
      }
      case "permission.replied": {
        const { sessionID, requestID, reply } = payload.properties;
        const key = requestKey(directory, sessionID, requestID);
        const pending = records.pendingPermissionReplies.get(key);
        if (pending) {
          pending.confirmedByEvent = true;
          pending.acceptedByEvent = pending.reply === reply;
        }
        records.permissionsToVerify.delete(key);
        change(() => removePermission(instance, sessionID, requestID));
        return;
      }
      case "question.asked":
      case "question.updated":
        questions.observe(directory, payload.properties);
        questions.publish(directory);
        return;
      case "question.replied":
      case "question.rejected": {
        const { sessionID, requestID } = payload.properties;
        const isRejected = payload.type === "question.rejected";
        // After a time-out the default answers count: this event only closes the question.
        if (isRejected && questions.find(directory, sessionID, requestID)?.status === "timed-out") return;
        questions.settle(directory, sessionID, requestID, isRejected ? "cancelled" : "answered");
        questions.publish(directory);
        return;
      }
      case "shell.started": {
        const { info } = payload.properties;
        change(() => {
          mergeShell(instance.shells, info);
          const failed = instance.shellNotices[info.sessionID];
          // The command runs again: its earlier failure isn't told any more.
          if (failed?.command === info.command) delete instance.shellNotices[info.sessionID];
        });
        return;
      }
      case "shell.output": {
        const { id, delta } = payload.properties;
        change(() => {
          instance.shellOutput[id] = ((instance.shellOutput[id] ?? "") + delta).slice(-SHELL_OUTPUT_MAX_CHARS);
        });
        return;
      }
      case "shell.exited": {
        const { id, sessionID, exitCode, status, termination } = payload.properties;
        const shell = instance.shells.find((each) => each.id === id);
        if (!shell) return;
        change(() => {
          const ended = termination ?? shell.termination;
          const outcome = {
            status,
            ...(exitCode !== undefined && { exitCode }),
            ...(ended && { termination: ended }),
          };
          Object.assign(shell, outcome, { exitedAt: now() });
          if (status === "exited" && exitCode === 0 && !ended) return;
          instance.shellNotices[shell.sessionID ?? sessionID] = {
            ...outcome,
            shellID: id,
            command: shell.command,
            description: shell.description ?? shell.command,
          };
        });
        return;
      }
      case "pty.created":
      case "pty.updated":
        change(() => mergePty(instance, payload.properties.info ?? payload.properties));
        return;
      case "pty.exited":
      case "pty.deleted": {
        const id = payload.properties.id ?? Reflect.get(payload.properties, "ptyID");
        if (!instance.ptys.some((pty) => pty.id === id)) return;
        const isDeleted = payload.type === "pty.deleted";
        change(() => {
          instance.ptys = isDeleted
            ? instance.ptys.filter((pty) => pty.id !== id)
            : instance.ptys.map((pty) => (pty.id === id ? { ...pty, status: "exited" } : pty));
        });
        return;
      }
      case "vcs.branch.updated": {
        const { branch } = payload.properties;
        box.update(() => {
          instance.vcs = branch === undefined ? {} : { branch };
        }, conversationUnchanged(directory));
        return;
      }
      case "file.edited":
        options.refreshFileStatus(directory);
        return;
      default:
        // Also events of a newer engine, which this page doesn't know.
        payload.type satisfies EventOfOthers;
    }
  }

  function updateMessage(directory: string, instance: EngineInstance, info: MessageInfo): void {
    const { sessionID } = info;
    if (!instance.hydrated[sessionID]) {
      loadSession(directory, sessionID);
      return;
    }
    box.update(() => {
      const messages = instance.messages[sessionID] ?? [];
      instance.messages[sessionID] = messages;
      const isNew = putMessage(messages, info);
      if (!isNew || messages.length <= messageCap || isSelected(directory, sessionID)) return;
      const oldest = messages.shift();
      if (oldest) delete instance.parts[oldest.id];
    });
  }

  return (event) => {
    const { directory, payload } = event;
    try {
      if (payload.type === "provider.updated") {
        const directories = directory
          ? [directory]
          : Object.entries(box.get().instances).flatMap(([key, each]) => (each?.hydration === "ready" ? [key] : []));
        for (const each of directories) options.refreshProviders(each);
        return;
      }
      const known = { type: payload.type, properties: payload.properties ?? {} };
      if (directory) {
        const sessionID = payload.type === "session.deleted" ? undefined : sessionOfEvent(event);
        if (sessionID !== undefined && records.isDeleted(directory, sessionID)) return;
        const instance = records.ensureInstance(directory);
        if (isKnownEvent(known)) reduce(directory, instance, known);
      }
    } catch (error) {
      console.error(`dispatch failed for ${payload?.type} (dir=${directory})`, error);
    }
  };
}

/**
 * Checks only that there are a type and properties. Wrong properties fail where they are read; unknown types fit no
 * case.
 */
function isKnownEvent(payload: { readonly type: string; readonly properties?: object }): payload is KnownEngineEvent {
  return typeof payload.type === "string" && isPlainRecord(payload.properties);
}

export const requestKey = (directory: string, sessionID: string, requestID: string): string =>
  JSON.stringify([directory, sessionID, requestID]);

export function removePermission(instance: EngineInstance, sessionID: string, requestID: string): void {
  instance.permissions[sessionID] = (instance.permissions[sessionID] ?? []).filter(({ id }) => id !== requestID);
}

/** A part that grows keeps its other fields; it comes with its whole text each time. */
function updatePart(instance: EngineInstance, part: MessagePart, delta: string | undefined): void {
  const parts = instance.parts[part.messageID];
  if (!parts) {
    instance.parts[part.messageID] = [part];
    return;
  }
  const { found, index } = sortedArray.search(parts, part.id, idOf);
  const stored = found ? parts[index] : undefined;
  const grows =
    Boolean(delta) &&
    stored?.type === part.type &&
    (part.type === "text" || part.type === "reasoning") &&
    typeof part.text === "string";
  if (grows && (stored?.type === "text" || stored?.type === "reasoning")) stored.text = part.text;
  else parts.splice(index, found ? 1 : 0, part);
}

function mergePty(instance: EngineInstance, pty: Pty | { readonly info: Pty }): void {
  if (!("id" in pty)) return;
  const index = instance.ptys.findIndex((each) => each.id === pty.id);
  // A new object: during a read of the list, identity tells what has changed.
  if (index >= 0) instance.ptys[index] = { ...instance.ptys[index], ...pty };
  else instance.ptys.push(pty);
}
