import type { WorkflowController } from "../../runtime/core/workflowStates";
import { perOwner } from "../../util/store";
import { compareText } from "../../util/text";

interface Watcher {
  holders: number;
  readonly stop: () => void;
}

const watchersOf = perOwner<WorkflowController, Map<string, Watcher>>(() => new Map());

/**
 * The workspace's activity may know a run of the session in a newer state than the session's own list, for example one
 * that has ended and isn't followed. Then the list is read again, once for each piece of news.
 */
export function refreshSessionOnNewerActivity(
  controller: WorkflowController,
  directory: string,
  sessionID: string,
): () => void {
  const watchers = watchersOf(controller);
  const key = JSON.stringify([directory, sessionID]);
  const watcher = watchers.get(key) ?? startWatcher(controller, directory, sessionID);
  watchers.set(key, watcher);
  watcher.holders += 1;
  let isReleased = false;
  return () => {
    if (isReleased) return;
    isReleased = true;
    watcher.holders -= 1;
    if (watcher.holders > 0) return;
    watcher.stop();
    watchers.delete(key);
  };
}

function startWatcher(controller: WorkflowController, directory: string, sessionID: string): Watcher {
  let isDirty = false;
  let isRunning = false;
  let isStopped = false;
  let refreshedFor = "";

  async function check(): Promise<void> {
    while (isDirty && !isStopped) {
      isDirty = false;
      if (controller.getSessionSnapshot(directory, sessionID).status === "loading") {
        await controller.refreshSession(directory, sessionID);
      }
      if (isStopped) return;
      const news = findNews(controller, directory, sessionID);
      if (news === undefined || news === refreshedFor) continue;
      refreshedFor = news;
      await controller.refreshSession(directory, sessionID);
    }
  }

  function onActivity(): void {
    isDirty = true;
    if (isRunning || isStopped) return;
    isRunning = true;
    queueMicrotask(async () => {
      try {
        await check();
      } catch {
        // After a failed read, the next news leads to another try.
      }
      isRunning = false;
      if (isDirty) onActivity();
    });
  }

  const unsubscribe = controller.subscribeActivity(onActivity);
  onActivity();
  return {
    holders: 0,
    stop() {
      isStopped = true;
      unsubscribe();
    },
  };
}

/** The runs that the session's list doesn't hold as they are, as text; nothing when there are none. */
function findNews(controller: WorkflowController, directory: string, sessionID: string): string | undefined {
  const workspace = controller.getWorkspaceSnapshot(directory);
  const session = controller.getSessionSnapshot(directory, sessionID);
  if (workspace.status !== "ready" || session.status === "incompatible" || session.status === "unsupported") {
    return undefined;
  }
  const listed = new Map(session.runs.map((run) => [run.id, run]));
  const newer = workspace.runs
    .filter((run) => {
      if (run.sessionID !== sessionID || run.directory !== directory) return false;
      const known = listed.get(run.id);
      return (
        !known || run.revision > known.revision || (run.revision === known.revision && run.status !== known.status)
      );
    })
    .sort((a, b) => compareText(a.id, b.id));
  return newer.length > 0 ? JSON.stringify(newer.map(({ id, revision, status }) => [id, revision, status])) : undefined;
}
