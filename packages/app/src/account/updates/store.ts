import type { OstrelBridge } from "@ostrel/protocol/bridge";
import type { SessionStatus } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { type UpdateState as HostUpdateState, sanitizeUpdateState } from "@ostrel/protocol/update";
import { useEffect, useState } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { useStoreValue } from "../../ui/hooks";
import { getDesktopBridge } from "../../util/bridge";
import { createStore, type Store } from "../../util/store";

/** The host's state; "browser" where there is no host that updates. */
export type UpdateState = HostUpdateState | { readonly status: "unsupported"; readonly reason: "browser" };

type UpdateOperation = "check" | "download" | "cancel" | "install";

export interface UpdateStoreSnapshot {
  readonly update: UpdateState;
  /** Grows with each request of the host to show the updates. */
  readonly revealRevision: number;
  /** Started by this page and not ended yet. */
  readonly pending?: UpdateOperation | undefined;
  /** What failed, while the state is an error. */
  readonly userError?: UpdateOperation | undefined;
  /** When a check of this page last found nothing new. */
  readonly checkedAt?: number | undefined;
}

type Required<K extends keyof OstrelBridge> = { readonly [Key in K]-?: NonNullable<OstrelBridge[Key]> };
export type UpdateBridge = OstrelBridge &
  Required<"getUpdateState" | "checkForUpdate" | "downloadUpdate" | "installUpdate" | "onUpdateState">;

/** The host, if it can update the application. */
function getUpdateBridge(bridge: OstrelBridge | undefined = getDesktopBridge()): UpdateBridge | undefined {
  const isComplete = (each: OstrelBridge): each is UpdateBridge =>
    Boolean(
      each.getUpdateState && each.checkForUpdate && each.downloadUpdate && each.installUpdate && each.onUpdateState,
    );
  return bridge && isComplete(bridge) ? bridge : undefined;
}

function normalizeUpdateState(value: unknown): UpdateState {
  return isPlainRecord(value) ? sanitizeUpdateState(value) : { status: "unsupported", reason: "browser" };
}

const OPERATION_FAILED: UpdateState = { status: "error", message: "Update operation failed" };

export interface UpdateStore extends Store<UpdateStoreSnapshot> {
  start(): void;
  stop(): void;
  dispose(): void;
  /** None of these rejects: a failure becomes the state. */
  checkForUpdate(): Promise<void>;
  downloadUpdate(): Promise<void>;
  cancelUpdateDownload(): Promise<void>;
  installUpdate(): Promise<void>;
}

/** Mirrors the host's updater and runs one operation at a time; only a download may be cancelled while it runs. */
export function createUpdateStore(bridge: UpdateBridge | undefined, now: () => number = Date.now): UpdateStore {
  const store = createStore<UpdateStoreSnapshot>({
    update: bridge ? { status: "idle" } : { status: "unsupported", reason: "browser" },
    revealRevision: 0,
  });
  let received = 0;
  let operations = 0;
  let starts = 0;
  let isDisposed = false;
  let stopListening: (() => void)[] | undefined;
  const patch = (change: Partial<UpdateStoreSnapshot>) => {
    if (!isDisposed) store.update((current) => ({ ...current, ...change }));
  };

  function receive(value: unknown): void {
    received += 1;
    const update = normalizeUpdateState(value);
    const isInstallFailure = update.status === "error" && update.code === "UPDATER_INSTALL_FAILED";
    const { pending, userError } = store.getSnapshot();
    patch({
      update,
      userError: isInstallFailure ? "install" : update.status === "error" ? userError : undefined,
      pending: isInstallFailure && pending === "install" ? undefined : pending,
    });
  }

  /** What the host broadcasts meanwhile is newer than the answer. */
  async function ask(isCurrent: () => boolean, onFailure?: () => void): Promise<void> {
    const seen = received;
    const isWanted = () => isCurrent() && received === seen;
    try {
      const state = await bridge?.getUpdateState();
      if (isWanted()) receive(state);
    } catch {
      if (isWanted()) onFailure?.();
    }
  }

  async function run(operation: UpdateOperation, call: () => Promise<void>): Promise<void> {
    const { pending } = store.getSnapshot();
    const isCancelling = operation === "cancel" && pending === "download";
    if (isDisposed || (pending && !isCancelling)) return;
    operations += 1;
    const mine = operations;
    const isCurrent = () => !isDisposed && operations === mine;
    const seen = received;
    patch({ pending: operation, userError: undefined });
    try {
      await call();
      if (isCurrent() && received === seen) await ask(isCurrent);
      if (!isCurrent()) return;
      if (operation === "check" && store.getSnapshot().update.status === "idle") patch({ checkedAt: now() });
      // The application is quitting to install.
      if (operation !== "install") patch({ pending: undefined });
    } catch {
      if (!isCurrent()) return;
      const { update } = store.getSnapshot();
      // The host may have said already what went wrong.
      patch({
        update: update.status === "error" ? update : OPERATION_FAILED,
        userError: operation,
        pending: undefined,
      });
    }
  }

  const checkForUpdate = async () => {
    if (bridge) await run("check", bridge.checkForUpdate);
  };

  function stop(): void {
    if (!stopListening) return;
    for (const each of stopListening) each();
    stopListening = undefined;
    starts += 1;
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    start() {
      if (!bridge || stopListening || isDisposed) return;
      const mine = starts;
      stopListening = [
        bridge.onUpdateState(receive),
        bridge.onUpdateOpenRequested?.(({ check }) => {
          const { update, pending, revealRevision } = store.getSnapshot();
          patch({ revealRevision: revealRevision + 1 });
          if (check && !pending && (update.status === "idle" || update.status === "error")) void checkForUpdate();
        }) ?? (() => {}),
      ];
      void ask(
        () => starts === mine && !isDisposed,
        () => patch({ update: { status: "unsupported", reason: "unavailable" } }),
      );
    },
    stop,
    dispose() {
      stop();
      isDisposed = true;
    },
    checkForUpdate,
    async downloadUpdate() {
      if (bridge) await run("download", bridge.downloadUpdate);
    },
    async cancelUpdateDownload() {
      if (bridge?.cancelUpdateDownload) await run("cancel", bridge.cancelUpdateDownload);
    },
    async installUpdate() {
      if (bridge) await run("install", bridge.installUpdate);
    },
  };
}

/** What the small controls show. */
export type UpdateControlModel =
  | { readonly kind: "hidden" | "check" | "checking" | "cancelling" }
  | { readonly kind: "retry"; readonly operation: UpdateOperation }
  | { readonly kind: "available" | "downloaded"; readonly version: string }
  | { readonly kind: "downloading"; readonly percent?: number | undefined };

export function updateControlModel({ update, userError }: UpdateStoreSnapshot): UpdateControlModel {
  switch (update.status) {
    case "idle":
      return { kind: "check" };
    case "error":
      return userError ? { kind: "retry", operation: userError } : { kind: "check" };
    case "checking":
    case "cancelling":
      return { kind: update.status };
    case "available":
    case "downloaded":
      return { kind: update.status, version: update.version };
    case "downloading":
      return { kind: "downloading", percent: update.percent === undefined ? undefined : Math.round(update.percent) };
    default:
      return { kind: "hidden" };
  }
}

const CODE_HINTS: Readonly<Record<string, MessageKey>> = {
  UPDATER_CONTEXT_CHANGED: "ws.update.betaChanged",
  UPDATER_BETA_UNAVAILABLE: "ws.update.betaChanged",
  UPDATER_CANCEL_TIMEOUT: "ws.update.cancelUnknown",
  UPDATER_CANCEL_FAILED: "ws.update.cancelUnknown",
  UPDATER_CANCEL_UNAVAILABLE: "ws.update.cancelUnavailable",
  UPDATER_CHECK_TIMEOUT: "ws.update.checkTimeout",
  UPDATER_DOWNLOAD_TIMEOUT: "ws.update.downloadTimeout",
  UPDATER_INSTALL_FAILED: "ws.update.installFailed",
};

/** Explains a failure; nothing for other states. */
export function updateErrorHint({ update, userError }: UpdateStoreSnapshot): MessageKey | undefined {
  if (update.status !== "error") return undefined;
  const byCode = update.code && Object.hasOwn(CODE_HINTS, update.code) ? CODE_HINTS[update.code] : undefined;
  if (byCode) return byCode;
  if (userError === "install") return "ws.update.installFailed";
  return userError === "download" ? "ws.update.downloadFailed" : "ws.update.checkFailed";
}

export interface UpdateView
  extends UpdateStoreSnapshot,
    Omit<UpdateStore, keyof Store<unknown> | "start" | "stop" | "dispose"> {
  readonly model: UpdateControlModel;
}

export function useUpdateState(): UpdateView {
  const [store] = useState(() => createUpdateStore(getUpdateBridge()));
  const snapshot = useStoreValue(store);
  useEffect(() => {
    store.start();
    return store.stop;
  }, [store]);
  const { checkForUpdate, downloadUpdate, cancelUpdateDownload, installUpdate } = store;
  return {
    ...snapshot,
    model: updateControlModel(snapshot),
    checkForUpdate,
    downloadUpdate,
    cancelUpdateDownload,
    installUpdate,
  };
}

const ACTIVITY_TIMEOUT_MS = 5000;

/** How many conversations a restart would interrupt; nothing when that can't be told. */
export async function countBusySessions(
  directories: readonly string[],
  statusesOf: (directory: string) => Promise<Readonly<Record<string, SessionStatus>>>,
  timeoutMs = ACTIVITY_TIMEOUT_MS,
): Promise<number | undefined> {
  if (directories.length === 0) return undefined;
  const read = async (directory: string) => {
    const statuses: unknown = await statusesOf(directory);
    if (!isPlainRecord(statuses)) throw new Error("Invalid activity state");
    return Object.entries(statuses).flatMap(([id, status]) => {
      const type = isPlainRecord(status) ? status["type"] : undefined;
      if (type !== "idle" && type !== "busy" && type !== "retry") throw new Error("Unknown activity state");
      return type === "idle" ? [] : id;
    });
  };
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<undefined>((resolve) => {
    timer = setTimeout(resolve, timeoutMs, undefined);
  });
  const count = Promise.all([...new Set(directories)].map(read)).then(
    (busy) => new Set(busy.flat()).size,
    // The dialog then says that it doesn't know.
    () => undefined,
  );
  return Promise.race([count, late]).finally(() => clearTimeout(timer));
}
