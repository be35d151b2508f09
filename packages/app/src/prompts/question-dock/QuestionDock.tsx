import { type ReactNode, useCallback, useEffect, useLayoutEffect, useState, useSyncExternalStore } from "react";
import { hasComposerDraft } from "../../composer/drafts/composerDraft";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useBatchedRuntimeState, useRuntime, useRuntimeSelector } from "../../runtime/provider/hooks";
import { isAtWork } from "../../session/lists/overviewEvents";
import { clearPendingPromptFocus, usePendingPromptFocus } from "../../session/questions/focus";
import {
  collectOwnedSessionQuestions,
  respondToQuestion,
  useOwnedSessionQuestions,
} from "../../session/questions/ownedQuestions";
import { sendQueue } from "../../state/sendQueue";
import { hasAnswerDeadline, isBlockingQuestion, questionResolutionState } from "../../thread/models/questions";
import { Select } from "../../ui/Choice";
import { StateMark } from "../../ui/StateMark";
import { useSameWhileEqual } from "../../ui/useKeyed";
import { findDockPanel, focusComposer, isTypedInComposer, useTurnEnd } from "../focus";
import { useSentQuestions, withSentQuestions } from "../sentQuestions";
import { type DeadlineCheckState, getQuestionActivityReporter, watchQuestionDeadline } from "./deadlines";
import {
  commitQuestionAnswer,
  getQuestionDraftStore,
  isFullyAnswered,
  type QuestionDraft,
  type QuestionDraftEntry,
  toggleQuestionOption,
} from "./drafts";
import { dockQuestions, type ListedQuestion } from "./listedQuestions";
import { QuestionPanel } from "./QuestionPanel";
import "../composerColumn.css";
import "./QuestionDock.css";

export interface QuestionDockProps {
  readonly directory: string;
  readonly sessionID: string;
  /** The composer: a question that the agent waits for takes its place. */
  readonly children: ReactNode;
}

interface DockItem extends QuestionDraftEntry {
  readonly source: string | undefined;
}

interface StopState {
  readonly key: string;
  readonly pending: boolean;
  readonly hasFailed?: boolean;
}

/** What the agent asks, directly above the composer. */
export function QuestionDock({ directory, sessionID, children }: QuestionDockProps) {
  useLocale();
  const listed = useListedQuestions(directory, sessionID);
  const checkState = useDeadlineWatches(directory, listed);
  const dock = useDock(directory, sessionID, listed);
  const { items, current } = dock;
  useTurnEnd(useRuntimeSelector((state) => isAtWork(state.instances[directory]?.statuses[sessionID])));
  const { cover, showComposer } = useComposerCover(
    directory,
    sessionID,
    current !== undefined &&
      !hasAnswerDeadline(current.request) &&
      !questionResolutionState(current.request).responseWindowEnded,
  );
  return (
    <>
      {items.length > 0 && (
        <div
          className="question-dock composer-column"
          data-testid="question-dock"
          data-blocking={current ? !hasAnswerDeadline(current.request) : undefined}
        >
          {listed.some(({ request }) => isBlockingQuestion(request)) && (
            <span className="sr" role="status">
              {translate("task.lifecycle.waiting-question")}
            </span>
          )}
          {items.length > 1 && <Picker items={items} current={current} onPick={dock.reopen} />}
          {current ? <CurrentPanel item={current} directory={directory} dock={dock} /> : <Reopen dock={dock} />}
          {checkState && (
            <p className="question-timing muted" role="status">
              {translate(CHECK_KEYS[checkState])}
            </p>
          )}
        </div>
      )}
      <div className={cover && "question-covered-composer"} inert={cover === "seen"} onInputCapture={showComposer}>
        {children}
      </div>
    </>
  );
}

/** A prompt that is begun so soon after a question has come was begun before the question could be read. */
const UNREAD_MS = 1_000;

/**
 * A question covers the composer and gets its focus. If a prompt has been begun there, both stay on show: the rest of its
 * words, or the next prompt, would answer the question. So would the first word of someone who hasn't read the question
 * yet: while it is "new", the composer keeps the focus, and `showComposer` brings it back with the first letter.
 */
function useComposerCover(directory: string, sessionID: string, isWanted: boolean) {
  const [cover, setCover] = useState<"new" | "seen">();
  const showComposer = useCallback(() => setCover(undefined), []);
  useLayoutEffect(() => {
    if (!isWanted) return;
    const isBegun = () => hasComposerDraft(directory, sessionID) || isTypedInComposer();
    if (!isBegun()) setCover("new");
    const timer = setTimeout(() => setCover((cover) => (cover && !isBegun() ? "seen" : undefined)), UNREAD_MS);
    return () => {
      clearTimeout(timer);
      showComposer();
      queueMicrotask(() => focusComposer(true));
    };
  }, [directory, sessionID, isWanted, showComposer]);
  useLayoutEffect(() => {
    if (cover === "seen") focusComposer();
  }, [cover]);
  return { cover, showComposer };
}

const CHECK_KEYS = {
  checking: "conversation.questionChecking",
  failed: "conversation.questionCheckFailed",
  checked: "conversation.questionCheckWaiting",
} as const;

/** Gives the same list until something in it changes. */
function useListedQuestions(directory: string, sessionID: string): readonly ListedQuestion[] {
  const runtime = useRuntime();
  const drafts = getQuestionDraftStore(runtime);
  useSyncExternalStore(drafts.subscribe, drafts.read);
  const owned = useOwnedSessionQuestions(runtime, directory);
  const instance = useBatchedRuntimeState((state) => state.instances[directory]);
  const sent = useSentQuestions(runtime, directory);
  return useSameWhileEqual(dockQuestions(sessionID, instance, withSentQuestions(owned, sent)));
}

function useDeadlineWatches(directory: string, listed: readonly ListedQuestion[]): DeadlineCheckState | undefined {
  const runtime = useRuntime();
  const [checkState, setCheckState] = useState<DeadlineCheckState>();
  useEffect(() => {
    setCheckState(undefined);
    const stops = listed.map(({ request }) => watchQuestionDeadline(runtime, directory, request, setCheckState));
    return () => {
      for (const stop of stops) stop();
    };
  }, [runtime, directory, listed]);
  return checkState;
}

type Dock = ReturnType<typeof useDock>;

function useDock(directory: string, rootSessionID: string, listed: readonly ListedQuestion[]) {
  const runtime = useRuntime();
  const drafts = getQuestionDraftStore(runtime);
  const activity = getQuestionActivityReporter(runtime);
  const [stopState, setStopState] = useState<StopState>();
  const items: readonly DockItem[] = listed.map(({ request, source }) => ({
    ...drafts.entry(directory, request),
    source,
  }));
  const unfolded = items.filter(({ draft }) => !draft.collapsed);
  const selectedKey = drafts.onShow.get(rootSessionID);
  const current = unfolded.find(({ key }) => key === selectedKey) ?? unfolded[0];
  if (current) drafts.onShow.set(rootSessionID, current.key);

  const reopen = useCallback(
    ({ key, request }: Pick<DockItem, "key" | "request">) => {
      drafts.onShow.set(rootSessionID, key);
      drafts.update(directory, request, { ...drafts.entry(directory, request).draft, collapsed: false });
    },
    [drafts, directory, rootSessionID],
  );
  const focus = usePendingPromptFocus(runtime);
  useEffect(() => {
    if (focus?.directory !== directory) return;
    const wanted = listed.find(
      ({ request }) => request.id === focus.requestID && request.sessionID === focus.sessionID,
    );
    if (!wanted) return;
    reopen(drafts.entry(directory, wanted.request));
    clearPendingPromptFocus(runtime, focus);
  }, [focus, directory, listed, drafts, reopen, runtime]);

  async function send({ request }: DockItem): Promise<void> {
    const { id, sessionID } = request;
    await drafts.submit(
      directory,
      request,
      (answers) => respondToQuestion(runtime, directory, sessionID, request, answers),
      () => {
        if (runtime.store.get().instances[directory]?.hydration !== "ready") return undefined;
        const owned = collectOwnedSessionQuestions(runtime, directory).get(sessionID);
        return owned?.some((question) => question.id === id) === true;
      },
    );
  }

  function update({ request }: DockItem, draft: QuestionDraft): void {
    drafts.update(directory, request, draft);
    void activity.report(directory, request);
  }

  /** Confirms the page; the last one sends. */
  function advance(item: DockItem, draft: QuestionDraft, skip = false): void {
    if (draft.pending) return;
    const next = commitQuestionAnswer(draft, skip);
    update(item, next);
    if (isFullyAnswered(next)) void send(item);
  }

  async function stop({ key, request }: DockItem): Promise<void> {
    if (stopState?.key === key && stopState.pending) return;
    const release = sendQueue.pauseForOperation(directory, request.sessionID);
    setStopState({ key, pending: true });
    try {
      await runtime.actions.stop(directory, request.sessionID);
      setStopState(undefined);
    } catch {
      // The conversation shows why the stop failed. The card only says that the task may still be running.
      release();
      setStopState({ key, pending: false, hasFailed: true });
    }
  }

  return {
    items,
    current,
    selectedKey,
    reopen,
    send,
    update,
    advance,
    stop,
    stopStateOf: (key: string) => (stopState?.key === key ? stopState : undefined),
    reportActivity: ({ request }: DockItem) => void activity.report(directory, request),
  };
}

interface CurrentPanelProps {
  readonly item: DockItem;
  readonly directory: string;
  readonly dock: Dock;
}

function CurrentPanel({ item, directory, dock }: CurrentPanelProps) {
  const { request, draft, key, source } = item;
  const stopState = dock.stopStateOf(key);
  return (
    <QuestionPanel
      key={key}
      request={request}
      draft={draft}
      directory={directory}
      source={source}
      onChange={(next) => dock.update(item, next)}
      onChoose={(label) => {
        const next = toggleQuestionOption(draft, request, label);
        if (request.questions[next.index]?.multiple) dock.update(item, next);
        else dock.advance(item, next);
      }}
      onConfirm={() => dock.advance(item, draft)}
      onSkip={() => {
        if (request.status === "timed-out") dock.update(item, { ...draft, collapsed: true });
        else dock.advance(item, draft, true);
      }}
      onClose={() => dock.update(item, { ...draft, collapsed: true })}
      onRetry={() => void dock.send(item)}
      onActive={() => dock.reportActivity(item)}
      onStop={isBlockingQuestion(request) ? () => void dock.stop(item) : undefined}
      stopping={stopState?.pending}
      stopError={stopState?.hasFailed ? translate("composer.stopFailed") : undefined}
    />
  );
}

function Picker(props: {
  readonly items: readonly DockItem[];
  readonly current: DockItem | undefined;
  readonly onPick: (item: DockItem) => void;
}) {
  const { items, current, onPick } = props;
  const options = items.map(({ key, request, source }) => {
    const name = request.questions[0]?.header || translate("conversation.question");
    return { value: key, label: source ? `${source} · ${name}` : name };
  });
  return (
    <div className="question-picker">
      <span className="muted">{translate("conversation.pendingQuestions")}</span>
      <Select
        label={translate("conversation.switchQuestion")}
        value={current?.key ?? ""}
        options={[{ value: "", label: translate("conversation.chooseQuestion"), disabled: true }, ...options]}
        onChange={(key) => {
          const item = items.find((each) => each.key === key);
          if (item) onPick(item);
        }}
      />
    </div>
  );
}

function Reopen({ dock: { items, selectedKey, reopen } }: { readonly dock: Dock }) {
  const item = items.find(({ key }) => key === selectedKey) ?? items[0];
  if (!item) return null;
  const isExpired = items.some(({ request }) => {
    const { responseWindowEnded, unresolved } = questionResolutionState(request);
    return responseWindowEnded && unresolved;
  });
  return (
    <button
      type="button"
      className="question-reopen"
      data-testid="question-reopen"
      onClick={() => {
        reopen(item);
        queueMicrotask(() => findDockPanel()?.focus());
      }}
    >
      <StateMark state="asking" />
      <span className="cut">
        {items.length > 1
          ? translate("conversation.questionGroups", { n: items.length })
          : item.request.questions[0]?.question}
        {isExpired && translate("conversation.questionExpired")}
      </span>
    </button>
  );
}
