import type { QuestionRecord } from "@ostrel/protocol/engine";
import type { EngineState } from "./engineStore";
import type { ObservableState } from "./observableState";

/**
 * All questions that were seen, the settled ones too, so that a late copy never opens one again. The instance's
 * `questions` are made from it: the open ones whose answer isn't under way.
 */
export interface QuestionTable {
  /** Rises with every write: tells what changed during a read. */
  readonly version: number;
  find(directory: string, sessionID: string, questionID: string): QuestionRecord | undefined;
  /** With `since`, what changed later than that version stays. */
  observe(directory: string, question: QuestionRecord, since?: number): void;
  settle(directory: string, sessionID: string, questionID: string, status: "answered" | "cancelled"): void;
  /** Cancels the open ones that the engine no longer lists and that nothing touched since. */
  cancelUnlisted(directory: string, listed: readonly QuestionRecord[], since: number): void;
  cancelSession(directory: string, sessionID: string): void;
  removeSession(directory: string, sessionID: string): void;
  publish(directory: string): void;
  /** The operation that answers the question now, if any. */
  pendingReply(directory: string, sessionID: string, questionID: string): Promise<void> | undefined;
  /** Hides the question until the operation has ended. */
  trackReply(directory: string, sessionID: string, questionID: string, operation: Promise<void>): void;
  /** False when another operation has taken its place. */
  endReply(directory: string, sessionID: string, questionID: string, operation: Promise<void>): boolean;
}

interface Entry {
  readonly question: QuestionRecord;
  readonly version: number;
}

export function createQuestionTable(options: {
  readonly box: ObservableState<EngineState>;
  readonly isDeleted: (directory: string, sessionID: string) => boolean;
}): QuestionTable {
  const { box, isDeleted } = options;
  const tables = new Map<string, Map<string, Entry>>();
  const replies = new Map<string, Promise<void>>();
  let version = 0;

  const keyOf = (sessionID: string, questionID: string) => JSON.stringify([sessionID, questionID]);
  const replyKey = (directory: string, sessionID: string, questionID: string) =>
    JSON.stringify([directory, sessionID, questionID]);
  const entriesOf = (directory: string) => [...(tables.get(directory)?.values() ?? [])];

  function write(directory: string, question: QuestionRecord): void {
    const table = tables.get(directory) ?? new Map<string, Entry>();
    tables.set(directory, table);
    version += 1;
    table.set(keyOf(question.sessionID, question.id), { question, version });
  }

  function cancel(directory: string, isMeant: (entry: Entry) => boolean): void {
    for (const entry of entriesOf(directory)) {
      if (isActive(entry.question) && isMeant(entry)) write(directory, { ...entry.question, status: "cancelled" });
    }
  }

  return {
    get version() {
      return version;
    },
    find: (directory, sessionID, questionID) => tables.get(directory)?.get(keyOf(sessionID, questionID))?.question,

    observe(directory, question, since) {
      if (isDeleted(directory, question.sessionID)) return;
      const stored = tables.get(directory)?.get(keyOf(question.sessionID, question.id));
      if (stored && since !== undefined && stored.version > since) return;
      if (stored && !mayReplace(stored.question, question)) return;
      write(directory, question);
    },

    settle(directory, sessionID, questionID, status) {
      if (isDeleted(directory, sessionID)) return;
      const stored = tables.get(directory)?.get(keyOf(sessionID, questionID))?.question;
      const question: QuestionRecord = stored ?? { id: questionID, sessionID, kind: "ordinary", questions: [] };
      write(directory, isActive(question) ? { ...question, status } : question);
    },

    cancelUnlisted(directory, listed, since) {
      const listedKeys = new Set(listed.map((question) => keyOf(question.sessionID, question.id)));
      cancel(
        directory,
        (entry) => entry.version <= since && !listedKeys.has(keyOf(entry.question.sessionID, entry.question.id)),
      );
    },

    cancelSession: (directory, sessionID) => cancel(directory, (entry) => entry.question.sessionID === sessionID),

    removeSession(directory, sessionID) {
      for (const { question } of entriesOf(directory)) {
        if (question.sessionID !== sessionID) continue;
        tables.get(directory)?.delete(keyOf(sessionID, question.id));
        replies.delete(replyKey(directory, sessionID, question.id));
      }
    },

    publish(directory) {
      const instance = box.get().instances[directory];
      if (!instance) return;
      box.update(
        () => {
          for (const sessionID of Object.keys(instance.questions)) delete instance.questions[sessionID];
          for (const { question } of entriesOf(directory)) {
            const list = instance.questions[question.sessionID] ?? [];
            instance.questions[question.sessionID] = list;
            const isUnderWay = replies.has(replyKey(directory, question.sessionID, question.id));
            if (isActive(question) && !isUnderWay) list.push(question);
          }
        },
        { directory, sessionMetadata: "unchanged" },
      );
    },

    pendingReply: (directory, sessionID, questionID) => replies.get(replyKey(directory, sessionID, questionID)),
    trackReply(directory, sessionID, questionID, operation) {
      replies.set(replyKey(directory, sessionID, questionID), operation);
    },
    endReply(directory, sessionID, questionID, operation) {
      const key = replyKey(directory, sessionID, questionID);
      return replies.get(key) === operation && replies.delete(key);
    },
  };
}

export function isActive(question: QuestionRecord): boolean {
  return question.status !== "answered" && question.status !== "cancelled";
}

/** A record of a lower revision is old; at the same one a settled question is never opened again. */
function mayReplace(stored: QuestionRecord, next: QuestionRecord): boolean {
  if (stored.revision !== undefined && next.revision === undefined) return false;
  if (stored.revision !== undefined && next.revision !== undefined && next.revision !== stored.revision) {
    return next.revision > stored.revision;
  }
  return stored.revision !== next.revision || isActive(stored) || !isActive(next);
}
