import type { Notifications } from "@ostrel/shell/port";
import { beforeEach, expect, it } from "vitest";
import { type FakeShell, type FakeWindow, fakeShell } from "../../test/fake-shell";
import { hostEvents } from "../ipc/host-events";
import { createTrustedSenders } from "../ipc/trusted-senders";
import { taskBadgeOverlayImage } from "./badge-overlay";
import { createTaskNotifications } from "./task-notifications";

type Note = Parameters<Notifications["show"]>[0];

let notes: Note[];
let badges: number[];
let shell: FakeShell;
let window: FakeWindow;
let report: (change?: Record<string, unknown>) => { notified: boolean; unreadCount: number };
const events = () => hostEvents();

function start(notifications: Notifications | undefined = { show: (note) => void notes.push(note) }): void {
  notes = [];
  badges = [];
  shell = fakeShell(notifications ? { notifications } : {});
  Object.assign(shell.app, { setBadge: (count: number) => badges.push(count) });
  const open = () => {
    const opened = shell.windows.create({ width: 1, height: 1, title: "" }) as FakeWindow;
    opened.page.url = "file:///assets/index.html";
    return opened;
  };
  window = open();
  open();
  const trust = createTrustedSenders({ windows: shell.windows, assetDirectory: () => "/assets" });
  const { handlers } = createTaskNotifications({ shell, events: events(), trust, platform: "linux" });
  let last = 0;
  report = (change = {}) => {
    last += 1;
    const input = { completionID: `done ${last}`, directory: "/a/../b", sessionID: "ses_1", title: "Task", ...change };
    return handlers.notifyTaskComplete({ window, sender: undefined as never }, input);
  };
}
beforeEach(() => start());

it("tells of each completion once, and remembers the last 512", () => {
  expect(report({ completionID: "a" })).toEqual({ notified: true, unreadCount: 1 });
  expect(report({ completionID: "a" })).toEqual({ notified: false, unreadCount: 1 });
  for (let index = 0; index < 512; index += 1) report();
  expect(report({ completionID: "a" }).notified).toBe(true);
});

it("stays silent while the application has the focus, and remembers that too", () => {
  window.setState({ focused: true });
  expect(report({ completionID: "a" })).toEqual({ notified: false, unreadCount: 0 });
  expect(report({ foreground: true })).toEqual({ notified: true, unreadCount: 1 });
  window.setState({ focused: false });
  expect(report({ completionID: "a" }).notified).toBe(false);
});

it.each<[Record<string, unknown>, Partial<Note>]>([
  [{ finalReply: "a".repeat(300) }, { title: "Task", body: `${"a".repeat(279)}…` }],
  [{ finalReply: "a".repeat(280) }, { body: "a".repeat(280) }],
  [
    { title: " \u0007 ", finalReply: "a\n b" },
    { title: "Orvane Ostrel", body: "a b" },
  ],
  [{ finalReply: `${"a".repeat(278)}😀${"b".repeat(9)}` }, { body: `${"a".repeat(278)}…` }],
  [{ title: "t".repeat(200) }, { title: "t".repeat(180), body: "" }],
  [{ requestID: "que_1" }, { body: "Orvane 有个问题" }],
  [{ requestID: "que_1", finalReply: "Orvane has a question" }, { body: "Orvane has a question" }],
])("writes what fits a notice (case %$)", (input, note) => {
  report(input);
  expect(notes[0]).toMatchObject(note);
});

it("leads a click to the session, in another window when the first has closed", () => {
  report({ requestID: "que_1" });
  const other = shell.opened[1];
  window.destroy();
  notes[0]?.clicked?.();
  expect(other?.state.focused).toBe(true);
  expect(other?.page.sent).toEqual([
    ["ostrel:task-notification-opened", { directory: "/b", sessionID: "ses_1", requestID: "que_1" }],
  ]);
  expect(badges).toEqual([1, 0]);
});

it("never claims a notice that nobody saw", () => {
  start(undefined);
  Object.assign(shell, { notifications: undefined });
  expect(report()).toEqual({ notified: false, unreadCount: 1 });
  expect(() => report({ directory: "b" })).toThrow("directory must be a non-empty absolute path");
  expect(() => report({ sessionID: "" })).toThrow("invalid task completion sessionID");
});

it.each([
  [5, "5", 20],
  [42, "42", 16],
  [150, "99+", 13],
])("draws %s on the taskbar as %s", (count, label, size) => {
  expect(taskBadgeOverlayImage(count)).toContain(
    `font-size="${size}" font-family="Segoe UI,Arial,sans-serif">${label}<`,
  );
});
