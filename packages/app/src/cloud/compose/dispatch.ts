/*
 * Holds the state behind the composer's cloud control and decides what happens between wanting the
 * cloud and sending. `chooseCloud` checks the account and its room, then switches the target,
 * shows a notice or opens the connection dialog. A prompt on its way passes through `makeReady`,
 * which either reports it ready or opens the repository picker, and `confirmRepository` finishes
 * the latter path. A prompt that meets an unconnected account waits in `pendingText` until
 * `connect` succeeds or the dialog is dismissed.
 */
import type { ChildRepository } from "@ostrel/protocol/bridge";
import type { CloudControlProps } from "../../composer/composerProps";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { isGitWorkspace } from "../../runtime/store/gitStatus";
import { listChildGitRepositories } from "../../runtime/worktrees/childRepositories";
import { createStore, type Store } from "../../util/store";
import { cloudUnavailableReason, isCloudQueueFull } from "../model/availability";
import { failureText } from "../model/client";
import type { CloudStatus } from "../model/records";
import { readSlots } from "../model/replies";
import type { CloudServices } from "../model/services";
import { rankChildGitReposForPrompt } from "./rankRepositories";

/**
 * The prompt is kept with the choice, so that confirming sends the text the repositories were
 * ranked for.
 */
interface CloudPickerState {
  readonly text: string;
  readonly repositories: readonly ChildRepository[];
  readonly recommendedDirectory?: string | undefined;
}

export interface CloudDispatchState {
  readonly isConnectOpen: boolean;
  readonly isConnecting: boolean;
  readonly notice?: string | undefined;
  readonly picker?: CloudPickerState | undefined;
}

/** What the composer gives; read anew at each step. */
export type CloudDispatchInputs = Pick<CloudControlProps, "blocked" | "onTargetChange" | "onReady">;

export interface CloudDispatch extends Store<CloudDispatchState> {
  /** The user wants the cloud. `request`: the composer already sends there, and waits with this prompt. */
  chooseCloud(request?: { readonly text: string }): Promise<void>;
  openConnect(): void;
  /**
   * Failures don't reject: they become the notice, and the dialog stays open for another try.
   */
  connect(): Promise<void>;
  /** Closes the connection dialog; a prompt that waited for it isn't sent. */
  dismissConnect(): void;
  /**
   * Hands the kept prompt on with this directory; does nothing when no picker is open.
   */
  confirmRepository(directory: string): void;
  closePicker(): void;
  setNotice(notice: string | undefined): void;
  /** Lets the control act until the returned function is called. */
  activate(): () => void;
}

/**
 * Switches one composer between this computer and the cloud. It looks first whether the account is connected and has
 * room. What comes when another workspace or conversation is on show is dropped.
 */
export function createCloudDispatch(parts: {
  readonly runtime: EngineRuntime;
  readonly directory: string;
  readonly services: CloudServices;
  readonly inputs: () => CloudDispatchInputs;
}): CloudDispatch {
  const { runtime, directory, services, inputs } = parts;
  const { api, operate, store: tasks } = services;
  const { transport } = runtime;
  const store = createStore<CloudDispatchState>({ isConnectOpen: false, isConnecting: false });
  let isActive = true;
  // The prompt that waits for the connection. `undefined` means that none waits, which is why
  // `connect` compares with it and doesn't test for truth.
  let pendingText: string | undefined;

  const patch = (change: Partial<CloudDispatchState>) => {
    if (isActive) store.update((state) => ({ ...state, ...change }));
  };

  /** The status with the account's room now; an old one still serves. */
  async function withSlots(status: CloudStatus): Promise<CloudStatus> {
    // A failed or unreadable answer must not stop the user, so the status then goes back with
    // whatever slots it had.
    const slots = readSlots(await operate(directory, "", "me").catch(() => undefined));
    return slots ? { ...status, slots } : status;
  }

  async function makeReady(text: string): Promise<void> {
    if (!isGitWorkspace(runtime, directory)) {
      const found = await listChildGitRepositories(transport, directory);
      // The control may have been deactivated during the wait; without this check a prompt could
      // reach a composer that now shows something else.
      if (!isActive) return;
      if (found.length > 0) {
        const { repositories, matched } = rankChildGitReposForPrompt(found, text);
        patch({ picker: { text, repositories, recommendedDirectory: matched?.directory } });
        return;
      }
    }
    // Reached for a git workspace and also for a plain folder in which no repository was found; no
    // directory is named in either case.
    inputs().onReady(text);
  }

  function openConnect(): void {
    patch({ isConnectOpen: true });
    // Not awaited: the dialog opens at once, and the refresh runs behind it.
    void tasks.refresh();
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    openConnect,

    async chooseCloud(request) {
      patch({ notice: undefined });
      const known = tasks.getSnapshot().status;
      const status = known?.paired ? await withSlots(known) : known;
      if (!isActive) return;
      // Read after the wait, since an attachment may have been added or removed meanwhile.
      const { blocked, onTargetChange } = inputs();
      const reason = cloudUnavailableReason(status);
      // Comes before the connection check, because connecting would cure neither case. Three
      // queued of three allowed keeps the cloud as target and shows the reason; a block returns to
      // local, and its text takes precedence. The waiting prompt is dropped so that a later
      // `connect` doesn't send it.
      if (blocked || isCloudQueueFull(status)) {
        pendingText = undefined;
        onTargetChange(blocked ? "local" : "cloud");
        patch({ notice: blocked || reason });
        return;
      }
      if (!status?.paired || reason) {
        // Without a request this also clears an older prompt. With one, the target stays on the
        // cloud, where the composer already was.
        pendingText = request?.text;
        if (!request) onTargetChange("local");
        openConnect();
        return;
      }
      onTargetChange("cloud");
      if (request) await makeReady(request.text);
    },

    async connect() {
      if (store.getSnapshot().isConnecting || inputs().blocked) return;
      patch({ isConnecting: true, notice: undefined });
      try {
        if (!tasks.getSnapshot().status?.paired) await api.pair(transport, directory);
        // Pairing returns nothing, so the outcome is judged by a fresh status.
        const status = await withSlots(await api.status(transport, directory));
        if (!isActive) return;
        tasks.acceptStatus(status);
        const reason = cloudUnavailableReason(status);
        if (reason || !status.paired) {
          // `pendingText` is left alone here, so a retry that succeeds still sends the prompt.
          patch({ notice: reason ?? "连接尚未完成，请重试。" });
          return;
        }
        inputs().onTargetChange("cloud");
        patch({ isConnectOpen: false });
        const text = pendingText;
        // Cleared before the wait below, so that another `connect` can't send the same prompt
        // again.
        pendingText = undefined;
        if (text !== undefined) await makeReady(text);
      } catch (error) {
        patch({ notice: failureText(error, "连接失败，请重试。") });
      } finally {
        patch({ isConnecting: false });
      }
    },

    dismissConnect() {
      // A running attempt would go on and switch the target behind a closed dialog.
      if (store.getSnapshot().isConnecting) return;
      pendingText = undefined;
      patch({ isConnectOpen: false, notice: undefined });
    },

    confirmRepository(chosen) {
      // Taken before the picker is cleared. A second confirmation finds none and sends nothing.
      const { picker } = store.getSnapshot();
      patch({ picker: undefined });
      if (picker) inputs().onReady(picker.text, chosen);
    },
    closePicker: () => patch({ picker: undefined }),
    setNotice: (notice) => patch({ notice }),
    activate() {
      isActive = true;
      return () => {
        isActive = false;
      };
    },
  };
}
