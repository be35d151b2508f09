import { useCallback, useEffect, useLayoutEffect, useState, useSyncExternalStore } from "react";
import {
  useRuntime,
  useRuntimeSelector,
  useSessionStructureRevision,
  useSseState,
  useWorkspaceSwitch,
} from "../runtime/provider/hooks";
import { currentWorkspaceDirectory } from "../runtime/workspace/currentWorkspace";
import { hasQueuedWork, sendQueue, useSessionQueue, useSessionQueuePaused } from "../state/sendQueue";
import { type ComposerCore, type ComposerState, createComposerCore } from "./composerCore";
import { type ComposerFacts, readDraftKind } from "./composerModel";
import type { ComposerProps } from "./composerProps";
import { type ComposerIntents, createComposerIntents } from "./controls/intents";
import type { PermissionView } from "./controls/levelControl";
import { createPermissionControl, type PermissionControl } from "./controls/permissionControl";
import { unsentPrompts } from "./drafts/unsentPrompts";
import { listenToComposerEvents } from "./pageEvents";
import { useComposerRunTarget } from "./queue/continuations";
import { createHistoryEntriesMemo } from "./rules/history";
import { useUltraMode } from "./rules/ultra";
import { engineCommandsOf, hasUsableModel } from "./submission/checks";
import { submitComposer } from "./submission/submit";

export interface ComposerBinding {
  readonly core: ComposerCore;
  readonly state: ComposerState;
  readonly permission: PermissionControl;
  readonly permissionView: PermissionView;
  readonly intents: ComposerIntents;
  readonly facts: ComposerFacts;
  readonly submit: () => void;
  /** Rejects nothing: a failure shows as a notice. */
  readonly stop: () => Promise<void>;
}

/** Parts of the store that the composer shows; a text, so that a streamed answer doesn't draw it again. */
function storeFingerprint(core: ComposerCore): string {
  const { directory, sessionID, runtime } = core;
  const instance = runtime.store.get().instances[directory];
  if (!instance) return "";
  return JSON.stringify([
    instance.hydrated[sessionID],
    instance.sessions.some(({ id }) => id === sessionID),
    instance.statuses[sessionID]?.type,
    instance.goals[sessionID]?.status,
    instance.autoModes,
    instance.commands.length,
    instance.providers?.connected,
    instance.questions[sessionID]?.map(({ id, status, revision }) => [id, status, revision]),
    core.isPlanPending(),
  ]);
}

/** Binds one conversation's draft to a mounted view. Key the view by its owner. */
export function useComposer(props: ComposerProps): ComposerBinding {
  const { sessionID, busy = false, readOnly = false, mode = "code" } = props;
  const runtime = useRuntime();
  const [directory] = useState(() => currentWorkspaceDirectory);
  const ultra = useUltraMode(directory, sessionID);
  const [parts] = useState(() => {
    const core = createComposerCore({ runtime, directory, sessionID, inputs: { props, ultra } });
    const permission = createPermissionControl(core);
    return { core, permission, intents: createComposerIntents(core, permission) };
  });
  const { core, permission, intents } = parts;
  useLayoutEffect(() => {
    core.setInputs({ props, ultra });
    permission.reconcile();
  });
  useEffect(() => {
    const stops = [core.mount(), permission.mount(), listenToComposerEvents(parts)];
    void unsentPrompts.recover(core.directory, core.sessionID);
    return () => {
      for (const stop of stops) stop();
    };
  }, [parts, core, permission]);

  // Prompts of the conversation can be recalled too, also those written elsewhere.
  const structure = useSessionStructureRevision(directory, sessionID);
  const [entriesOf] = useState(createHistoryEntriesMemo);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the messages are changed in place; the revision tells when
  useEffect(() => {
    const instance = core.instance();
    if (instance) core.history.merge(entriesOf(instance.messages[sessionID] ?? [], instance.parts));
  }, [core, entriesOf, sessionID, structure]);

  const state = useSyncExternalStore(core.subscribe, core.getSnapshot);
  useSyncExternalStore(permission.subscribe, permission.getSnapshot);
  useRuntimeSelector(useCallback(() => storeFingerprint(core), [core]));
  const isConnected = useSseState() === "connected";
  useWorkspaceSwitch();
  const queue = useSessionQueue(directory, sessionID);
  const isQueuePaused = useSessionQueuePaused(directory, sessionID);

  const runTarget = useComposerRunTarget(directory, sessionID);

  const permissionView = permission.view();
  const { text, attachments, goalDraft, prefs, pendingIntake } = state;
  const facts: ComposerFacts = {
    text,
    attachmentCount: attachments.length,
    kind: readDraftKind(text, { goalDraft, mode, commands: engineCommandsOf(core) }),
    hasSession: sessionID !== "",
    goalDraft,
    intent: prefs.executionIntent,
    busy,
    hasQueuedWork: hasQueuedWork(queue),
    isSessionBusy: core.isSessionBusy(sessionID),
    isQueuePaused,
    readOnly,
    isSubmitting: state.isSubmitting || props.submissionPending === true,
    isReadingFiles: pendingIntake > 0,
    isPlanPending: core.isPlanPending(),
    canDispatch: core.canDispatch(),
    isConnected,
    hasModel: hasUsableModel(core),
    isPermissionBlocked: permissionView.isSendBlocked,
    isUltraPending: ultra.pending || ultra.loading,
    isCloud: runTarget === "cloud",
  };
  const submit = useCallback(() => submitComposer(parts), [parts]);
  const stop = useCallback(async () => {
    const release = sendQueue.pauseForOperation(core.directory, core.sessionID);
    try {
      await core.runtime.actions.stop(core.directory, core.sessionID);
    } catch {
      release();
      core.showLocalNotice({ key: "composer.stopFailed" });
    }
  }, [core]);
  return { core, state, permission, permissionView, intents, facts, submit, stop };
}
