import { expect, test } from "vitest";
import { DIRECTORY, testRuntime } from "../../../test/runtime";
import { fetchBackgroundTask } from "./backgroundTasks";

const ID = "tool_0123456789abABCDEFGHIJKLMN";

test.each([
  ["the task that was asked for", ID, { id: ID, directory: DIRECTORY }, ID, 1],
  ["no task of another workspace", ID, { id: ID, directory: "/elsewhere" }, undefined, 1],
  ["no other task", ID, { id: "tool_other" }, undefined, 1],
  ["nothing for an id of another form", ID.slice(0, -1), { id: ID }, undefined, 0],
])("reads %s", async (_, id, task, found, requests) => {
  const { runtime, page } = testRuntime([{ get: `/background-task/${id}`, reply: { status: "running", ...task } }]);
  const record = await fetchBackgroundTask(runtime.transport, DIRECTORY, id, new AbortController().signal);
  expect(record?.taskId).toBe(found);
  expect(page.engine.requests.filter(({ path }) => path.startsWith("/background-task/"))).toHaveLength(requests);
});
