import { expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import {
  DIRECTORY,
  partsByMessage,
  reply,
  SESSION,
  stateOf,
  testInstance,
  testSession,
  text,
  user,
} from "../../../test/sessionRecords";
import { threadStateFingerprint } from "../../transcript/view/threadFingerprint";
import { autoTitleCandidate, isDefaultSessionTitle, noticeTitle, rowTitle, titleFromPrompt } from "./autoTitle";

test.each([
  ["\n# Fix the login page\nand more", "Fix the login page"],
  ["1、修复登录页面。然后部署", "修复登录页面。"],
  ["Hi! there", "Hi! there"],
  ["```ts\nread();\n```\nWhy?", "read();"],
  ["```npm test``` fails\nWhy?", "```npm test``` fails"],
  ["- **Fix** the `__init__.py` of 2**3**4", "**Fix** the `__init__.py` of 2**3**4"],
  ["a".repeat(60), `${"a".repeat(47)}…`],
  ["😀".repeat(48), "😀".repeat(48)],
  [" \n ", undefined],
])("%j is named %j", (prompt, title) => {
  expect(titleFromPrompt(prompt)).toBe(title);
});

test("a conversation is named only if it has no title of its own, once its first prompt is answered", () => {
  const given = {
    session: testSession(SESSION, { title: "New session - 2024-05-01T08:09:10.123Z" }),
    hydrated: true,
    status: "idle",
    messages: [user("u1", 1), reply("a1", "u1", 2)],
    parts: partsByMessage(text("u1", "Fix it")),
  };
  expect(autoTitleCandidate(given)).toEqual({ sessionID: SESSION, userMessageID: "u1", title: "Fix it" });
  const others = [
    { session: testSession(SESSION, { title: "Mine" }) },
    { session: testSession(SESSION, { title: "New session", parentID: "ses_0" }) },
    { status: "busy" },
    { hydrated: false },
    { messages: [user("u1", 1), reply("a1", "u1", 2, { summary: true })] },
  ];
  for (const other of others) expect(autoTitleCandidate({ ...given, ...other })).toBeUndefined();
  expect(isDefaultSessionTitle("New session - 2024-05-01T08:09:10Z")).toBe(false);
});

test.each([
  ["Mine", "Mine"],
  ["New session - 2024-05-01T08:09:10.123Z", "Fix it"],
  [" ", "Untitled task"],
])("a notice of %j says %j, and so does a list", (title, shown) => {
  speakEnglish();
  const messages = { [SESSION]: [user("u1", 1)] };
  const instance = testInstance({ session: { title }, messages, parts: partsByMessage(text("u1", "Fix it")) });
  expect(noticeTitle(instance, SESSION)).toBe(shown);
  expect(rowTitle(instance, testSession(SESSION, { title }), "Untitled task")).toBe(shown);
});

test("the thread's fingerprint changes with what is shown around the messages", () => {
  const instance = testInstance({ messages: { [SESSION]: [user("u1", 1), reply("a1", "u1", 2), user("u2", 3)] } });
  const read = () => threadStateFingerprint({ state: stateOf(instance), directory: DIRECTORY, sessionID: SESSION });
  const changes: (() => void)[] = [
    () => Object.assign(instance, { fileStatus: [{ path: "a", status: "added", added: 1, removed: 0 }] }),
    () => Object.assign(instance, { fileStatus: [{ path: "a", status: "added", added: 2, removed: 0 }] }),
    () =>
      Object.assign(instance.shellNotices, {
        [SESSION]: { shellID: "s", description: "", status: "exited" },
      }),
    () => Object.assign(instance.shellNotices[SESSION] ?? {}, { exitCode: 1 }),
    () => Object.assign(instance.todos, { [SESSION]: [{ id: "t", content: "x", status: "pending" }] }),
  ];
  for (const change of changes) {
    const before = read();
    change();
    expect(read()).not.toBe(before);
  }
  const before = read();
  Object.assign(instance.messages[SESSION]?.[1] ?? {}, { finish: "length" });
  expect(read()).toBe(before);
});
