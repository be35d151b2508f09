import { systemTimers } from "@ostrel/protocol/async";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { cdp, userEvent } from "vitest/browser";
import "../ui/tokens.css";
import "../ui/base.css";
import { type EngineAnswer, testGate } from "../../test/engine";
import { createThreadWorld, DIRECTORY, prompt, reply, SESSION } from "../../test/thread";
import { setLocale } from "../i18n/translate";
import { getModelInventoryCoordinator } from "../runtime/account/modelInventory";
import { isWindowAt, setCurrentWorkspace } from "../runtime/workspace/currentWorkspace";
import { openTable } from "../state/pageDatabase";
import { sendQueue } from "../state/sendQueue";
import { updateSettings } from "../state/settings";
import { typedInto, watchTyping } from "../ui/typing";
import { storedSessionKey } from "../util/ids";
import { sendPageEvent } from "../util/pageEvents";
import { Composer } from "./Composer";
import type { ComposerProps } from "./composerProps";
import {
  captureComposerSnapshot,
  fillComposerDraft,
  readComposerDraft,
  setDraftAttachments,
} from "./drafts/composerDraft";
import { returnDraft } from "./drafts/returnedDraft";
import { applyPermissionLevel } from "./rules/permissionLevels";
import {
  announceComposerPrefs,
  composerDraftKey,
  composerPrefsKey,
  readComposerPrefs,
  resetToBuildIntent,
  writeComposerPrefs,
  writeGoalDraftFlag,
} from "./rules/preferences";

const MODEL = { id: "m", capabilities: { output: { text: true } }, limit: { context: 100, output: 50 } };
const MANUAL = { active: false, optIn: true, trust: false, trustOptIn: false };
const ANSWERS: readonly EngineAnswer[] = [
  { get: "/provider", reply: { connected: ["p"], default: { p: "m" }, all: [{ id: "p", models: { m: MODEL } }] } },
  { get: "/session/*/auto-mode", reply: MANUAL },
  { post: "/session/*/auto-mode", reply: MANUAL },
  { get: "/global/health", reply: { healthy: true, version: "1.0.0" } },
  { get: "/command", reply: [{ name: "review", description: "Reviews the changes" }] },
  { post: "/session/*/command", reply: {} },
  { get: "/find/file", reply: ["src/gauge.ts"] },
];

beforeEach(() => {
  // The composer of the last test has stored its draft once more when it was taken away.
  localStorage.clear();
  setLocale("en");
});

afterEach(() => {
  sendQueue.reset();
  for (const id of ["", SESSION, "ses_other"]) setDraftAttachments(DIRECTORY, id, []);
  localStorage.clear();
  vi.restoreAllMocks();
});

const find = (id: string) => document.querySelector<HTMLElement>(`[data-testid="${id}"]`);
const field = () => find("composer-input");
const text = () => captureComposerSnapshot(DIRECTORY, SESSION).text;
const queued = () => sendQueue.getSnapshot().map(({ sessionID, text: own }) => [sessionID, own]);

/** A composer whose conversation is loaded and may be sent to. */
async function open(props: Partial<ComposerProps> = {}, answers: readonly EngineAnswer[] = [], phase = "ready") {
  const question = prompt("An earlier prompt");
  const world = createThreadWorld({
    entries: [question, reply(question, ["Yes."])],
    sessions: { ses_other: [] },
    answers: [...answers, ...ANSWERS],
  });
  const { runtime } = world;
  const place = document.createElement("div");
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
    world.dispose();
  });
  await runtime.actions.hydrateInstance(DIRECTORY);
  await runtime.actions.hydrateSession(DIRECTORY, SESSION);
  // In the application the window does this for the project on show.
  await getModelInventoryCoordinator(runtime).refreshProviders(DIRECTORY, { auth: true });
  const show = (changed: Partial<ComposerProps> = {}) =>
    root.render(world.wrap(<Composer sessionID={SESSION} {...props} {...changed} />));
  show();
  await expect.poll(field).not.toBeNull();
  await expect.poll(() => find("composer-run-mode-trigger")?.dataset["permissionPhase"]).toBe(phase);
  await expect.poll(() => runtime.sseState.get().state).toBe("connected");
  field()?.focus();
  return { ...world, show };
}

test("Enter sends once, with everything that belongs to the prompt", async () => {
  await open();
  await userEvent.keyboard("Look at @gau");
  await expect.poll(() => find("composer-menu")).not.toBeNull();
  await userEvent.keyboard("{Enter}");
  await expect.poll(text).toBe("Look at @src/gauge.ts ");
  await userEvent.keyboard("{Enter}{Enter}");
  await expect.poll(queued).toEqual([[SESSION, "Look at @src/gauge.ts"]]);
  expect(sendQueue.getSnapshot()[0]?.request).toMatchObject({
    agent: "build",
    model: { providerID: "p", modelID: "m" },
    parts: [
      { type: "text", text: "Look at @src/gauge.ts" },
      { type: "file", filename: "src/gauge.ts", url: "file:///work/src/gauge.ts" },
    ],
  });
  expect(text()).toBe("");
  expect(readComposerDraft(DIRECTORY, SESSION)).toBe("");
  await userEvent.keyboard("{ArrowUp}");
  await expect.poll(text).toBe("Look at @src/gauge.ts");
  await userEvent.keyboard("{ArrowUp}{ArrowUp}");
  await expect.poll(text).toBe("An earlier prompt");
  await userEvent.keyboard("{Escape}");
  await expect.poll(text).toBe("");
});

test("the list of files outlives a moment without the focus, and no longer one", async () => {
  await open();
  const other = document.body.appendChild(document.createElement("button"));
  onTestFinished(() => other.remove());
  await userEvent.keyboard("Look at @gau");
  await expect.poll(() => find("composer-menu")).not.toBeNull();
  other.focus();
  field()?.focus();
  await userEvent.keyboard("{Enter}");
  await expect.poll(text).toBe("Look at @src/gauge.ts ");
  expect(queued()).toEqual([]);
  await userEvent.keyboard("@gau");
  await expect.poll(() => find("composer-menu")).not.toBeNull();
  other.focus();
  await expect.poll(() => find("composer-menu")).toBeNull();
});

test("a conversation that is locked while the user writes still takes the text, but sends nothing", async () => {
  const { show } = await open();
  await userEvent.keyboard("And th");
  show({ readOnly: true });
  await expect.poll(() => find("composer-send")?.ariaDisabled).toBe("true");
  await userEvent.keyboard("en this{Enter}");
  await expect.poll(text).toBe("And then this");
  await expect.poll(() => find("send-error")).not.toBeNull();
  expect(queued()).toEqual([]);
  show({ readOnly: false });
  await userEvent.keyboard("{Enter}");
  await expect.poll(queued).toEqual([[SESSION, "And then this"]]);
  show({ readOnly: true });
  await expect.poll(() => field()?.isContentEditable).toBe(false);
  show({ readOnly: false });
  await expect.poll(() => field()?.isContentEditable).toBe(true);
  // An input method has begun to compose a word.
  await cdp().send("Input.imeSetComposition", { text: "ni", selectionStart: 2, selectionEnd: 2 });
  show({ readOnly: true });
  await cdp().send("Input.insertText", { text: "你" });
  await expect.poll(text).toBe("你");
});

/** "Look at @" with its open list. The search for each further letter waits until the test answers it. */
async function openSearch() {
  const { runtime } = await open();
  const answers: ((files: string[] | Promise<never>) => void)[] = [];
  vi.spyOn(runtime.api, "findFiles").mockImplementation(async (_directory, query) =>
    query === "" ? ["README.md", "docs/guide.md"] : new Promise((answer) => answers.push(answer)),
  );
  await userEvent.keyboard("Look at @");
  await expect.poll(() => find("composer-menu")?.textContent).toContain("README.md");
  return answers;
}

test.each([
  ["gau{Enter}", "Look at @src/old-gauge.ts ", []],
  ["gau{Enter}now", "Look at @src/old-gauge.ts now", []],
  ["src{Enter}{Enter}", "Look at @src/old-gauge.ts ", []],
  ["{Backspace}看@gau{Tab}{Enter}", "Look at 看@src/gauge.ts ", []],
  ["{Backspace}看@gau{Enter}", "Look at 看@src/gauge.ts ", []],
  ["{Backspace}看@age{Enter}", "", [[SESSION, "Look at 看@age"]]],
  ["bob{Enter}", "", [[SESSION, "Look at @bob"]]],
])("Enter in %s takes a file that fits the whole word, not one from an older list", async (keys, left, sent) => {
  const answers = await openSearch();
  // However slow the machine is, Enter waits for the answers.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  await userEvent.keyboard(keys);
  for (const answer of answers) answer(keys.startsWith("bob") ? [] : ["src/old-gauge.ts", "src/gauge.ts"]);
  await expect.poll(text).toBe(left);
  await expect.poll(queued).toEqual(sent);
});

test.each([false, true])("Enter takes the file that the arrows marked (list replaced since: %s)", async (isNew) => {
  const answers = await openSearch();
  await userEvent.keyboard("d{ArrowDown}");
  if (isNew) {
    await expect.poll(() => answers.length).toBe(1);
    answers[0]?.(["docs/a.md", "docs/b.md", "docs/guide.md"]);
    await expect.poll(() => find("composer-menu")?.textContent).toContain("docs/b.md");
  }
  await userEvent.keyboard("{Enter}");
  await expect.poll(text).toBe("Look at @docs/guide.md ");
});

test("a word stuck to Chinese with which no file's name begins may be none: Enter sends it, Tab takes the file", async () => {
  await open({}, [{ get: "/find/file", reply: ["src/old-gauge.ts", "src/gauge.ts"] }]);
  for (const [word, key, left] of [
    ["看@gau", "{Enter}", "看@src/gauge.ts "],
    ["和@age", "{Tab}", "看@src/gauge.ts 和@src/old-gauge.ts "],
    ["和@age", "{Enter}", ""],
  ] as const) {
    await userEvent.keyboard(word);
    await expect.poll(() => find("composer-menu")).not.toBeNull();
    expect(field()?.hasAttribute("aria-activedescendant")).toBe(word === "看@gau");
    await userEvent.keyboard(key);
    await expect.poll(text).toBe(left);
  }
  expect(queued()).toEqual([[SESSION, "看@src/gauge.ts 和@src/old-gauge.ts 和@age"]]);
});

test("a file that was chosen from the list isn't inserted again by the search for a quicker Enter", async () => {
  const answers = await openSearch();
  await userEvent.keyboard("s");
  await expect.poll(() => answers.length).toBe(1);
  await userEvent.keyboard("{Enter}");
  answers[0]?.(["src/gauge.ts"]);
  await expect.poll(() => find("composer-menu")?.textContent).toContain("src/gauge.ts");
  await userEvent.keyboard("{Enter}");
  await expect.poll(text).toBe("Look at @src/gauge.ts ");
  answers[1]?.(["src/gauge.ts"]);
  await new Promise((resolve) => setTimeout(resolve));
  expect(text()).toBe("Look at @src/gauge.ts ");
});

test("without an answer to the search Enter neither sends nor inserts; the next one takes the file from the list", async () => {
  const answers = await openSearch();
  await userEvent.keyboard("g");
  await expect.poll(() => answers.length).toBe(1);
  await userEvent.keyboard("{Enter}");
  answers[1]?.(Promise.reject(new Error("Too slow")));
  answers[0]?.(["src/gauge.ts"]);
  await expect.poll(() => find("composer-menu")?.textContent).toContain("src/gauge.ts");
  expect([answers.length, text(), queued()]).toEqual([2, "Look at @g", []]);
  await userEvent.keyboard("{Enter}");
  await expect.poll(text).toBe("Look at @src/gauge.ts ");
});

test("without an answer to the search Enter sends a word that may name no file", async () => {
  const answers = await openSearch();
  await userEvent.keyboard("{Backspace}看@Test");
  await expect.poll(() => answers.length).toBeGreaterThan(0);
  await userEvent.keyboard("{Enter}");
  for (const answer of answers) answer(Promise.reject(new Error("Too slow")));
  await expect.poll(queued).toEqual([[SESSION, "Look at 看@Test"]]);
});

test("a file chosen by mouse takes the place of the letters that an input method is composing", async () => {
  await open();
  await userEvent.keyboard("See @");
  await expect.poll(() => find("composer-menu")).not.toBeNull();
  await cdp().send("Input.imeSetComposition", { text: "cai", selectionStart: 3, selectionEnd: 3 });
  const pressed = new MouseEvent("mousedown", { bubbles: true, cancelable: true });
  find("composer-menu-item")?.dispatchEvent(pressed);
  await expect.poll(text).toBe("See @src/gauge.ts ");
  await userEvent.keyboard("now");
  await expect.poll(text).toBe("See @src/gauge.ts now");
});

test("words composed while the file of an earlier Enter is still searched for stay", async () => {
  const answers = await openSearch();
  await userEvent.keyboard("gau{Enter}");
  await cdp().send("Input.imeSetComposition", { text: "li", selectionStart: 2, selectionEnd: 2 });
  for (const answer of answers) answer(["src/gauge.ts"]);
  await new Promise((resolve) => setTimeout(resolve));
  await cdp().send("Input.insertText", { text: "里" });
  await expect.poll(text).toBe("Look at @src/gauge.ts 里");
});

test("an input method's Enter never sends", async () => {
  await open();
  const session = cdp();
  await session.send("Input.imeSetComposition", { text: "ni", selectionStart: 2, selectionEnd: 2 });
  await session.send("Input.dispatchKeyEvent", {
    type: "keyDown",
    key: "Enter",
    code: "Enter",
    windowsVirtualKeyCode: 229,
  });
  await session.send("Input.insertText", { text: "你好" });
  await expect.poll(text).toBe("你好");
  expect(queued()).toEqual([]);
  await userEvent.keyboard("{Enter}");
  await expect.poll(queued).toEqual([[SESSION, "你好"]]);
});

test("Enter right behind a composed word sends that word, and no letter that follows", async () => {
  await open();
  await cdp().send("Input.imeSetComposition", { text: "ni", selectionStart: 2, selectionEnd: 2 });
  // While the machine is busy, keys come before timers.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  await cdp().send("Input.insertText", { text: "你好" });
  await userEvent.keyboard("{Enter}and");
  vi.useRealTimers();
  await expect.poll(queued).toEqual([[SESSION, "你好"]]);
  expect(text()).toBe("and");
});

test("who begins a new line is still writing: nothing may cover the field", async () => {
  const typing = new AbortController();
  onTestFinished(() => typing.abort());
  watchTyping(typing.signal);
  await open();
  // The clock stands still, so that the line break comes right after the letters.
  vi.spyOn(performance, "now").mockReturnValue(performance.now());
  await userEvent.keyboard("First{Shift>}{Enter}{/Shift}");
  expect(typedInto()).toBe(field());
});

test("undoing, pasting and cutting in mid-word end the word, and Enter sends", async () => {
  await open();
  const compose = (text: string, caret: number) =>
    cdp().send("Input.imeSetComposition", { text, selectionStart: caret, selectionEnd: caret });
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", "README ");
  const press = (type: "cut" | "paste") =>
    field()?.dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }));
  await userEvent.keyboard("See ");
  await compose("kan", 0);
  press("paste");
  await expect.poll(text).toBe("See kanREADME ");
  await userEvent.keyboard("{End}");
  await compose("ni", 2);
  await userEvent.keyboard("{ControlOrMeta>}z{/ControlOrMeta}");
  await expect.poll(() => field()?.textContent).toBe("See kanREADME ");
  await userEvent.keyboard("{Enter}");
  await expect.poll(queued).toEqual([[SESSION, "See kanREADME"]]);
  await compose("ni", 2);
  await userEvent.keyboard("{ControlOrMeta>}a{/ControlOrMeta}");
  press("cut");
  await expect.poll(() => field()?.textContent).toBe("");
  await userEvent.keyboard("Thanks{Enter}");
  await expect.poll(queued).toContainEqual([SESSION, "Thanks"]);
});

test("who leaves the field in mid-word writes on behind the letters, wherever the input method has its caret", async () => {
  await open();
  const other = document.body.appendChild(document.createElement("button"));
  onTestFinished(() => other.remove());
  await userEvent.keyboard("See [[it](./it.md) now{ArrowLeft}{ArrowLeft}{ArrowLeft}");
  for (const caret of [0, 3]) {
    await cdp().send("Input.imeSetComposition", { text: "kan", selectionStart: caret, selectionEnd: caret });
    // The word ends before the field loses the focus, as with a press of the mouse.
    other.focus();
    field()?.focus();
    await userEvent.keyboard(", ");
  }
  await expect.poll(text).toBe("See [it](./it.md) kan, kan, now");
});

test("a click on the edge around the field ends the selection: the next letter replaces nothing", async () => {
  await open();
  await userEvent.keyboard("Keep{ControlOrMeta>}a{/ControlOrMeta}");
  field()?.blur();
  await userEvent.click(find("composer-shell") as HTMLElement, { position: { x: 60, y: 4 } });
  await userEvent.keyboard("!");
  await expect.poll(text).toBe("Keep!");
});

test("a prompt that comes back while an input method composes goes before the composed words", async () => {
  await open();
  await userEvent.keyboard("and ");
  const session = cdp();
  await session.send("Input.imeSetComposition", { text: "xie", selectionStart: 3, selectionEnd: 3 });
  const back = { directory: DIRECTORY, sessionID: SESSION, attachments: [], filePaths: [] };
  for (const draft of ["second", "first"]) returnDraft({ ...back, draft });
  expect(field()?.textContent).toContain("and xie");
  await session.send("Input.insertText", { text: "写代码" });
  await expect.poll(text).toBe("first\n\nsecond\n\nand 写代码");
  expect(readComposerDraft(DIRECTORY, SESSION)).toBe("first\n\nsecond\n\nand 写代码");
});

test("an arrow key that replaces a draft doesn't lose it", async () => {
  await open();
  await userEvent.keyboard("my draft{ArrowUp}");
  await expect.poll(text).toBe("An earlier prompt");
  await userEvent.keyboard("!{ArrowUp}");
  await expect.poll(text).toBe("my draft");
});

test("a draft behind a recalled prompt outlives whatever comes next", async () => {
  const { show } = await open();
  await userEvent.keyboard("my draft{ArrowUp}");
  await expect.poll(text).toBe("An earlier prompt");
  returnDraft({ directory: DIRECTORY, sessionID: SESSION, draft: "sent", attachments: [], filePaths: [] });
  await expect.poll(text).toBe("sent\n\nAn earlier prompt");
  await userEvent.keyboard("{ArrowDown}");
  expect(text()).toBe("sent\n\nAn earlier prompt");
  await userEvent.keyboard("{ControlOrMeta>}a{/ControlOrMeta}another draft{ArrowUp}");
  await expect.poll(text).toBe("my draft");
  show({ sessionID: "ses_other" });
  await expect.poll(() => field()?.textContent).toBe("");
  show({ sessionID: SESSION });
  await expect.poll(() => field()?.textContent).toBe("my draft");
  field()?.focus();
  await userEvent.keyboard("{ArrowUp}");
  await expect.poll(text).toBe("another draft");
});

test("a key that is held down does its work once", async () => {
  const { show, engine } = await open({}, [{ post: "/session/*/abort", reply: true }]);
  await userEvent.keyboard("Look at @gau");
  await expect.poll(() => find("composer-menu")).not.toBeNull();
  await userEvent.keyboard("{Enter>5}{/Enter}");
  await expect.poll(text).toBe("Look at @src/gauge.ts ");
  show({ busy: true });
  await expect.poll(() => find("composer-stop")).not.toBeNull();
  await userEvent.keyboard("@gau");
  await expect.poll(() => find("composer-menu")).not.toBeNull();
  await userEvent.keyboard("{Escape>5}{/Escape}");
  await expect.poll(() => find("composer-menu")).toBeNull();
  expect([queued(), text()]).toEqual([[], "Look at @src/gauge.ts @gau"]);
  expect(engine.requests.some(({ path }) => path.endsWith("/abort"))).toBe(false);
});

test("who presses Escape twice, for an input method's letters or a menu, doesn't stop the agent", async () => {
  const listening = new AbortController();
  onTestFinished(() => listening.abort());
  watchTyping(listening.signal);
  const { engine } = await open({ busy: true }, [{ post: "/session/*/abort", reply: true }]);
  const isStopped = () => engine.requests.some(({ path }) => path.endsWith("/abort"));
  const session = cdp();
  await session.send("Input.imeSetComposition", { text: "ni", selectionStart: 2, selectionEnd: 2 });
  const key = { type: "keyDown", key: "Process", code: "Escape", windowsVirtualKeyCode: 229 } as const;
  // Only the test moves the clock, however slow the machine is.
  const clock = vi.spyOn(Event.prototype, "timeStamp", "get").mockReturnValue(10_000);
  await session.send("Input.dispatchKeyEvent", key);
  await session.send("Input.imeSetComposition", { text: "", selectionStart: 0, selectionEnd: 0 });
  clock.mockReturnValue(10_300);
  await userEvent.keyboard("{Escape}");
  clock.mockReturnValue(11_000);
  find("composer-run-mode-trigger")?.click();
  await expect.poll(() => document.querySelector("[role='menu']")).not.toBeNull();
  // A busy page hears the next presses before any timer. They may be those of another key that was set to be Escape.
  const press = { key: "Escape", code: "CapsLock", bubbles: true, cancelable: true };
  document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", press));
  await new Promise<void>(queueMicrotask);
  expect(document.querySelector("[role='menu']")).toBeNull();
  for (const time of [11_300, 11_600]) {
    clock.mockReturnValue(time);
    field()?.dispatchEvent(new KeyboardEvent("keydown", press));
  }
  expect(isStopped()).toBe(false);
  // Once more a moment later it is meant for the agent. With fcitx that press tells the time of an earlier one.
  clock.mockReturnValue(11_000);
  vi.spyOn(performance, "now").mockReturnValueOnce(13_000);
  field()?.dispatchEvent(new KeyboardEvent("keydown", press));
  await expect.poll(isStopped).toBe(true);
});

test("a file that was chosen goes along, though its name was taken out and put back, left or fetched back", async () => {
  const { show } = await open();
  await userEvent.keyboard("@gau");
  await expect.poll(() => find("composer-menu")).not.toBeNull();
  await userEvent.keyboard("{Enter}");
  await expect.poll(text).toBe("@src/gauge.ts ");
  await userEvent.keyboard("{ControlOrMeta>}a{/ControlOrMeta}{Backspace}");
  await expect.poll(text).toBe("");
  await userEvent.keyboard("{ControlOrMeta>}z{/ControlOrMeta}");
  await expect.poll(text).toBe("@src/gauge.ts ");
  show({ sessionID: "ses_other" });
  await expect.poll(() => field()?.textContent).toBe("");
  show({ sessionID: SESSION });
  await expect.poll(() => field()?.textContent).toBe("@src/gauge.ts ");
  field()?.focus();
  await userEvent.keyboard("{Enter}");
  await expect.poll(queued).toHaveLength(1);
  await userEvent.keyboard("{ArrowUp}{Enter}");
  await expect.poll(queued).toHaveLength(2);
  for (const { request } of sendQueue.getSnapshot()) {
    expect(request.parts).toMatchObject([{ type: "text" }, { filename: "src/gauge.ts" }]);
  }
  // It may be attached as well.
  const [path, url] = ["/work/src/gauge.ts", "file:///work/src/gauge.ts"];
  fillComposerDraft(DIRECTORY, SESSION, "@src/gauge.ts", [
    { id: "1", name: "gauge.ts", mime: "text/plain", path, url },
  ]);
  await expect.poll(text).toBe("@src/gauge.ts");
  await userEvent.keyboard("{Enter}");
  await expect.poll(queued).toHaveLength(3);
  expect(sendQueue.getSnapshot()[2]?.request.parts.map(({ type }) => type)).toEqual(["text", "text"]);
});

test.each([
  ["cells", "Ebb\t0.4\r\nFlood\t3.1", "", "words"],
  ["one cell with an address", "https://tide.example/ebb", "<table><td>https://tide.example/ebb</td></table>", "words"],
  ["lines that end with a path", "See\n/home/me/image.png", "", "words"],
  ["a picture with its path", "/home/me/My pictures/ebb.png", "", "picture"],
  ["a picture with its address", "https://tide.example/ebb?w=2", '<img src="https://tide.example/ebb?w=2">', "picture"],
  ["a picture with its description", "The ebb at noon", '<img src="a" alt="The ebb at noon">', "picture"],
  ["words beside a picture", "The ebb", '<p>The ebb<img src="a" alt="A boat"></p>', "words"],
])("of %s the right thing is pasted", async (_name, words, html, pasted) => {
  await open();
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", words);
  if (html) clipboardData.setData("text/html", html);
  clipboardData.items.add(new File(["picture"], "image.png", { type: "image/png" }));
  field()?.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  await expect
    .poll(() => [text() !== "", find("attachment-row") !== null])
    .toEqual([pasted === "words", pasted !== "words"]);
});

test("a folder that was copied in the file manager is sent as a folder", async () => {
  const folder = { name: "Tides", mime: "application/x-directory", path: "/home/me/Tides", size: 0, kind: "directory" };
  vi.stubGlobal("ostrel", { resolveLocalAttachment: async () => folder });
  onTestFinished(() => void vi.unstubAllGlobals());
  await open();
  const clipboardData = new DataTransfer();
  clipboardData.items.add(new File([], "Tides"));
  field()?.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  await userEvent.keyboard("{Enter}");
  await expect.poll(queued).toHaveLength(1);
  const [part] = sendQueue.getSnapshot()[0]?.request.parts ?? [];
  expect(part).toMatchObject({ metadata: { "ostrel.localAttachment": { kind: "directory" } } });
});

test("why a prompt came back is told for five seconds, once its composer is on show", async () => {
  const { show } = await open();
  show({ sessionID: "ses_other" });
  await expect.poll(() => captureComposerSnapshot(DIRECTORY, "ses_other").revision).toBeDefined();
  returnDraft({
    directory: DIRECTORY,
    sessionID: SESSION,
    draft: "Look",
    attachments: [],
    filePaths: [],
    error: "The disk is full",
  });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  vi.advanceTimersByTime(600_000);
  flushSync(() => show({ sessionID: SESSION }));
  vi.advanceTimersByTime(4_900);
  await expect.poll(() => find("send-error")?.textContent).toContain("The disk is full");
  vi.advanceTimersByTime(200);
  await expect.poll(() => find("send-error")).toBeNull();
  expect(text()).toBe("Look");
});

/** The start of a new conversation, which the engine creates when the test says so. */
async function openNew(answers: readonly EngineAnswer[] = []) {
  const shown: string[] = [];
  const creation = { resolve: (_: string) => {}, reject: (_: Error) => {} };
  const create = () => new Promise<string>((resolve, reject) => Object.assign(creation, { resolve, reject }));
  const start = { create, isStillThere: () => true, show: (id: string) => shown.push(id) };
  const world = await open({ sessionID: "", variant: "hero", startConversation: () => start }, answers);
  return { ...world, creation, shown };
}

test("a submission that fails gives back everything in its order, with what was typed meanwhile", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { creation } = await openNew();
  const draft = () => captureComposerSnapshot(DIRECTORY, "");
  sendPageEvent("ostrel:composer-file-attachment", {
    directory: DIRECTORY,
    sessionID: "",
    file: { path: "/work/a.json", name: "a.json", mime: "application/json" },
  });
  await userEvent.keyboard("first{Enter}second{Enter}third");
  expect(draft()).toMatchObject({ text: "third", attachments: [], pending: true });
  creation.reject(new Error("offline"));
  await expect.poll(() => draft().text).toBe("first\n\nsecond\n\nthird");
  expect(draft()).toMatchObject({ attachments: [{ name: "a.json" }], pending: false });
  await expect.poll(() => find("send-error")?.textContent).toContain("Send failed");
  expect(queued()).toEqual([]);
});

test("a new conversation gets the level and the choices made for it, and all that is written meanwhile", async () => {
  writeComposerPrefs("", { model: "p/m", executionIntent: "plan", planAutoApproval: true });
  const writes: unknown[] = [];
  const answer = (request: { body: unknown }) => {
    writes.push(request.body);
    return { ...MANUAL, active: true };
  };
  const { creation, shown } = await openNew([
    { post: "/session/ses_other/auto-mode", reply: answer, delayMs: 100 },
    { get: "/session/ses_other/auto-mode", reply: { ...MANUAL, active: true } },
    { get: "/session/*/ownership", status: 404 },
  ]);
  await userEvent.keyboard("Plan it{Enter}And test it{Enter}one more thing");
  creation.resolve("ses_other");
  await expect.poll(() => shown).toEqual(["ses_other"]);
  expect([queued(), readComposerDraft(DIRECTORY, "ses_other")]).toEqual([[], "one more thing"]);
  await expect.poll(queued).toEqual([
    ["ses_other", "Plan it"],
    ["ses_other", "And test it"],
  ]);
  expect(writes).toEqual([{ active: true }]);
  expect(sendQueue.getSnapshot()[0]?.request.agent).toBe("plan");
  expect(readComposerPrefs("ses_other")).toMatchObject({ executionIntent: "plan", planAutoApproval: true });
});

test("a new conversation keeps the field of its start, with the focus and the caret", async () => {
  const { creation, shown, show } = await openNew();
  const start = field();
  const leave = vi.fn();
  start?.addEventListener("blur", leave);
  await userEvent.keyboard("Plan it{Enter}and it{ArrowLeft}{ArrowLeft}");
  creation.resolve("ses_other");
  await expect.poll(() => shown).toEqual(["ses_other"]);
  show({ sessionID: "ses_other", variant: "dock" });
  await expect.poll(() => find("composer-frame")?.className).toContain("dock");
  await userEvent.keyboard("test ");
  await expect.poll(() => readComposerDraft(DIRECTORY, "ses_other")).toBe("and test it");
  expect(field()).toBe(start);
  expect(leave).not.toHaveBeenCalled();
  // It goes with its composer to no other conversation.
  show();
  await expect.poll(() => find("composer-frame")?.className).toContain("hero");
  expect(field()).not.toBe(start);
});

test.each([
  ["auto", "manual"],
  ["manual", "trust"],
] as const)(
  "a new conversation that was sent under %s gets no freedom from a later choice of %s",
  async (at, later) => {
    updateSettings(undefined, { composerPermissionLevel: at });
    const { creation, engine } = await openNew([{ get: "/session/*/ownership", status: 404 }]);
    await userEvent.keyboard("Go{Enter}");
    updateSettings(undefined, { composerPermissionLevel: later });
    creation.resolve("ses_other");
    await expect.poll(queued).toEqual([["ses_other", "Go"]]);
    const changes = engine.requests.filter(({ method, path }) => method === "POST" && path.endsWith("-mode"));
    expect(changes.map(({ path, body }) => [path, body])).toEqual([
      ["/session/ses_other/auto-mode", { active: false }],
    ]);
  },
);

test.each([
  ["", { opened: ["ses_other"], there: "and test it", start: "" }],
  ["An older prompt", { opened: [], there: "", start: "An older prompt\n\nand test it" }],
])(
  "a new conversation takes the place that was left for it, unless something came back there: %s",
  async (draft, then) => {
    const { creation, shown, show } = await openNew([{ get: "/session/*/ownership", status: 404 }]);
    await userEvent.keyboard("Plan it{Enter}and test it");
    show({ sessionID: SESSION });
    await expect.poll(() => captureComposerSnapshot(DIRECTORY, "").pending).toBe(false);
    if (draft) returnDraft({ directory: DIRECTORY, sessionID: "", draft, attachments: [], filePaths: [] });
    creation.resolve("ses_other");
    await expect.poll(queued).toEqual([["ses_other", "Plan it"]]);
    const [there, start] = ["ses_other", ""].map((id) => readComposerDraft(DIRECTORY, id));
    expect({ opened: shown, there, start }).toEqual(then);
  },
);

test("one press is enough while models, files or the connection are on their way", async () => {
  const level = testGate();
  const { show } = await open({}, [{ get: "/session/*/auto-mode", reply: MANUAL, after: level.opened }], "pending");
  const noProject = { version: 1, sessionID: SESSION, mode: "off", generation: 0, binding: null };
  // The host answers only for the project that the window shows.
  const knowledge = async () =>
    isWindowAt(DIRECTORY) ? { ok: true, value: noProject } : { ok: false, code: "invalid_request", message: "Changed" };
  vi.stubGlobal("ostrel", { knowledge });
  setCurrentWorkspace(DIRECTORY, false);
  onTestFinished(() => {
    vi.unstubAllGlobals();
    setCurrentWorkspace("/", false);
  });
  const picture = new DataTransfer();
  picture.items.add(new File([new Uint8Array([0xff, 0xd8, 0xff])], "a.png", { type: "image/png" }));
  field()?.dispatchEvent(new ClipboardEvent("paste", { clipboardData: picture, bubbles: true, cancelable: true }));
  await userEvent.keyboard("look{Enter}");
  expect([queued(), text()]).toEqual([[], ""]);
  expect(find("composer-submitting")).not.toBeNull();
  // The prompt is sent all the same when the user goes to another project.
  setCurrentWorkspace("/elsewhere", false);
  show({ sessionID: "ses_other" });
  level.open();
  await expect.poll(queued).toEqual([[SESSION, "look"]]);
  expect(sendQueue.getSnapshot()[0]?.request.parts).toMatchObject([
    { filename: "a.png", mime: "image/jpeg" },
    { text: "look" },
  ]);
});

test("trust mode doesn't spread to conversations that exist", async () => {
  updateSettings(undefined, { composerPermissionLevel: "trust" });
  const { engine } = await open({}, [{ post: "/session/*/trust-mode", reply: { ...MANUAL, trust: true } }]);
  expect(find("composer-run-mode-trigger")?.dataset["mode"]).toBe("manual");
  expect(engine.requests.filter(({ method }) => method === "POST")).toEqual([]);
});

test.each([
  [false, [false]],
  [true, []],
])(
  "an approval that was cut off doesn't leave a plan in automatic mode (plan auto-approval: %s), one under way does",
  async (planAutoApproval, corrections) => {
    writeComposerPrefs(SESSION, { executionIntent: "plan", planAutoApproval });
    let mode = { ...MANUAL, active: true };
    const writes: boolean[] = [];
    const write = ({ body }: { body: { active: boolean } }) => {
      writes.push(body.active);
      mode = { ...mode, ...body };
      return mode;
    };
    const { runtime } = await open({}, [
      { post: "/session/*/auto-mode", reply: write },
      { get: "/session/*/auto-mode", reply: () => mode },
    ]);
    expect(writes).toEqual(corrections);
    await applyPermissionLevel(runtime, DIRECTORY, SESSION, "auto");
    await expect.poll(() => find("composer-shell")?.dataset["mode"]).toBe("auto");
    writeComposerPrefs(SESSION, resetToBuildIntent(readComposerPrefs(SESSION), "auto").prefs);
    announceComposerPrefs(SESSION);
    await expect
      .poll(() => find("composer-run-mode-trigger")?.dataset)
      .toMatchObject({ permissionPhase: "ready", mode: "auto" });
    expect(writes).toEqual([...corrections, true]);
  },
);

test("nothing is sent until the engine has said how far the agent may go", async () => {
  const { engine } = await open({}, [{ get: "/session/*/auto-mode", status: 500, reply: {} }], "failed");
  await userEvent.keyboard("go{Enter}");
  expect([queued(), text()]).toEqual([[], "go"]);
  engine.answer({ get: "/session/*/auto-mode", reply: MANUAL });
  find("permission-retry")?.click();
  await expect.poll(() => find("composer-run-mode-trigger")?.dataset["permissionPhase"]).toBe("ready");
  field()?.focus();
  await userEvent.keyboard("{Enter}");
  await expect.poll(queued).toEqual([[SESSION, "go"]]);
});

test.each([
  ["a plan", 0, 200, [], [["go", "plan"]], ""],
  ["manual approval, which the engine refuses", 1, 503, ["Could not"], [], "go"],
])("a prompt sent right after choosing %s goes under no other mode", async (_, item, status, told, sent, left) => {
  updateSettings(undefined, { composerPermissionLevel: "auto" });
  const AUTO = { ...MANUAL, active: true };
  const answer = testGate();
  await open({}, [
    { get: "/session/*/auto-mode", reply: AUTO, times: 1 },
    { post: "/session/*/auto-mode", status, reply: MANUAL, after: answer.opened },
    { get: "/session/*/auto-mode", reply: status === 200 ? MANUAL : AUTO },
  ]);
  find("composer-run-mode-trigger")?.click();
  await expect.poll(() => find("composer-run-mode-menu")).not.toBeNull();
  document.querySelectorAll<HTMLElement>('[data-testid="composer-run-mode-item"]')[item]?.click();
  field()?.focus();
  await userEvent.keyboard("go{Enter}");
  expect(text()).toBe("");
  answer.open();
  await expect.poll(() => find("composer-run-mode-trigger")?.dataset["permissionPhase"]).not.toBe("pending");
  await expect.poll(text).toBe(left);
  await expect.poll(() => sendQueue.getSnapshot().map(({ text: own, request }) => [own, request.agent])).toEqual(sent);
  for (const words of told) expect(find("composer")?.textContent).toContain(words);
});

test("queued prompts wait until a stricter level is confirmed; why that failed stays on show", async () => {
  updateSettings(undefined, { composerPermissionLevel: "auto" });
  const { engine } = await open({}, [
    { get: "/session/*/auto-mode", reply: { ...MANUAL, active: true } },
    { post: "/session/*/auto-mode", status: 500, reply: {} },
  ]);
  const trigger = () => find("composer-run-mode-trigger")?.dataset;
  const isPaused = () => sendQueue.isSessionPaused(DIRECTORY, SESSION);
  sendQueue.enqueue({ directory: DIRECTORY, sessionID: SESSION, text: "later", request: { parts: [] } });
  find("composer-run-mode-trigger")?.click();
  await expect.poll(() => find("composer-run-mode-menu")).not.toBeNull();
  document.querySelector<HTMLElement>('[data-wire-run-mode="manual"]')?.click();
  expect(isPaused()).toBe(true);
  await expect.poll(trigger).toMatchObject({ permissionPhase: "failed", mode: "auto" });
  const reason = find("send-error")?.textContent;
  field()?.focus();
  await userEvent.keyboard("go{Enter}");
  expect([isPaused(), find("send-error")?.textContent]).toEqual([true, reason]);

  engine.answer({ post: "/session/*/auto-mode", reply: MANUAL });
  engine.answer({ get: "/session/*/auto-mode", reply: MANUAL });
  find("permission-retry")?.click();
  await expect.poll(trigger).toMatchObject({ permissionPhase: "ready", mode: "manual" });
  expect(isPaused()).toBe(false);
});

test("after a failed choice the level is read by itself, and the engine gets none that is laxer than chosen", async () => {
  updateSettings(undefined, { composerPermissionLevel: "auto" });
  const { engine } = await open({}, [{ get: "/session/*/auto-mode", reply: { ...MANUAL, active: true } }]);
  const trigger = () => find("composer-run-mode-trigger")?.dataset;
  for (const mode of ["plan", "auto"]) {
    engine.answer({ post: "/session/*/auto-mode", status: 503, reply: {} });
    engine.answer({ get: "/session/*/auto-mode", status: 503, reply: {} });
    find("composer-run-mode-trigger")?.click();
    await expect.poll(() => find("composer-run-mode-menu")).not.toBeNull();
    const stored = readComposerPrefs(SESSION);
    document.querySelector<HTMLElement>(`[data-wire-run-mode="${mode}"]`)?.click();
    // Another window with this conversation would apply a stored level at once.
    expect(readComposerPrefs(SESSION)).toEqual(stored);
    await expect.poll(trigger).toMatchObject({ permissionPhase: "failed" });
    engine.answer({ get: "/session/*/auto-mode", reply: MANUAL });
    await expect.poll(trigger, { timeout: 5_000 }).toMatchObject({ permissionPhase: "ready", mode: "manual" });
  }
  const written = engine.requests.filter(({ method }) => method === "POST").map(({ body }) => body);
  expect(written).toEqual([{ active: false }, { active: true }]);
});

/** An automatic conversation that the user leaves right after a choice, which the engine refuses then. */
async function chooseAndLeave(mode: string, answers: readonly EngineAnswer[] = []) {
  updateSettings(undefined, { composerPermissionLevel: "auto" });
  const isAutomatic = { get: "/session/*/auto-mode", reply: { ...MANUAL, active: true } };
  const { engine, runtime, show } = await open({}, [isAutomatic]);
  await runtime.actions.hydrateSession(DIRECTORY, "ses_other");
  engine.answer({ post: "/session/*/auto-mode", status: 503, reply: {}, delayMs: 100 }, ...answers);
  find("composer-run-mode-trigger")?.click();
  await expect.poll(() => find("composer-run-mode-menu")).not.toBeNull();
  document.querySelector<HTMLElement>(`[data-wire-run-mode="${mode}"]`)?.click();
  const requests = () => engine.requests.filter(({ path }) => path.includes(`${SESSION}/auto-mode`));
  await expect.poll(() => requests().at(-1)?.method).toBe("POST");
  show({ sessionID: "ses_other" });
  return requests;
}

test.each(["manual", "plan"])("%s, refused when the user has left, still ends automatic mode", async (mode) => {
  const requests = await chooseAndLeave(mode);
  const written = () => requests().flatMap(({ method, body }) => (method === "POST" ? [body] : []));
  await expect.poll(written).toEqual([{ active: false }, { active: false }]);
});

test("a view that is gone doesn't set its level later: the next one may have another", async () => {
  const { after } = systemTimers;
  const retries: (() => void)[] = [];
  vi.spyOn(systemTimers, "after").mockImplementation((delayMs, act) => {
    if (delayMs !== 1000) return after(delayMs, act);
    retries.push(act);
    return () => {};
  });
  const requests = await chooseAndLeave("auto", [
    { get: `/session/${SESSION}/auto-mode`, status: 503, reply: {} },
    { get: "/session/ses_other/auto-mode", status: 503, reply: {}, delayMs: 300 },
  ]);
  await expect.poll(() => find("composer-run-mode-trigger")?.dataset["permissionPhase"]).toBe("failed");
  const before = requests().length;
  for (const retry of retries) retry();
  await new Promise((resolve) => setTimeout(resolve));
  expect(requests().length).toBe(before);
});

test("the run-mode menu leads to an explanation of its levels", async () => {
  await open();
  find("composer-run-mode-trigger")?.click();
  await expect.poll(() => find("composer-run-mode-menu")).not.toBeNull();
  await userEvent.keyboard("{End}{Enter}");
  await expect.poll(() => find("permission-mode-info-overlay")?.querySelectorAll("li").length).toBe(3);
  await userEvent.keyboard("{Escape}");
  await expect.poll(() => find("permission-mode-info-overlay")).toBeNull();
});

test("trust mode is on only after the user has agreed and the engine has confirmed it", async () => {
  const { engine } = await open({}, [
    { post: "/session/*/trust-mode", status: 500, reply: {}, times: 1 },
    { post: "/session/*/trust-mode", reply: { ...MANUAL, trust: true, trustOptIn: true } },
  ]);
  const changes = () => engine.requests.filter(({ path }) => path.endsWith("/trust-mode")).length;
  const mode = () => find("composer-run-mode-trigger")?.dataset["mode"];
  const chooseTrust = async () => {
    find("composer-run-mode-trigger")?.click();
    await expect.poll(() => find("composer-run-mode-menu")).not.toBeNull();
    document.querySelectorAll<HTMLElement>('[data-testid="composer-run-mode-item"]')[3]?.click();
    await expect.poll(() => find("trust-mode-confirm-dialog")).not.toBeNull();
  };
  await chooseTrust();
  find("trust-mode-cancel")?.click();
  await expect.poll(() => find("trust-mode-confirm-dialog")).toBeNull();
  expect([changes(), mode()]).toEqual([0, "manual"]);

  await chooseTrust();
  find("trust-mode-confirm")?.click();
  await expect.poll(changes).toBe(1);
  await expect.poll(() => find("trust-mode-confirm-dialog")?.querySelector("[role=alert]")).not.toBeNull();
  expect(mode()).toBe("manual");
  find("trust-mode-confirm")?.click();
  await expect.poll(mode).toBe("trust");
  expect(find("trust-mode-confirm-dialog")).toBeNull();
});

test("commands go where they belong, and never as a prompt", async () => {
  const onLocalCommand = vi.fn(async () => "Done.");
  const { engine } = await open({ onLocalCommand });
  await userEvent.keyboard("/btw what is this?{Enter}");
  await expect.poll(() => find("composer-local-notice")?.textContent).toBe("Done.");
  expect(onLocalCommand).toHaveBeenCalledWith({ name: "btw", argument: "what is this?" });
  await userEvent.keyboard("/review all of it{Enter}");
  const sent = () => engine.requests.find(({ path }) => path.endsWith("/command") && path.startsWith("/session/"));
  await expect.poll(() => sent()?.body).toMatchObject({ command: "review", arguments: "all of it" });
  await userEvent.keyboard("/spec{Enter}");
  await expect.poll(() => readComposerPrefs(SESSION).executionIntent).toBe("spec");
  await userEvent.keyboard("/logout{Enter}");
  await expect.poll(() => find("send-error")?.textContent).toContain("account menu");
  expect(queued()).toEqual([]);
});

test("a skill that was made since the start is offered", async () => {
  await open({}, [
    { get: "/skill", reply: [], times: 1 },
    { get: "/skill", reply: [{ name: "greet" }] },
  ]);
  await userEvent.keyboard("/gre");
  await expect.poll(() => find("composer-menu")?.textContent).toContain("greet");
});

test("a goal is set before its first prompt is queued; without it nothing is", async () => {
  const onSetGoal = vi.fn(async () => {});
  onSetGoal.mockRejectedValueOnce(new Error("no"));
  await open({ onSetGoal });
  find("composer-plus")?.click();
  await expect.poll(() => find("pill-goal")).not.toBeNull();
  find("pill-goal")?.click();
  await expect.poll(() => find("composer-workflow-chip")?.dataset["workflow"]).toBe("goal");
  field()?.focus();
  await userEvent.keyboard("Ship it{Enter}");
  await expect.poll(() => find("send-error")?.textContent).toContain("Goal");
  expect(text()).toBe("Ship it");
  expect(queued()).toEqual([]);
  field()?.focus();
  await userEvent.keyboard("{Enter}");
  await expect.poll(queued).toEqual([[SESSION, "Ship it"]]);
  expect(sendQueue.getSnapshot()[0]?.request.parts[0]).toMatchObject({ metadata: { kind: "goal-initial" } });
  await expect.poll(() => find("composer-workflow-chip")).toBeNull();
});

test("the reason for which Enter was refused is shown for as long as it holds", async () => {
  writeGoalDraftFlag(DIRECTORY, SESSION, true);
  const { show } = await open({ busy: true, onSetGoal: async () => {} });
  await userEvent.keyboard("Ship it{Enter}");
  await expect.poll(() => find("send-error")).not.toBeNull();
  show({ busy: false });
  await expect.poll(() => find("send-error")).toBeNull();
  expect(text()).toBe("Ship it");
});

test("stopping holds the queue, unless it fails", async () => {
  const { show } = await open({}, [
    { post: "/session/*/abort", status: 500, reply: {}, times: 1 },
    { post: "/session/*/abort", reply: true },
  ]);
  sendQueue.enqueue({ directory: DIRECTORY, sessionID: SESSION, text: "later", request: { parts: [] } });
  show({ busy: true });
  await expect.poll(() => find("composer-stop")).not.toBeNull();
  field()?.focus();
  await userEvent.keyboard("{Escape}");
  await expect.poll(() => find("composer-local-notice")?.textContent).toContain("Could not stop");
  expect(sendQueue.isSessionPaused(DIRECTORY, SESSION)).toBe(false);
  find("composer-stop")?.click();
  await expect.poll(() => sendQueue.isSessionPaused(DIRECTORY, SESSION)).toBe(true);
  await expect.poll(() => field()?.ariaPlaceholder).toContain("Queue paused");
});

test("the mode of a conversation follows a choice made in another window", async () => {
  await open();
  writeComposerPrefs(SESSION, { executionIntent: "plan" });
  const key = composerPrefsKey(SESSION);
  window.dispatchEvent(new StorageEvent("storage", { key, storageArea: localStorage }));
  await expect.poll(() => find("composer-run-mode-trigger")?.textContent).toBe("Plan");
});

test("the draft of a closed window doesn't get among the letters of an input method", async () => {
  await open();
  const session = cdp();
  await session.send("Input.imeSetComposition", { text: "ni", selectionStart: 2, selectionEnd: 2 });
  const place = composerDraftKey(DIRECTORY, SESSION);
  const shown = "ostrel.shownDraft.v1.window-closed";
  localStorage.setItem(`${place}.window-closed`, JSON.stringify({ text: "Left behind" }));
  localStorage.setItem(shown, place);
  window.dispatchEvent(new StorageEvent("storage", { key: shown, newValue: place, storageArea: localStorage }));
  await expect.poll(() => localStorage.getItem(shown)).toBeNull();
  await session.send("Input.insertText", { text: "你" });
  await expect.poll(text).toBe("你");
});

test("files of a draft outlive the page", async () => {
  const id = "1798450124803-ya1p61";
  const file = { id, name: "a.png", mime: "image/png", url: "data:image/png;base64,AA==" };
  await openTable("ostrel.draft-files.v1", "drafts").write(`${storedSessionKey(DIRECTORY, SESSION)}\n${id}`, file);
  localStorage.setItem(composerDraftKey(DIRECTORY, SESSION), `Look\u0001${id}`);
  await open();
  await expect
    .poll(() => captureComposerSnapshot(DIRECTORY, SESSION))
    .toMatchObject({ text: "Look", attachments: [file] });
});

test("each conversation keeps its own draft, whatever is shown", async () => {
  const { show } = await open();
  await userEvent.keyboard("for this one");
  show({ sessionID: "ses_other" });
  await expect.poll(() => field()?.textContent).toBe("");
  expect(fillComposerDraft(DIRECTORY, SESSION, "filled from outside", [])).toBe(true);
  expect(field()?.textContent).toBe("");
  show({ sessionID: SESSION });
  await expect.poll(() => field()?.textContent).toBe("filled from outside");
});

test("the Ultra switch shows what was chosen, also when the engine is slow to answer", async () => {
  let enabled = false;
  const answer = ({ body }: { body: unknown }) => {
    if (body) enabled = !enabled;
    return { sessionID: SESSION, enabled };
  };
  const { show } = await open({}, [
    { get: "/session/*/ultra", reply: answer },
    { post: "/session/*/ultra", reply: answer, delayMs: 200 },
  ]);
  const turnOn = async () => {
    find("pill-model")?.click();
    await expect.poll(() => find("composer-ultra")?.matches(":enabled")).toBe(true);
    find("composer-ultra")?.click();
    await expect.poll(() => find("composer-ultra")?.ariaChecked).toBe("true");
    await expect.poll(() => find("composer-ultra")?.matches(":enabled")).toBe(true);
    expect(find("composer-shell")?.dataset["ultraEnabled"]).toBe("true");
  };
  await turnOn();
  expect(find("composer-shell")?.dataset["windowForeground"]).toBe(String(document.hasFocus()));
  show({ sessionID: "" });
  await expect.poll(() => find("composer-shell")?.dataset["ultraEnabled"]).toBe("false");
  await turnOn();
});

test("a refresh of the models that fails says so, and the list stays in use", async () => {
  const { engine } = await open();
  find("pill-model")?.click();
  await expect.poll(() => find("composer-model-refresh")).not.toBeNull();
  engine.answer({ get: "/provider", status: 500, reply: {} });
  find("composer-model-refresh")?.click();
  await expect.poll(() => find("composer-model-inventory-state")?.textContent).toContain("showing the previous");
  expect(document.querySelector(".model-list > .item")?.matches(":enabled")).toBe(true);
  engine.answer(...ANSWERS);
  find("composer-model-retry")?.click();
  await expect.poll(() => find("composer-model-inventory-state")).toBeNull();
});
