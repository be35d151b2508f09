import { useCallback, useEffect, useLayoutEffect, useState, useSyncExternalStore } from "react";
import {
  useRuntime,
  useRuntimeBoot,
  useRuntimeSelector,
  useSessionStructureRevision,
  useSseState,
} from "../runtime/provider/hooks";
import { useWorkObstacle } from "../runtime/workspace/workObstacle";
import { sendQueue, useSessionQueue, useSessionQueuePaused } from "../state/sendQueue";
import { useStoreValue } from "../ui/hooks";
import { type ComposerCore, type ComposerState, createComposerCore } from "./composerCore";
import { type ComposerFacts, sendObstacle } from "./composerModel";
import type { ComposerProps } from "./composerProps";
import { type ComposerIntents, createComposerIntents } from "./controls/intents";
import type { PermissionView } from "./controls/levelControl";
import { createPermissionControl, type PermissionControl } from "./controls/permissionControl";
import { unsentPrompts } from "./drafts/unsentPrompts";
import { listenToComposerEvents } from "./pageEvents";
import { useComposerRunTarget } from "./queue/continuations";
import { createHistoryEntriesMemo } from "./rules/history";
import { type UltraModeState, useUltraMode } from "./rules/ultra";
import { readComposerFacts } from "./submission/checks";
import { outbox } from "./submission/outbox";
import { submitComposer } from "./submission/submit";

/** All that the views show in one render. They don't read the core's `inputs()`, which are still those of the last one. */
export interface ComposerBinding {
  readonly core: ComposerCore;
  readonly props: ComposerProps;
  readonly ultra: UltraModeState;
  readonly state: ComposerState;
  readonly permission: PermissionControl;
  readonly permissionView: PermissionView;
  readonly intents: ComposerIntents;
  readonly facts: ComposerFacts;
  readonly submit: () => void;
  /** Never rejects: a failure shows as a notice. */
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
  const { sessionID } = props;
  const runtime = useRuntime();
  const { directory } = useRuntimeBoot();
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
    const stops = [core.mount(), listenToComposerEvents(parts)];
    const stopPermission = permission.mount();
    void unsentPrompts.recover(core.directory, core.sessionID);
    return () => {
      for (const stop of stops) stop();
      // Prompts that were sent before still wait until the engine has confirmed the level that the user saw.
      outbox.whenIdle(core.outboxKey, stopPermission);
    };
  }, [parts, core, permission]);

  // Prompts of the conversation can be recalled too, also those written elsewhere.
  const structure = useSessionStructureRevision(directory, sessionID);
  const [entriesOf] = useState(createHistoryEntriesMemo);
  // The messages are changed in place; `structure` tells when.
  useEffect(() => {
    const instance = core.instance();
    if (instance) core.history.merge(entriesOf(instance.messages[sessionID] ?? [], instance.parts));
  }, [core, entriesOf, sessionID, structure]);

  const state = useStoreValue(core);
  // `facts` are computed in each render. These hooks cause one when something in them may have changed.
  useStoreValue(permission);
  useSyncExternalStore(outbox.subscribe, core.isSubmitting);
  useRuntimeSelector(() => storeFingerprint(core), [core]);
  useSseState();
  useWorkObstacle(runtime, directory);
  useSessionQueue(directory, sessionID);
  useSessionQueuePaused(directory, sessionID);
  useComposerRunTarget(directory, sessionID);
  const facts = readComposerFacts(parts, { props });

  const obstacle = sendObstacle(facts);
  const reason = obstacle?.kind === "action" && typeof obstacle.notice === "object" ? obstacle.notice.key : undefined;
  // A notice that says why Enter was refused goes when the reason has gone.
  useEffect(
    () => () => {
      const { error } = core.getSnapshot();
      if (typeof error === "object" && error.key === reason) core.showError(undefined);
    },
    [core, reason],
  );

  const submit = useCallback(() => submitComposer(parts), [parts]);
  const stop = useCallback(async () => {
    outbox.stop(core.outboxKey);
    const release = sendQueue.pauseForOperation(core.directory, core.sessionID);
    try {
      await core.runtime.actions.stop(core.directory, core.sessionID);
    } catch {
      release();
      core.showLocalNotice({ key: "composer.stopFailed" });
    }
  }, [core]);
  return {
    core,
    props,
    ultra,
    state,
    permission,
    permissionView: permission.view(props),
    intents,
    facts,
    submit,
    stop,
  };
}
