import { expect, test } from "vitest";
import { testPage } from "../../../test/page";
import { DIRECTORY, SESSION } from "../../../test/sessionRecords";
import type { BackgroundTaskRecord } from "../../thread/models/tasks/taskRecord";
import { localPageStorage } from "../../util/storage";
import { createBackgroundTaskPresentationStore, isBackgroundTaskWithdrawn } from "./withdrawnTasks";

const task: BackgroundTaskRecord = {
  taskId: "task_1",
  directory: DIRECTORY,
  parentSessionId: SESSION,
  sessionId: "ses_child",
  parentMessageID: "a1",
  parentPartID: "prt_1",
  parentCallID: "call_1",
  startedAt: 5,
  status: "completed",
  source: "event",
  mode: "background",
  updatedAt: 9,
};

test("the results of a withdrawn message stay hidden, in each window", () => {
  const page = testPage();
  const [store, other] = [1, 2].map(() => createBackgroundTaskPresentationStore(localPageStorage));
  expect(store?.mark(DIRECTORY, SESSION, [task, { ...task, mode: "foreground" }])).toBe(true);
  const markers = other?.read() ?? [];
  expect(markers).toHaveLength(1);
  const cases: readonly (readonly [Partial<BackgroundTaskRecord>, boolean])[] = [
    [{}, true],
    [{ status: "running" }, false],
    [{ startedAt: 6 }, false],
    [{ attempt: 2 }, false],
  ];
  for (const [fields, isHidden] of cases) {
    expect(isBackgroundTaskWithdrawn({ ...task, ...fields }, markers)).toBe(isHidden);
  }
  other?.clear(DIRECTORY, SESSION);
  expect(store?.read()).toEqual([]);

  page.storage.setItem = () => {
    throw new Error("full");
  };
  expect(store?.mark(DIRECTORY, SESSION, [task])).toBe(false);
  expect(store?.read()).toEqual([]);
});
