import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { makeMessageDescriptor } from "../i18n/translate";
import type { EngineRuntime } from "../runtime/core/engineRuntime";
import type { EngineInstance } from "../runtime/store/engineStore";
import { isWindowAt } from "../runtime/workspace/currentWorkspace";
import { hasQueuedWork, sendQueue } from "../state/sendQueue";
import {
  type ComposerAttachment,
  limitLocalAttachments,
  MAX_COMPOSER_ATTACHMENTS,
  mergeLocalAttachments,
} from "../thread/models/attachments";
import { hasPlanExitQuestion } from "../thread/models/questions";
import type { SpecAction } from "../thread/models/specAction";
import { getFrameScheduler } from "../util/frames";
import { directorySessionKey } from "../util/ids";
import { sendPageEvent } from "../util/pageEvents";
import { createStore, type Store } from "../util/store";
import type { ComposerNotice } from "./composerModel";
import type { CloudRequest, ComposerProps } from "./composerProps";
import {
  carryOver,
  chosenFilesOf,
  getDraftAttachments,
  readStoredAttachments,
  setDraftAttachments,
  writeComposerDraft,
} from "./drafts/composerDraft";
import { returnDraft, takeReturnReason } from "./drafts/returnedDraft";
import { windowDrafts } from "./drafts/windowDrafts";
import { type CompletionTrigger, detectCompletionTrigger } from "./field/completionTrigger";
import type { ComposerEditorHandle } from "./field/editorHandle";
import type { WorkspaceSendFailure } from "./knowledge/bridge";
import {
  type ComposerHistory,
  createComposerHistory,
  type HistoryNavigation,
  IDLE_HISTORY_NAVIGATION,
} from "./rules/history";
import {
  announceComposerPrefs,
  type ComposerPrefs,
  composerDraftKey,
  isSameComposerPrefs,
  readComposerPrefs,
  readGoalDraftFlag,
  seedGlobalDefaultModel,
  writeComposerPrefs,
  writeGoalDraftFlag,
} from "./rules/preferences";
import type { UltraModeState } from "./rules/ultra";
import { type Refinement, restoreRefinementDraft, storeRefinementDraft } from "./spec/refinementDraft";
import { stripLegacySpecActionBlock } from "./spec/specTexts";
import { outbox } from "./submission/outbox";

const NOTICE_LIFETIME_MS = 5_000;
const TOO_MANY_FILES = makeMessageDescriptor("composer.attachmentCountLimit", { n: MAX_COMPOSER_ATTACHMENTS });

type ComposerMenu = "intent" | "model" | "utilities";
export interface ComposerState {
  readonly text: string;
  /** Rises with each change of the text. */
  readonly revision: number;
  readonly attachments: readonly ComposerAttachment[];
  readonly completion: CompletionTrigger | undefined;
  readonly menu: ComposerMenu | undefined;
  readonly prefs: ComposerPrefs;
  /** The next send sets a goal. */
  readonly goalDraft: boolean;
  readonly refinement: Refinement | undefined;
  /** A prompt proposed by a view, as long as the text begins with it. */
  readonly starter: string | undefined;
  readonly error: ComposerNotice | undefined;
  readonly localNotice: ComposerNotice | undefined;
  readonly workspaceFailure: WorkspaceSendFailure | undefined;
  /** A command runs here, or a prompt goes to the cloud. */
  readonly isSubmitting: boolean;
  /** Counts files and folders that are being read. */
  readonly pendingIntake: number;
  /** A prompt for the cloud that the cloud control hasn't handled yet. */
  readonly cloudRequest?: CloudRequest | undefined;
}

/** Files that the user has added, once they are read. */
export interface FileIntake {
  readonly added: readonly ComposerAttachment[];
  /** Why some of them couldn't be taken. */
  readonly problem?: ComposerNotice | undefined;
}

interface SetTextOptions {
  readonly caret?: number;
  readonly refinement?: SpecAction | undefined;
  /** Replace those that the draft has. */
  readonly attachments?: readonly ComposerAttachment[];
}

/** What only a mounted view knows; given anew with each render. */
interface ComposerInputs {
  readonly props: ComposerProps;
  readonly ultra: UltraModeState;
}

/**
 * One conversation's draft while its composer is on show, and a little longer: a submission goes on after the user has
 * moved elsewhere, and ends in storage instead of on the screen.
 */
export interface ComposerCore extends Store<ComposerState> {
  readonly runtime: EngineRuntime;
  readonly directory: string;
  /** Empty for a new conversation. */
  readonly sessionID: string;
  readonly owner: string;
  /**
   * Key of its queue in `outbox.ts`, through which its prompts are sent. Each start of a new conversation has its own.
   */
  readonly outboxKey: string;
  readonly timers: Timers;
  /**
   * Chosen in the completion menu, for any draft of this window and project. A prompt takes those along that it names.
   */
  readonly chosenFiles: Set<string>;
  readonly history: ComposerHistory;
  /** For event handlers. During a render they are still those of the render before. */
  inputs(): ComposerInputs;
  setInputs(inputs: ComposerInputs): void;
  setEditor(editor: ComposerEditorHandle | null): void;
  editor(): ComposerEditorHandle | undefined;
  /** False once the view is gone or the window shows another workspace. */
  isShown(): boolean;
  update(change: Partial<ComposerState>): void;

  /** The user has typed; answers with the revision that this text has. */
  typeText(text: string, caret: number): number;
  /** If an input method is composing a word, this waits until the word is complete, and keeps it. */
  setText(text: string, options?: SetTextOptions): void;
  /** Calls `act` at once, or when the input method has finished its word. */
  whenComposed(act: () => void): void;
  setAttachments(attachments: readonly ComposerAttachment[]): void;
  /** The files join the draft when they are read, unless they were sent before. */
  addIntake(intake: Promise<FileIntake>, options?: { readonly isQuiet?: boolean }): void;
  /** Files that are still being read go along with what is sent. */
  takeIntake(): readonly Promise<FileIntake>[];
  /** The conversation has been created: what stands in the field becomes its draft. */
  moveDraft(sessionID: string): void;
  setPrefs(prefs: ComposerPrefs): void;
  setGoalDraft(enabled: boolean): void;
  /** How often the goal draft was switched: a sent prompt sees by it whether the user has switched it since. */
  goalToggles(): number;
  showError(error: ComposerNotice | undefined, options?: { readonly briefly?: boolean }): void;
  showLocalNotice(notice: ComposerNotice | undefined): void;
  focusField(caret?: number): void;
  historyNavigation: HistoryNavigation;
  /** The recalled prompt becomes the user's text, or is replaced. The draft from before can be recalled, too. */
  endRecall(): void;

  instance(): EngineInstance | undefined;
  /** The conversation works, or has prompts waiting. */
  isSessionBusy(sessionID: string, props?: ComposerProps): boolean;
  isGoalActive(): boolean;
  isPlanPending(): boolean;
  isSubmitting(): boolean;
  /** The view is on the page, until the returned function is called. */
  mount(): () => void;
}

export interface ComposerCoreParts {
  readonly runtime: EngineRuntime;
  readonly directory: string;
  readonly sessionID: string;
  readonly inputs: ComposerInputs;
  readonly timers?: Timers;
}

let newConversations = 0;

export function createComposerCore(parts: ComposerCoreParts): ComposerCore {
  const { runtime, directory, sessionID, timers = systemTimers } = parts;
  const frames = getFrameScheduler(timers);
  const draftPlace = composerDraftKey(directory, sessionID);
  const stored = windowDrafts.open(draftPlace).text;
  const text = stripLegacySpecActionBlock(stored);
  if (text !== stored) writeComposerDraft(directory, sessionID, text);
  const prefs = readComposerPrefs(sessionID);
  seedGlobalDefaultModel(sessionID, prefs);
  const state = createStore<ComposerState>({
    text,
    revision: 0,
    attachments: getDraftAttachments(directory, sessionID),
    completion: undefined,
    menu: undefined,
    prefs,
    goalDraft: readGoalDraftFlag(directory, sessionID),
    refinement: restoreRefinementDraft(directory, sessionID, text),
    starter: undefined,
    error: undefined,
    localNotice: undefined,
    workspaceFailure: undefined,
    isSubmitting: false,
    pendingIntake: 0,
  });
  let { inputs } = parts;
  let editor: ComposerEditorHandle | undefined;
  let isMounted = false;
  let goalToggles = 0;
  /** The value is true for a quiet read: `pendingIntake` doesn't count it. */
  const intakes = new Map<Promise<FileIntake>, boolean>();
  /** The conversation to which the draft belongs. `moveDraft` changes it. */
  let draftSessionID = sessionID;
  let cancelError = () => {};
  let cancelNotice = () => {};

  const owner = directorySessionKey(directory, sessionID);
  if (sessionID === "") newConversations += 1;
  const update = (change: Partial<ComposerState>) => state.update((current) => ({ ...current, ...change }));

  const countIntakes = () => {
    const pendingIntake = [...intakes.values()].filter((isQuiet) => !isQuiet).length;
    if (pendingIntake !== state.getSnapshot().pendingIntake) update({ pendingIntake });
  };

  /** What follows from every change of the text, typed or not. */
  const changeText = (next: string, detail: SpecAction | undefined, change: Partial<ComposerState> = {}) => {
    core.endRecall();
    const { starter, revision } = state.getSnapshot();
    const keepsStarter = starter !== undefined && (next === starter || next.startsWith(`${starter}\n\n`));
    writeComposerDraft(directory, sessionID, next, change.attachments);
    update({
      text: next,
      revision: revision + 1,
      refinement: storeRefinementDraft(directory, sessionID, next, detail),
      starter: keepsStarter ? starter : undefined,
      ...change,
    });
    if (core.isShown()) sendPageEvent("ostrel:composer-starter-draft", { directory, sessionID, text: next });
  };

  const core: ComposerCore = {
    runtime,
    directory,
    sessionID,
    owner,
    outboxKey: sessionID === "" ? `${owner}\0${newConversations}` : owner,
    timers,
    chosenFiles: chosenFilesOf(directory),
    history: createComposerHistory(directory, timers),
    historyNavigation: IDLE_HISTORY_NAVIGATION,
    endRecall() {
      const { index, draft } = core.historyNavigation;
      if (index !== undefined) core.history.append(draft);
      core.historyNavigation = IDLE_HISTORY_NAVIGATION;
    },
    getSnapshot: state.getSnapshot,
    subscribe: state.subscribe,
    update,
    inputs: () => inputs,
    setInputs(next) {
      inputs = next;
    },
    setEditor(next) {
      editor = next ?? undefined;
    },
    editor: () => editor,
    isShown: () => isMounted && isWindowAt(directory),

    typeText(next, caret) {
      changeText(next, state.getSnapshot().refinement?.detail, {
        completion: detectCompletionTrigger(next, caret),
      });
      return state.getSnapshot().revision;
    },
    setText(next, { caret, attachments, refinement = state.getSnapshot().refinement?.detail } = {}) {
      const { text: before } = state.getSnapshot();
      core.whenComposed(() => {
        const text = carryOver(next, before, state.getSnapshot().text);
        const at = caret ?? text.length;
        changeText(text, refinement, attachments && { attachments });
        editor?.setText(text, { selection: { start: at, end: at } });
      });
    },
    whenComposed(act) {
      if (editor) editor.whenComposed(act);
      else act();
    },
    setAttachments(attachments) {
      setDraftAttachments(directory, sessionID, attachments);
      update({ attachments });
    },
    addIntake(intake, { isQuiet = false } = {}) {
      intakes.set(intake, isQuiet);
      countIntakes();
      void intake.then(({ added, problem }) => {
        if (!intakes.delete(intake)) return;
        countIntakes();
        if (added.length === 0 && !problem) return;
        if (isMounted) {
          const merged = mergeLocalAttachments(state.getSnapshot().attachments, added);
          const kept = limitLocalAttachments(merged);
          const notice = kept.length < merged.length ? TOO_MANY_FILES : problem;
          core.setAttachments(kept);
          if (notice) core.showError(notice, { briefly: true });
        } else {
          const draft = { directory, sessionID: draftSessionID, draft: "", filePaths: [] };
          returnDraft({ ...draft, attachments: added, error: problem });
        }
      });
    },
    takeIntake() {
      const taken = [...intakes.keys()];
      intakes.clear();
      countIntakes();
      return taken;
    },
    moveDraft(target) {
      const { text: typed, attachments } = state.getSnapshot();
      draftSessionID = target;
      writeComposerDraft(directory, target, typed, attachments);
      editor?.passOn();
      core.setText("", { attachments: [] });
    },
    setPrefs(next) {
      const { prefs: current } = state.getSnapshot();
      if (isSameComposerPrefs(current, next)) return;
      update({ prefs: next });
      writeComposerPrefs(sessionID, next);
      announceComposerPrefs(sessionID);
    },
    setGoalDraft(enabled) {
      goalToggles += 1;
      update({ goalDraft: enabled });
      writeGoalDraftFlag(directory, sessionID, enabled);
    },
    goalToggles: () => goalToggles,

    showError(error, { briefly = false } = {}) {
      cancelError();
      update({ error });
      if (!briefly) return;
      cancelError = timers.after(NOTICE_LIFETIME_MS, () => {
        if (state.getSnapshot().error === error) update({ error: undefined });
      });
    },
    showLocalNotice(localNotice) {
      cancelNotice();
      update({ localNotice });
      if (localNotice) cancelNotice = timers.after(NOTICE_LIFETIME_MS, () => update({ localNotice: undefined }));
    },
    focusField(caret) {
      const { text: expected } = state.getSnapshot();
      frames.request(() => {
        if (!core.isShown() || !editor) return;
        editor.focus();
        const position = caret ?? expected.length;
        if (editor.getSnapshot().text === expected) editor.setSelection(position, position);
      });
    },

    instance: () => runtime.store.get().instances[directory],
    isSessionBusy(id, props = inputs.props) {
      if (id === "") return false;
      const status = core.instance()?.statuses[id]?.type ?? "idle";
      return (
        (id === sessionID && props.busy === true) ||
        status !== "idle" ||
        hasQueuedWork(sendQueue.entriesOf(directory, id))
      );
    },
    isGoalActive: () => core.instance()?.goals[sessionID]?.status === "active",
    isPlanPending() {
      const instance = core.instance();
      return (
        instance !== undefined && hasPlanExitQuestion(instance.questions[sessionID] ?? [], sessionID, instance.parts)
      );
    },
    isSubmitting: () => state.getSnapshot().isSubmitting || outbox.isBusy(core.outboxKey),

    mount() {
      isMounted = true;
      const showStored = () => {
        const stored = windowDrafts.open(draftPlace).text;
        const refinement = restoreRefinementDraft(directory, sessionID, stored)?.detail;
        if (stored !== state.getSnapshot().text) core.setText(stored, { refinement });
        update({ attachments: getDraftAttachments(directory, sessionID) });
        // A prompt that is sent while they are being read takes them along.
        core.addIntake(
          readStoredAttachments(directory, sessionID).then((added) => ({ added })),
          { isQuiet: true },
        );
      };
      // A draft may have been returned to the storage since the first render, so it is read again.
      const stopWatching = windowDrafts.show(draftPlace, () => core.whenComposed(showStored));
      showStored();
      const { error, workspaceFailure } = takeReturnReason(directory, sessionID) ?? {};
      if (workspaceFailure) update({ workspaceFailure });
      if (error) core.showError(error, { briefly: true });
      const flushWhenHidden = () => {
        if (document.hidden) core.history.flush();
      };
      const leave = () => {
        core.endRecall();
        core.history.flush();
      };
      document.addEventListener("visibilitychange", flushWhenHidden);
      window.addEventListener("pagehide", leave);
      return () => {
        isMounted = false;
        stopWatching();
        cancelError();
        cancelNotice();
        document.removeEventListener("visibilitychange", flushWhenHidden);
        window.removeEventListener("pagehide", leave);
        leave();
      };
    },
  };
  return core;
}
