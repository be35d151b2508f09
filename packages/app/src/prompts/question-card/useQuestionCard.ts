import { LimitedMap } from "@ostrel/protocol/collections";
import type { QuestionRecord, SubQuestion } from "@ostrel/protocol/engine";
import { createRef, type RefObject, useEffect, useRef, useState } from "react";
import { applyPermissionLevel, refreshTrustState } from "../../composer/rules/permissionLevels";
import {
  announceComposerPrefs,
  readComposerPrefs,
  resetToBuildIntent,
  writeComposerPrefs,
} from "../../composer/rules/preferences";
import { requestFailureText } from "../../i18n/requestFailures";
import { translate } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { respondToQuestion } from "../../session/questions/ownedQuestions";
import { sendQueue } from "../../state/sendQueue";
import type { PlanExitQuestion } from "../../thread/models/planQuestion";
import { planExitModeForLabel } from "../../thread/models/questions";
import type { PermissionLevel } from "../../util/settingsCore";
import { answersToSend, chooseOption, type GivenAnswers, hasAnswer, noAnswers, typeAnswer } from "../answers";
import { getSentQuestions, useSentQuestions } from "../sentQuestions";
import { SSH_HOST_KEY_HEADER } from "./sshHostKey";

export interface QuestionCardInput {
  readonly runtime: EngineRuntime;
  readonly directory: string;
  readonly request: QuestionRecord;
  readonly plan: PlanExitQuestion | undefined;
  /** One of its buttons is the whole answer. */
  readonly isConfirmation: boolean;
}

const MAX_KEPT_ANSWERS = 64;
const keptAnswers = new LimitedMap<string, GivenAnswers>(MAX_KEPT_ANSWERS);

/** Answers of an inline card outlive the card; secrets never leave their fields. */
function useAnswers({ sessionID, id, questions }: QuestionRecord) {
  const key = JSON.stringify([sessionID, id, questions]);
  const [answers, setAnswers] = useState(() => withoutSecrets(keptAnswers.get(key) ?? noAnswers(questions)));
  useEffect(() => {
    keptAnswers.set(key, answers);
  }, [key, answers]);
  return [answers, setAnswers] as const;
}

function withoutSecrets(answers: GivenAnswers): GivenAnswers {
  return { ...answers, hasSecret: answers.hasSecret.map(() => false) };
}

function needsAnswer({ options, custom, secret, header }: SubQuestion): boolean {
  return secret === true || (options.length === 0 && custom !== false) || header === SSH_HOST_KEY_HEADER;
}

function canSubmit(questions: readonly SubQuestion[], answers: GivenAnswers): boolean {
  const isAnswered = questions.map((_, index) => hasAnswer(answers, index));
  return isAnswered.some(Boolean) && questions.every((question, index) => isAnswered[index] || !needsAnswer(question));
}

export function useQuestionCard({ runtime, directory, request, plan, isConfirmation }: QuestionCardInput) {
  const { sessionID, questions } = request;
  const [answers, setAnswers] = useAnswers(request);
  const [replyError, setReplyError] = useState("");
  const [hasStopFailed, setStopFailed] = useState(false);
  const [isWorking, setWorking] = useState(false);
  const working = useRef(false);
  const fields = useRef(new Map<number, RefObject<HTMLInputElement | null>>());
  // Another view of the question may be answering it.
  const isSent = useSentQuestions(runtime, directory).some(
    (sent) => sent.id === request.id && sent.sessionID === sessionID,
  );

  const field = (index: number) => {
    const known = fields.current.get(index) ?? createRef<HTMLInputElement>();
    fields.current.set(index, known);
    return known;
  };
  const emptySecrets = () => {
    for (const [index, { current }] of fields.current) if (current && questions[index]?.secret) current.value = "";
    setAnswers(withoutSecrets);
  };

  /** One reply, rejection or stop at a time. */
  async function run(work: () => Promise<void>): Promise<void> {
    if (working.current || isSent) return;
    working.current = true;
    setWorking(true);
    try {
      await work();
    } finally {
      working.current = false;
      setWorking(false);
    }
  }

  /** Without answers it is a rejection. The card stays until the engine has taken it. */
  async function respond(toSend?: string[][]): Promise<boolean> {
    setReplyError("");
    emptySecrets();
    const arrive = getSentQuestions(runtime).add(directory, request);
    try {
      await respondToQuestion(runtime, directory, sessionID, request, toSend);
      return true;
    } catch (error) {
      setReplyError(requestFailureText(error, translate("shell.answerFailed")));
      return false;
    } finally {
      arrive();
    }
  }

  function focusUnanswered(): void {
    const index = questions.findIndex((_, at) => !hasAnswer(answers, at) && field(at).current);
    if (index >= 0) field(index).current?.focus();
  }

  async function submit(given?: string): Promise<void> {
    const current = given === undefined ? answers : chooseOption(answers, questions, 0, given);
    if (!isConfirmation && !canSubmit(questions, current)) {
      focusUnanswered();
      return;
    }
    const toSend = answersToSend(current, questions, (index) => field(index).current?.value ?? "");
    const level = plan?.protocol === "modern" && given ? planExitModeForLabel(given) : undefined;
    await run(async () => {
      if (level === "manual" && !(await restrict())) return;
      // The agent goes on as soon as it has the answer, so the level is set first. If that fails, it asks at each step.
      if (level === "auto") await applyPermissionLevel(runtime, directory, sessionID, level).catch(() => {});
      const isApproved = await respond(toSend);
      if (isApproved && level) await beginBuilding(runtime, directory, sessionID, level);
      else if (level === "auto") await restrict();
    });
  }

  /** Makes the agent ask before each step. False if that fails: then the plan isn't approved. */
  async function restrict(): Promise<boolean> {
    try {
      await applyPermissionLevel(runtime, directory, sessionID, "manual");
      return true;
    } catch (error) {
      setReplyError(requestFailureText(error, translate("composer.permission.writeFailed")));
      return false;
    }
  }

  async function stop(): Promise<void> {
    await run(async () => {
      emptySecrets();
      setStopFailed(false);
      const release = sendQueue.pauseForOperation(directory, sessionID);
      try {
        await runtime.actions.stop(directory, sessionID);
      } catch {
        // The conversation shows why the stop failed. The card only says that the task may still be running.
        release();
        setStopFailed(true);
      }
    });
  }

  return {
    answers,
    replyError,
    hasStopFailed,
    busy: isWorking || isSent,
    submit,
    reject: () => run(async () => void (await respond())),
    stop,
    focusUnanswered,
    canSubmit: canSubmit(questions, answers),
    field,
    toggle(index: number, label: string) {
      if (working.current || isSent) return;
      const { current } = field(index);
      if (current && questions[index]?.secret && !questions[index]?.multiple) current.value = "";
      setAnswers((last) => chooseOption(last, questions, index, label));
    },
    type(index: number, text: string) {
      setReplyError("");
      setAnswers((last) => typeAnswer(last, questions, index, text));
    },
  };
}

/** Called when the plan has been approved: the next prompts build instead of planning. */
async function beginBuilding(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  level: PermissionLevel,
): Promise<void> {
  writeComposerPrefs(sessionID, resetToBuildIntent(readComposerPrefs(sessionID), level).prefs);
  announceComposerPrefs(sessionID);
  try {
    await refreshTrustState(runtime, directory, sessionID);
  } catch {
    // The plan is approved all the same. The composer shows the engine's level, and sends the chosen one with the next
    // prompt.
  }
}
