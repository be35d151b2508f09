import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { MessageDescriptor } from "../i18n/translate";
import type { EngineRuntime } from "../runtime/core/engineRuntime";
import type { EngineInstance } from "../runtime/store/engineStore";
import { currentWorkspaceDirectory } from "../runtime/workspace/currentWorkspace";
import { getWorkspaceSwitchController } from "../runtime/workspace/switchController";
import { hasQueuedWork, sendQueue } from "../state/sendQueue";
import { type ComposerAttachment, mentionedPaths } from "../thread/models/attachments";
import { hasPlanExitQuestion } from "../thread/models/questions";
import type { SpecAction } from "../thread/models/specAction";
import { getFrameScheduler } from "../util/frames";
import { directorySessionKey } from "../util/ids";
import { sendPageEvent } from "../util/pageEvents";
import { createStore, type Store } from "../util/store";
import type { CloudRequest, ComposerProps } from "./composerProps";
import {
  getDraftAttachments,
  readComposerDraft,
  setDraftAttachments,
  writeComposerDraft,
} from "./drafts/composerDraft";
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

const NOTICE_LIFETIME_MS = 5_000;

type ComposerMenu = "intent" | "model" | "utilities";
export type ComposerNotice = string | MessageDescriptor;

export interface ComposerState {
  readonly text: string;
  /** Rises with each change of the text. */
  readonly revision: number;
  readonly attachments: readonly ComposerAttachment[];
  /** Files chosen from the completion menu that the text still names. */
  readonly mentions: readonly string[];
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
  readonly isSubmitting: boolean;
  /** Files that are being read. */
  readonly pendingIntake: number;
  /** Waits for the cloud control to take it. */
  readonly cloudRequest?: CloudRequest | undefined;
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
  readonly timers: Timers;
  readonly history: ComposerHistory;
  inputs(): ComposerInputs;
  setInputs(inputs: ComposerInputs): void;
  setEditor(editor: ComposerEditorHandle | null): void;
  editor(): ComposerEditorHandle | undefined;
  /** False once the view is gone or the window shows another workspace. */
  isShown(): boolean;
  update(change: Partial<ComposerState>): void;

  /** The user has typed; answers with the revision that this text has. */
  typeText(text: string, caret: number): number;
  setText(text: string, options?: { readonly caret?: number; readonly refinement?: SpecAction | undefined }): void;
  setAttachments(attachments: readonly ComposerAttachment[]): void;
  /** Drops what is being read: it belongs to what has been sent. */
  discardIntake(): void;
  intakeGeneration(): number;
  setPrefs(prefs: ComposerPrefs): void;
  setGoalDraft(enabled: boolean): void;
  /** Tells whether the goal draft was switched since. */
  goalToggles(): number;
  showError(error: ComposerNotice | undefined, options?: { readonly briefly?: boolean }): void;
  showLocalNotice(notice: ComposerNotice | undefined): void;
  focusField(caret?: number): void;
  historyNavigation: HistoryNavigation;

  instance(): EngineInstance | undefined;
  canDispatch(): boolean;
  /** The conversation works, or has prompts waiting. */
  isSessionBusy(sessionID: string): boolean;
  isGoalActive(): boolean;
  isPlanPending(): boolean;
  /** This composer's own submission, or one of another composer of the page. */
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

export function createComposerCore(parts: ComposerCoreParts): ComposerCore {
  const { runtime, directory, sessionID, timers = systemTimers } = parts;
  const frames = getFrameScheduler(timers);
  const stored = readComposerDraft(directory, sessionID);
  const text = stripLegacySpecActionBlock(stored);
  if (text !== stored) writeComposerDraft(directory, sessionID, text);
  const prefs = readComposerPrefs(sessionID);
  seedGlobalDefaultModel(sessionID, prefs);
  const state = createStore<ComposerState>({
    text,
    revision: 0,
    attachments: getDraftAttachments(directory, sessionID),
    mentions: [],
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
  let intakeGeneration = 0;
  let goalToggles = 0;
  let cancelError = () => {};
  let cancelNotice = () => {};

  const update = (change: Partial<ComposerState>) => state.update((current) => ({ ...current, ...change }));

  /** What follows from every change of the text, typed or not. */
  const changeText = (next: string, detail: SpecAction | undefined, change: Partial<ComposerState> = {}) => {
    const { starter, revision } = state.getSnapshot();
    const keepsStarter = starter !== undefined && (next === starter || next.startsWith(`${starter}\n\n`));
    writeComposerDraft(directory, sessionID, next);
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
    owner: directorySessionKey(directory, sessionID),
    timers,
    history: createComposerHistory(directory, timers),
    historyNavigation: IDLE_HISTORY_NAVIGATION,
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
    isShown: () => isMounted && currentWorkspaceDirectory === directory,

    typeText(next, caret) {
      const { mentions, refinement } = state.getSnapshot();
      core.historyNavigation = IDLE_HISTORY_NAVIGATION;
      changeText(next, refinement?.detail, {
        mentions: mentionedPaths(next, mentions),
        completion: detectCompletionTrigger(next, caret),
      });
      return state.getSnapshot().revision;
    },
    setText(next, { caret = next.length, refinement = state.getSnapshot().refinement?.detail } = {}) {
      changeText(next, refinement);
      editor?.setText(next, { selection: { start: caret, end: caret } });
    },
    setAttachments(attachments) {
      setDraftAttachments(directory, sessionID, attachments);
      update({ attachments });
    },
    intakeGeneration: () => intakeGeneration,
    discardIntake() {
      intakeGeneration += 1;
      update({ pendingIntake: 0 });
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
    canDispatch: () => getWorkspaceSwitchController(runtime)?.canDispatch(directory) !== false,
    isSessionBusy(id) {
      if (id === "") return false;
      const status = core.instance()?.statuses[id]?.type ?? "idle";
      const queued = sendQueue.getSnapshot().filter((entry) => entry.directory === directory && entry.sessionID === id);
      return (id === sessionID && inputs.props.busy === true) || status !== "idle" || hasQueuedWork(queued);
    },
    isGoalActive: () => core.instance()?.goals[sessionID]?.status === "active",
    isPlanPending() {
      const instance = core.instance();
      return (
        instance !== undefined && hasPlanExitQuestion(instance.questions[sessionID] ?? [], sessionID, instance.parts)
      );
    },
    isSubmitting: () => state.getSnapshot().isSubmitting || inputs.props.submissionPending === true,

    mount() {
      isMounted = true;
      const flushWhenHidden = () => {
        if (document.hidden) core.history.flush();
      };
      document.addEventListener("visibilitychange", flushWhenHidden);
      return () => {
        isMounted = false;
        intakeGeneration += 1;
        cancelError();
        cancelNotice();
        document.removeEventListener("visibilitychange", flushWhenHidden);
        core.history.flush();
      };
    },
  };
  return core;
}
