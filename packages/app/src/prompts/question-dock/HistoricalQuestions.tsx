import type { QuestionRecord } from "@ostrel/protocol/engine";
import { ChevronRight } from "lucide-react";
import { createContext, useCallback, useContext, useState, useSyncExternalStore } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime, useRuntimeSelector } from "../../runtime/provider/hooks";
import type { EngineState } from "../../runtime/store/engineStore";
import { isQuestionSuperseded } from "../../thread/models/questions";
import { getSentQuestions, useSentQuestions, withSentQuestions } from "../sentQuestions";
import {
  commitQuestionAnswer,
  getQuestionDraftStore,
  isFullyAnswered,
  type QuestionDraft,
  toggleQuestionOption,
} from "./drafts";
import { type HistoricalPlace, historicalQuestions, type ListedQuestion } from "./listedQuestions";
import { QuestionPanel } from "./QuestionPanel";
import "./QuestionDock.css";

/** By message, the row of the conversation that shows it. */
export const MessageRowOwnersContext = createContext<ReadonlyMap<string, string>>(new Map());

/** Whether the project has any open question. Most have none, and no row needs to look for its own. */
export const OpenQuestionsContext = createContext(true);

export function useHasOpenQuestions(directory: string): boolean {
  const sent = useSentQuestions(useRuntime(), directory);
  const isAnyAsked = useRuntimeSelector(
    ({ instances }) =>
      Object.values(instances[directory]?.questions ?? {}).some((questions = []) => questions.length > 0),
    [directory],
  );
  return isAnyAsked || sent.length > 0;
}

interface HistoricalQuestionListProps extends HistoricalPlace {
  readonly directory: string;
}

/** Questions that the conversation has passed by stay answerable where they were asked. */
function HistoricalQuestionList(props: HistoricalQuestionListProps) {
  const { directory, sessionID, messageID, rowID, deferUnloaded, owners } = props;
  const runtime = useRuntime();
  const drafts = getQuestionDraftStore(runtime);
  useSyncExternalStore(drafts.subscribe, drafts.read);
  const list = useCallback(
    (state: EngineState): readonly ListedQuestion[] => {
      const instance = state.instances[directory];
      const asked = Object.entries(instance?.questions ?? {}).flatMap(([id, questions = []]) =>
        questions.length > 0 ? [[id, questions] as const] : [],
      );
      const sent = getSentQuestions(runtime).of(directory);
      if (asked.length === 0 && sent.length === 0) return [];
      const place = { sessionID, messageID, rowID, deferUnloaded, owners };
      return historicalQuestions(place, instance, withSentQuestions(new Map(asked), sent));
    },
    [runtime, directory, sessionID, messageID, rowID, deferUnloaded, owners],
  );
  // Stands in every row: it renders only when its own questions change.
  useRuntimeSelector((state) => JSON.stringify(list(state)), [list]);
  return list(runtime.store.get()).map(({ request, source }) => (
    <HistoricalQuestion
      key={`${request.sessionID}\0${request.id}`}
      directory={directory}
      request={request}
      source={source}
    />
  ));
}

export interface HistoricalQuestionGateProps extends Omit<HistoricalQuestionListProps, "owners"> {
  readonly readOnly?: boolean | undefined;
}

/** In a row, only the questions of messages that this row shows. */
export function HistoricalQuestionGate({ readOnly = false, ...place }: HistoricalQuestionGateProps) {
  const hasQuestions = useContext(OpenQuestionsContext);
  return hasQuestions && !readOnly ? <OwnedQuestions {...place} /> : null;
}

function OwnedQuestions(place: Omit<HistoricalQuestionListProps, "owners">) {
  const owners = useContext(MessageRowOwnersContext);
  const { messageID, rowID } = place;
  const isForeign = rowID !== undefined && (messageID === undefined || owners.get(messageID) !== rowID);
  return isForeign ? null : <HistoricalQuestionList {...place} owners={owners} />;
}

interface HistoricalQuestionProps {
  readonly directory: string;
  readonly request: QuestionRecord;
  readonly source?: string | undefined;
}

const STATE_CHANGED = "问题状态已变化，请核对后重试";

function HistoricalQuestion({ directory, request, source }: HistoricalQuestionProps) {
  useLocale();
  const runtime = useRuntime();
  const drafts = getQuestionDraftStore(runtime);
  const [isOpen, setIsOpen] = useState(false);
  const { draft } = drafts.entry(directory, request, true);
  const { sessionID, id } = request;
  const update = (next: QuestionDraft) => drafts.update(directory, request, next);
  const fold = () => {
    update({ ...draft, collapsed: true });
    setIsOpen(false);
  };

  function hasChanged(): boolean {
    const instance = runtime.store.get().instances[directory];
    const current = instance?.questions[sessionID]?.find((question) => question.id === id);
    return (
      !current ||
      !isQuestionSuperseded(current, instance) ||
      current.revision !== request.revision ||
      JSON.stringify(current.questions) !== JSON.stringify(request.questions)
    );
  }

  async function send(): Promise<void> {
    if (hasChanged()) {
      update({ ...drafts.entry(directory, request).draft, error: STATE_CHANGED });
      return;
    }
    await drafts.submit(
      directory,
      request,
      (answers) => runtime.actions.replyQuestion(directory, sessionID, request, answers),
      () => {
        const instance = runtime.store.get().instances[directory];
        if (instance?.hydration !== "ready") return undefined;
        return instance.questions[sessionID]?.some((question) => question.id === id) === true;
      },
    );
  }

  return (
    <div className="historical-question" data-testid="historical-question">
      <button
        type="button"
        className="historical-question-toggle"
        aria-expanded={isOpen}
        onClick={() => {
          if (isOpen) {
            fold();
            return;
          }
          update({ ...draft, collapsed: false });
          setIsOpen(true);
        }}
      >
        <span className="cut">{request.questions[0]?.question || translate("conversation.historicalQuestion")}</span>
        <small className="muted">
          {translate(source ? "conversation.historicalChildAnswerable" : "conversation.historicalAnswerable")}
        </small>
        <ChevronRight className="i i-s chev" />
      </button>
      {isOpen && (
        <QuestionPanel
          request={request}
          draft={draft}
          directory={directory}
          source={source}
          historical
          onChange={update}
          onChoose={(label) => {
            const next = toggleQuestionOption(draft, request, label);
            update(request.questions[next.index]?.multiple ? next : commitQuestionAnswer(next));
          }}
          onConfirm={() => {
            const next = isFullyAnswered(draft) ? draft : commitQuestionAnswer(draft);
            update(next);
            if (isFullyAnswered(next)) void send();
          }}
          onSkip={fold}
          onClose={fold}
          onRetry={() => void send()}
        />
      )}
    </div>
  );
}
