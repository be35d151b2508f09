import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { KnowledgeActor } from "@ostrel/protocol/knowledge";
import type { KnowledgeServiceTarget } from "../../state/knowledgeBindings";
import { loadSettings, updateSettings } from "../../state/settings";
import { type KeyValueStorage, localPageStorage } from "../../util/storage";
import { createStore, perOwner, type Store } from "../../util/store";
import {
  actorName,
  type KnowledgeCredentialClient,
  type KnowledgeCredentialResult,
  type KnowledgeCredentialSnapshot,
  normalizeKnowledgeTarget,
} from "./credentialClient";
import { credentialCodeOf, type KnowledgeCredentialCode, KnowledgeCredentialError } from "./credentialError";
import {
  failure,
  isUncertain,
  type KnowledgeCredentialNotice,
  type KnowledgeCredentialOperation,
  type KnowledgeCredentialState,
  statusOf,
  UNCERTAIN_WRITE,
  UNREAD_CREDENTIAL,
} from "./credentialState";
import { legacyTokenIn } from "./legacyToken";

const KNOWLEDGE_STATUS_FRESH_MS = 30_000;

/** A status read that fails with one of these has told how the credential stands. */
const SETTLED_CODES: readonly KnowledgeCredentialCode[] = [
  "credential_interaction_required",
  "credential_store_unavailable",
  "credential_invalid",
  "credential_missing",
];

export interface KnowledgeCredentialControllerParts {
  readonly client?: KnowledgeCredentialClient | undefined;
  readonly storage?: KeyValueStorage | undefined;
  /** The only service that the controller may be used for. */
  readonly fixedEndpoint?: string;
  /** Checks a token where there is no client. */
  readonly verifyToken?: ((token: string, signal: AbortSignal) => Promise<KnowledgeActor>) | undefined;
  readonly fallbackLocalOnUnsupported?: boolean;
  readonly requireSharedStorage?: boolean;
  readonly timers?: Timers;
}

/** Writes whose outcome isn't known, by target: until it is, no controller of the page writes there. */
const openWritesOf = perOwner<object, Map<string, symbol>>(() => new Map());
const PAGE = {};

const keyOf = ({ endpoint, tokenEnv }: KnowledgeServiceTarget) => JSON.stringify([endpoint, tokenEnv]);

/**
 * The state behind the credential form: one action at a time, and no write while the outcome of an earlier one is open.
 */
export function createKnowledgeCredentialController(parts: KnowledgeCredentialControllerParts) {
  const { client, fixedEndpoint, verifyToken, timers = systemTimers } = parts;
  const { fallbackLocalOnUnsupported = false, requireSharedStorage = false } = parts;
  const storage = parts.storage ?? localPageStorage();
  const legacy = legacyTokenIn(storage);
  const openWrites = openWritesOf(storage ?? PAGE);
  const fixedTarget = fixedEndpoint === undefined ? undefined : normalizeKnowledgeTarget(fixedEndpoint, "");
  if (fixedEndpoint !== undefined && !fixedTarget) throw new Error("Invalid built-in Nexil endpoint");

  const initial = (where: KnowledgeCredentialState["storage"]): KnowledgeCredentialState => ({
    ...UNREAD_CREDENTIAL,
    endpoint: fixedTarget?.endpoint ?? "",
    notice: fixedTarget && openWrites.has(keyOf(fixedTarget)) ? UNCERTAIN_WRITE : null,
    storage: where,
  });
  const store = createStore<KnowledgeCredentialState>(initial(client ? "engine" : "local"));
  const get = store.getSnapshot;
  const patch = (change: Partial<KnowledgeCredentialState>) => store.update((state) => ({ ...state, ...change }));

  let isActive = false;
  let isSuspended = false;
  let running: AbortController | undefined;
  let statusRead: Promise<void> | undefined;
  let readAt: number | undefined;

  const stopRunning = () => {
    running?.abort();
    running = undefined;
    statusRead = undefined; // the next caller must not join a read that was given up
  };
  /** Begins an action: what earlier ones still bring is ignored from now on. */
  const begin = () => {
    stopRunning();
    const controller = new AbortController();
    running = controller;
    return { signal: controller.signal, isCurrent: () => isActive && running === controller };
  };

  const currentTarget = () => normalizeKnowledgeTarget(get().endpoint, get().tokenEnv);

  const localSnapshot = (target: KnowledgeServiceTarget): KnowledgeCredentialSnapshot => {
    const stored = legacy.exists();
    const source = stored ? "store" : "none";
    const state = stored ? "configured" : "missing";
    return { target, credential: { source, state, stored, environmentPresent: false } };
  };

  /** Without the engine's store a token can be checked, and the old copy removed. None is ever written in the clear. */
  const performLocal = async (operation: KnowledgeCredentialOperation): Promise<void> => {
    const target = currentTarget();
    if (!target) return patch({ notice: failure("invalid_target") });
    const { token } = get();
    const { signal, isCurrent } = begin();
    try {
      if (!storage) throw new KnowledgeCredentialError("credential_store_unavailable");
      if (operation === "save" || operation === "authorize") throw new KnowledgeCredentialError("unsupported");
      let notice: KnowledgeCredentialNotice | null = null;
      if (operation === "test") {
        const checked = token.trim() || legacy.read();
        if (checked === "") throw new KnowledgeCredentialError("credential_missing");
        if (!verifyToken) throw new KnowledgeCredentialError("unsupported");
        patch({ phase: "loading", operation, notice: null });
        const identity = actorName(await verifyToken(checked, signal));
        notice = { kind: "success", code: token.trim() ? "local_verified_draft" : "local_verified", identity };
      } else if (operation === "remove") {
        if (!legacy.remove()) throw new KnowledgeCredentialError("credential_store_unavailable");
        notice = { kind: "success", code: "local_remove" };
      } else readAt = timers.now();
      if (!isCurrent()) return;
      const snapshot = localSnapshot(target);
      patch({
        snapshot,
        notice,
        phase: "ready",
        operation: null,
        deleteConfirmation: false,
        ...((operation === "remove" || !snapshot.credential.stored) && { editingToken: false }),
        ...(operation === "remove" && { token: "" }),
      });
    } catch (error) {
      if (!isCurrent()) return;
      const code = error instanceof KnowledgeCredentialError ? error.code : "credential_store_unavailable";
      patch({ snapshot: localSnapshot(target), notice: failure(code), phase: "error", operation: null });
    } finally {
      if (isCurrent()) running = undefined;
    }
  };

  const call = (
    shared: KnowledgeCredentialClient,
    operation: KnowledgeCredentialOperation,
    token: string,
    signal: AbortSignal,
  ): Promise<KnowledgeCredentialResult> =>
    operation === "test" || operation === "save" ? shared[operation](token, signal) : shared[operation](signal);

  /** Where the form should look: the service it is fixed to, with the variable that was used last. */
  const discoveredTarget = (result: KnowledgeCredentialResult): KnowledgeServiceTarget | undefined => {
    const known = loadSettings(storage).knowledgeNexilTarget;
    if (!fixedTarget) return result.target ?? known;
    return known?.endpoint === fixedTarget.endpoint ? known : fixedTarget;
  };

  const perform = async (operation: KnowledgeCredentialOperation, isDiscovery = false): Promise<void> => {
    const before = get();
    const isWrite = operation === "save" || operation === "remove";
    const isRead = operation === "status" || operation === "authorize";
    if (before.operation !== null || (before.authorizationCancellationUnconfirmed && operation !== "status")) return;
    if (operation === "authorize" && (!before.authorizationRequired || before.storage === "local")) return;
    readAt = undefined;
    const current = currentTarget();
    const openWrite = current && openWrites.get(keyOf(current));
    if (!isRead && openWrite) return patch({ snapshot: null, notice: UNCERTAIN_WRITE });
    if (!isRead && isUncertain(before.notice)) return;
    if (before.storage === "local") return performLocal(operation);

    const isOpen = isUncertain(before.notice) || openWrite !== undefined;
    const target = isDiscovery ? undefined : current;
    const token = isRead || operation === "remove" ? "" : before.token;
    const openNotice = isUncertain(before.notice) ? before.notice : UNCERTAIN_WRITE;
    patch({ token: "", deleteConfirmation: false, notice: isOpen ? openNotice : null });
    if (!isDiscovery && !target) return patch({ notice: failure("invalid_target") });
    if (operation === "save" && token.trim() === "") return patch({ notice: failure("credential_missing") });
    if (isWrite && typeof before.snapshot?.credential.stored !== "boolean") {
      return patch({ notice: failure("credential_store_unavailable") });
    }
    if (!client) return;

    const { signal, isCurrent } = begin();
    const write = isWrite && target ? { key: keyOf(target), mark: Symbol(operation) } : undefined;
    if (write) openWrites.set(write.key, write.mark);
    const settleWrite = () => {
      if (write && openWrites.get(write.key) === write.mark) openWrites.delete(write.key);
    };
    patch({
      phase: "loading",
      operation,
      authorizationCancelling: false,
      ...(isDiscovery && fixedTarget && { snapshot: null }),
    });
    try {
      let result = await call(client, operation, token, signal);
      const isConfirmed = operation === "save" ? result.saved : result.deleted;
      if (isWrite && !isConfirmed) throw new KnowledgeCredentialError("invalid_response", true);
      settleWrite();
      if (!isCurrent()) return;
      const found = isDiscovery ? discoveredTarget(result) : target;
      if (isDiscovery && found && (!result.target || keyOf(result.target) !== keyOf(found))) {
        patch(found);
        result = await client.status(signal);
        if (!isCurrent()) return;
      }
      finish(operation, result, { found, isOpen, openWrite, isRead });
    } catch (error) {
      const known = error instanceof KnowledgeCredentialError ? error : new KnowledgeCredentialError("request_failed");
      if (!known.uncertain && !signal.aborted) settleWrite();
      fail(operation, known, {
        isCurrent: isCurrent() && !signal.aborted,
        isOpen,
        isRead,
      });
    } finally {
      if (running?.signal === signal) running = undefined;
    }
  };

  const finish = (
    operation: KnowledgeCredentialOperation,
    result: KnowledgeCredentialResult,
    context: {
      readonly found: KnowledgeServiceTarget | undefined;
      readonly isOpen: boolean;
      readonly openWrite: symbol | undefined;
      readonly isRead: boolean;
    },
  ) => {
    const { found, isOpen, openWrite, isRead } = context;
    const place = found && { endpoint: found.endpoint, tokenEnv: found.tokenEnv };
    if (isRead) {
      if (operation === "status") patch({ authorizationCancellationUnconfirmed: false });
      const target = found ?? result.target ?? currentTarget();
      const mark = target && openWrites.get(keyOf(target));
      const isNewWrite = mark !== undefined && mark !== openWrite;
      if (result.credential.stored === null || isNewWrite) {
        const isUnclear = isOpen || isNewWrite;
        return patch({
          ...place,
          phase: "error",
          operation: null,
          notice: failure("credential_store_unavailable", isUnclear),
          snapshot: isUnclear ? null : statusOf(result),
        });
      }
      if (target && mark !== undefined) openWrites.delete(keyOf(target));
      readAt = timers.now();
    }
    if (found && result.actor && (operation === "test" || result.saved)) {
      updateSettings(storage, { knowledgeNexilTarget: found });
    }
    const isDone = operation === "save" || operation === "remove";
    const isCleared = fallbackLocalOnUnsupported && isDone ? legacy.remove() : undefined;
    const identity = result.actor && { identity: actorName(result.actor) };
    patch({
      ...place,
      snapshot: isRead ? statusOf(result) : result,
      phase: "ready",
      operation: null,
      authorizationRequired: false,
      notice: operation === "status" ? null : { kind: "success", code: operation, ...identity },
      ...((operation === "remove" || result.saved) && { editingToken: false }),
      ...(fallbackLocalOnUnsupported && { localImportAvailable: legacy.exists() }),
      ...(isCleared !== undefined && { localCleanupPending: !isCleared }),
    });
  };

  const fail = (
    operation: KnowledgeCredentialOperation,
    { code, uncertain }: KnowledgeCredentialError,
    context: { readonly isCurrent: boolean; readonly isOpen: boolean; readonly isRead: boolean },
  ) => {
    const { isCurrent, isOpen, isRead } = context;
    const { authorizationCancelling, authorizationCancellationUnconfirmed: isUnconfirmed } = get();
    if (operation === "authorize" && authorizationCancelling) {
      // The user has cancelled the authorization: the notice says whether the host has confirmed that it stopped.
      const isConfirmed = code !== "credential_cancel_unconfirmed";
      return patch({
        phase: "error",
        operation: null,
        authorizationCancelling: false,
        authorizationCancellationUnconfirmed: !isConfirmed,
        notice: failure(isConfirmed ? "cancelled" : code, isOpen),
        ...(isOpen && { snapshot: null }),
      });
    }
    if (!isCurrent) return;
    const mayFallBack = fallbackLocalOnUnsupported && !requireSharedStorage && fixedTarget !== undefined;
    if (code === "unsupported" && operation === "status" && mayFallBack && !isOpen && !isUnconfirmed) {
      store.set(initial("local"));
      void performLocal("status");
      return;
    }
    const isUnclear = isRead ? isOpen : uncertain;
    const isSettled = operation === "status" && SETTLED_CODES.includes(code);
    const needsInteraction = code === "credential_interaction_required";
    const remainsUnconfirmed = (isUnconfirmed && !isSettled) || code === "credential_cancel_unconfirmed";
    patch({
      phase: ["unsupported", "credential_noninteractive_unsupported"].includes(code) ? "unsupported" : "error",
      operation: null,
      authorizationCancellationUnconfirmed: remainsUnconfirmed,
      notice: failure(remainsUnconfirmed ? "credential_cancel_unconfirmed" : credentialCodeOf(code), isUnclear),
      ...((isUnclear || needsInteraction) && { snapshot: null }),
      ...(needsInteraction && { authorizationRequired: true }),
    });
  };

  const isReady = () => isActive && !isSuspended;
  const run = async (operation: KnowledgeCredentialOperation): Promise<void> => {
    if (isReady()) await perform(operation);
  };
  /** Calls during a read share it. */
  const refresh = async (): Promise<void> => {
    if (!isReady()) return;
    const read = statusRead ?? perform("status", fixedTarget !== undefined || get().endpoint === "");
    statusRead = read;
    await read;
    if (statusRead === read) statusRead = undefined;
  };
  /** Changes the form while nothing runs. */
  const edit = (change: (state: KnowledgeCredentialState) => Partial<KnowledgeCredentialState> | undefined) => {
    const state = get();
    const next = isReady() && state.operation === null ? change(state) : undefined;
    if (next) patch(next);
  };

  return {
    getSnapshot: get,
    subscribe: store.subscribe,
    async resume(): Promise<void> {
      isActive = true;
      isSuspended = false;
      const { phase, notice } = get();
      const target = currentTarget();
      const isFresh = readAt !== undefined && timers.now() - readAt < KNOWLEDGE_STATUS_FRESH_MS;
      const isOpen = isUncertain(notice) || (target !== undefined && openWrites.has(keyOf(target)));
      if (!statusRead && isFresh && phase === "ready" && !isOpen) return;
      await refresh();
    },
    /** The form is out of sight: a write is given up, and with it the typed token. */
    suspend(): void {
      if (!isReady()) return;
      isSuspended = true;
      const { operation, snapshot, notice, authorizationCancellationUnconfirmed } = get();
      const isStopped = operation !== null && operation !== "status";
      if (isStopped) stopRunning();
      const isWriting = operation === "save" || operation === "remove";
      const isUnconfirmed = authorizationCancellationUnconfirmed || operation === "authorize";
      const isOpen = isWriting || isUncertain(notice);
      patch({
        ...(isStopped && { phase: "idle", operation: null, authorizationCancelling: false }),
        authorizationCancellationUnconfirmed: isUnconfirmed,
        token: "",
        editingToken: false,
        deleteConfirmation: false,
        snapshot: isWriting || !snapshot ? null : statusOf(snapshot),
        notice: isOpen ? UNCERTAIN_WRITE : isUnconfirmed ? failure("credential_cancel_unconfirmed") : null,
      });
    },
    dispose(): void {
      isActive = false;
      isSuspended = false;
      stopRunning();
      store.set({ ...initial(get().storage), notice: null });
    },
    setTarget(change: { readonly endpoint?: string; readonly tokenEnv?: string }): void {
      const { operation, notice, endpoint, tokenEnv } = get();
      if (isSuspended || operation === "save" || operation === "remove" || isUncertain(notice)) return;
      const next = { endpoint: change.endpoint ?? endpoint, tokenEnv: change.tokenEnv ?? tokenEnv };
      if (fixedTarget && normalizeKnowledgeTarget(next.endpoint, "")?.endpoint !== fixedTarget.endpoint) return;
      stopRunning();
      patch({
        ...next,
        ...(fixedTarget && { endpoint: fixedTarget.endpoint }),
        token: "",
        editingToken: false,
        snapshot: null,
        notice: null,
        deleteConfirmation: false,
        authorizationRequired: false,
        authorizationCancelling: false,
        phase: "idle",
        operation: null,
      });
    },
    editToken: () =>
      edit(({ notice, snapshot }) =>
        isUncertain(notice) || !snapshot?.credential.stored
          ? undefined
          : { editingToken: true, token: "", notice: null, deleteConfirmation: false },
      ),
    cancelTokenEdit: () =>
      edit(({ notice }) => ({
        editingToken: false,
        token: "",
        notice: isUncertain(notice) ? notice : null,
        deleteConfirmation: false,
      })),
    setToken: (token: string) => edit(({ notice }) => (isUncertain(notice) ? undefined : { token, notice: null })),
    confirmDelete: () =>
      edit(({ snapshot }) => (snapshot?.credential.stored ? { deleteConfirmation: true, token: "" } : undefined)),
    cancelDelete: () => patch({ deleteConfirmation: false }),
    refresh,
    test: () => run("test"),
    save: () => run("save"),
    async remove(): Promise<void> {
      if (get().deleteConfirmation) await run("remove");
    },
    authorize: () => run("authorize"),
    cancelAuthorization(): void {
      const { operation, authorizationCancelling } = get();
      if (operation !== "authorize" || authorizationCancelling) return;
      patch({ authorizationCancelling: true });
      running?.abort();
    },
    /** Moves the token of an earlier version into the engine's secure store. */
    async importLocal(): Promise<void> {
      const { storage: where, operation, notice, localCleanupPending } = get();
      const isFree = where === "engine" && operation === null && !isUncertain(notice) && !localCleanupPending;
      if (!isReady() || !isFree || !fallbackLocalOnUnsupported) return;
      try {
        patch({ token: legacy.read() });
      } catch {
        return patch({ notice: failure("credential_store_unavailable") });
      }
      await perform("save");
    },
    clearLocalCopy: () =>
      edit(({ storage: where, notice }) => {
        if (where === "local" || isUncertain(notice) || !fallbackLocalOnUnsupported) return undefined;
        return legacy.remove()
          ? { localImportAvailable: false, localCleanupPending: false }
          : { localCleanupPending: true };
      }),
  } satisfies Store<KnowledgeCredentialState> & Record<string, unknown>;
}

export type KnowledgeCredentialController = ReturnType<typeof createKnowledgeCredentialController>;
