import { expect, test } from "vitest";
import { testPage } from "../../../test/page";
import { DIRECTORY, event, question, SESSION, stateOf, testInstance, testSession } from "../../../test/sessionRecords";
import { setLocale } from "../../i18n/translate";
import { DEFAULT_SETTINGS, saveSettings } from "../../state/settings";
import {
  collectNotificationSources,
  createNotificationRecord,
  type NotificationRecord,
  notificationId,
  readStoredNotifications,
  reconcileNotifications,
  writeStoredNotifications,
} from "./notificationRecords";
import { sanitizeNotificationText } from "./notificationText";
import { openNotificationSession } from "./openSession";
import { loadNotificationPreferences, saveNotificationPreferences } from "./preferences";
import { createQuestionDesktopNotifier, createQuestionNoticeStore } from "./questionNotices";
import { formatNotificationTime, notificationSummaryText } from "./summaryText";

test.each([
  ["Authorization: Basic abc\nnext", "[redacted] next"],
  ["use Bearer abc.def now", "use [redacted] now"],
  ['api_key = "a b" and token:xyz;', "api_key =[redacted] and token=[redacted];"],
  ["https://me:pw@host/x?token=abc&a=1", "https://[redacted]@host/x?token=[redacted]"],
  [`id ${"a1".repeat(20)} end`, "id [redacted] end"],
  ["a\u0000\n b", "a b"],
  ["word ".repeat(40), `${"word ".repeat(36).slice(0, 179).trim()}…`],
  [undefined, ""],
])("a notice says %j as %j", (given, shown) => {
  expect(sanitizeNotificationText(given)).toBe(shown);
});

const outcome = (index: number, fields: Partial<NotificationRecord> = {}): NotificationRecord => ({
  id: `id${index}`,
  kind: "task",
  directory: DIRECTORY,
  sessionID: SESSION,
  summary: "user-outcome:done",
  createdAt: index,
  read: false,
  persistent: true,
  outcomeID: `u${index}`,
  ...fields,
});

test("the stored list keeps the newest, and what other windows have added", () => {
  const page = testPage();
  writeStoredNotifications({ notifications: Array.from({ length: 250 }, (_, index) => outcome(index)), readIDs: [] });
  expect(readStoredNotifications().notifications.map(({ createdAt }) => createdAt)).toMatchObject({
    length: 200,
    0: 249,
  });
  const step = outcome(900, { childSessionID: "ses_workflow_1" });
  writeStoredNotifications({
    notifications: [outcome(500), step, outcome(901, { persistent: false })],
    readIDs: ["id249"],
  });
  const stored = readStoredNotifications();
  expect(stored.notifications.slice(0, 2)).toMatchObject([{ id: "id500" }, { id: "id249", read: true }]);
  page.writeElsewhere("ostrel.notifications.v1", "{");
  expect(readStoredNotifications()).toEqual({ notifications: [], readIDs: [] });
});

test("pending requests come and go with their cause", () => {
  const instance = testInstance({
    permissions: {
      [SESSION]: [{ id: "p", sessionID: SESSION, permission: "edit", patterns: [], always: [], metadata: {} }],
    },
    questions: { [SESSION]: [question("q"), question("late", { status: "timed-out", autoReply: "never" })] },
  });
  const collect = () => collectNotificationSources(stateOf(instance));
  const sources = collect();
  expect(sources.map(({ sourceID, summary }) => [sourceID, summary])).toEqual([
    ["p", "权限请求"],
    ["q", "需要回答的问题"],
    ["late", "问题已超时，仍有未决依赖，可补答继续"],
  ]);
  const list = sources.map((source) => ({ ...createNotificationRecord(source, 5), read: true }));
  instance.questions = {};
  const active = new Set(collect().map(({ id }) => id));
  expect(reconcileNotifications([...list, outcome(1)], [], active).map(({ kind }) => kind)).toEqual([
    "approval",
    "task",
  ]);
});

test("entries are shown in the page's language", () => {
  testPage();
  setLocale("en");
  const say = (fields: Partial<NotificationRecord>) => notificationSummaryText(outcome(1, fields));
  expect([
    say({}),
    say({ sessionTitle: "Seeds" }),
    say({ summary: "后台任务失败（退出码 -9）" }),
    say({ summary: "explore 任务已中断：look\naround", taskID: "t" }),
    say({ summary: "Something new" }),
  ]).toEqual([
    "Task completed",
    "Seeds · Task completed",
    "Background task failed (exit code -9)",
    "explore task interrupted: look\naround",
    "Something new",
  ]);
  expect(formatNotificationTime(new Date(2026, 4, 12, 0, 5).getTime())).toBe("00:05");
  setLocale("zh-CN");
});

test("preferences that are wrong aren't kept", () => {
  const page = testPage();
  expect(saveNotificationPreferences({ questions: false })).toMatchObject({ questions: false, approvals: true });
  page.writeElsewhere("ostrel.notification-preferences.v1", { version: 1, taskCompletion: "sometimes" });
  expect(loadNotificationPreferences()).toMatchObject({ questions: true, taskCompletion: "background" });
});

// Questions

function askedLive() {
  const page = testPage();
  const instance = testInstance({ questions: {} });
  const state = stateOf(instance);
  const store = createQuestionNoticeStore();
  const ask = (id: string, live = true, fields: Parameters<typeof question>[1] = {}) => {
    const asked = question(id, fields);
    store.observe(event("question.asked", asked), state, live);
    instance.questions[SESSION] = [...(instance.questions[SESSION] ?? []), asked];
  };
  const read = async () => {
    store.schedule(() => state);
    await page.clock.advance(0);
    return store.getSnapshot().map(({ requestID }) => requestID);
  };
  return { page, instance, state, store, ask, read };
}

test("a question raises one notice, if its event comes while the window is connected", async () => {
  const { instance, state, store, ask, read } = askedLive();
  ask("replayed", false);
  ask("q");
  expect(await read()).toEqual(["q"]);
  const shown = store.getSnapshot();
  store.observe(event("question.updated", question("q")), state, true);
  await read();
  expect(store.getSnapshot()).toBe(shown);
  store.dismiss(notificationId("question", DIRECTORY, SESSION, "q"));
  ask("other");
  expect(await read()).toEqual(["other"]);
  instance.questions = {};
  expect(await read()).toEqual([]);
});

test("a question waits for its owner; with notices off it is forgotten", async () => {
  const { page, instance, ask, read } = askedLive();
  instance.sessions = [];
  ask("q");
  expect(await read()).toEqual([]);
  instance.sessions = [testSession(SESSION)];
  expect(await read()).toEqual(["q"]);
  saveSettings(page.storage, { ...DEFAULT_SETTINGS, notifications: false });
  ask("quiet");
  expect(await read()).toEqual([]);
  saveSettings(page.storage, DEFAULT_SETTINGS);
  expect(await read()).toEqual([]);
});

test("the desktop hears of each question once, and of none that is over", async () => {
  const { state, store, ask, read } = askedLive();
  ask("q");
  ask("late", true, { deadline: 10, autoReply: "default" });
  await read();
  const notifier = createQuestionDesktopNotifier();
  const consume = () => notifier.consume(store.getSnapshot(), state, { enabled: true, questions: true }, 20);
  expect(consume()).toMatchObject([{ requestID: "q", title: SESSION }]);
  expect(consume()).toEqual([]);
});

test("an entry opens the conversation at the top of its tree, and is read only then", async () => {
  const read: string[] = [];
  let sessions = [testSession("child", { parentID: "root" })];
  const open = (navigate: () => Promise<boolean>) =>
    openNotificationSession({
      notification: { id: "n", directory: DIRECTORY, sessionID: "child" },
      getSessions: () => sessions,
      hydrate: async () => {
        sessions = [...sessions, testSession("root")];
      },
      navigate,
      markRead: (id) => read.push(id),
    });
  expect(await open(async () => false)).toBe(false);
  expect(await open(() => Promise.reject(new Error("gone")))).toBe(false);
  expect([await open(async () => true), read]).toEqual([true, ["n"]]);
});
