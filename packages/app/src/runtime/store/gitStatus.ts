import { singleFlight } from "@ostrel/protocol/async";
import { LimitedMap } from "@ostrel/protocol/collections";
import type { FileStatusEntry } from "@ostrel/protocol/engine";
import { callEngine, mayHaveHappened } from "../../util/engineHttp";
import { normalizeWorkspacePathKey } from "../../util/paths";
import { perOwner } from "../../util/store";
import { compareText } from "../../util/text";
import type { EngineClient } from "../wire/engineClient";
import type { EngineTransport } from "../wire/transport";
import type { EngineInstance, EngineState } from "./engineStore";
import type { ObservableState } from "./observableState";
import { conversationUnchanged } from "./records";

const REQUEST_TIMEOUT_MS = 15_000;
const REFRESH_INTERVAL_MS = 3000;
const MAX_BACKOFF_MS = 30_000;
/**
 * The pause after a read lasts so many times as long as the read: git needs seconds on all cores for a large
 * repository.
 */
const PAUSE_PER_READ = 5;
const MAX_FAILURES = 4;
const MAX_SCOPES = 32;

/** What the git status needs of a runtime. */
export interface GitRuntime {
  readonly api: Pick<EngineClient, "fileStatus" | "getProject" | "getVcs">;
  readonly store: ObservableState<EngineState>;
}

/** The root of the worktree that holds the directory: git's status is read for the whole worktree. */
export function gitStatusDirectory(state: EngineState, directory: string): string {
  const project = state.instances[directory]?.project;
  if (project?.vcs !== "git") return directory;
  const below = `${normalizeWorkspacePathKey(directory)}/`;
  const [root = directory] = [project.worktree, ...(project.sandboxes ?? [])]
    .filter((path) => path && below.startsWith(`${normalizeWorkspacePathKey(path)}/`))
    .sort((a, b) => normalizeWorkspacePathKey(b).length - normalizeWorkspacePathKey(a).length);
  // On Windows git writes the same folder with "/".
  return below === `${normalizeWorkspacePathKey(root)}/` ? directory : root;
}

/**
 * Reads the changed files. Calls for the same worktree share a running request. A fresh list is read after that one: it
 * may have begun before what the caller has just changed.
 */
export function createGitStatusRead(
  transport: EngineTransport,
  getState: () => EngineState,
): EngineClient["fileStatus"] {
  const share = singleFlight<string, FileStatusEntry[]>();
  return (directory, isFresh = false) => {
    const root = gitStatusDirectory(getState(), directory);
    const options = { directory: root, timeoutMs: REQUEST_TIMEOUT_MS };
    let isShared = true;
    const read = () =>
      share(normalizeWorkspacePathKey(root), async () => {
        isShared = false;
        const files = await callEngine<FileStatusEntry[] | undefined>(transport, "/file/status", options);
        return files ?? [];
      });
    const files = read();
    return isFresh && isShared ? files.then(read, read) : files;
  };
}

function isUnderGit(instance: EngineInstance | undefined): instance is EngineInstance {
  return instance?.project?.vcs === "git" || typeof instance?.vcs?.branch === "string";
}

export function isGitWorkspace(runtime: GitRuntime, directory: string): boolean {
  return isUnderGit(runtime.store.get().instances[directory]);
}

/** Changes with the branch and with the worktrees of the project; empty outside git. */
export function workspaceVcsFingerprint(runtime: GitRuntime, directory: string): string {
  const instance = runtime.store.get().instances[directory];
  if (!isUnderGit(instance)) return "";
  const { vcs, project } = instance;
  return JSON.stringify([
    vcs?.branch ?? null,
    project?.id ?? null,
    project?.vcs ?? null,
    project?.worktree ?? null,
    ...(project?.sandboxes ?? []),
  ]);
}

export function fileStatusFingerprint(files: readonly FileStatusEntry[]): string {
  return JSON.stringify(
    files
      .map(({ path, status, added, removed }) => [path, status, added, removed] as const)
      .sort((a, b) => compareText(a[0], b[0])),
  );
}

interface RefreshSchedule {
  nextAt: number;
  failures: number;
  readonly fingerprint: string;
}

const schedules = perOwner<GitRuntime, LimitedMap<string, RefreshSchedule>>(() => new LimitedMap(MAX_SCOPES));

export interface FileStatusRefreshOptions {
  /** Only when enough time has passed since the last read. */
  readonly passive?: boolean;
  /** Whether the caller still wants it. */
  readonly current?: () => boolean;
  readonly now?: () => number;
}

/** The user may have made a repository of the folder since it was opened, or checked out another branch. */
async function findRepository({ api, store }: GitRuntime, directory: string, instance: EngineInstance): Promise<void> {
  const project = instance.project?.vcs === "git" ? instance.project : await api.getProject(directory);
  if (project.vcs !== "git") return;
  const vcs = await api.getVcs(directory);
  if (project === instance.project && vcs.branch === instance.vcs?.branch) return;
  store.update(() => {
    Object.assign(instance, { project, vcs });
  }, conversationUnchanged(directory));
}

/** When to read the changed files next. Another branch or another worktree makes it begin anew. */
function scheduleOf(runtime: GitRuntime, directory: string): RefreshSchedule {
  const fingerprint = workspaceVcsFingerprint(runtime, directory);
  const scope = normalizeWorkspacePathKey(gitStatusDirectory(runtime.store.get(), directory));
  const scopes = schedules(runtime);
  const known = scopes.get(scope);
  const schedule = known?.fingerprint === fingerprint ? known : { nextAt: 0, failures: 0, fingerprint };
  scopes.set(scope, schedule);
  return schedule;
}

/** Reads the changed files of a git workspace. True when there was something new. After failures it waits longer. */
export async function refreshWorkspaceFileStatus(
  runtime: GitRuntime,
  directory: string,
  { passive = false, current = () => true, now = Date.now }: FileStatusRefreshOptions = {},
): Promise<boolean> {
  const { store } = runtime;
  const instance = store.get().instances[directory];
  const waitMs = scheduleOf(runtime, directory).nextAt - now();
  // No planned wait is that long: the clock was set back.
  if (passive && waitMs > 0 && waitMs <= MAX_BACKOFF_MS) return false;
  // Without an answer it stays as it was.
  if (instance) await findRepository(runtime, directory, instance).catch(() => {});
  if (!isUnderGit(instance)) return false;
  const schedule = scheduleOf(runtime, directory);
  const started = now();
  schedule.nextAt = started + REFRESH_INTERVAL_MS;
  let files: FileStatusEntry[];
  try {
    files = await runtime.api.fileStatus(directory, !passive);
  } catch (error) {
    store.update(() => {
      // Git has refused: its earlier list may be wrong. A time-out or the like says nothing about it, but an empty list
      // would claim that there are no changes.
      if (!mayHaveHappened(error) || instance.fileStatus?.length === 0) delete instance.fileStatus;
      instance.fileStatusError = error;
    }, conversationUnchanged(directory));
    schedule.failures = Math.min(schedule.failures + 1, MAX_FAILURES);
    schedule.nextAt = now() + Math.min(MAX_BACKOFF_MS, REFRESH_INTERVAL_MS * 2 ** schedule.failures);
    return false;
  }
  schedule.failures = 0;
  const pauseMs = Math.max(REFRESH_INTERVAL_MS, PAUSE_PER_READ * (now() - started));
  schedule.nextAt = now() + Math.min(MAX_BACKOFF_MS, pauseMs);
  const isOutdated =
    store.get().instances[directory] !== instance ||
    !current() ||
    workspaceVcsFingerprint(runtime, directory) !== schedule.fingerprint;
  const shown = instance.fileStatus;
  if (isOutdated || (shown && fileStatusFingerprint(files) === fileStatusFingerprint(shown))) return false;
  store.update(() => {
    instance.fileStatus = files;
  }, conversationUnchanged(directory));
  return true;
}
