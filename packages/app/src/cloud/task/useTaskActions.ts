import { useState } from "react";
import { claimContinuationLabel, useContinuationLabel } from "../../composer/queue/continuations";
import { EMPTY_LIST, useRuntimeBoot, useStableRuntimeSelector } from "../../runtime/provider/hooks";
import { failureText, isCloudQuestionClosedError } from "../model/client";
import { translateCloudReason } from "../model/formats";
import type { CloudTaskRecord } from "../model/records";
import { readTask } from "../model/replies";
import { useCloudServices } from "../model/services";

export interface TaskActions {
  readonly directory: string;
  readonly error: string | undefined;
  readonly clearError: () => void;
  /** What runs on this task in this window; empty for nothing. */
  readonly running: string;
  readonly isBusy: boolean;
  /** One action at a time on a task; while another one runs this does nothing. Answers whether the work succeeded. */
  readonly run: (kind: string, work: () => Promise<void>) => Promise<boolean>;
  /** An operation of the service that replies with the task. */
  readonly operate: (kind: string, body: Readonly<Record<string, unknown>>) => Promise<boolean>;
  readonly accept: (task: CloudTaskRecord) => void;
}

export function useTaskActions(task: CloudTaskRecord, onChanged?: () => unknown): TaskActions {
  const { store, operate } = useCloudServices();
  const { id } = task;
  const { directory } = useRuntimeBoot();
  const running = useContinuationLabel(directory, id);
  const [error, setError] = useState<string>();
  const accept = (next: CloudTaskRecord) => store.upsert(next, directory);

  const run = async (kind: string, work: () => Promise<void>): Promise<boolean> => {
    const release = claimContinuationLabel(directory, id, kind);
    if (!release) return false;
    setError(undefined);
    try {
      await work();
      await store.refresh();
      return true;
    } catch (failure) {
      const message = translateCloudReason(failureText(failure, "云端操作失败，请重试"));
      setError(isCloudQuestionClosedError(failure) ? "这条提问已结束，正在刷新任务。" : message);
      void store.refresh();
      return false;
    } finally {
      try {
        await onChanged?.();
      } finally {
        release();
      }
    }
  };

  return {
    directory,
    error,
    clearError: () => setError(undefined),
    running,
    isBusy: running !== "",
    run,
    accept,
    operate: (kind, body) =>
      run(kind, async () => {
        const next = readTask(await operate(directory, id, kind, { body }));
        if (next) accept(next);
      }),
  };
}

export function togglePause({ paused }: CloudTaskRecord, actions: TaskActions): Promise<boolean> {
  return actions.operate("pause", { action: paused ? "resume" : "pause" });
}

/** The task's way back to the conversation that it came from; nothing when that is gone. */
export function useSourceSession(task: Pick<CloudTaskRecord, "sourceSessionID" | "sessionID">) {
  const wanted = task.sourceSessionID ?? task.sessionID;
  return useLocalSessions().find(({ id }) => id === wanted);
}

/** The workspace's own conversations, without those of subagents and without the archived ones. */
export function useLocalSessions(): readonly LocalSession[] {
  const { directory } = useRuntimeBoot();
  const sessions = useStableRuntimeSelector(
    ({ instances }) =>
      instances[directory]?.sessions
        .filter(({ parentID, time }) => !parentID && !time.archived)
        .map(({ id, title }): LocalSession => ({ id, title })),
    [directory],
  );
  return sessions ?? EMPTY_LIST;
}

export interface LocalSession {
  readonly id: string;
  readonly title: string;
}
