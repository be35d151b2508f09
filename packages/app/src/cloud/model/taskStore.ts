import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { createEmitter } from "@ostrel/protocol/collections";
import type { EngineTransport } from "../../runtime/wire/transport";
import { createStore, type Store, type WritableStore } from "../../util/store";
import { CloudTaskError, type EngineCloudApi, engineCloudApi, performCloudOperation } from "./client";
import { type CloudTaskStoreState, NO_CLOUD_TASKS } from "./heldTasks";
import { createOriginLedger } from "./origins";
import { type CloudStatus, type CloudTaskRecord, type CloudTransition, detectCloudTransitions } from "./records";
import { readSlots, readTaskList } from "./replies";

const POLL_MS = 5_000;
const DISPATCH_POLL_MS = 3_000;
const DISPATCH_FOLLOW_MS = 120_000;
const STATUS_MAX_AGE_MS = 60_000;

export interface CloudTaskStore extends Store<CloudTaskStoreState> {
  onTransitions(listener: (transitions: readonly CloudTransition[]) => void): () => void;
  /** Keeps the workspace's tasks up to date until the returned function is called. */
  attach(transport: EngineTransport, directory: string): () => void;
  /** Asks for everything anew; resolves when it is there. */
  refresh(): Promise<void>;
  /** Polls faster after a task was sent. */
  followDispatch(directory: string): () => void;
  /** A view follows one task by its own stream: the service's list can wait. */
  followDetail(): () => void;
  acceptStatus(status: CloudStatus): void;
  /** Remembers from which conversation a task was started. */
  associate(task: CloudTaskRecord, directory: string, sessionID: string): void;
  upsert(task: CloudTaskRecord, directory?: string): void;
}

export interface CloudTaskStoreParts {
  readonly api?: EngineCloudApi;
  readonly operate?: typeof performCloudOperation;
  readonly timers?: Timers;
  readonly state?: WritableStore<CloudTaskStoreState>;
}

interface Attachment {
  readonly transport: EngineTransport;
  readonly directory: string;
}

interface Pass {
  readonly done: Promise<void>;
  isListing: boolean;
  /** Asked for while the list was being read: it may have been too old already. */
  again: Promise<void> | undefined;
}

export function createCloudTaskStore(parts: CloudTaskStoreParts = {}): CloudTaskStore {
  const { api = engineCloudApi, operate = performCloudOperation, timers = systemTimers } = parts;
  const store = parts.state ?? createStore(NO_CLOUD_TASKS);
  const transitions = createEmitter<readonly CloudTransition[]>();
  const origins = createOriginLedger();
  const follows = new Set<{ readonly until: number }>();
  let attachment: Attachment | undefined;
  let attachments = 0;
  let details = 0;
  let statusReadAt: number | undefined;
  let pass: Pass | undefined;
  let cancelPoll = () => {};

  const patch = (change: Partial<CloudTaskStoreState>) => store.update((state) => ({ ...state, ...change }));
  const isFollowing = () => [...follows].some(({ until }) => until > timers.now());
  const statusNow = () => store.getSnapshot().status;

  function acceptStatus(status: CloudStatus): void {
    const known = statusNow();
    const isOther = known && (known.url !== status.url || known.user?.id !== status.user?.id || !status.paired);
    statusReadAt = timers.now();
    if (isOther && pass) pass.again = undefined;
    store.update((state) => ({ ...(isOther ? NO_CLOUD_TASKS : state), status, error: undefined }));
  }

  async function readStatus(owner: Attachment): Promise<boolean> {
    if (statusNow() && statusReadAt !== undefined && timers.now() - statusReadAt <= STATUS_MAX_AGE_MS) return true;
    try {
      const status = await api.status(owner.transport, owner.directory);
      if (attachment === owner) acceptStatus(status);
    } catch (error) {
      if (attachment !== owner) return false;
      if (!(error instanceof CloudTaskError) || (error.status !== 404 && error.status !== 501)) {
        patch({ error: "暂时无法连接云端服务", loaded: true });
        return false;
      }
      acceptStatus({ url: "", paired: false, reachable: false, code: "unsupported" });
    }
    return attachment === owner;
  }

  /** The service's own view of the tasks and of the account's room. Each may be missing. */
  async function readRemote({ directory }: Attachment) {
    const [list, account] = await Promise.allSettled([operate(directory, "", "list"), operate(directory, "", "me")]);
    return {
      tasks: list.status === "fulfilled" ? readTaskList(list.value) : undefined,
      slots: account.status === "fulfilled" ? readSlots(account.value) : undefined,
    };
  }

  async function run(owner: Attachment, mine: Pass): Promise<void> {
    if (!(await readStatus(owner))) return;
    const status = statusNow();
    if (!status?.paired) {
      patch({ loaded: true });
      return;
    }
    const isStale = () => attachment !== owner || statusNow() !== status;
    mine.isListing = true;
    let listed: readonly CloudTaskRecord[];
    try {
      listed = await api.list(owner.transport, owner.directory);
    } catch (error) {
      if (!isStale()) patch({ error: error instanceof Error ? error.message : String(error), loaded: true });
      return;
    }
    if (isStale()) return;
    const isQueued = (task: CloudTaskRecord) => task.status === "queued";
    const wantsRemote =
      isFollowing() || details === 0 || listed.some(isQueued) || store.getSnapshot().tasks.some(isQueued);
    const remote = wantsRemote ? await readRemote(owner) : undefined;
    if (isStale()) return;
    accept(listed, remote?.tasks, remote?.slots ? { ...status, slots: remote.slots } : status);
  }

  function accept(
    listed: readonly CloudTaskRecord[],
    remote: readonly CloudTaskRecord[] | undefined,
    status: CloudStatus,
  ): void {
    const { tasks: held, loaded } = store.getSnapshot();
    const heldById = byId(held);
    const listedById = byId(listed);
    const merged = (remote ?? listed).map((task) => {
      const known = heldById.get(task.id);
      const queue = remote ? task.queue : (known?.queue ?? task.queue);
      return withQueue({ ...known, ...listedById.get(task.id), ...task }, queue);
    });
    const tasks = origins.apply(status, merged);
    const changes = loaded ? detectCloudTransitions(heldById, tasks) : [];
    store.set({ tasks, loaded: true, status });
    if (changes.length > 0) transitions.emit(changes);
  }

  /**
   * Runs one pass at a time. A call meanwhile gets the same pass, or the next one if the list is already being read.
   */
  function start(): Promise<void> {
    const owner = attachment;
    if (!owner) return Promise.resolve();
    if (pass) {
      if (!pass.isListing) return pass.done;
      const current = pass;
      current.again ??= current.done.then(() => (current.again && attachment === owner ? start() : undefined));
      return current.again;
    }
    const mine: Pass = {
      isListing: false,
      again: undefined,
      done: Promise.resolve().then(async () => {
        try {
          await run(owner, mine);
        } finally {
          if (pass === mine) {
            pass = undefined;
            schedule();
          }
        }
      }),
    };
    pass = mine;
    return mine.done;
  }

  function schedule(): void {
    cancelPoll();
    if (attachments > 0) cancelPoll = timers.after(isFollowing() ? DISPATCH_POLL_MS : POLL_MS, () => void start());
  }

  function put(tasks: readonly CloudTaskRecord[]): void {
    patch({ tasks: origins.apply(statusNow(), tasks) });
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    onTransitions: transitions.on,
    acceptStatus,

    attach(transport, directory) {
      attachments += 1;
      if (attachment?.transport !== transport || attachment.directory !== directory) {
        follows.clear();
        attachment = { transport, directory };
        pass = undefined;
        store.set(NO_CLOUD_TASKS);
      }
      statusReadAt = undefined;
      void start();
      let isAttached = true;
      return () => {
        if (!isAttached) return;
        isAttached = false;
        attachments -= 1;
        if (attachments === 0) cancelPoll();
      };
    },

    refresh() {
      statusReadAt = undefined;
      return start();
    },

    followDispatch(directory) {
      if (attachment?.directory !== directory) return () => {};
      const follow = { until: timers.now() + DISPATCH_FOLLOW_MS };
      follows.add(follow);
      schedule();
      void start();
      return () => {
        if (follows.delete(follow)) schedule();
      };
    },

    followDetail() {
      details += 1;
      let isFollowed = true;
      return () => {
        if (isFollowed) details -= 1;
        isFollowed = false;
      };
    },

    associate(task, directory, sessionID) {
      if (attachment?.directory !== directory) return;
      origins.record(statusNow(), { taskID: task.id, directory, sessionID });
      put(store.getSnapshot().tasks);
    },

    upsert(task, directory) {
      if (!task.id || (directory !== undefined && directory !== attachment?.directory)) return;
      const { tasks } = store.getSnapshot();
      const isKnown = tasks.some(({ id }) => id === task.id);
      put(isKnown ? tasks.map((held) => (held.id === task.id ? { ...held, ...task } : held)) : [task, ...tasks]);
    },
  };
}

const byId = (tasks: readonly CloudTaskRecord[]) => new Map(tasks.map((task) => [task.id, task]));

/** Only a queued task has a place in the queue. */
function withQueue(task: CloudTaskRecord, queue: CloudTaskRecord["queue"]): CloudTaskRecord {
  const { queue: _, ...rest } = task;
  return task.status === "queued" && queue ? { ...rest, queue } : rest;
}
