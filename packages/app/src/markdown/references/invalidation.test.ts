import type { EngineEvent } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { isCommandEnd, isWorkspaceFileChangeEvent } from "./invalidation";

const event = (type: string, part?: object, directory = "/work"): EngineEvent => ({
  directory,
  payload: { type, ...(part && { properties: { part } }) },
});
const tool = (name: string, status: string) => ({ type: "tool", tool: name, state: { status } });

test.each([
  [undefined, false, true],
  [undefined, true, false],
  [event("file.edited"), true, true],
  [event("file.edited", undefined, "/other"), false, false],
  [event("message.part.updated", tool("bash", "completed")), false, true],
  [event("message.part.updated", tool("bash", "running")), false, false],
  [event("message.part.updated", tool("read", "completed")), false, false],
  [event("session.updated"), false, false],
])("event %j (history is read: %s) changes files: %s", (change, isReading, expected) => {
  expect(isWorkspaceFileChangeEvent(change, "/work", isReading)).toBe(expected);
});

const status = (type: string, directory = "/work"): EngineEvent => ({
  directory,
  payload: { type: "session.status", properties: { sessionID: "ses_1", status: { type } } },
});

test.each([
  [event("message.part.updated", tool("bash", "error")), true],
  [event("message.part.updated", tool("bash", "running")), false],
  [event("message.part.updated", tool("read", "completed")), false],
  [event("shell.exited"), true],
  [status("idle"), true],
  [status("busy"), false],
  [status("idle", "/other"), false],
])("event %j may end a command: %s", (change, expected) => {
  expect(isCommandEnd(change, "/work")).toBe(expected);
});
