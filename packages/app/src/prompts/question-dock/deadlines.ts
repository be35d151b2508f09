import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { QuestionRecord } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { EngineInstance } from "../../runtime/store/engineStore";
import { hasAnswerDeadline, isQuestionWaiting } from "../../thread/models/questions";
import { callEngine, EngineError, isGone, type RequestTransport } from "../../util/engineHttp";
import { perOwner } from "../../util/store";

/** Questions that the engine answers by itself when nobody does in time. */

function isTimedQuestion(question: QuestionRecord): boolean {
  return isQuestionWaiting(question) && hasAnswerDeadline(question);
}

export type DeadlineCheckState = "checking" | "checked" | "failed";

interface InstanceChecks {
  readonly done: Set<string>;
  refresh: Promise<unknown> | undefined;
}

const checksOf = perOwner((_instance: EngineInstance): InstanceChecks => ({ done: new Set(), refresh: undefined }));

const CHECK_LIMIT_MS = 8000;
const MAX_TIMER_MS = 2_147_483_647;

type WatchRuntime = {
  readonly store: Pick<EngineRuntime["store"], "get">;
  readonly actions: Pick<EngineRuntime["actions"], "refreshQuestions">;
};

/** Asks the engine once the deadline has passed, so that a question which is over doesn't look open. */
export function watchQuestionDeadline(
  runtime: WatchRuntime,
  directory: string,
  question: QuestionRecord,
  onState: (state: DeadlineCheckState) => void,
  checkLimitMs = CHECK_LIMIT_MS,
  timers: Timers = systemTimers,
): () => void {
  const readInstance = () => runtime.store.get().instances[directory];
  const instance = readInstance();
  const { id, sessionID, revision, deadline = 0 } = question;
  if (instance?.hydration !== "ready" || !isTimedQuestion(question)) return () => {};
  const checks = checksOf(instance);
  let isCancelled = false;
  let isSettled = false;
  const stops: (() => void)[] = [];

  const isValid = () =>
    !isCancelled &&
    readInstance() === instance &&
    instance.questions[sessionID]?.some(
      (each) => each.id === id && each.revision === revision && each.deadline === deadline && isTimedQuestion(each),
    ) === true;

  function settle(state: DeadlineCheckState): void {
    if (isSettled) return;
    isSettled = true;
    for (const stop of stops) stop();
    if (isValid()) onState(state);
  }

  async function refresh(): Promise<void> {
    // Questions with the same deadline share one request, which begins once all of them have asked.
    await Promise.resolve();
    if (isValid()) await runtime.actions.refreshQuestions(directory);
  }

  function check(): void {
    const identity = JSON.stringify([sessionID, id, revision ?? null, deadline]);
    if (!isValid() || timers.now() < deadline || checks.done.has(identity)) return;
    checks.done.add(identity);
    onState("checking");
    stops.push(timers.after(checkLimitMs, () => settle("failed")));
    if (!checks.refresh) {
      const mine = refresh().finally(() => {
        if (checks.refresh === mine) checks.refresh = undefined;
      });
      checks.refresh = mine;
    }
    checks.refresh.then(
      () => settle("checked"),
      () => settle("failed"),
    );
  }

  stops.push(timers.after(Math.min(MAX_TIMER_MS, Math.max(0, deadline - timers.now())), check));
  return () => {
    isCancelled = true;
    for (const stop of stops) stop();
  };
}

// Signs of life

const QUESTION_ACTIVITY_INTERVAL_MS = 10_000;
const MAX_REPORTED_QUESTIONS = 256;

export interface QuestionActivityReporter {
  /** Tells the engine that the user is working on the question, at most every ten seconds. It never rejects. */
  report(directory: string, question: QuestionRecord): Promise<void>;
}

interface ReportState {
  readonly clientID: string;
  sequence: number;
  lastSentAt: number;
  inflight: boolean;
  stopped: boolean;
}

const FINAL_RESULTS: ReadonlySet<unknown> = new Set(["settled", "not-found", "ineligible"]);

export function createQuestionActivityReporter(
  transport: RequestTransport,
  { now, createID }: { readonly now: () => number; readonly createID: () => string } = {
    now: Date.now,
    createID: () => crypto.randomUUID(),
  },
): QuestionActivityReporter {
  const states = new Map<string, ReportState>();
  let isDisabled = false;

  function obtain(key: string): ReportState {
    const known = states.get(key);
    if (known) return known;
    const oldest = states.keys().next().value;
    if (states.size >= MAX_REPORTED_QUESTIONS && oldest !== undefined) states.delete(oldest);
    const state = {
      clientID: createID(),
      sequence: 0,
      lastSentAt: Number.NEGATIVE_INFINITY,
      inflight: false,
      stopped: false,
    };
    states.set(key, state);
    return state;
  }

  return {
    async report(directory, question) {
      if (isDisabled || !isTimedQuestion(question)) return;
      const { id, sessionID } = question;
      const state = obtain(JSON.stringify([directory, sessionID, id]));
      if (state.stopped || state.inflight || now() - state.lastSentAt < QUESTION_ACTIVITY_INTERVAL_MS) return;
      state.sequence += 1;
      state.lastSentAt = now();
      state.inflight = true;
      try {
        const answer = await callEngine(transport, `/question/${encodeURIComponent(id)}/activity`, {
          directory,
          method: "POST",
          body: { clientID: state.clientID, sequence: state.sequence },
          timeoutMs: QUESTION_ACTIVITY_INTERVAL_MS,
        });
        const reply = asPlainRecord(answer);
        if (reply?.["requestID"] === id && FINAL_RESULTS.has(reply["result"])) state.stopped = true;
      } catch (error) {
        // After other errors the next report is simply sent as usual.
        if (isGone(error)) state.stopped = true;
        else if (error instanceof EngineError && error.status === 405) isDisabled = true;
      } finally {
        state.inflight = false;
      }
    },
  };
}

export const getQuestionActivityReporter: (runtime: EngineRuntime) => QuestionActivityReporter = perOwner(
  (runtime: EngineRuntime) => createQuestionActivityReporter(runtime.transport),
);
