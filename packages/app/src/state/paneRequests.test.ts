import { describe, expect, it } from "vitest";
import { testPage } from "../../test/page";
import {
  clearFocusedTask,
  consumeFocusedBackgroundTask,
  focusBackgroundTask,
  focusTask,
  isOpenWorkflowDetail,
  openSubagent,
  parseOpenChangesRequest,
  peekFocusedBackgroundTask,
  peekFocusedTask,
  readOpenChangesEvent,
  readOpenDetailRequest,
  requestOpenDiff,
  validateSubagentTarget,
} from "./paneRequests";

const call = { scope: "toolCall", sessionID: "ses_1", turnID: "msg_1", toolPartID: "prt_1" } as const;

describe("the changes review", () => {
  it.each([
    [{ ...call, path: ".\\src\\a.ts" }, undefined],
    [
      { ...call, path: "src\\a.ts" },
      { ...call, path: "src/a.ts" },
    ],
    [{ ...call, turnID: "msg 1" }, undefined],
    [{ ...call, toolPartID: undefined }, undefined],
    [
      { scope: "lastTurn", turnID: " msg 1 " },
      { scope: "lastTurn", turnID: "msg 1" },
    ],
    [{ scope: "uncommitted", other: 1 }, { scope: "uncommitted" }],
    [{ scope: "all" }, undefined],
    [{}, undefined],
    [{ path: "../x" }, undefined],
    [{ path: "/x" }, undefined],
    [{ path: "C:/x" }, undefined],
    [{ path: "a//b" }, undefined],
    [{ path: "a/b" }, { path: "a/b" }],
    ["path", undefined],
  ])("reads %j", (detail, request) => {
    expect(parseOpenChangesRequest(detail)).toEqual(request ? { kind: "request", request } : { kind: "rejected" });
  });

  it("is asked for as it stands by an event without detail; an invalid request isn't sent", () => {
    const page = testPage();
    requestOpenDiff();
    requestOpenDiff({ path: "../secret" });
    requestOpenDiff({ path: "a\\b" });
    expect(page.events.map(({ detail }) => readOpenChangesEvent(detail))).toEqual([
      { kind: "legacy" },
      { kind: "request", request: { path: "a/b" } },
    ]);
  });
});

describe("a subagent", () => {
  const target = { kind: "subagent", requestID: 1, partID: " prt_1 ", agent: "@explore" };

  it("gets rising numbers, unless it brings its own", () => {
    testPage();
    const first = openSubagent({ partID: "prt_1", agent: "@explore" });
    expect(openSubagent({ partID: "prt_1", agent: "@explore" }).requestID).toBe(first.requestID + 1);
    expect(openSubagent({ partID: "prt_1", agent: "@explore", requestID: 7 }).requestID).toBe(7);
  });

  it.each([
    [{ requestID: 0 }, null],
    [{ partID: " " }, null],
    [{ messageID: "m".repeat(300) }, null],
    [{ agent: "a".repeat(700) }, { agent: "@agent" }],
    [{ workerDirectory: "d".repeat(5000), model: { providerID: "p" } }, {}],
    [
      { label: " work ", model: { providerID: "p", modelID: "m" } },
      { label: "work", model: { providerID: "p", modelID: "m" } },
    ],
  ])("is checked: %j", (fields, expected) => {
    const valid = { ...target, partID: "prt_1" };
    expect(validateSubagentTarget({ ...target, ...fields })).toEqual(expected && { ...valid, ...expected });
  });
});

describe("a detail", () => {
  const file = { kind: "file", scope: "external", absolutePath: "/a.pdf", name: "a.pdf" };
  const attachmentSource = { messageID: "msg_1", partID: "prt_1" };

  it.each([
    [{ ...file, other: 1 }, file],
    [{ ...file, name: "" }, null],
    [
      { ...file, sessionID: "ses_1", attachmentSource },
      { ...file, sessionID: "ses_1", attachmentSource },
    ],
    [{ ...file, attachmentSource }, null],
    [{ ...file, scope: "workspace", sessionID: "ses_1", attachmentSource }, null],
    [{ ...file, sessionID: "ses_1", attachmentSource: { messageID: "a b", partID: "c" } }, null],
    [
      { kind: "directory", absolutePath: "/a", name: "a" },
      { kind: "directory", absolutePath: "/a", name: "a" },
    ],
    [
      { kind: "html", html: "<p>", title: "" },
      { kind: "html", html: "<p>", title: "HTML" },
    ],
    [{ kind: "html", html: "x".repeat(2 ** 21 + 1) }, null],
    [{ kind: "url", url: 1 }, null],
    [null, null],
  ])("is read: case %#", (detail, expected) => {
    expect(readOpenDetailRequest(detail)).toEqual(expected);
  });
});

it("opens a workflow's child only with its own run", () => {
  const detail = { directory: "/w", sessionID: "ses_1", runID: "run" };
  const child = {
    kind: "workflow-child",
    directory: "/w",
    parentSessionID: "ses_1",
    runID: "run",
    nodeID: "n",
    attemptID: "a",
    attemptNumber: 1,
    childSessionID: "ses_2",
    title: "Step",
    status: "running",
  };
  expect(isOpenWorkflowDetail({ ...detail, child })).toBe(true);
  expect(isOpenWorkflowDetail({ ...detail, child: { ...child, runID: "other" } })).toBe(false);
  expect(isOpenWorkflowDetail({ ...detail, section: "all" })).toBe(false);
});

it("keeps what is to be focused until its own view takes it", () => {
  const page = testPage();
  focusTask("a");
  focusBackgroundTask("task");
  expect(page.events.map(({ detail }) => detail)).toEqual([{ taskKey: "a" }, { taskID: "task" }]);
  expect([clearFocusedTask("b"), peekFocusedTask(), clearFocusedTask(), peekFocusedTask()]).toEqual([
    undefined,
    "a",
    "a",
    undefined,
  ]);
  expect([consumeFocusedBackgroundTask("other"), peekFocusedBackgroundTask()]).toEqual([undefined, "task"]);
  expect([consumeFocusedBackgroundTask("task"), peekFocusedBackgroundTask()]).toEqual(["task", undefined]);
});
