import { describeRequestFailure } from "../../i18n/requestFailures";
import { sendQueue } from "../../state/sendQueue";
import { loadSettings, onSettingsChange, updateSettings } from "../../state/settings";
import { directorySessionKey } from "../../util/ids";
import { onPageEvent } from "../../util/pageEvents";
import { createRetryTimer } from "../../util/retryTimer";
import { PERMISSION_LEVELS, type PermissionLevel } from "../../util/settingsCore";
import { createStore, type Store } from "../../util/store";
import type { ComposerCore } from "../composerCore";
import type { ComposerProps } from "../composerProps";
import { isSessionOwnershipBlocked } from "../queue/sessionDriver";
import {
  applyPermissionLevel,
  levelFromTrustState,
  type RunMode,
  readRootTrustState,
  refreshTrustState,
  type TrustState,
} from "../rules/permissionLevels";
import { type PermissionSync, permissionSyncState, reconcilePermissionLevel } from "../rules/permissionSync";
import { runModeEntry } from "../rules/preferences";

interface SyncRecord {
  readonly applying: boolean;
  /** The engine's level has been read. */
  readonly isRead: boolean;
  /** The level that the engine has last confirmed; "read" when it was only read, not set. */
  readonly applied: PermissionLevel | "read" | undefined;
  readonly syncFailed: boolean;
  readonly error: string | undefined;
  /** The dialog that asks before trust mode is on, with the error of the last try. */
  readonly trustDialog: { readonly error?: string | undefined } | undefined;
  /** The level of new conversations, from the settings. */
  readonly defaultLevel: PermissionLevel;
}

export interface PermissionView extends SyncRecord {
  readonly runLevel: PermissionLevel;
  readonly entry: RunMode;
  /** The conversation's level isn't known yet. */
  readonly isUnknown: boolean;
  readonly sync: PermissionSync;
  readonly isBlocked: boolean;
  readonly isSendBlocked: boolean;
}

interface ChooseLevelOptions {
  readonly persistGlobal?: boolean;
  readonly closeMenu?: boolean;
  readonly surfaceError?: boolean;
}

type ChooseLevelResult = { readonly kind: "stale" | "success" } | { readonly kind: "error"; readonly error: string };

/**
 * Keeps the level that the composer shows in step with the engine. Nothing can be sent until the engine has confirmed
 * the level that the user sees.
 */
export interface LevelControl extends Store<SyncRecord> {
  view(props?: ComposerProps): PermissionView;
  runLevel(): PermissionLevel;
  /** The engine's level while a plan is made. */
  levelUnderPlan(): PermissionLevel;
  /** Reads the conversation's level and applies the wanted one, if what decides it has changed. */
  reconcile(): void;
  retry(): void;
  choose(level: PermissionLevel, options?: ChooseLevelOptions): Promise<ChooseLevelResult>;
  /** Stores the level of new conversations, and of all that have none of their own. */
  storeDefaultLevel(level: PermissionLevel): void;
  /** The user has agreed to trust mode here before. */
  isTrustAgreed(): boolean;
  /** Asks before trust mode is on; without a dialog it closes. */
  showTrustDialog(dialog: SyncRecord["trustDialog"]): void;
  /** No level is reconciled until the choice is made: only then do the preferences agree with it. */
  holdReconciliation<T>(choice: () => Promise<T>): Promise<T>;
  /** Resolves when the choice under way is made or has failed. */
  whenChosen(): Promise<unknown> | undefined;
  clearError(): void;
  mount(): () => void;
}

/**
 * Functions that end the pause of a conversation's queue. One may be left for the next composer of the conversation.
 */
const heldQueues = new Map<string, () => void>();

function readDefaultLevel(): PermissionLevel {
  return loadSettings().composerPermissionLevel ?? "manual";
}

export function createLevelControl(core: ComposerCore): LevelControl {
  const { runtime, directory, sessionID } = core;
  const hasSession = sessionID !== "";
  const state = createStore<SyncRecord>({
    applying: hasSession,
    isRead: false,
    applied: undefined,
    syncFailed: false,
    error: undefined,
    trustDialog: undefined,
    defaultLevel: readDefaultLevel(),
  });
  const update = (change: Partial<SyncRecord>) => state.update((current) => ({ ...current, ...change }));
  let generation = 0;
  let reconciledFor: string | undefined;
  const reads = createRetryTimer(core.timers);
  /** Choices under way, and the last one of them. */
  let choices = 0;
  let lastChoice: Promise<unknown> | undefined;
  /** The view is gone. A level that can't be read then isn't set later: the next view may have another. */
  let hasEnded = false;

  const trustState = (): TrustState | undefined => {
    const instance = core.instance();
    return instance && readRootTrustState(instance.sessions, instance.autoModes, sessionID);
  };
  const engineLevel = (): PermissionLevel => {
    const trust = trustState();
    const autoActive = trust?.autoActive ?? core.instance()?.autoModes[sessionID]?.active === true;
    return levelFromTrustState(trust?.active === true, autoActive);
  };
  const isReadOnly = () => core.inputs().props.readOnly === true;
  const isChild = () => {
    const root = trustState();
    return hasSession && root !== undefined && root.rootID !== sessionID;
  };
  const levelUnderPlan = (): PermissionLevel => (core.getSnapshot().prefs.planAutoApproval ? "auto" : "manual");
  /** With `undefined` the engine's level stays as it is. */
  const desiredLevel = (): PermissionLevel | undefined => {
    const { executionIntent, workflowPermission } = core.getSnapshot().prefs;
    if (isChild()) return undefined;
    // An approval sets its level before it is sent: one that was cut off has left it behind.
    if (executionIntent === "plan") return levelUnderPlan();
    if (workflowPermission) return workflowPermission;
    const { defaultLevel } = state.getSnapshot();
    // Trust mode is agreed to for one conversation: as the default it doesn't spread to others that exist.
    const isAgreed = !hasSession || defaultLevel !== "trust" || trustState()?.optIn === true;
    return isAgreed ? defaultLevel : undefined;
  };
  const isSessionReady = () => {
    const instance = core.instance();
    return instance?.hydrated[sessionID] === true && instance.sessions.some(({ id }) => id === sessionID);
  };
  const runLevel = () =>
    hasSession ? engineLevel() : (core.getSnapshot().prefs.workflowPermission ?? state.getSnapshot().defaultLevel);

  /** What is under way or planned counts no longer: it would bring the level from before back. */
  const begin = () => {
    reads.reset();
    generation += 1;
    return generation;
  };
  const isCurrent = (mine: number) => () =>
    generation === mine && !isSessionOwnershipBlocked(runtime, directory, sessionID);
  const read = () => refreshTrustState(runtime, directory, sessionID);

  const queueKey = directorySessionKey(directory, sessionID);
  const releaseQueue = () => {
    heldQueues.get(queueKey)?.();
    heldQueues.delete(queueKey);
  };
  /**
   * Before the engine gets a stricter level, the queue is paused: waiting prompts go on only under the confirmed level.
   */
  const apply = async (level: PermissionLevel, current: () => boolean) => {
    const isStricter = PERMISSION_LEVELS.indexOf(level) < PERMISSION_LEVELS.indexOf(engineLevel());
    if (isStricter && !heldQueues.has(queueKey)) {
      heldQueues.set(queueKey, sendQueue.pauseForOperation(directory, sessionID));
    }
    await applyPermissionLevel(runtime, directory, sessionID, level, { isCurrent: current });
    releaseQueue();
  };
  const confirm = (applied: SyncRecord["applied"]) => {
    releaseQueue();
    update({ applying: false, isRead: true, applied, syncFailed: false, error: undefined });
  };

  const runReconciliation = async (mine: number) => {
    const desired = desiredLevel();
    const current = isCurrent(mine);
    const result = await reconcilePermissionLevel({
      desired,
      read,
      apply: (level) => apply(level, current),
      isCurrent: current,
    });
    if (generation !== mine) return;
    if (result.kind === "stale") {
      // Another client drives the conversation. When this one may again, the reconciliation starts anew.
      reconciledFor = undefined;
      update({ applying: false });
    } else if (result.kind === "ready") {
      confirm(desired ?? "read");
    } else {
      const isRead = result.phase === "permission-write" && (await read().then(Boolean, () => false));
      if (generation !== mine) return;
      const error = describeRequestFailure(result.error, result.phase);
      update({ applying: false, isRead, applied: undefined, syncFailed: true, error });
      if (!isRead && !hasEnded) reads.plan(() => void runReconciliation(mine));
    }
  };

  const storeDefaultLevel = (level: PermissionLevel) => {
    const { composerPermissionLevel } = updateSettings(undefined, { composerPermissionLevel: level });
    update({ defaultLevel: composerPermissionLevel ?? level });
  };

  const control: LevelControl = {
    getSnapshot: state.getSnapshot,
    subscribe: state.subscribe,
    runLevel,
    levelUnderPlan,

    view({ readOnly = false } = core.inputs().props) {
      const record = state.getSnapshot();
      const isUnknown = hasSession && !record.isRead;
      const sync = permissionSyncState({
        applying: !readOnly && (record.applying || (isUnknown && !record.syncFailed)),
        sessionPending: !readOnly && hasSession && !isSessionReady(),
        syncFailed: record.syncFailed,
        pendingPlanExit: core.isPlanPending(),
      });
      const desired = desiredLevel();
      const isUnconfirmed = hasSession && desired !== undefined && record.applied !== desired;
      const level = runLevel();
      return {
        ...record,
        runLevel: level,
        entry: runModeEntry(core.getSnapshot().prefs.executionIntent, level),
        isUnknown,
        sync,
        isBlocked: readOnly || sync.selectorBlocked,
        isSendBlocked: sync.sendBlocked || isUnconfirmed,
      };
    },

    reconcile() {
      if (choices > 0) return;
      const isReady = isSessionReady();
      const isBlocked = isSessionOwnershipBlocked(runtime, directory, sessionID);
      const desired = desiredLevel();
      const key = JSON.stringify([desired, isChild(), isReady, isReadOnly(), isBlocked]);
      if (key === reconciledFor) return;
      const isFirst = reconciledFor === undefined;
      reconciledFor = key;
      // What the user has just chosen is confirmed already.
      const { applied, applying } = state.getSnapshot();
      const isSettled = !applying && applied !== undefined && (desired === undefined || applied === desired);
      if (isSettled && !isFirst && isReady && !isBlocked && !isReadOnly()) return;
      const mine = begin();
      const idle = { syncFailed: false, error: undefined, isRead: false, applied: undefined, trustDialog: undefined };
      if (!hasSession || isReadOnly()) return update({ ...idle, applying: false });
      update({ ...idle, applying: true });
      if (isReady && !isBlocked) void runReconciliation(mine);
    },
    retry() {
      reconciledFor = undefined;
      update({ applied: undefined, syncFailed: false });
      control.reconcile();
    },

    async choose(level, { persistGlobal = true, closeMenu = true, surfaceError = true } = {}) {
      if (isReadOnly() || (hasSession && isSessionOwnershipBlocked(runtime, directory, sessionID))) {
        return { kind: "stale" };
      }
      if (closeMenu) core.update({ menu: undefined });
      if (!hasSession) {
        if (persistGlobal) storeDefaultLevel(level);
        return { kind: "success" };
      }
      const mine = begin();
      const current = isCurrent(mine);
      const succeed = (): ChooseLevelResult => {
        confirm(level);
        if (persistGlobal) storeDefaultLevel(level);
        return { kind: "success" };
      };
      update({ applying: true, syncFailed: false, error: undefined });
      const isStricter = runLevel() === "trust" ? level !== "trust" : level === "manual" && persistGlobal;
      if (isStricter) {
        // A stricter level counts at once, even if the request to the engine fails.
        core.setPrefs({ ...core.getSnapshot().prefs, workflowPermission: level });
        if (persistGlobal) storeDefaultLevel(level);
      }
      try {
        await apply(level, current);
        return current() ? succeed() : { kind: "stale" };
      } catch (applyError) {
        if (!current()) return { kind: "stale" };
        const reread = await read().then(
          (value) => ({ value }),
          (error: unknown) => ({ error }),
        );
        if (!current()) return { kind: "stale" };
        const actual =
          "value" in reread ? levelFromTrustState(reread.value.active, reread.value.autoActive) : undefined;
        if (actual === level) return succeed();
        const error =
          "error" in reread
            ? describeRequestFailure(reread.error, "permission-read")
            : describeRequestFailure(applyError, "permission-write");
        const desired = desiredLevel();
        const isAsDesired = actual !== undefined && actual === desired;
        const syncFailed = actual === undefined || (desired !== undefined && actual !== desired);
        if (!syncFailed) releaseQueue();
        update({
          applying: false,
          isRead: actual !== undefined,
          applied: isAsDesired ? actual : undefined,
          syncFailed,
          error: surfaceError || actual === undefined ? error : undefined,
        });
        if (actual === undefined) reads.plan(() => void runReconciliation(mine));
        return { kind: "error", error };
      }
    },

    storeDefaultLevel,
    isTrustAgreed: () => (hasSession ? trustState()?.optIn === true : state.getSnapshot().defaultLevel === "trust"),
    showTrustDialog: (trustDialog) => update({ trustDialog }),
    holdReconciliation(choice) {
      choices += 1;
      const made = choice().finally(() => {
        choices -= 1;
        control.reconcile();
      });
      lastChoice = made.catch(() => {}); // the caller gets the failure through `made`
      return made;
    },
    whenChosen: () => (choices > 0 ? lastChoice : undefined),
    clearError: () => update({ error: undefined }),

    mount() {
      hasEnded = false;
      const stops = [
        runtime.store.subscribe(control.reconcile),
        core.subscribe(control.reconcile),
        onPageEvent("ostrel:session-ownership-changed", control.reconcile),
        runtime.sseState.subscribe(() => {
          if (runtime.sseState.get().state === "connected") reads.hurry();
        }),
        onSettingsChange(() => {
          update({ defaultLevel: readDefaultLevel() });
          control.reconcile();
        }),
      ];
      control.reconcile();
      return () => {
        hasEnded = true;
        begin();
        reconciledFor = undefined;
        for (const stop of stops) stop();
      };
    },
  };
  return control;
}
