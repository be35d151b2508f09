import { useEffect, useSyncExternalStore } from "react";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntime } from "../../runtime/provider/hooks";
import { currentRuntimeEvent } from "../../runtime/revision/revisionTracker";
import { isStreamingDeltaEvent, livingSessionOfEvent } from "../../runtime/store/eventEffects";
import { createFrameCoalescer } from "../../util/frames";
import { onStorageChange } from "../../util/storage";
import { findSession } from "../lists/metadataIndex";
import { getAttentionStore, SESSION_ATTENTION_KEY, type SessionAttentionStore } from "./attentionStore";
import { deriveSessionOutcome, type SessionOutcome } from "./sessionOutcome";
import { getSessionWorkSnapshot, subscribeSessionWork } from "./work";
import type { SessionContext } from "./workPartition";

const NO_KEYS: ReadonlySet<string> = new Set();
const subscribeNever = () => () => {};

/** Keys (`sessionAttentionKey`) of the sessions with an unread outcome. */
export function useUnreadSessionKeys(): ReadonlySet<string> {
  const store = getAttentionStore(useRuntime());
  return useSyncExternalStore(store?.subscribe ?? subscribeNever, store?.getSnapshot ?? (() => NO_KEYS));
}

export function sessionContextOf(runtime: EngineRuntime, directory: string, sessionID: string): SessionContext {
  const instance = runtime.store.get().instances[directory];
  const session = findSession(instance, sessionID);
  return { instance, session, directory, ...getSessionWorkSnapshot(runtime, directory, sessionID) };
}

/** The user has seen how the conversation's last turn ended. */
export function isOutcomeRead(runtime: EngineRuntime, directory: string, sessionID: string): boolean {
  const { outcomeID } = deriveSessionOutcome(sessionContextOf(runtime, directory, sessionID));
  return outcomeID !== undefined && (getAttentionStore(runtime)?.isRead(directory, sessionID, outcomeID) ?? false);
}

/** Tells the attention store how each session's work stands. Returns the function that ends it. */
export function startAttentionFeed(runtime: EngineRuntime, store: SessionAttentionStore): () => void {
  const instances = () => runtime.store.get().instances;

  function outcomesOf(directory: string): readonly SessionOutcome[] {
    const roots = (instances()[directory]?.sessions ?? []).filter(
      (session) => !session.parentID && session.directory === directory,
    );
    return roots.map(({ id }) => deriveSessionOutcome(sessionContextOf(runtime, directory, id)));
  }

  /** Only the session at the top has an outcome: what its children do is part of it. */
  function outcomeOfRoot(directory: string, sessionID: string): readonly SessionOutcome[] {
    const instance = instances()[directory];
    const seen = new Set<string>();
    let session = findSession(instance, sessionID);
    while (session?.parentID && !seen.has(session.id)) {
      seen.add(session.id);
      session = findSession(instance, session.parentID);
    }
    if (!session || session.parentID || session.directory !== directory) return [];
    return [deriveSessionOutcome(sessionContextOf(runtime, directory, session.id))];
  }

  const consumeAll = () => store.consume(Object.keys(instances()).flatMap(outcomesOf));
  const frames = createFrameCoalescer(consumeAll);

  function onStoreChange(): void {
    const event = currentRuntimeEvent(runtime);
    if (isStreamingDeltaEvent(event)) return;
    const subject = livingSessionOfEvent(event);
    // At once: a turn may begin and end before the next frame.
    if (subject) store.consume(outcomeOfRoot(subject.directory, subject.sessionID));
    else if (event?.directory) store.consume(outcomesOf(event.directory));
    else frames.request();
  }

  const stops = [
    runtime.store.subscribe(onStoreChange),
    runtime.workflows.subscribeActivity(frames.request),
    subscribeSessionWork(runtime, frames.request),
    onStorageChange((key) => {
      if (key !== null && key !== SESSION_ATTENTION_KEY) return;
      store.refresh();
      frames.request();
    }),
  ];
  globalThis.window?.addEventListener("focus", frames.request);
  globalThis.document?.addEventListener("visibilitychange", frames.request);
  consumeAll();
  return () => {
    for (const stop of stops) stop();
    globalThis.window?.removeEventListener("focus", frames.request);
    globalThis.document?.removeEventListener("visibilitychange", frames.request);
    frames.dispose();
  };
}

/** Mounted once for each window. The arguments are what it shows. */
export function useSessionAttentionFeed(directory: string, sessionID: string | null): void {
  const runtime = useRuntime();
  // All outcomes are looked at again when another conversation comes on show.
  useEffect(() => {
    const store = getAttentionStore(runtime);
    return store && startAttentionFeed(runtime, store);
  }, [runtime, directory, sessionID]);
}
