import { abortableWait, systemTimers, type Timers } from "@ostrel/protocol/async";
import { LimitedMap } from "@ostrel/protocol/collections";
import { requestSpecRefine, requestSpecSubmit } from "../../composer/spec/specRequests";
import type { MessageKey } from "../../i18n/catalogue";
import type { SpecAction } from "../../thread/models/specAction";
import { directorySessionKey } from "../../util/ids";
import { createStore } from "../../util/store";
import {
  listArchivedSpecChanges,
  listSpecChanges,
  readSpecChangeDetail,
  SPEC_ARCHIVE,
  type SpecChangeDetail,
  type SpecChangeRef,
  specChangeTitle,
} from "./changes";
import { specActionRejectionKey, specReadErrorKey } from "./panelTexts";
import { type SpecFiles, SpecReadError } from "./reader";

const LOAD_DELAY_MS = 200;

/** The change that each conversation showed last, and the request after which it was chosen. */
const SPEC_SELECTIONS = new LimitedMap<string, { readonly id: string; readonly requestID: number }>(200);

export interface SpecPanelRequest {
  readonly directory: string;
  readonly sessionID: string;
  readonly changePath?: string | undefined;
  readonly id: number;
}

interface SpecConfirmation {
  readonly kind: "implement" | "archive";
  /** As the user saw it. */
  readonly detail: SpecChangeDetail;
  /** The change was edited since: the user has to look again. */
  readonly stale: boolean;
}

export interface SpecPanelState {
  readonly selectedID?: string | undefined;
  readonly changes: readonly SpecChangeRef[];
  /** Folders beside them that can't be read as changes. */
  readonly others: readonly string[];
  readonly detail?: SpecChangeDetail | undefined;
  readonly loading: boolean;
  readonly error?: { readonly text: MessageKey; readonly path?: string | undefined } | undefined;
  readonly archiveWarning?: MessageKey | undefined;
  readonly busy: boolean;
  readonly actionError?: MessageKey | undefined;
  readonly confirmation?: SpecConfirmation | undefined;
}

/** The changes of a workspace as one conversation looks at them. */
export function createSpecPanel(parts: {
  readonly files: SpecFiles;
  readonly directory: string;
  readonly sessionID: string;
  readonly isGoalActive: () => boolean;
  readonly timers?: Timers;
}) {
  const { files, directory, sessionID, isGoalActive, timers = systemTimers } = parts;
  const owner = directorySessionKey(directory, sessionID);
  const store = createStore<SpecPanelState>({ changes: [], others: [], loading: true, busy: false });
  const get = store.getSnapshot;
  const patch = (change: Partial<SpecPanelState>) => store.update((state) => ({ ...state, ...change }));
  let requestID = 0;
  let loading: AbortController | undefined;
  let acting: AbortController | undefined;

  const select = (id: string | undefined) => {
    if (id !== undefined) {
      SPEC_SELECTIONS.delete(owner); // the newest stands last
      SPEC_SELECTIONS.set(owner, { id, requestID });
    }
    if (id === get().selectedID) return;
    acting?.abort();
    acting = undefined;
    patch({
      selectedID: id,
      detail: undefined,
      loading: true,
      error: undefined,
      busy: false,
      actionError: undefined,
      confirmation: undefined,
    });
  };

  const read = async (signal: AbortSignal, archivedPath: string | undefined): Promise<Partial<SpecPanelState>> => {
    const active = await listSpecChanges(files, directory, { signal, timers });
    const archived = await listArchivedSpecChanges(files, directory, { signal, timers }).catch(() => undefined);
    signal.throwIfAborted();
    const changes = [...active.changes, ...(archived?.changes ?? [])];
    // The archived change is selected only once the old folder is gone: another change may use its name again.
    if (archivedPath && !changes.some(({ id }) => id === get().selectedID)) select(archivedPath);
    const { selectedID } = get();
    let ref = changes.find(({ id }) => id === selectedID);
    if (!ref && selectedID?.startsWith(`${SPEC_ARCHIVE}/`)) {
      const slug = selectedID.slice(SPEC_ARCHIVE.length + 1);
      ref = { id: selectedID, path: selectedID, slug, archived: true };
      changes.push(ref);
    }
    // Before the documents: one that can't be read must not keep the user from the other changes.
    patch({
      changes,
      others: [...active.others, ...(archived?.others ?? []).map((name) => `archive/${name}`)],
      archiveWarning: archived?.isWhole ? undefined : "wb.spec.archiveWarning",
    });
    if (selectedID !== undefined && !ref) return { detail: undefined, error: { text: "wb.spec.selectCurrent" } };
    return { detail: ref && (await readSpecChangeDetail(files, directory, ref, { signal, timers })) };
  };

  /**
   * Bursts of triggers become one read; what is shown stays until it ends. `archivedPath`: where the agent has moved the
   * chosen change.
   */
  const load = async (archivedPath?: string): Promise<void> => {
    loading?.abort();
    const controller = new AbortController();
    loading = controller;
    const { signal } = controller;
    patch({ loading: true, error: undefined });
    try {
      await abortableWait(LOAD_DELAY_MS, signal, timers);
      const result = await read(signal, archivedPath);
      if (!signal.aborted) patch({ ...result, loading: false });
    } catch (error) {
      if (signal.aborted) return;
      const path = error instanceof SpecReadError ? error.path : undefined;
      patch({ detail: undefined, loading: false, error: { text: specReadErrorKey(error), path } });
    }
  };

  const mayAct = () => {
    const { detail, loading: isLoading } = get();
    return sessionID !== "" && detail && !detail.ref.archived && !isLoading && !acting && !isGoalActive();
  };

  const run = async (kind: SpecAction["action"], seen: SpecChangeDetail): Promise<void> => {
    if (!mayAct()) return;
    const controller = new AbortController();
    acting = controller;
    const { signal } = controller;
    patch({ busy: true, actionError: undefined });
    try {
      const fresh = await readSpecChangeDetail(files, directory, seen.ref, { signal, timers });
      if (signal.aborted) return;
      if (fresh.revision !== seen.revision) {
        const { confirmation } = get();
        patch({
          detail: fresh,
          busy: false,
          actionError: "wb.spec.updated",
          ...(confirmation && { confirmation: { ...confirmation, stale: true } }),
        });
        return;
      }
      const { ref, revision } = fresh;
      const action: SpecAction = {
        directory,
        sessionID,
        changePath: ref.path,
        slug: ref.slug,
        revision,
        title: specChangeTitle(fresh),
        action: kind,
      };
      const result = kind === "refine" ? requestSpecRefine(action) : requestSpecSubmit(action);
      if (result.status === "rejected") patch({ busy: false, actionError: specActionRejectionKey(result.reason) });
      else patch({ busy: false, confirmation: undefined });
    } catch (error) {
      if (!signal.aborted) patch({ busy: false, actionError: specReadErrorKey(error) });
    } finally {
      if (acting === controller) acting = undefined;
    }
  };

  return {
    getSnapshot: get,
    subscribe: store.subscribe,
    load,
    /**
     * Called when the panel is opened, for a certain change or for none. What the user has chosen since the same
     * request stays.
     */
    follow(request: SpecPanelRequest | undefined): void {
      requestID = request?.id ?? 0;
      const remembered = SPEC_SELECTIONS.get(owner);
      select(remembered?.requestID === requestID ? remembered.id : (request?.changePath ?? remembered?.id));
    },
    choose(id: string): void {
      if (get().changes.some((change) => change.id === id)) select(id);
    },
    prepare(kind: SpecAction["action"]): void {
      const { detail } = get();
      if (!mayAct() || !detail) return;
      patch({ actionError: undefined });
      if (kind === "refine") void run(kind, detail);
      else patch({ confirmation: { kind, detail, stale: false } });
    },
    confirm(): void {
      const { confirmation } = get();
      if (confirmation && !confirmation.stale) void run(confirmation.kind, confirmation.detail);
    },
    cancel(): void {
      if (!get().busy) patch({ confirmation: undefined });
    },
    dispose(): void {
      loading?.abort();
      acting?.abort();
    },
  };
}
