import {
  EMPTY_LIST,
  EMPTY_RECORD,
  useBatchedRuntimeState,
  useRuntime,
  useRuntimeBoot,
} from "../../runtime/provider/hooks";
import { useOwnedSessionQuestions } from "../../session/questions/ownedQuestions";
import { isInlineAnswerableQuestion, isQuestionSuperseded, isQuestionWaiting } from "../../thread/models/questions";
import { collectPendingPrompts, pendingPromptKey } from "../pendingPrompts";
import { PermissionCard } from "../permission/PermissionCard";
import { useSentQuestions, withSentQuestions } from "../sentQuestions";
import { QuestionCard } from "./QuestionCard";

export interface PendingPromptListProps {
  readonly sessionID: string;
  readonly mode?: "code" | "doc" | undefined;
  readonly directory?: string | undefined;
  /** Ordinary questions stand above the composer, not here. */
  readonly dockQuestions?: boolean | undefined;
}

/** Everything below the conversation that waits for the user. */
export function PendingPromptList(props: PendingPromptListProps) {
  const boot = useRuntimeBoot();
  const { sessionID, mode = "code", directory = boot.directory, dockQuestions = false } = props;
  const runtime = useRuntime();
  const questions = withSentQuestions(
    useOwnedSessionQuestions(runtime, directory),
    useSentQuestions(runtime, directory),
  );
  const instance = useBatchedRuntimeState((state) => state.instances[directory]);
  const parts = instance?.parts ?? EMPTY_RECORD;
  const prompts = collectPendingPrompts({
    rootSessionID: sessionID,
    sessions: instance?.sessions ?? EMPTY_LIST,
    permissions: instance?.permissions ?? EMPTY_RECORD,
    questions,
    parts,
  }).filter(
    ({ kind, request }) =>
      kind === "permission" ||
      !(isQuestionSuperseded(request, instance) || (dockQuestions && isInlineAnswerableQuestion(request, parts))),
  );
  const latest = prompts.findLast(({ kind, request }) => kind === "permission" || isQuestionWaiting(request));
  return prompts.map((prompt) => {
    const key = pendingPromptKey(prompt);
    const shared = { latest: prompt === latest, source: prompt.source, mode, directory, parts };
    return prompt.kind === "permission" ? (
      <PermissionCard key={`${directory}\0${key}`} request={prompt.request} {...shared} />
    ) : (
      // The key holds the questions: if they change, the answers given so far are dropped.
      <QuestionCard key={`${key}\0${JSON.stringify(prompt.request.questions)}`} request={prompt.request} {...shared} />
    );
  });
}
