import type { PermissionRequest, QuestionRecord } from "@ostrel/protocol/engine";
import { createRoot } from "react-dom/client";
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import "../ui/tokens.css";
import "../ui/base.css";
import type { EngineAnswer } from "../../test/engine";
import { createThreadWorld, DIRECTORY, prompt, reply, SESSION } from "../../test/thread";
import { setLocale } from "../i18n/translate";
import { NotificationCenter } from "../session/notices/NotificationCenter";
import { sendQueue, useSessionQueue } from "../state/sendQueue";
import { Dialog } from "../ui/Dialog";
import { keepFocus, SETTLE_MS } from "../ui/keptFocus";
import { typedInto } from "../ui/typing";
import { PendingPromptList } from "./question-card/PendingPromptList";
import { QuestionDock } from "./question-dock/QuestionDock";
import { QueuedMessageTray } from "./queued/QueuedMessageTray";

const REPLY = "/permission/*/reply";

const permission = (id: string): PermissionRequest => ({
  id,
  sessionID: SESSION,
  permission: "bash",
  patterns: [`rm ${id}`],
  always: ["rm *"],
  metadata: {},
});

const COLOUR = { header: "Colour", question: "Which colour?", options: [{ label: "Red" }, { label: "Blue" }] };
const question = (id: string, fields: Partial<QuestionRecord> = {}): QuestionRecord => ({
  id,
  sessionID: SESSION,
  kind: "ordinary",
  questions: [COLOUR],
  ...fields,
});

// Before the first card, as in the application: its listeners get a key first.
beforeAll(keepFocus);
beforeEach(() => setLocale("en"));

const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
const cards = () => all("[data-permission-id]").map((card) => card.dataset["permissionId"]);
const composer = () => all("[data-testid='composer-input']")[0];
const button = (name: string) => page.getByRole("button", { name });

const Waiting = () => (
  <QueuedMessageTray directory={DIRECTORY} sessionID={SESSION} items={useSessionQueue(DIRECTORY, SESSION)} />
);

/** The conversation's requests above a field to write in and a button that means something else. */
async function open(answers: readonly EngineAnswer[]) {
  // Cards take no keys right after the window has got the focus. Here it gets it early enough.
  window.focus();
  // The last test may have left a lost focus behind: a press of the mouse ends that.
  document.body.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
  const asked = prompt("Clean up");
  const world = createThreadWorld({ entries: [asked, reply(asked, ["Yes."])], busy: true, answers });
  const place = document.createElement("div");
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
    world.dispose();
  });
  /** Another number of the visit: the user has been elsewhere meanwhile. */
  const show = (isShown: boolean, visit = 1) =>
    root.render(
      world.wrap(
        <>
          {isShown && <PendingPromptList sessionID={SESSION} directory={DIRECTORY} dockQuestions />}
          <QuestionDock key={visit} directory={DIRECTORY} sessionID={SESSION}>
            <div contentEditable data-testid="composer-input" />
          </QuestionDock>
          <button type="button">Elsewhere</button>
          <Waiting />
        </>,
      ),
    );
  show(true);
  await world.runtime.actions.hydrateInstance(DIRECTORY);
  await world.runtime.actions.hydrateSession(DIRECTORY, SESSION);
  await expect.poll(() => world.runtime.sseState.get().state).toBe("connected");
  const sent = (route: string) =>
    world.engine.requests.filter(({ method, path }) => method === "POST" && path.includes(route));
  return { ...world, show, sent };
}

const keysOf = (card: Element | null | undefined) => card?.getAttribute("data-keys");
/** The permission that shows its keys. */
const keyOwner = () => all("[data-permission-id][data-keys^='all']").map((card) => card.dataset["permissionId"]);
const panel = () => document.querySelector<HTMLElement>(".question-panel:not([data-new])");
const focusOn = (element: Element | null | undefined) =>
  expect.poll(() => document.activeElement === element).toBe(true);

test("a key answers the newest permission only, and only when it is meant for it", async () => {
  const { sent } = await open([
    { get: "/permission", reply: [permission("per_1"), permission("per_2"), permission("per_3"), permission("per_4")] },
    { post: REPLY, reply: true },
  ]);
  await expect.poll(keyOwner).toEqual(["per_4"]);
  button("Elsewhere").element().focus();
  expect(keyOwner()).toEqual([]);
  await userEvent.keyboard("{Enter}{Escape}");
  all("[data-permission-id]")[0]?.focus();
  await userEvent.keyboard("{Enter}{Escape}");
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  await userEvent.keyboard("{Control>}{Enter}{/Control}");
  expect(sent("/permission")).toEqual([]);

  await expect.poll(keyOwner).toEqual(["per_4"]);
  await userEvent.keyboard("{Enter}");
  await expect.poll(keyOwner).toEqual(["per_3"]);
  await userEvent.keyboard("{Shift>}{Enter}{/Shift}");
  await expect.poll(keyOwner).toEqual(["per_2"]);
  // On a button of the card Enter presses that button.
  all("[data-permission-id='per_2'] button").at(-1)?.focus();
  expect(keysOf(all("[data-permission-id='per_2']")[0])).toBe("all but Enter");
  await userEvent.keyboard("{Escape}");
  await expect.poll(keyOwner).toEqual(["per_1"]);
  expect(sent("/permission").map(({ path, body }) => [path, body])).toEqual([
    ["/permission/per_4/reply", { reply: "once" }],
    ["/permission/per_3/reply", { reply: "always" }],
    ["/permission/per_2/reply", { reply: "reject" }],
  ]);
});

test("after a click the focus is where it was, and the next card takes no key from there", async () => {
  const { sent } = await open([
    { get: "/permission", reply: [permission("per_1"), permission("per_2"), permission("per_3")] },
    { post: REPLY, reply: true },
  ]);
  await expect.poll(keyOwner).toEqual(["per_3"]);
  composer()?.focus();
  await button("Allow once").last().click();
  await expect.poll(cards).toEqual(["per_1", "per_2"]);
  await focusOn(composer());
  await button("Reject with note").last().click();
  await userEvent.keyboard("no");
  await button("Confirm rejection").click();
  await expect.poll(cards).toEqual(["per_1"]);
  await focusOn(composer());
  await new Promise((resolve) => setTimeout(resolve, SETTLE_MS));
  await userEvent.keyboard("{Enter}{Escape}");
  expect(keyOwner()).toEqual([]);
  expect(sent("/permission")).toHaveLength(2);
  await page.getByText("rm per_1").click();
  await expect.poll(keyOwner).toEqual(["per_1"]);
});

test("after a click beside an empty composer keys are for the card, a letter or digit begins a prompt", async () => {
  const { sent } = await open([
    { get: "/permission", reply: [permission("per_1"), permission("per_2")] },
    { post: REPLY, reply: true },
  ]);
  await userEvent.click(composer() ?? document.body);
  await userEvent.click(document.documentElement, { position: { x: 2, y: 600 }, force: true });
  await expect.poll(keyOwner).toEqual(["per_2"]);
  await userEvent.keyboard("{Enter}");
  await expect.poll(keyOwner).toEqual(["per_1"]);
  await userEvent.keyboard("2 go{Enter}2");
  expect([composer()?.textContent?.trim(), sent("/permission").length]).toEqual(["2 go2", 1]);
});

test("a press counts though the text above moves the card away under it", async () => {
  const { sent } = await open([
    { get: "/permission", reply: [permission("per_1")] },
    { post: REPLY, reply: true },
  ]);
  await expect.poll(keyOwner).toEqual(["per_1"]);
  const [card] = all("[data-permission-id]");
  const press = (type: string, target: Element | undefined, clientX: number) =>
    target?.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail: 1, clientX }));
  const allow = button("Allow once").element();
  // A press doesn't count if the pointer has left the button before the mouse is released.
  press("mousedown", allow, 50);
  press("click", card, 90);
  press("mousedown", allow, 50);
  press("click", card, 50);
  await expect.poll(cards).toEqual([]);
  expect(sent("/permission")).toHaveLength(1);
});

test("a double click on a card that goes away with its first half presses nothing else", async () => {
  await open([
    { get: "/permission", reply: [permission("per_1")] },
    { post: REPLY, reply: true },
  ]);
  await expect.poll(keyOwner).toEqual(["per_1"]);
  /** Whether the page takes this half of a double click. */
  const press = (target: Element, detail: number) =>
    ["mousedown", "click"].map((type) =>
      target.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail })),
    );
  press(button("Allow once").element(), 1);
  await expect.poll(cards).toEqual([]);
  const elsewhere = button("Elsewhere").element();
  expect([press(elsewhere, 2), press(elsewhere, 1)]).toEqual([
    [false, false],
    [true, true],
  ]);
});

test("the Enter for a card that was answered elsewhere answers no other one", async () => {
  const { send, sent } = await open([{ get: "/permission", reply: [permission("per_1"), permission("per_2")] }]);
  await expect.poll(keyOwner).toEqual(["per_2"]);
  await button("Reject with note").last().click();
  await userEvent.keyboard("no");
  send("permission.replied", { sessionID: SESSION, requestID: "per_2", reply: "once" });
  await expect.poll(cards).toEqual(["per_1"]);
  await new Promise((resolve) => setTimeout(resolve, 1_200));
  await userEvent.keyboard("{Enter}");
  expect([keyOwner(), sent("/permission")]).toEqual([[], []]);
});

test("a press on a card that has just come does nothing, and leaves the focus in the field", async () => {
  const isIgnored = new Promise((resolve) => {
    const observer = new MutationObserver(() => {
      const card = document.querySelector("[data-new]");
      if (!card) return;
      observer.disconnect();
      resolve(!card.dispatchEvent(new MouseEvent("mousedown", { bubbles: true, cancelable: true })));
    });
    observer.observe(document.body, { subtree: true, childList: true, attributes: true });
  });
  await open([{ get: "/permission", reply: [permission("per_1")] }]);
  expect(await isIgnored).toBe(true);
});

test("a second Enter in a dialog that has closed with the first one allows nothing", async () => {
  const { sent } = await open([{ get: "/permission", reply: [permission("per_1")] }]);
  await expect.poll(keyOwner).toEqual(["per_1"]);
  const dialog = document.createElement("div");
  dialog.dataset["shortcutOverlay"] = "true";
  document.body.append(dialog);
  await expect.poll(keyOwner).toEqual([]);
  dialog.remove();
  document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  await expect.poll(keyOwner).toEqual(["per_1"]);
  expect(sent("/permission")).toEqual([]);
});

test("a card that is higher than the window takes keys only at its end, where it shows them", async () => {
  const script = Array.from({ length: 200 }, (_, line) => `echo ${line}`).join("\n");
  await open([{ get: "/permission", reply: [{ ...permission("per_1"), patterns: [script] }] }]);
  await expect.poll(cards).toEqual(["per_1"]);
  const [card] = all("[data-permission-id]");
  card?.scrollIntoView({ block: "end" });
  await expect.poll(keyOwner).toEqual(["per_1"]);
  card?.scrollIntoView({ block: "start" });
  await expect.poll(keyOwner).toEqual([]);
});

const paste = () => document.body.dispatchEvent(new ClipboardEvent("paste", { bubbles: true }));
const leaveWords = async () => {
  await userEvent.click(composer() ?? document.body);
  await userEvent.keyboard("Half a");
  await userEvent.click(document.documentElement, { position: { x: 2, y: 400 }, force: true });
  // A click that selects text leaves the field without the focus.
  composer()?.blur();
};

test.each([
  ["its button went away", () => button("Elsewhere").element().setAttribute("hidden", "")],
  ["its button was disabled", () => button("Elsewhere").element().setAttribute("disabled", "")],
  ["a number fell into nothing", () => userEvent.keyboard("42")],
  ["something was pasted into nothing", paste],
  ["a look around from a begun sentence", leaveWords],
])("no card takes a key after %s, until the next click", async (_, lose) => {
  const { sent } = await open([{ get: "/permission", reply: [permission("per_1")] }]);
  const elsewhere = button("Elsewhere").element();
  elsewhere.focus();
  if (lose === paste || _.endsWith("fell into nothing")) elsewhere.blur();
  await lose();
  await expect.poll(() => document.activeElement === document.body).toBe(true);
  await new Promise((resolve) => setTimeout(resolve, 1_200));
  await userEvent.keyboard("{Enter}");
  expect([keyOwner(), sent("/permission")]).toEqual([[], []]);
  await page.getByText("rm per_1").click();
  await expect.poll(keyOwner).toEqual(["per_1"]);
});

test("a rejection that doesn't arrive keeps its note, also when the card has scrolled away", async () => {
  const { sent, engine, show } = await open([
    { get: "/permission", reply: [permission("per_1")] },
    { post: REPLY, status: 500, reply: { message: "busy" }, times: 1 },
    { post: REPLY, reply: true },
  ]);
  await expect.poll(cards).toEqual(["per_1"]);
  await button("Reject with").click();
  const note = page.getByRole("textbox", { name: "Rejection explanation" });
  await note.fill("Keep the logs");
  await button("Confirm rejection").click();
  await expect.poll(() => document.querySelector(".prompt-error")?.textContent).toBeTruthy();
  await expect.element(note).toHaveValue("Keep the logs");

  show(false);
  await expect.poll(cards).toEqual([]);
  show(true);
  await expect.element(note).toHaveFocus();
  await userEvent.keyboard(", please");
  await expect.element(note).toHaveValue("Keep the logs, please");
  engine.answer({ get: "/permission", reply: [] });
  await button("Confirm rejection").click();
  await expect.poll(cards).toEqual([]);
  expect(sent("/permission").at(-1)?.body).toEqual({ reply: "reject", message: "Keep the logs, please" });
});

test("a question takes the composer's place and closes when it is answered elsewhere", async () => {
  const { send, sent } = await open([{ get: "/question", reply: [question("que_1")] }]);
  const dock = () => document.querySelector("[data-testid='question-dock']");
  await expect.poll(() => dock()?.textContent).toContain("Which colour?");
  await expect.poll(() => composer()?.checkVisibility({ visibilityProperty: true })).toBe(false);

  send("question.replied", { sessionID: SESSION, requestID: "que_1" });
  await expect.poll(dock).toBeNull();
  expect(composer()?.checkVisibility({ visibilityProperty: true })).toBe(true);
  expect(sent("/question")).toEqual([]);
});

test("one click answers a question with one choice", async () => {
  const { sent } = await open([
    { get: "/question", reply: [question("que_1")], times: 1 },
    { get: "/question", reply: [] },
    { post: "/question/*/reply", reply: true },
  ]);
  await button("Blue").click();
  await expect.poll(() => document.querySelector("[data-testid='question-dock']")).toBeNull();
  expect(sent("/question").map(({ body }) => body)).toMatchObject([{ answers: [["Blue"]] }]);
});

test("a question in the conversation takes numbers only while it shows them", async () => {
  const { sent } = await open([
    { get: "/question", reply: [question("que_1", { kind: "control" })], times: 1 },
    { get: "/question", reply: [] },
    { post: "/question/*/reply", reply: true },
  ]);
  const frame = () => document.querySelector(".question-frame");
  await expect.poll(() => keysOf(frame())).toBe("all");
  composer()?.focus();
  await userEvent.keyboard("2");
  expect([keysOf(frame()), composer()?.textContent]).toEqual(["none", "2"]);
  await page.getByText("Which colour?").click();
  await expect.poll(() => keysOf(frame())).toBe("all");
  await userEvent.keyboard("2{Enter}");
  await expect.poll(frame).toBeNull();
  await focusOn(composer());
  expect(sent("/question").map(({ body }) => body)).toMatchObject([{ answers: [["Blue"]] }]);
});

test("what is written in a card of the conversation outlives it", async () => {
  const name = { header: "Name", question: "Which name?", options: [] };
  const { show } = await open([
    { get: "/question", reply: [question("que_1", { kind: "control", questions: [name] })] },
  ]);
  const field = page.getByRole("textbox", { name: name.question });
  await field.fill("Tide");
  show(false);
  await expect.element(field).not.toBeInTheDocument();
  show(true);
  await expect.element(field).toHaveValue("Tide");
});

test("a digit answers a question, and the Enter that many press after it allows nothing", async () => {
  const { sent } = await open([
    { get: "/question", reply: [question("que_1")], times: 1 },
    { get: "/question", reply: [] },
    { post: "/question/*/reply", reply: true },
    { get: "/permission", reply: [permission("per_1")] },
  ]);
  await expect.poll(panel).not.toBeNull();
  await focusOn(panel());
  expect(keyOwner()).toEqual([]);
  await userEvent.keyboard("2");
  await focusOn(composer());
  await userEvent.keyboard("{Enter}");
  expect([keyOwner(), sent("/permission")]).toEqual([[], []]);
});

test("a question leaves a begun prompt in sight, and what one writes on goes there, not to a card", async () => {
  const { send, sent } = await open([{ get: "/permission", reply: [permission("per_1")] }]);
  await expect.poll(keyOwner).toEqual(["per_1"]);
  await userEvent.click(composer() ?? document.body);
  await userEvent.keyboard("1. Red");
  send("question.asked", question("que_1"));
  await expect.poll(panel).not.toBeNull();
  await expect.poll(typedInto).toBeUndefined();
  await userEvent.keyboard("; 2. Blue");
  expect(composer()?.textContent).toBe("1. Red; 2. Blue");
  // The prompt is sent, and the next one follows.
  await userEvent.keyboard("{Enter}");
  composer()?.replaceChildren();
  await new Promise((resolve) => setTimeout(resolve, SETTLE_MS));
  await userEvent.keyboard("2{Enter}");
  expect([keyOwner(), sent("/permission"), sent("/question")]).toEqual([[], [], []]);
});

test("who begins a prompt before the question can have been read writes it in the composer, and sees it", async () => {
  const { send, sent } = await open([]);
  // However slow the machine is, the question stays new.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  composer()?.addEventListener("input", (event) => event.stopPropagation()); // as its editor does
  composer()?.focus();
  send("question.asked", question("que_1"));
  await expect.poll(panel).not.toBeNull();
  await cdp().send("Input.imeSetComposition", { text: "wo", selectionStart: 2, selectionEnd: 2 });
  await cdp().send("Input.insertText", { text: "我" });
  await userEvent.keyboard("2 tests");
  expect(composer()?.closest(".question-covered-composer")).toBeNull();
  await expect.poll(typedInto).toBeUndefined();
  expect([composer()?.textContent, sent("/question")]).toEqual(["我2 tests", []]);
});

test.each([
  ["ordinary", ""],
  ["ordinary", "Half"],
  ["control", ""],
  ["control", "Half"],
] as const)("no %s question's password lands in the composer, beside %j", async (kind, begun) => {
  const { send } = await open([]);
  composer()?.focus();
  await userEvent.keyboard(`{Shift}${begun}`);
  const questions = [{ header: "Password", question: "Which password?", options: [], secret: true }];
  send("question.asked", question("que_1", { questions, kind }));
  const secret = () => document.querySelector<HTMLInputElement>("input[type='password']");
  // Who is still typing goes on for a second.
  await expect.poll(() => secret()?.matches(":focus")).toBe(true);
  await userEvent.keyboard("tide");
  expect([composer()?.textContent, secret()?.value]).toEqual([begun, "tide"]);
});

test("a number answers a question that has just come, and Escape puts it aside, though the composer has the focus", async () => {
  const { send, sent } = await open([{ post: "/question/*/reply", reply: true }]);
  // However slow the machine is, the question stays new.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const ask = async (id: string) => {
    composer()?.focus();
    send("question.asked", question(id));
    await expect.poll(() => panel()?.dataset["keys"]).toBe("all but Enter");
    expect(document.activeElement).toBe(composer());
  };
  const onKey = vi.fn();
  composer()?.addEventListener("keydown", onKey);
  await ask("que_1");
  await userEvent.keyboard("2");
  await expect.poll(() => sent("/question")).toHaveLength(1);
  send("question.replied", { sessionID: SESSION, requestID: "que_1" });
  await expect.poll(panel).toBeNull();
  await ask("que_2");
  // The second press must not stop the agent. The clock stands still, so that it comes at once.
  vi.spyOn(performance, "now").mockReturnValue(performance.now());
  onTestFinished(() => void vi.restoreAllMocks());
  await userEvent.keyboard("{Escape}{Escape}");
  await expect.poll(panel).toBeNull();
  expect([composer()?.textContent, onKey.mock.calls]).toEqual(["", []]);
});

test("keys after a click on a choice are for the question, and Enter right after it doesn't send the begun prompt", async () => {
  const { send, sent } = await open([{ post: "/question/*/reply", reply: true }]);
  await userEvent.click(composer() ?? document.body);
  await userEvent.keyboard("Half a");
  send("question.asked", question("que_1", { questions: [{ ...COLOUR, multiple: true }] }));
  await expect.poll(panel).not.toBeNull();
  const onKey = vi.fn();
  composer()?.addEventListener("keydown", onKey);
  await button("Red").click();
  await userEvent.keyboard("{Enter}");
  await expect.poll(() => sent("/question")).toHaveLength(1);
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now());
  onTestFinished(() => void vi.restoreAllMocks());
  send("question.replied", { sessionID: SESSION, requestID: "que_1" });
  await focusOn(composer());
  clock.mockReturnValue(performance.now() + 900);
  await userEvent.keyboard("{Enter}");
  expect(onKey).not.toHaveBeenCalled();
  await userEvent.keyboard(".{Enter}");
  expect(onKey).toHaveBeenCalledTimes(2);
});

test("after a click on an answer Enter isn't for the text begun beside it, nor does the composer get the focus", async () => {
  const { send, sent } = await open([{ post: "/question/*/reply", reply: true }]);
  const field = document.createElement("textarea");
  document.body.append(field);
  onTestFinished(() => field.remove());
  await userEvent.click(field);
  await userEvent.keyboard("Half");
  send("question.asked", question("que_1", { questions: [COLOUR] }));
  await expect.poll(panel).not.toBeNull();
  await button("Red").click();
  await expect.poll(() => sent("/question")).toHaveLength(1);
  send("question.replied", { sessionID: SESSION, requestID: "que_1" });
  await expect.poll(panel).toBeNull();
  await userEvent.keyboard("{Enter}");
  expect([field.value, document.activeElement]).toEqual(["Half", document.body]);
});

test("a prompt goes on while one turns the pages of a question", async () => {
  const { send } = await open([]);
  await userEvent.click(composer() ?? document.body);
  await userEvent.keyboard("Half");
  send("question.asked", question("que_1", { questions: [COLOUR, PORT] }));
  await expect.poll(panel).not.toBeNull();
  await button("Next question").click();
  await userEvent.keyboard("on");
  expect(composer()?.textContent).toBe("Halfon");
});

test("after Tab a digit chooses another answer than the begun one", async () => {
  await open([{ get: "/question", reply: [question("que_1", { questions: [{ ...COLOUR, custom: true }, PORT] })] }]);
  await expect.poll(panel).not.toBeNull();
  const field = panel()?.querySelector("textarea, input");
  await userEvent.click(field ?? document.body);
  await userEvent.keyboard("Gr{Tab}2");
  await expect.poll(() => panel()?.textContent).toContain(PORT.question);
  expect(field).toHaveProperty("value", "Gr");
});

test("a letter begins a word: in the card's own field, else in the composer; the rest of a password goes nowhere", async () => {
  const name = { header: "Name", question: "Which name?", options: [] };
  const { send } = await open([
    { get: "/permission", reply: [permission("per_1")] },
    { get: "/question", reply: [question("que_2", { kind: "control", questions: [name] })] },
  ]);
  await expect.poll(cards).toEqual(["per_1"]);
  await page.getByText("rm per_1").click();
  await userEvent.keyboard("why 2?");
  expect(composer()?.textContent).toBe("why 2?");
  await page.getByText(name.question).first().click();
  await userEvent.keyboard("Tide");
  await expect.element(page.getByRole("textbox", { name: name.question })).toHaveValue("Tide");
  // The clock stands still, so that all this happens within a second.
  vi.spyOn(performance, "now").mockReturnValue(performance.now());
  onTestFinished(() => void vi.restoreAllMocks());
  await userEvent.keyboard("s");
  send("question.replied", { sessionID: SESSION, requestID: "que_2" });
  await expect.element(page.getByText(name.question)).not.toBeInTheDocument();
  await userEvent.keyboard("water");
  expect(composer()?.textContent).toBe("why 2?");
});

test.each(["tide", "2 tides"])("who takes back the first letters and presses Tab can go on with %j", async (words) => {
  await open([]);
  composer()?.focus();
  await userEvent.keyboard(`no{Backspace}{Backspace}{Tab}${words}`);
  expect(composer()?.textContent).toBe(words);
});

/** Only the key: what the clipboard holds, other tests may have put there. */
function pressPaste(): void {
  const paste = new KeyboardEvent("keydown", { key: "v", code: "KeyV", ctrlKey: true, bubbles: true });
  (document.activeElement ?? document.body).dispatchEvent(paste);
}

const ignore = () => {};
const bell = { notifications: [], unreadCount: 0, enabled: true, onSelect: ignore, onMarkAllRead: ignore };
test.each([
  ["a button", "Elsewhere", null, "why not"],
  ["the bell, beside the open notifications", "Notifications", () => <NotificationCenter {...bell} />, "why not"],
  ["the text of a dialog", "Sure?", () => <Dialog title="Sure?" onClose={ignore} />, ""],
] as const)(
  "what is typed after a click on %s begins a prompt, unless it is meant for that",
  async (_, name, View, text) => {
    await open([]);
    const place = document.createElement("div");
    document.body.append(place);
    const root = createRoot(place);
    onTestFinished(() => {
      root.unmount();
      place.remove();
    });
    if (View) root.render(<View />);
    await page.getByText(name, { exact: true }).last().click();
    pressPaste();
    expect(document.activeElement === composer()).toBe(text !== "");
    await userEvent.keyboard("why not");
    expect(composer()?.textContent).toBe(text);
  },
);

const PORT = { header: "Port", question: "Which port?", options: [] };
test.each([
  ["above the composer", "ordinary", [PORT], ""],
  ["in the conversation, after a choice by digit", "control", [{ ...COLOUR, custom: true }, PORT], "2"],
] as const)("a number is written into the question that asks for it: %s", async (_, kind, questions, choice) => {
  await open([{ get: "/question", reply: [question("que_1", { kind, questions: [...questions] })] }]);
  await page.getByText(PORT.question).first().click();
  await new Promise((resolve) => setTimeout(resolve, SETTLE_MS));
  await userEvent.keyboard(`${choice}3000?`);
  await expect.element(page.getByRole("textbox").last()).toHaveValue("3000?");
  expect(all(".choice[aria-pressed='true']")).toHaveLength(choice.length);
});

test("words typed or pasted elsewhere go into the question that covers the composer, digits don't", async () => {
  const { send, sent } = await open([]);
  composer()?.focus();
  send("question.asked", question("que_1"));
  await expect.poll(() => document.activeElement?.matches(".question-panel")).toBe(true);
  await userEvent.click(document.documentElement, { position: { x: 2, y: 600 }, force: true });
  await userEvent.keyboard("2{Enter}");
  pressPaste();
  expect(document.activeElement).toBe(page.getByRole("textbox").last().element());
  await userEvent.keyboard("all 3");
  await expect.element(page.getByRole("textbox").last()).toHaveValue("all 3");
  expect(sent("/question")).toEqual([]);
});

test("an answer that was begun on a later page goes on at its end", async () => {
  await open([{ get: "/question", reply: [question("que_1", { questions: [COLOUR, PORT] })] }]);
  await button("Next question").click();
  await userEvent.keyboard("30");
  await button("Previous question").click();
  await button("Next question").click();
  await userEvent.keyboard("00?");
  await expect.element(page.getByRole("textbox").last()).toHaveValue("3000?");
});

test("a number that is begun while a question takes the composer's place answers nothing", async () => {
  const { send, sent } = await open([]);
  // Only the test moves the clock, however slow the machine is.
  let now = performance.now();
  vi.spyOn(performance, "now").mockImplementation(() => now);
  onTestFinished(() => void vi.restoreAllMocks());
  composer()?.focus();
  send("question.asked", question("que_1"));
  await expect.poll(() => document.activeElement?.matches(".question-panel")).toBe(true);
  await userEvent.keyboard("2");
  now += SETTLE_MS;
  await userEvent.keyboard("1");
  expect([all(".question-panel"), sent("/question")]).toMatchObject([[{}], []]);
});

const SIZES = ["Small", "Large", "Huge"].map((label) => ({ label }));
const pages = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ header: "Size", question: `Size ${index + 1}?`, options: SIZES }));

test("what is typed into a web page keeps its digits while a question waits", async () => {
  await open([{ get: "/question", reply: [question("que_1")] }]);
  await expect.poll(panel).not.toBeNull();
  const guest = document.body.appendChild(document.createElement("shell-guest"));
  onTestFinished(() => guest.remove());
  guest.tabIndex = 0;
  guest.focus();
  let typed = "";
  guest.addEventListener("keydown", ({ key }) => {
    typed += key;
  });
  await userEvent.keyboard("pier 21");
  expect(typed).toBe("pier 21");
});

test("the pages of a question turn as fast as the user presses, and answers count on each", async () => {
  const { sent } = await open([
    { get: "/question", reply: [question("que_1", { questions: pages(5) })] },
    { post: "/question/*/reply", reply: true },
  ]);
  await expect.poll(panel).not.toBeNull();
  await button("Next question").click({ clickCount: 4, delay: 20 });
  await expect.element(page.getByText("5 of 5")).toBeVisible();
  await focusOn(button("Next question").element());
  await button("Previous question").click({ clickCount: 4, delay: 20 });
  await expect.element(page.getByText("1 of 5")).toBeVisible();
  await userEvent.keyboard("12321");
  const [small, large, huge] = SIZES.map(({ label }) => [label]);
  await expect
    .poll(() => sent("/question").map(({ body }) => body))
    .toMatchObject([{ answers: [small, large, huge, large, small] }]);
});

test("after two questions were skipped with the same button, the composer has the focus", async () => {
  const { sent } = await open([
    { get: "/question", reply: [question("que_1", { questions: pages(2) })], times: 1 },
    { get: "/question", reply: [] },
    { post: "/question/*/reply", reply: true },
  ]);
  for (const title of ["Size 1?", "Size 2?"]) {
    await expect.element(page.getByText(title)).toBeVisible();
    await button("Skip").click();
  }
  await expect.poll(() => sent("/question")).toHaveLength(1);
  await focusOn(composer());
});

test.each([
  [
    "their numbers",
    async () => {
      button("Collapse questions").element().focus();
      await userEvent.keyboard("13");
    },
  ],
  [
    "clicks",
    async () => {
      await button("Small").click();
      await button("Huge").click();
    },
  ],
  [
    "the space bar",
    async () => {
      for (const name of ["Small", "Huge"]) {
        button(name).element().focus();
        await userEvent.keyboard(" ");
      }
    },
  ],
])(
  "Enter sends several answers that were chosen by %s, though a permission was asked for just then",
  async (_, choose) => {
    const sizes = { header: "Size", question: "Which sizes?", options: SIZES, multiple: true };
    const { send, sent } = await open([
      { get: "/question", reply: [question("que_1", { questions: [sizes] })] },
      { post: "/question/*/reply", reply: true },
    ]);
    await expect.poll(panel).not.toBeNull();
    await focusOn(panel());
    send("permission.asked", permission("per_1"));
    await expect.element(button("Allow once")).toBeInTheDocument();
    await choose();
    await userEvent.keyboard("{Enter}");
    await expect
      .poll(() => sent("/question").map(({ body }) => body))
      .toMatchObject([{ answers: [["Small", "Huge"]] }]);
  },
);

test("a question stays until it is answered, though the agent asks another one", async () => {
  const { runtime, send, show } = await open([]);
  const [parent] = runtime.store.get().instances[DIRECTORY]?.sessions ?? [];
  if (!parent) throw new Error("There is no conversation");
  send("session.created", { info: { ...parent, id: "ses_child", parentID: SESSION, title: "Look at the sizes" } });
  send("question.asked", question("que_1", { sessionID: "ses_child" }));
  await expect.poll(panel).not.toBeNull();
  await focusOn(panel());
  await userEvent.keyboard("Gre");
  send("question.asked", question("que_2", { questions: pages(1) }));
  await expect.element(page.getByText("Pending questions")).toBeVisible();
  await userEvent.keyboard("en");
  const field = page.getByRole("textbox", { name: "Custom answer" });
  await expect.element(field).toHaveValue("Green");
  show(true, 2);
  await expect.element(field).toHaveValue("Green");
});

test("an answer keeps its lines", async () => {
  const { sent } = await open([
    { get: "/question", reply: [question("que_1", { questions: [{ ...COLOUR, options: [] }] })] },
    { post: "/question/*/reply", reply: true },
  ]);
  await focusOn(await vi.waitUntil(() => document.querySelector(".question-panel textarea")));
  await userEvent.keyboard("Red{Shift>}{Enter}{/Shift}or blue{Enter}");
  await expect.poll(() => sent("/question").map(({ body }) => body)).toMatchObject([{ answers: [["Red\nor blue"]] }]);
});

test("Enter sends an answer in one's own words, though the choices above it fill the panel", async () => {
  const options = Array.from({ length: 20 }, (_, index) => ({ label: `Shade ${index}` }));
  const { sent } = await open([
    { get: "/question", reply: [question("que_1", { questions: [{ ...COLOUR, options }] })] },
    { post: "/question/*/reply", reply: true },
  ]);
  await focusOn(await vi.waitUntil(panel));
  await userEvent.keyboard("Green");
  await expect.poll(() => keysOf(panel())).toBe("all but digits");
  await userEvent.keyboard("{Enter}");
  await expect.poll(() => sent("/question").map(({ body }) => body)).toMatchObject([{ answers: [["Green"]] }]);
});

test("a double click answers one question, not the next one too", async () => {
  const size = { header: "Size", question: "Which size?", options: [{ label: "Small" }, { label: "Large" }] };
  const { sent } = await open([{ get: "/question", reply: [question("que_1", { questions: [COLOUR, size] })] }]);
  await button("Blue").dblClick();
  await expect.element(page.getByText("Which size?")).toBeVisible();
  expect(all(".choice[aria-pressed='true']")).toEqual([]);
  expect(sent("/question")).toEqual([]);
});

test("a confirmed password is asked for again after a stop that failed", async () => {
  const login = { header: "Login", question: "Which password?", options: [], secret: true };
  const { sent } = await open([
    { get: "/question", reply: [question("que_1", { questions: [login, COLOUR] })] },
    { post: "/session/*/abort", status: 503, reply: {} },
  ]);
  await expect.poll(panel).not.toBeNull();
  await userEvent.click(page.getByLabelText("Custom answer"));
  await userEvent.keyboard("tide{Enter}");
  await button("Stop").click();
  await button("Blue").click();
  await expect.element(page.getByText("Which password?")).toBeVisible();
  expect(sent("/reply")).toEqual([]);
});

test("a double click removes one waiting prompt, not the next one too", async () => {
  await open([]);
  for (const text of ["one", "two", "three"])
    sendQueue.enqueue({ directory: DIRECTORY, sessionID: SESSION, text, request: { parts: [] } });
  onTestFinished(sendQueue.reset);
  await page.getByRole("button", { name: "Remove" }).first().dblClick();
  expect(sendQueue.getSnapshot().map(({ text }) => text)).toEqual(["two", "three"]);
});

test.each([
  ["a click", () => button("Blue").click()],
  ["its number", () => userEvent.keyboard("1")],
])("after %s the next question takes the words, where there is nothing to choose from", async (_, choose) => {
  const name = { header: "Name", question: "Which name?", options: [] };
  await open([{ get: "/question", reply: [question("que_1", { questions: [COLOUR, name] })] }]);
  await expect.poll(panel).not.toBeNull();
  await focusOn(panel());
  await choose();
  await expect.element(page.getByText("Which name?")).toBeVisible();
  await userEvent.keyboard("Tide");
  await expect.element(page.getByRole("textbox", { name: "Custom answer" })).toHaveValue("Tide");
});
