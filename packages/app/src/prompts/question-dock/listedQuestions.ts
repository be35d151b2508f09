import type { QuestionRecord } from "@ostrel/protocol/engine";
import type { EngineInstance } from "../../runtime/store/engineStore";
import { isInlineAnswerableQuestion, isQuestionSuperseded } from "../../thread/models/questions";
import { collectPendingPrompts } from "../pendingPrompts";
import type { QuestionsBySession } from "../sentQuestions";

/** Which questions stand above the composer, and which at their old place in the conversation. */

export interface ListedQuestion {
  readonly request: QuestionRecord;
  /** Which subagent asks. */
  readonly source: string | undefined;
}

function questionsOfTree(
  rootSessionID: string,
  instance: EngineInstance | undefined,
  questions: QuestionsBySession,
): readonly ListedQuestion[] {
  const prompts = collectPendingPrompts({
    rootSessionID,
    sessions: instance?.sessions ?? [],
    permissions: {},
    questions,
    parts: instance?.parts ?? {},
  });
  return prompts.flatMap((prompt) =>
    prompt.kind === "question" ? [{ request: prompt.request, source: prompt.source?.description }] : [],
  );
}

export function dockQuestions(
  sessionID: string,
  instance: EngineInstance | undefined,
  questions: QuestionsBySession,
): readonly ListedQuestion[] {
  return questionsOfTree(sessionID, instance, questions).filter(
    ({ request }) =>
      isInlineAnswerableQuestion(request, instance?.parts ?? {}) && !isQuestionSuperseded(request, instance),
  );
}

export interface HistoricalPlace {
  readonly sessionID: string;
  /** The message of a row; without one the place after all rows. */
  readonly messageID?: string | undefined;
  readonly rowID?: string | undefined;
  /** Older messages may still come: their questions wait for them. */
  readonly deferUnloaded?: boolean | undefined;
  /** By message, the row that shows it. */
  readonly owners?: ReadonlyMap<string, string> | undefined;
}

export function historicalQuestions(
  place: HistoricalPlace,
  instance: EngineInstance | undefined,
  questions: QuestionsBySession,
): readonly ListedQuestion[] {
  const { sessionID, messageID, rowID, owners, deferUnloaded = false } = place;
  const listed =
    messageID === undefined
      ? questionsOfTree(sessionID, instance, questions).filter(({ request }) => {
          const asked = request.tool?.messageID;
          if (request.sessionID !== sessionID || asked === undefined) return true;
          const isLoaded = instance?.messages[sessionID]?.some(({ id }) => id === asked) === true;
          return !deferUnloaded && !owners?.has(asked) && !isLoaded;
        })
      : (questions.get(sessionID) ?? [])
          .filter(({ tool }) => tool?.messageID === messageID && (!owners || owners.get(messageID) === rowID))
          .map((request) => ({ request, source: undefined }));
  return listed.filter(({ request }) => isQuestionSuperseded(request, instance));
}
