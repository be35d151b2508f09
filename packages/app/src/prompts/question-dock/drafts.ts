import { createEmitter } from "@ostrel/protocol/collections";
import type { QuestionRecord } from "@ostrel/protocol/engine";
import { requestFailureText } from "../../i18n/requestFailures";
import { type MessageDescriptor, makeMessageDescriptor, translate } from "../../i18n/translate";
import { questionResolutionState } from "../../thread/models/questions";
import { perOwner } from "../../util/store";
import {
  answersToSend,
  chooseOption,
  type GivenAnswers,
  hasAnswer,
  noAnswers,
  typeAnswer,
  withoutAnswer,
} from "../answers";
import { createSentQuestions, getSentQuestions } from "../sentQuestions";
import { clearSecretAnswers, hasSecretAnswer, readSecretAnswer, setSecretAnswer } from "./secretAnswers";

/** Half-given answers. They outlive the views, so that a question may be folded, left and scrolled away. */
export interface QuestionDraft extends GivenAnswers {
  /** The sub-question on show. */
  readonly index: number;
  /** Confirmed or skipped. */
  readonly answered: readonly boolean[];
  readonly collapsed: boolean;
  /** The answers are on their way. */
  readonly pending: boolean;
  readonly error: string | MessageDescriptor;
}

function initialQuestionDraft({ questions }: QuestionRecord): QuestionDraft {
  return {
    index: 0,
    ...noAnswers(questions),
    answered: questions.map(() => false),
    collapsed: false,
    pending: false,
    error: "",
  };
}

// Steps of an answer

export function toggleQuestionOption(draft: QuestionDraft, request: QuestionRecord, label: string): QuestionDraft {
  const { index, answered } = draft;
  const question = request.questions[index];
  if (draft.pending || !question?.options.some((option) => option.label === label)) return draft;
  if (question.secret && !question.multiple) setSecretAnswer(request, index, "");
  const chosen = chooseOption(draft, request.questions, index, label);
  return { ...draft, ...chosen, answered: answered.with(index, false), error: "" };
}

/** The user's own words take the place of a single choice. A secret is held elsewhere. */
export function typeQuestionAnswer(draft: QuestionDraft, request: QuestionRecord, text: string): QuestionDraft {
  const { index, answered } = draft;
  if (request.questions[index]?.secret) setSecretAnswer(request, index, text);
  const typed = typeAnswer(draft, request.questions, index, text);
  return { ...draft, ...typed, answered: answered.with(index, false), error: "" };
}

/** Goes on to the next open sub-question. `skip` leaves this one without an answer. */
export function commitQuestionAnswer(draft: QuestionDraft, skip = false): QuestionDraft {
  if (draft.pending) return draft;
  const { index } = draft;
  if (!skip && !hasAnswer(draft, index)) return draft;
  const cleared = skip ? { ...draft, ...withoutAnswer(draft, index) } : draft;
  const answered = draft.answered.with(index, true);
  const later = answered.findIndex((isAnswered, at) => at > index && !isAnswered);
  const next = later === -1 ? answered.indexOf(false) : later;
  return { ...cleared, answered, index: next === -1 ? index : next, error: "" };
}

function questionDraftAnswers(draft: QuestionDraft, request: QuestionRecord): string[][] {
  return answersToSend(draft, request.questions, (index) => readSecretAnswer(request, index));
}

export function isFullyAnswered({ answered }: QuestionDraft): boolean {
  return answered.length > 0 && answered.every(Boolean);
}

// The store

export interface QuestionDraftEntry {
  readonly key: string;
  readonly directory: string;
  /** As last seen; while the answers are on their way, as it was sent. */
  readonly request: QuestionRecord;
  readonly draft: QuestionDraft;
}

interface StoredEntry extends QuestionDraftEntry {
  request: QuestionRecord;
  draft: QuestionDraft;
  /** The sub-questions as text: when they change, the answers are void. */
  shape: string;
  windowEnded: boolean;
}

export interface QuestionDraftStore {
  /**
   * By conversation, the key of the question above its composer. It stays there until it is answered, so that no other
   * one comes under the user's hands.
   */
  readonly onShow: Map<string, string>;
  /** Rises with each notification. */
  read(): number;
  subscribe(listener: () => void): () => void;
  /** Makes or renews the entry; never notifies, so views may call it while they render. */
  entry(directory: string, request: QuestionRecord, startCollapsed?: boolean): QuestionDraftEntry;
  update(directory: string, request: QuestionRecord, draft: QuestionDraft): void;
  submit(
    directory: string,
    request: QuestionRecord,
    send: (answers: string[][]) => Promise<unknown>,
    /** Returns nothing when that isn't known. */
    stillPending: () => boolean | undefined,
  ): Promise<void>;
}

const MAX_ENTRIES = 128;

function questionDraftKey(directory: string, { sessionID, id }: QuestionRecord): string {
  return JSON.stringify([directory, sessionID, id]);
}

export const getQuestionDraftStore: (runtime: object) => QuestionDraftStore = perOwner((runtime) =>
  createQuestionDraftStore(getSentQuestions(runtime)),
);

export function createQuestionDraftStore(sentQuestions = createSentQuestions()): QuestionDraftStore {
  const entries = new Map<string, StoredEntry>();
  const changes = createEmitter();
  let version = 0;

  function publish(): void {
    version += 1;
    changes.emit();
  }

  function obtain(directory: string, request: QuestionRecord, startCollapsed = false): StoredEntry {
    const key = questionDraftKey(directory, request);
    const windowEnded = questionResolutionState(request).responseWindowEnded;
    const shape = JSON.stringify(request.questions);
    const known = entries.get(key);
    if (!known) {
      if (entries.size >= MAX_ENTRIES) {
        const oldest = [...entries.values()].find(({ draft }) => !draft.pending);
        if (oldest) entries.delete(oldest.key);
      }
      const draft = { ...initialQuestionDraft(request), collapsed: startCollapsed || windowEnded };
      const entry = { key, directory, request, shape, windowEnded, draft };
      entries.set(key, entry);
      return entry;
    }
    if (known.draft.pending) return known;
    if (windowEnded && !known.windowEnded) known.draft = { ...known.draft, collapsed: true };
    if (shape !== known.shape) {
      const { collapsed } = known.draft;
      known.draft = {
        ...initialQuestionDraft(request),
        collapsed,
        error: makeMessageDescriptor("shell.questionUpdated"),
      };
    } else {
      known.draft = withoutLostSecrets(known.draft, request);
    }
    known.shape = shape;
    known.request = request;
    known.windowEnded = windowEnded;
    return known;
  }

  return {
    onShow: new Map(),
    read: () => version,
    subscribe: changes.on,
    entry: obtain,

    update(directory, request, next) {
      const entry = obtain(directory, request);
      if (entry.draft.pending) entry.draft = { ...entry.draft, collapsed: next.collapsed };
      else entry.draft = next.collapsed ? dropSecrets(next, request) : withoutSecretTexts(next, request);
      publish();
    },

    async submit(directory, request, send, stillPending) {
      const entry = obtain(directory, request);
      if (entry.draft.pending || !isFullyAnswered(entry.draft)) return;
      const sent = entry.request;
      const answers = questionDraftAnswers(entry.draft, sent);
      const { answered } = entry.draft;
      // While the answers are on their way, all pages stay confirmed. Only the secrets have been removed from the
      // draft.
      entry.draft = { ...dropSecrets(entry.draft, sent), answered, pending: true, error: "" };
      const end = sentQuestions.add(directory, sent);
      publish();
      try {
        await send(answers);
        entries.delete(entry.key);
      } catch (error) {
        if (stillPending() === false) entries.delete(entry.key);
        else {
          const message = requestFailureText(error, translate("shell.answerFailed"));
          entry.draft = { ...dropSecrets(entry.draft, sent), error: message };
        }
      } finally {
        clearSecretAnswers(sent);
        entry.draft = { ...entry.draft, pending: false };
        end();
        publish();
      }
    },
  };
}

function hasSecrets({ questions }: QuestionRecord): boolean {
  return questions.some(({ secret }) => secret === true);
}

function withoutSecretTexts(draft: QuestionDraft, request: QuestionRecord): QuestionDraft {
  if (!hasSecrets(request)) return draft;
  return { ...draft, custom: draft.custom.map((text, index) => (request.questions[index]?.secret ? "" : text)) };
}

/** Forgets the held secrets; the user must enter them again. */
function dropSecrets(draft: QuestionDraft, request: QuestionRecord): QuestionDraft {
  if (!hasSecrets(request)) return draft;
  clearSecretAnswers(request);
  const answered = draft.answered.map((isAnswered, index) => isAnswered && request.questions[index]?.secret !== true);
  return { ...withoutSecretTexts(draft, request), answered, hasSecret: draft.hasSecret.map(() => false) };
}

/** Another view of the same question may have cleared the secret that this draft still counts on. */
function withoutLostSecrets(draft: QuestionDraft, request: QuestionRecord): QuestionDraft {
  const { hasSecret } = draft;
  const isLost = (index: number) => hasSecret[index] === true && !hasSecretAnswer(request, index);
  if (!hasSecret.some((_, index) => isLost(index))) return draft;
  return {
    ...draft,
    hasSecret: hasSecret.map((isHeld, index) => isHeld && !isLost(index)),
    answered: draft.answered.map(
      (isAnswered, index) => isAnswered && !(isLost(index) && (draft.selected[index] ?? []).length === 0),
    ),
  };
}
