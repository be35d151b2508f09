import type {
  PermissionReply,
  PermissionRequest,
  QuestionRecord,
  SubQuestion,
  ToolCallRef,
} from "@ostrel/protocol/engine";
import { HttpError, type Routes } from "./http";
import type { EventHub } from "./hub";
import { createID } from "./ids";
import type { Session, Store } from "./store";

const WINDOW_END = "Adapt subsequent work to this user answer; do not assume prior external actions can be undone.";
const LATE_END =
  "Please adapt subsequent work to this user answer; do not assume prior external actions can be undone.";
const DEFAULT_END =
  "Explicit defaults now apply; this is NOT a user answer or approval. Empty choices remain unanswered: keep dependent work pending, never invent facts, credentials or authorization. Continue applicable defaults without a second wait. The first user supplement supersedes these choices for subsequent work.";

interface PermissionAnswer {
  reply: PermissionReply;
  message?: string;
}

/** An answer to a question that didn't hold the agent up; it comes as a message of its own. */
export interface LateAnswer {
  text: string;
  metadata: { questionID: string; source: "user" | "timeout_default" };
}

export interface Requests {
  /** Resolves with the user's decision; patterns that are always allowed don't ask. */
  permission(
    session: Session,
    request: Omit<PermissionRequest, "id" | "sessionID">,
    signal: AbortSignal,
  ): Promise<PermissionAnswer>;
  /** The answers, or nothing when the question was dismissed. */
  question(session: Session, ask: Ask, signal: AbortSignal): Promise<string[][] | undefined>;
  /** Asks without waiting: after the time its defaults count. */
  timedQuestion(session: Session, ask: Ask, timeoutMs: number): void;
  withdraw(session: Session): void;
  isWaiting(session: Session): "permission" | "question" | undefined;
  routes: Routes;
}

interface Ask {
  questions: QuestionRecord["questions"];
  kind: QuestionRecord["kind"];
  tool: ToolCallRef;
}

interface OpenPermission {
  session: Session;
  request: PermissionRequest;
  settle(answer: PermissionAnswer): void;
}

interface OpenQuestion {
  session: Session;
  record: QuestionRecord;
  /** Set while the agent waits for the answer. */
  settle?: (answers: string[][] | undefined) => void;
  timer?: ReturnType<typeof setTimeout>;
}

export function createRequests(
  store: Store,
  hub: EventHub,
  onLateAnswer: (session: Session, answer: LateAnswer) => void,
): Requests {
  const permissions = new Map<string, OpenPermission>();
  const questions = new Map<string, OpenQuestion>();

  function publishQuestion(type: "question.asked" | "question.updated", { session, record }: OpenQuestion): void {
    record.serverTime = Date.now();
    hub.publish(session.info.directory, type, record);
  }

  function openQuestion(session: Session, { questions: asked, kind, tool }: Ask): OpenQuestion {
    const record: QuestionRecord = {
      id: createID("que"),
      sessionID: session.info.id,
      kind,
      ...(kind === "control" ? { autoReply: "never" } : {}),
      tool,
      status: "waiting",
      revision: 1,
      questions: asked,
    };
    const open: OpenQuestion = { session, record };
    questions.set(record.id, open);
    return open;
  }

  function closeQuestion(open: OpenQuestion, type: "question.replied" | "question.rejected"): void {
    if (!questions.delete(open.record.id)) return;
    clearTimeout(open.timer);
    const { id: sessionID, directory } = open.session.info;
    hub.publish(directory, type, { sessionID, requestID: open.record.id });
  }

  function applyDefaults(open: OpenQuestion): void {
    const { record, session } = open;
    const defaults = record.questions.map(({ options, defaultOptionIds = [] }) =>
      options.filter((option) => defaultOptionIds.includes(option.id ?? option.label)).map((option) => option.label),
    );
    Object.assign(record, { status: "timed-out", answers: defaults, revision: (record.revision ?? 0) + 1 });
    publishQuestion("question.updated", open);
    onLateAnswer(session, {
      metadata: { questionID: record.id, source: "timeout_default" },
      text: frame(
        `SYSTEM timeout decision for question ${record.id}:`,
        record.questions.flatMap(({ question }, index) => [question, defaultLine(defaults[index])]),
        DEFAULT_END,
      ),
    });
  }

  function answerLate({ record, session }: OpenQuestion, answers: string[][]): void {
    const late = record.status === "timed-out";
    const recorded = recordedAnswers(record.questions, answers);
    onLateAnswer(session, {
      metadata: { questionID: record.id, source: "user" },
      text: frame(
        late
          ? `Reply to question ${record.id}:`
          : `Answer to question ${record.id} (user replied within the response window):`,
        record.questions.flatMap(({ question }, index) => [
          question,
          ...(late ? [defaultLine(record.answers?.[index])] : []),
          `My answer: ${JSON.stringify(recorded[index])}`,
        ]),
        late ? LATE_END : WINDOW_END,
      ),
    });
  }

  function findQuestion(id: string | undefined): OpenQuestion {
    const open = questions.get(id ?? "");
    if (!open) throw new HttpError(404, "This question is no longer open");
    return open;
  }

  return {
    async permission(session, fields, signal) {
      const allowed = store.root(session).allowed;
      const wanted = fields.always.map((pattern) => `${fields.permission} ${pattern}`);
      if (wanted.length > 0 && wanted.every((pattern) => allowed.includes(pattern))) return { reply: "once" };
      const request: PermissionRequest = { id: createID("per"), sessionID: session.info.id, ...fields };
      return new Promise((resolve, reject) => {
        const onAbort = () => {
          permissions.delete(request.id);
          reject(signal.reason);
        };
        signal.addEventListener("abort", onAbort, { once: true });
        permissions.set(request.id, {
          session,
          request,
          settle(answer) {
            signal.removeEventListener("abort", onAbort);
            permissions.delete(request.id);
            if (answer.reply === "always") {
              allowed.push(...wanted);
              store.changed(store.root(session));
            }
            const { id: sessionID, directory } = session.info;
            hub.publish(directory, "permission.replied", { sessionID, requestID: request.id, reply: answer.reply });
            resolve(answer);
          },
        });
        hub.publish(session.info.directory, "permission.asked", request);
      });
    },

    question(session, ask, signal) {
      const open = openQuestion(session, ask);
      return new Promise((resolve, reject) => {
        const onAbort = () => {
          closeQuestion(open, "question.rejected");
          reject(signal.reason);
        };
        signal.addEventListener("abort", onAbort, { once: true });
        open.settle = (answers) => {
          signal.removeEventListener("abort", onAbort);
          closeQuestion(open, answers ? "question.replied" : "question.rejected");
          resolve(answers);
        };
        publishQuestion("question.asked", open);
      });
    },

    timedQuestion(session, ask, timeoutMs) {
      const open = openQuestion(session, ask);
      open.record.deadline = Date.now() + timeoutMs;
      open.timer = setTimeout(() => applyDefaults(open), timeoutMs);
      publishQuestion("question.asked", open);
    },

    withdraw(session) {
      for (const [id, open] of permissions) if (open.session === session) permissions.delete(id);
      for (const open of questions.values()) if (open.session === session) closeQuestion(open, "question.rejected");
    },

    isWaiting(session) {
      if ([...permissions.values()].some((open) => open.session === session)) return "permission";
      const asks = [...questions.values()].some((open) => open.session === session && open.settle !== undefined);
      return asks ? "question" : undefined;
    },

    routes: {
      "GET /permission": ({ directory }) =>
        [...permissions.values()]
          .filter((open) => open.session.info.directory === directory)
          .map((open) => open.request),
      "POST /permission/:id/reply": ({ params, body }) => {
        const open = permissions.get(params.id ?? "");
        if (!open) throw new HttpError(404, "This request is no longer open");
        const { reply, message } = body;
        if (reply !== "once" && reply !== "always" && reply !== "reject") {
          throw new HttpError(400, "reply must be once, always or reject");
        }
        open.settle({ reply, ...(typeof message === "string" && message.trim() !== "" ? { message } : {}) });
        return true;
      },
      "GET /question": ({ directory }) =>
        [...questions.values()]
          .filter((open) => open.session.info.directory === directory)
          .map((open) => ({ ...open.record, serverTime: Date.now() })),
      "POST /question/:id/reply": ({ params, body }) => {
        const open = findQuestion(params.id);
        const { answers } = body;
        if (!isAnswerList(answers) || answers.length !== open.record.questions.length) {
          throw new HttpError(400, "answers must hold one list of texts for each question");
        }
        if (open.record.status === "timed-out" && body.resume !== true) return { accepted: false };
        if (open.settle) open.settle(answers);
        else {
          closeQuestion(open, "question.replied");
          answerLate(open, answers);
        }
        return { accepted: true };
      },
      "POST /question/:id/reject": ({ params }) => {
        const open = findQuestion(params.id);
        if (open.settle) open.settle(undefined);
        else closeQuestion(open, "question.rejected");
        return { accepted: true };
      },
    },
  };
}

/** What the conversation keeps of the answers: of a secret one only that it was given. */
export function recordedAnswers(questions: readonly SubQuestion[], answers: readonly string[][]): string[][] {
  return questions.map(({ secret }, index) => {
    const given = answers[index] ?? [];
    return secret && given.length > 0 ? ["[hidden]"] : given;
  });
}

function isAnswerList(value: unknown): value is string[][] {
  return (
    Array.isArray(value) &&
    value.every((list) => Array.isArray(list) && list.every((answer) => typeof answer === "string"))
  );
}

function frame(head: string, lines: string[], end: string): string {
  return [head, ...lines, end].join("\n");
}

function defaultLine(answers: string[] | undefined): string {
  return `System timeout default: ${JSON.stringify(answers ?? [])}`;
}
