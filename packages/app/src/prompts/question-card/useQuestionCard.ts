import type { QuestionRecord } from "@ostrel/protocol/engine";
import { useLayoutEffect, useRef, useState } from "react";
import { applyPermissionLevel, refreshTrustState } from "../../composer/rules/permissionLevels";
import {
  announceComposerPrefs,
  readComposerPrefs,
  resetToBuildIntent,
  writeComposerPrefs,
} from "../../composer/rules/preferences";
import { translate } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { respondToQuestion } from "../../session/questions/ownership";
import { sendQueue } from "../../state/sendQueue";
import type { PlanExitQuestion } from "../../thread/models/planQuestion";
import { planExitModeForLabel } from "../../thread/models/questions";
import type { PermissionLevel } from "../../util/autoTheme";
import { findErrorMessage } from "../../util/engineHttp";
import { answersToSend, type CardAnswers, canSubmit, hasAnswer, NO_ANSWERS, toggleLabel } from "./answers";

type CardFace = "memory" | "plan" | "ordinary";

interface CardErrors {
  readonly plan: string;
  readonly reply: string;
  readonly hasStopFailed: boolean;
  readonly hasMemoryFailed: boolean;
}

const NO_ERRORS: CardErrors = Object.freeze({ plan: "", reply: "", hasStopFailed: false, hasMemoryFailed: false });

export interface QuestionCardInput {
  readonly runtime: EngineRuntime;
  readonly directory: string;
  readonly request: QuestionRecord;
  readonly face: CardFace;
  readonly plan: PlanExitQuestion | undefined;
}

/** Answers of an inline card live as long as the card; secrets never leave their fields. */
export function useQuestionCard({ runtime, directory, request, face, plan }: QuestionCardInput) {
  const { sessionID, questions } = request;
  const [answers, setAnswers] = useState<CardAnswers>(NO_ANSWERS);
  const [errors, setErrors] = useState<CardErrors>(NO_ERRORS);
  const [busy, setBusy] = useState(false);
  const isBusy = useRef(false);
  const fields = useRef(new Map<number, HTMLInputElement>());

  const emptySecrets = () => {
    for (const [index, field] of fields.current) if (questions[index]?.secret) field.value = "";
    setAnswers((last) => ({ ...last, hasSecret: {} }));
  };
  useLayoutEffect(() => {
    const secretFields = fields.current;
    return () => {
      for (const field of secretFields.values()) if (field.type === "password") field.value = "";
    };
  }, []);

  /** One reply, rejection or stop at a time. */
  async function run(work: () => Promise<void>): Promise<void> {
    if (isBusy.current) return;
    isBusy.current = true;
    setBusy(true);
    try {
      await work();
    } finally {
      isBusy.current = false;
      setBusy(false);
    }
  }

  function focusUnanswered(): void {
    const index = questions.findIndex((question, at) => !hasAnswer(question, at, answers) && fields.current.has(at));
    fields.current.get(index)?.focus();
  }

  async function submit(given?: string): Promise<void> {
    if (isBusy.current) return;
    const current: CardAnswers =
      given === undefined ? answers : { ...answers, selected: { ...answers.selected, 0: [given] } };
    if (face === "ordinary" && !canSubmit(questions, current)) {
      focusUnanswered();
      return;
    }
    const toSend = answersToSend(questions, current, (index) => fields.current.get(index)?.value ?? "");
    await run(async () => {
      setErrors((last) => ({ ...NO_ERRORS, hasStopFailed: last.hasStopFailed }));
      try {
        const mode = plan?.protocol === "modern" && given ? planExitModeForLabel(given) : undefined;
        if (mode) await prepareLevel(runtime, directory, sessionID, mode);
        await respondToQuestion(runtime, directory, sessionID, request, toSend);
        if (mode) await beginBuilding(runtime, directory, sessionID, mode);
      } catch (error) {
        const message = findErrorMessage(error) ?? translate("composer.sendFailed");
        setErrors((last) => ({
          ...last,
          plan: face === "plan" ? message : "",
          reply: face === "ordinary" ? message : "",
          hasMemoryFailed: face === "memory",
        }));
      } finally {
        emptySecrets();
      }
    });
  }

  async function reject(): Promise<void> {
    await run(async () => {
      emptySecrets();
      setErrors((last) => ({ ...last, reply: "", plan: "" }));
      try {
        await respondToQuestion(runtime, directory, sessionID, request);
      } catch (error) {
        const message = findErrorMessage(error) ?? translate("composer.sendFailed");
        setErrors((last) => ({ ...last, reply: message, plan: face === "plan" ? message : last.plan }));
      }
    });
  }

  async function stop(): Promise<void> {
    await run(async () => {
      emptySecrets();
      setErrors((last) => ({ ...last, hasStopFailed: false }));
      const release = sendQueue.pauseForOperation(directory, sessionID);
      try {
        await runtime.actions.stop(directory, sessionID);
      } catch {
        // The reason is shown where the conversation shows its errors; here it counts that the task may still run.
        release();
        setErrors((last) => ({ ...last, hasStopFailed: true }));
      }
    });
  }

  return {
    answers,
    errors,
    busy,
    submit,
    reject,
    stop,
    focusUnanswered,
    canSubmit: canSubmit(questions, answers),
    toggle(index: number, label: string) {
      const question = questions[index];
      if (!question) return;
      setAnswers((last) => ({
        ...last,
        selected: { ...last.selected, [index]: toggleLabel(question, last.selected[index] ?? [], label) },
      }));
    },
    type(index: number, text: string) {
      setErrors((last) => ({ ...last, reply: "" }));
      setAnswers((last) => ({ ...last, typed: { ...last.typed, [index]: text } }));
    },
    typeSecret(index: number, isFilled: boolean) {
      setErrors((last) => (last.reply === "" ? last : { ...last, reply: "" }));
      setAnswers((last) => ({ ...last, hasSecret: { ...last.hasSecret, [index]: isFilled } }));
    },
    fieldRef: (index: number) => (field: HTMLInputElement | null) => {
      if (field) fields.current.set(index, field);
      else fields.current.delete(index);
    },
    focusFirstSecret() {
      const index = questions.findIndex(({ secret }) => secret === true);
      fields.current.get(index)?.focus();
    },
  };
}

/**
 * The level holds before the agent begins, or its first steps would still follow the old one. Without "manual" the plan
 * isn't approved: nothing may run more freely than the user said. Without "auto" the agent only asks more often.
 */
async function prepareLevel(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  mode: PermissionLevel,
): Promise<void> {
  try {
    await applyPermissionLevel(runtime, directory, sessionID, mode);
  } catch (error) {
    if (mode === "manual") throw error;
  }
}

/** The plan is approved: the conversation's next prompts build instead of planning. */
async function beginBuilding(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  mode: PermissionLevel,
): Promise<void> {
  writeComposerPrefs(sessionID, resetToBuildIntent(readComposerPrefs(sessionID), mode).prefs);
  announceComposerPrefs(sessionID);
  // The answer has arrived; the level only shows late.
  await refreshTrustState(runtime, directory, sessionID).catch(() => {});
}
