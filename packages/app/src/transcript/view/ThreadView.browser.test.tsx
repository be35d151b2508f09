import type { MessageEntry, MessageError, MessagePart } from "@ostrel/protocol/engine";
import { createRef } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import "../../ui/tokens.css";
import "../../ui/base.css";
import { aborted } from "../../../test/sessionRecords";
import {
  createThreadWorld,
  DIRECTORY,
  longConversation,
  prompt,
  reply,
  SESSION,
  sessionRecord,
  type ThreadWorld,
  type ThreadWorldOptions,
  tool,
  words,
} from "../../../test/thread";
import { readComposerDraft, writeComposerDraft } from "../../composer/drafts/composerDraft";
import { setLocale } from "../../i18n/translate";
import type { MarkdownProps } from "../../markdown/markdownProps";
import { updateSettings } from "../../state/settings";
import { keepFindHighlights } from "../../thread/find/findHighlights";
import { createAttachmentPart } from "../../thread/models/attachments";
import { ThreadView, type ThreadViewHandle, type ThreadViewProps } from "./ThreadView";

// The composer isn't tested here.
vi.mock("../../composer/Composer", () => ({ Composer: () => <textarea aria-label="composer" /> }));

const UNDRAWABLE = "An answer that nobody can draw";
vi.mock("../../markdown/Markdown", async (importOriginal) => {
  const { Markdown } = await importOriginal<typeof import("../../markdown/Markdown")>();
  const Drawn = (props: MarkdownProps) => {
    if (props.text.includes(UNDRAWABLE)) throw new Error("Too deep");
    return <Markdown {...props} />;
  };
  return { Markdown: Drawn };
});

interface Shown extends ThreadWorld {
  readonly handle: { readonly current: ThreadViewHandle | null };
  readonly transcript: HTMLElement;
  show(props?: Partial<ThreadViewProps>): void;
  hide(): void;
}

const frame = () => new Promise<void>((resolve) => requestAnimationFrame(() => resolve()));
const frames = async (count: number) => {
  for (let index = 0; index < count; index += 1) await frame();
};

async function openThread(options: ThreadWorldOptions, props: Partial<ThreadViewProps> = {}): Promise<Shown> {
  setLocale("en");
  await page.viewport(760, 600);
  const world = createThreadWorld(options);
  const place = document.createElement("div");
  place.style.cssText = "position:fixed;inset:0";
  document.body.append(place);
  const root = createRoot(place);
  const handle = createRef<ThreadViewHandle>();
  const show = (changed: Partial<ThreadViewProps> = {}) =>
    root.render(
      world.wrap(
        <ThreadView ref={handle} sessionID={SESSION} workspaceDirectory={DIRECTORY} {...props} {...changed} />,
      ),
    );
  onTestFinished(() => {
    root.unmount();
    place.remove();
    world.dispose();
  });
  show();
  await expect.poll(() => place.querySelector(".thread-message")).not.toBeNull();
  await frames(3);
  return {
    ...world,
    handle,
    show,
    hide: () => root.render(null),
    get transcript() {
      const transcript = place.querySelector<HTMLElement>('[data-testid="transcript"]');
      if (!transcript) throw new Error("No transcript");
      return transcript;
    },
  };
}

const distance = ({ scrollHeight, scrollTop, clientHeight }: HTMLElement) => scrollHeight - scrollTop - clientHeight;
const rows = (transcript: HTMLElement) => [...transcript.querySelectorAll<HTMLElement>(".thread-message")];
const topOf = (row: Element | undefined) => row?.getBoundingClientRect().top ?? Number.NaN;

/** A busy session whose last reply is being written. */
function streaming(before: readonly MessageEntry[] = longConversation(60)) {
  const question = prompt("And now?");
  const answer = reply(question, ["One"], { finish: "" });
  const [part] = answer.parts;
  if (part?.type !== "text") throw new Error("Not a text");
  return { entries: [...before, question, answer], part, answer, question };
}

/**
 * A busy browser may drop a wheel event over a page that it hasn't drawn yet: this turns the wheel until one arrives.
 */
async function turnWheel(transcript: HTMLElement, y: number): Promise<void> {
  let isHeard = false;
  transcript.addEventListener("wheel", () => (isHeard = true), { once: true, passive: true });
  await expect
    .poll(async () => {
      if (!isHeard) await userEvent.wheel(transcript, { delta: { y } });
      await frames(4);
      return isHeard;
    })
    .toBe(true);
}

test("opens at the end and stays there while words stream in, without a frame beside it", async () => {
  const { entries, part } = streaming();
  const view = await openThread({ entries, busy: true });
  expect(distance(view.transcript)).toBeLessThan(1);
  const distances: number[] = [];
  for (let index = 0; index < 60; index += 1) {
    view.stream(part, ` ${words(9, index)}`);
    await frame();
    distances.push(distance(view.transcript));
  }
  expect(Math.max(...distances)).toBeLessThan(1);
  expect(view.transcript.textContent).toContain(part.text.slice(-80));
});

test.each([
  ["a subagent that has no prompt of its own", { variant: "compact-readonly", fallbackUserPrompt: "Look around" }, 1],
  ["a step of a workflow", { variant: "compact-readonly", workflowReadOnly: true }, 0],
] as const)("words stream into the conversation of %s", async (_, props, from) => {
  const { entries, part } = streaming([]);
  const view = await openThread({ entries: entries.slice(from), busy: true }, props);
  for (let index = 0; index < 5; index += 1) {
    view.stream(part, ` ${words(9, index)}`);
    await frame();
  }
  await expect.poll(() => view.transcript.textContent, { timeout: 5_000 }).toContain(part.text.slice(-40));
});

test("without automatic scrolling the newest words come in below what the reader sees", async () => {
  updateSettings(localStorage, { autoScroll: false });
  onTestFinished(() => void updateSettings(localStorage, { autoScroll: true }));
  const { entries, part } = streaming();
  const view = await openThread({ entries, busy: true });
  const { transcript } = view;
  const row = rows(transcript).at(-2);
  const before = topOf(row);
  for (let index = 0; index < 20; index += 1) {
    view.stream(part, ` ${words(30, index)}`);
    await frame();
  }
  await frames(3);
  expect(Math.abs(topOf(row) - before)).toBeLessThan(1);
  expect(distance(transcript)).toBeGreaterThan(100);
});

test("one turn of the wheel lets go, and what the reader sees stays in place", async () => {
  const { entries, part } = streaming();
  const view = await openThread({ entries, busy: true });
  const { transcript } = view;
  await turnWheel(transcript, -240);
  // A busy browser takes its time until it scrolls.
  await expect.poll(() => distance(transcript)).toBeGreaterThan(100);
  await frames(10);
  expect(distance(transcript)).toBeGreaterThan(100);
  const held = rows(transcript).find((row) => topOf(row) > 40);
  const before = topOf(held);
  for (let index = 0; index < 20; index += 1) {
    view.stream(part, ` ${words(30, index)}`);
    await frame();
  }
  expect(Math.abs(topOf(held) - before)).toBeLessThan(1);

  // Back at the end by an own movement, the view follows again.
  await userEvent.wheel(transcript, { delta: { y: 20_000 } });
  await frames(12);
  view.stream(part, ` ${words(60)}`);
  await frames(8);
  expect(distance(transcript)).toBeLessThan(1);
});

test("a finger that pulls down lets go, too", async () => {
  const { entries, part } = streaming();
  const view = await openThread({ entries, busy: true });
  const { transcript } = view;
  const frameTop = window.frameElement?.getBoundingClientRect() ?? { x: 0, y: 0 };
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", y?: number) =>
    cdp().send("Input.dispatchTouchEvent", {
      type,
      touchPoints: y === undefined ? [] : [{ x: frameTop.x + 300, y: frameTop.y + y }],
    });
  await touch("touchStart", 200);
  for (let y = 210; y <= 320; y += 10) {
    await touch("touchMove", y);
    view.stream(part, ` ${words(5)}`);
    await frame();
  }
  await touch("touchEnd");
  // The scrolling goes on for a while after the finger is lifted.
  for (let top = Number.NaN; top !== transcript.scrollTop; await frames(6)) top = transcript.scrollTop;
  const held = rows(transcript).find((row) => topOf(row) > 20);
  const before = topOf(held);
  view.stream(part, ` ${words(90)}`);
  await frames(6);
  expect(Math.abs(topOf(held) - before)).toBeLessThan(1);
  expect(distance(transcript)).toBeGreaterThan(60);
});

test("words that are selected at the end stay in place until the reader clicks elsewhere or goes on", async () => {
  const { entries, part } = streaming();
  const view = await openThread({ entries, busy: true });
  const { transcript } = view;
  let written = 0;
  const write = async () => {
    written += 1;
    view.stream(part, ` ${words(90)} end-${written}`);
    await expect.poll(() => transcript.textContent).toContain(`end-${written}`);
    await frames(6);
  };
  const jump = () => transcript.querySelector<HTMLElement>('[data-testid="jump-latest"]');
  const last = () => rows(transcript).at(-1) ?? transcript;
  const corner = window.frameElement?.getBoundingClientRect() ?? { x: 0, y: 0 };
  const mouse = async (type: "mousePressed" | "mouseMoved" | "mouseReleased", x: number) => {
    const place = { x: corner.x + x, y: corner.y + 200 };
    await cdp().send("Input.dispatchMouseEvent", { type, ...place, button: "left", buttons: 1, clickCount: 1 });
    await frames(2);
  };
  for (const end of ["a click", "the button", "the wheel"]) {
    await write();
    expect(distance(transcript)).toBeLessThan(1);
    getSelection()?.collapse(last().querySelector("p, .prose-plain"), 0);
    getSelection()?.modify("extend", "forward", "word");
    const before = topOf(last());
    await write();
    // Another selection is begun, and is empty for a moment on the way.
    await mouse("mousePressed", 300);
    for (const x of [400, 300, 450]) await mouse("mouseMoved", x);
    await mouse("mouseReleased", 450);
    await write();
    expect(Math.abs(topOf(last()) - before), end).toBeLessThan(1);
    expect(getSelection()?.toString()).toMatch(/^.{5,40}$/);
    expect(jump()).not.toBeNull();
    if (end === "the button") jump()?.click();
    else if (end === "the wheel") {
      await userEvent.wheel(transcript, { delta: { y: 20_000 } });
      await write();
    } else {
      await mouse("mousePressed", 300);
      await mouse("mouseReleased", 300);
    }
    await expect.poll(() => distance(transcript)).toBeLessThan(1);
  }
  // Between the press and the first selected letter the words don't move either.
  const top = topOf(last());
  await mouse("mousePressed", 300);
  await write();
  expect(Math.abs(topOf(last()) - top)).toBeLessThan(1);
  await mouse("mouseReleased", 300);
  await expect.poll(() => distance(transcript)).toBeLessThan(1);
  getSelection()?.selectAllChildren(document.querySelector("[aria-label=composer]")?.parentElement ?? document.body);
  await write();
  expect(distance(transcript)).toBeLessThan(1);
});

function promptWithPicture(url: string): MessageEntry {
  const sent = prompt("Look");
  const { id: messageID } = sent.info;
  const file = { id: "prt_file", sessionID: SESSION, messageID, type: "file", mime: "image/png" } as const;
  return { ...sent, parts: [{ ...file, filename: "gauge.png", url }, ...sent.parts] };
}

test("a sent picture that the page can't draw stands there as a file", async () => {
  await openThread({ entries: [promptWithPicture(`file://${DIRECTORY}/gauge.png`)] });
  await expect.element(page.getByTestId("user-file-attachment")).toHaveTextContent("gauge.png");
});

test("a sent drawing without a size of its own can be seen", async () => {
  const drawing = `data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"/>`;
  await openThread({ entries: [promptWithPicture(drawing)] });
  await expect.poll(() => page.getByAltText("gauge.png").element().clientHeight).toBeGreaterThan(100);
});

test("a link leads to the file that the agent has made, not to the attached one with the same name", async () => {
  const file = { name: "plan.csv", path: "plan.csv", absolute: `${DIRECTORY}/plan.csv`, type: "file" };
  const attached = { id: "1", name: file.name, mime: "text/csv", url: "", path: "/mail/plan.csv" };
  const question = prompt("Correct it");
  const { id: messageID } = question.info;
  const part = { id: "prt_file", sessionID: SESSION, messageID, ...createAttachmentPart(attached) } as MessagePart;
  const answers = [
    { get: "/file", reply: [file] },
    { get: "/find/file", reply: [file.path] },
  ];
  const entries = [{ ...question, parts: [part, ...question.parts] }, reply(question, ["Done: `plan.csv`"])];
  const onWorkspacePreview = vi.fn();
  const { transcript } = await openThread({ entries, answers }, { onWorkspacePreview });
  const link = () => transcript.querySelector<HTMLElement>(".workspace-path-link");
  await expect.poll(link).not.toBeNull();
  link()?.click();
  expect(onWorkspacePreview).toHaveBeenCalledOnce();
});

test("a picture that was waiting opens downwards", async () => {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="90" height="400"/>`;
  const load = Object.getOwnPropertyDescriptor(HTMLImageElement.prototype, "src")?.set;
  const loaded = vi.spyOn(HTMLImageElement.prototype, "src", "set").mockImplementation(function (this: Element) {
    load?.call(this, `data:image/svg+xml,${encodeURIComponent(drawing)}`);
  });
  onTestFinished(() => loaded.mockRestore());
  const before = longConversation(60);
  const question = prompt("Show me");
  const answer = reply(question, [`![one](https://a.test/1.svg)\n\n${words(9)}\n\n![two](https://a.test/2.svg)`]);
  const { transcript } = await openThread({ entries: [...before, question, answer] });
  const pictures = () => [...transcript.querySelectorAll<HTMLImageElement>(".thread-message img")];
  await expect.poll(pictures).toHaveLength(2);
  const top = topOf(pictures()[1]);
  pictures()[1]?.click();
  await expect.poll(() => pictures().map(({ offsetHeight }) => offsetHeight)).toEqual([400, 400]);
  await frames(6);
  expect(Math.abs(topOf(pictures()[1]) - top)).toBeLessThan(1);
});

test("a key that leads up lets go like the wheel, and so does the focus once it leaves the view", async () => {
  const { entries, part } = streaming();
  const view = await openThread({ entries, busy: true });
  const { transcript } = view;
  const write = async () => {
    view.stream(part, ` ${words(30)}`);
    await frames(2);
  };
  const press = async (keys: string) => {
    await userEvent.keyboard(keys);
    await write();
  };
  await userEvent.click(page.getByLabelText("composer"));
  await press("{Shift>}{Tab}{/Shift}");
  expect(distance(transcript)).toBeLessThan(1);
  for (let step = 0; step < 40 && distance(transcript) < 1; step += 1) await press("{Shift>}{Tab}{/Shift}");
  await write();
  expect(distance(transcript)).toBeGreaterThan(1);
  expect(document.activeElement?.getBoundingClientRect().top).toBeGreaterThanOrEqual(-1);

  transcript.focus({ preventScroll: true });
  await press("{End}");
  await expect.poll(() => distance(transcript)).toBeLessThan(1);
  await press("{ArrowUp}");
  await frames(12);
  await write();
  expect(distance(transcript)).toBeGreaterThan(30);
});

test("the end is followed on when the focus moves within a card that gets shorter", async () => {
  const { entries, part } = streaming();
  const { transcript, stream } = await openThread({ entries, busy: true });
  const card = document.createElement("div");
  card.style.height = "400px";
  card.append(document.createElement("button"), document.createElement("button"));
  transcript.querySelector(".thread-tail")?.append(card);
  const [first, second] = card.querySelectorAll("button");
  first?.focus();
  await frames(3);
  expect(distance(transcript)).toBeLessThan(1);
  card.style.height = "100px";
  second?.focus();
  stream(part, " and more".repeat(400));
  await frames(6);
  expect(distance(transcript)).toBeLessThan(1);
});

test("the button leads back to the newest words", async () => {
  const view = await openThread({ entries: longConversation(900) });
  const { transcript } = view;
  await userEvent.wheel(transcript, { delta: { y: -9000 } });
  await frames(8);
  const jump = await vi.waitFor(() => {
    const button = transcript.querySelector<HTMLElement>('[data-testid="jump-latest"]');
    if (!button) throw new Error("No button");
    return button;
  }, 60_000);
  await userEvent.click(jump);
  await frames(10);
  expect(distance(transcript)).toBeLessThan(1);
  expect(transcript.querySelector('[data-testid="jump-latest"]')).toBeNull();
  expect(topOf(rows(transcript).at(-1))).toBeLessThan(600);
});

test("of a long conversation only the rows around the reader are drawn, wherever he goes", async () => {
  const entries = longConversation(2000);
  const view = await openThread({ entries });
  const { transcript } = view;
  expect(rows(transcript).length).toBeLessThanOrEqual(100);
  for (const place of [0.5, 0.02, 0.75]) {
    transcript.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
    transcript.scrollTop = transcript.scrollHeight * place;
    await frames(6);
    const seen = rows(transcript).filter((row) => topOf(row) < 600 && row.getBoundingClientRect().bottom > 0);
    expect(seen.length, `at ${place}`).toBeGreaterThan(1);
    expect(rows(transcript).length).toBeLessThanOrEqual(100);
  }
});

test("older messages come in above without moving what the reader sees", async () => {
  const view = await openThread({ entries: longConversation(400), pageSize: 60 });
  const { transcript } = view;
  const loaded = () => view.runtime.store.get().instances[DIRECTORY]?.messages[SESSION]?.length ?? 0;
  expect(loaded()).toBe(60);
  await userEvent.wheel(transcript, { delta: { y: -2900 } });
  await frames(2);
  const held = rows(transcript).find((row) => topOf(row) > 20);
  const before = topOf(held);
  const tops: number[] = [];
  await vi.waitFor(async () => {
    await frame();
    tops.push(topOf(held));
    expect(loaded()).toBeGreaterThan(60);
  }, 60_000);
  await frames(5);
  tops.push(topOf(held));
  // The wheel may still have been on its way.
  const settled = tops.at(-1) ?? 0;
  expect(transcript.contains(held ?? null)).toBe(true);
  expect(tops.every((top) => Math.abs(top - settled) <= Math.abs(before - settled) + 1)).toBe(true);
});

test("opening a fold keeps its button under the pointer", async () => {
  const view = await openThread({ entries: longConversation(60) });
  const { transcript } = view;
  for (const position of ["at the end", "in the middle"]) {
    if (position === "in the middle") {
      await userEvent.wheel(transcript, { delta: { y: -900 } });
      await frames(8);
    }
    const toggles = [...transcript.querySelectorAll<HTMLElement>('[data-testid="turn-activity-toggle"]')];
    const toggle = toggles.findLast((each) => topOf(each) > 100 && topOf(each) < 500);
    const before = topOf(toggle);
    for (let press = 0; press < 2; press += 1) {
      toggle?.click();
      for (let index = 0; index < 6; index += 1) {
        await frame();
        expect(Math.abs(topOf(toggle) - before), position).toBeLessThan(1);
      }
    }
  }
});

test("what was opened stays open while its row is out of view", async () => {
  const entries = longConversation(900);
  const { transcript, handle } = await openThread({ entries });
  const opened = () => transcript.querySelectorAll('.thread-message [aria-expanded="true"]');
  const [toggle] = [...transcript.querySelectorAll<HTMLElement>('[data-testid="turn-activity-toggle"]')].slice(-1);
  toggle?.click();
  await frames(6);
  const row = toggle?.closest(".thread-message");
  row?.querySelector<HTMLElement>('[aria-expanded="false"]')?.click();
  await frames(6);
  const before = opened().length;
  expect(before).toBeGreaterThan(1);
  expect(await handle.current?.revealMessage(entries[30]?.info.id ?? "")).toBe(true);
  await expect.poll(() => row?.checkVisibility()).toBe(false);
  expect(await handle.current?.revealMessage(entries.at(-1)?.info.id ?? "")).toBe(true);
  expect(row?.checkVisibility()).toBe(true);
  expect(opened()).toHaveLength(before);
});

test("until the engine has told what it does, an unfinished answer hasn't ended", async () => {
  const { entries } = streaming([]);
  const view = await openThread({ entries, answers: [{ get: "/session/status", status: 503, reply: {} }] });
  const phase = () => view.transcript.querySelector<HTMLElement>(".response-status")?.dataset["phase"];
  expect(phase()).toBe("replying");
  view.send("session.status", { sessionID: SESSION, status: { type: "idle" } });
  await expect.poll(() => phase()).toBe("ended");
});

test("a conversation comes back where the reader left it", async () => {
  const view = await openThread({ entries: longConversation(600) });
  await userEvent.wheel(view.transcript, { delta: { y: -2900 } });
  await frames(12);
  const first = rows(view.transcript).find((row) => topOf(row) >= 1);
  const [id, top] = [first?.dataset["messageId"], topOf(first)];
  view.hide();
  await frames(2);
  view.show();
  await expect.poll(() => view.transcript.querySelector(".thread-message")).not.toBeNull();
  await frames(4);
  const again = rows(view.transcript).find((row) => row.dataset["messageId"] === id);
  expect(Math.abs(topOf(again) - top)).toBeLessThan(2);
});

test("in another width a long answer comes back at the words where the reader left it", async () => {
  const paragraphs = Array.from({ length: 200 }, (_, index) => `Paragraph ${index}. ${words(40)}`);
  const question = prompt("Tell me all");
  // Its step folds into a row of its own.
  const answer = reply(question, [tool("read", { filePath: "all.md" }), paragraphs.join("\n\n")]);
  const view = await openThread({ entries: [question, answer] });
  const isWhole = () => view.transcript.querySelector("[aria-busy]") === null;
  await expect.poll(isWhole).toBe(true);
  await userEvent.wheel(view.transcript, { delta: { y: -6000 } });
  await frames(8);
  const listParagraphs = () => [...view.transcript.querySelectorAll("p")];
  const read = listParagraphs().find((each) => topOf(each) >= 1);
  const top = topOf(read);
  for (const width of [760, 420, 760]) {
    view.hide();
    // A busy machine would turn the width first.
    await frames(2);
    await page.viewport(width, 600);
    view.show();
    await expect.poll(() => view.transcript.querySelector("p") && isWhole()).toBe(true);
    await frames(4);
    const again = listParagraphs().find((each) => each.textContent === read?.textContent);
    // The line above it may be another one now.
    expect(Math.abs(topOf(again) - top)).toBeLessThan(60);
  }
});

test("a conversation comes back to the end of a long answer that repeats itself", async () => {
  const question = prompt("Tell me all");
  const parts = Array.from({ length: 200 }, (_, index) => `## Part ${index}\n\n${words(40)}`);
  const answer = reply(question, [parts.join("\n\n")]);
  const next = prompt("And the rest?");
  const view = await openThread({ entries: [question, answer, next, reply(next, [words(200)])] });
  const isWhole = () => view.transcript.querySelector("[aria-busy]") === null;
  await expect.poll(isWhole).toBe(true);
  await userEvent.wheel(view.transcript, { delta: { y: -300 } });
  await frames(8);
  const { scrollTop } = view.transcript;
  view.hide();
  await frames(2);
  view.show();
  await expect.poll(() => view.transcript.querySelector("p") && isWhole()).toBe(true);
  // Any change of size makes the view look for the words that it holds.
  await page.viewport(760, 590);
  await frames(4);
  expect(Math.abs(view.transcript.scrollTop - scrollTop)).toBeLessThan(2);
});

test("a match stays in view when something grows as it is found", async () => {
  const question = prompt("Which one?");
  const text = Array.from({ length: 40 }, (_, index) => words(30, index)).join("\n\n");
  const answer = reply(question, [`Number seven.\n\n${text}`]);
  const { transcript, handle } = await openThread({ entries: [question, answer] });
  const messageID = answer.info.id;
  expect(await handle.current?.revealMessage(messageID)).toBe(true);
  onTestFinished(keepFindHighlights(transcript, "seven", [{ messageID, start: 7, end: 12 }], 0));
  for (const row of rows(transcript)) row.style.paddingTop = "20px";
  await frames(4);
  expect(distance(transcript)).toBeGreaterThan(500);
});

test("a message far away is brought into view", async () => {
  const entries = longConversation(1500);
  const view = await openThread({ entries });
  const wanted = entries[303]?.info.id ?? "";
  expect(await view.handle.current?.revealMessage(wanted)).toBe(true);
  const row = rows(view.transcript).find((each) => each.dataset["sourceMessageIds"]?.includes(wanted));
  expect(topOf(row)).toBeGreaterThanOrEqual(15);
  expect(topOf(row)).toBeLessThanOrEqual(82);
  expect(await view.handle.current?.revealMessage("msg_missing")).toBe(false);
});

test("the key for the end leads there, however tall the rows on the way turn out to be", async () => {
  const entries = longConversation(900).map((entry, index) => {
    const [part] = entry.parts;
    if (index % 30 !== 2 || part?.type !== "text") return entry;
    return { ...entry, parts: [{ ...part, text: `${part.text}\n\n`.repeat(40) }] };
  });
  const { transcript } = await openThread({ entries });
  for (let turn = 0; turn < 6; turn += 1) {
    await userEvent.wheel(transcript, { delta: { y: -9000 } });
    await frames(4);
  }
  transcript.focus();
  await userEvent.keyboard("{End}");
  await expect.poll(() => transcript.querySelector('[data-testid="jump-latest"]')).toBeNull();
  await expect.poll(() => distance(transcript)).toBeLessThan(1);
  expect(topOf(rows(transcript).at(-1))).toBeLessThan(600);
});

test("what the reader sees stays while the window changes, also when all above it is higher for a moment", async () => {
  const view = await openThread({ entries: longConversation(60) });
  const { transcript } = view;
  await userEvent.wheel(transcript, { delta: { y: -200 } });
  await frames(8);
  const held = rows(transcript).find((row) => topOf(row) > 40);
  const before = topOf(held);
  const height = transcript.scrollHeight;
  transcript.style.paddingRight = "500px";
  await frames(4);
  expect(transcript.scrollHeight).toBeGreaterThan(height + 600);
  // Between two frames, so that the `scroll` event comes before the `ResizeObserver` is called.
  await new Promise((resolve) => setTimeout(resolve));
  transcript.style.paddingRight = "";
  expect(transcript.scrollHeight).toBeLessThan(height + 600);
  await frames(4);
  expect(Math.abs(topOf(held) - before)).toBeLessThan(1);
});

test("the end is followed on when its height changes several times in a row", async () => {
  const { transcript } = await openThread({ entries: longConversation(60) });
  await turnWheel(transcript, -200);
  await frames(8);
  await userEvent.wheel(transcript, { delta: { y: 20_000 } });
  await expect.poll(() => distance(transcript)).toBeLessThan(1);
  const last = rows(transcript).at(-1);
  for (const height of ["900px", "500px", "1500px"]) {
    if (last) last.style.paddingTop = height;
    await frame();
    // Between two frames: the `scroll` event comes when the height is another one already.
    await new Promise((resolve) => setTimeout(resolve));
  }
  await frames(4);
  expect(distance(transcript)).toBeLessThan(1);
});

test("what was opened at the end stays in place when something above it gets higher, and once closed the end does", async () => {
  const { transcript } = await openThread({ entries: longConversation(60) });
  const [toggle] = [...transcript.querySelectorAll<HTMLElement>('[data-testid="turn-activity-toggle"]')].slice(-1);
  toggle?.click();
  await frames(8);
  const before = topOf(toggle);
  // Far above, and in view right above it: a narrower text has more lines everywhere.
  const near = rows(transcript).findLast((row) => topOf(row) < before - 40);
  for (const above of [rows(transcript)[0], near]) {
    if (above) above.style.paddingBottom = "300px";
    await frames(4);
    expect(Math.abs(topOf(toggle) - before)).toBeLessThan(1);
  }
  toggle?.click();
  await frames(8);
  const last = rows(transcript).at(-1);
  if (last) last.style.paddingTop = "300px";
  await frames(4);
  expect(distance(transcript)).toBeLessThan(1);
});

test("once closed again, what was opened in a running turn lets the view follow, also when a line has come meanwhile", async () => {
  const { entries, part } = streaming();
  const view = await openThread({ entries, busy: true });
  const [toggle] = [...view.transcript.querySelectorAll<HTMLElement>('[data-testid="turn-activity-toggle"]')].slice(-1);
  const row = toggle?.closest<HTMLElement>(".thread-message");
  for (const room of ["200px", "40px"]) {
    toggle?.click();
    if (row) row.style.paddingBottom = room;
    await frames(8);
    expect(distance(view.transcript)).toBeGreaterThan(30);
  }
  view.stream(part, ` ${words(30)}`);
  await frames(4);
  expect(distance(view.transcript)).toBeLessThan(1);
});

test("the wheel goes through what was opened at the end instead of past it", async () => {
  const { transcript } = await openThread({ entries: longConversation(60) });
  const toggle = [...transcript.querySelectorAll('[data-testid="turn-activity-toggle"]')].at(-1);
  if (toggle instanceof HTMLElement) toggle.click();
  const last = rows(transcript).at(-1);
  if (last) last.style.paddingBottom = "900px";
  await frames(8);
  await turnWheel(transcript, 50);
  await frames(8);
  expect(distance(transcript)).toBeGreaterThan(500);
});

test("a conversation that has become short is followed again", async () => {
  const entries = longConversation(30);
  const view = await openThread({ entries });
  const { transcript } = view;
  await userEvent.wheel(transcript, { delta: { y: -600 } });
  await frames(8);
  expect(distance(transcript)).toBeGreaterThan(80);
  // Taken back so far that there is nothing left to scroll.
  const revert = { messageID: entries[3]?.info.id ?? "" };
  view.send("session.updated", { info: { ...sessionRecord(SESSION), revert } });
  await expect.poll(() => transcript.scrollHeight).toBeLessThanOrEqual(transcript.clientHeight);
  await expect.poll(() => transcript.querySelector('[data-testid="jump-latest"]')).toBeNull();
  // What waits for the user below the rows may grow, too.
  const card = document.createElement("div");
  card.style.height = "900px";
  transcript.querySelector(".thread-tail")?.append(card);
  await frames(3);
  expect(distance(transcript)).toBeLessThan(1);
});

/** Where these words stand in the window; not a number while they can't be seen. */
function topOfWords(transcript: HTMLElement, text: string): number {
  const walker = document.createTreeWalker(transcript, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const range = document.createRange();
    range.selectNodeContents(node);
    if (node.textContent?.includes(text) && range.getBoundingClientRect().height > 0) {
      range.setStart(node, node.textContent.indexOf(text));
      return range.getBoundingClientRect().top;
    }
  }
  return Number.NaN;
}

test("the words being read stay in place when the answer turns out to be work, and when the turn ends", async () => {
  const { entries, part, answer, question } = streaming();
  const view = await openThread({ entries, busy: true });
  const { transcript } = view;
  const lines = Array.from({ length: 60 }, (_, index) => `Line ${index}: **${words(12, index)}**.`);
  view.stream(part, `\n\n${lines.join("\n\n")}`);
  await expect.poll(() => transcript.textContent).toContain("Line 59");
  await userEvent.wheel(transcript, { delta: { y: -900 } });
  await frames(12);

  const read =
    lines.map((line) => line.slice(0, line.indexOf("*"))).find((line) => topOfWords(transcript, line) > 100) ?? "";
  const before = topOfWords(transcript, read);
  const shifts: number[] = [];
  const watch = async (count: number) => {
    for (let index = 0; index < count; index += 1) {
      await frame();
      shifts.push(Math.abs(topOfWords(transcript, read) - before));
    }
  };
  const step = reply(question, [tool("read", { filePath: "README.md" })], { finish: "tool-calls" });
  const last = reply(question, ["Done."]);
  const end = (entry: MessageEntry, finish: "stop" | "tool-calls") =>
    view.send("message.updated", {
      info: { ...entry.info, finish, time: { ...entry.info.time, completed: entry.info.time.created + 1 } },
    });
  end(answer, "tool-calls");
  for (const entry of [step, last]) {
    view.send("message.updated", { info: entry.info });
    for (const own of entry.parts) view.send("message.part.updated", { part: own });
    await watch(15);
  }
  view.send("session.status", { sessionID: SESSION, status: { type: "idle" } });
  await watch(120);
  expect(Math.max(...shifts)).toBeLessThan(1);
  const folded = () => rows(transcript).at(-2)?.querySelector('[data-testid="turn-activity-toggle"]');
  expect(folded()).toBeNull();

  // The steps fold when the reader has left them.
  await userEvent.wheel(transcript, { delta: { y: -20_000 } });
  await expect.poll(() => folded()).not.toBeNull();
});

test.each([
  ["in the middle of a long answer", 400, 12_000],
  ["where the answer begins, below its prompt", 80, 100_000],
])("the words being read stay in view when an answer ends that began with thoughts: %s", async (_place, count, up) => {
  const { entries, part, answer } = streaming([]);
  const { created } = answer.info.time;
  answer.parts.unshift({ ...part, id: "prt_0", type: "reasoning", text: "Let me see.", time: { start: created } });
  const view = await openThread({ entries, busy: true });
  const { transcript } = view;
  const lines = Array.from({ length: count }, (_, index) => `Line ${index}: ${words(12, index)}.`);
  view.stream(part, `\n\n${lines.join("\n\n")}`);
  await expect.poll(() => transcript.textContent).toContain(lines.at(-1));
  await turnWheel(transcript, -up);
  await frames(12);
  const read = lines.find((line) => topOfWords(transcript, line) > 100) ?? "";
  const before = topOfWords(transcript, read);
  const paragraph = [...transcript.querySelectorAll("p")].find(({ textContent }) => textContent === read);
  if (paragraph) getSelection()?.selectAllChildren(paragraph);
  view.send("message.updated", { info: { ...answer.info, finish: "stop", time: { created, completed: created + 1 } } });
  view.send("session.status", { sessionID: SESSION, status: { type: "idle" } });
  const shifts: number[] = [];
  let framesAfter = 0;
  while (framesAfter < 12) {
    await frame();
    shifts.push(Math.abs(topOfWords(transcript, read) - before));
    if (rows(transcript).at(-1)?.matches(".thread-message-assistant")) framesAfter += 1;
  }
  expect(Math.max(...shifts)).toBeLessThan(1);
  expect(getSelection()?.toString()).toBe(read);
});

test("the last line of an answer that began with thoughts stays selected when the turn ends", async () => {
  const { entries, part, answer } = streaming([]);
  const { created } = answer.info.time;
  answer.parts.unshift({ ...part, id: "prt_0", type: "reasoning", text: "Let me see.", time: { start: created } });
  const view = await openThread({ entries, busy: true });
  view.stream(part, " answer.\n\nIts last line.");
  const line = () => [...view.transcript.querySelectorAll("p")].find((each) => each.textContent === "Its last line.");
  await expect.poll(line).toBeDefined();
  const before = line();
  await userEvent.tripleClick(before as HTMLElement);
  view.send("message.updated", { info: { ...answer.info, finish: "stop", time: { created, completed: created + 1 } } });
  view.send("session.status", { sessionID: SESSION, status: { type: "idle" } });
  await expect.poll(() => before?.isConnected).toBe(false);
  expect(getSelection()?.toString()).toBe("Its last line.");
});

test("older pages come in until there is something to show", async () => {
  const talk = longConversation(60);
  const [question] = talk;
  if (!question) throw new Error("No question");
  const entries = [...talk, ...Array.from({ length: 90 }, () => reply(question, []))];
  const view = await openThread({ entries, pageSize: 30 });
  expect(rows(view.transcript).length).toBeGreaterThan(0);
});

test("an export holds the whole conversation, or there is none", async () => {
  const saved: string[] = [];
  const saveMarkdown = async ({ content }: { content: string }) => {
    saved.push(content);
    await frames(3);
    return { saved: true };
  };
  Object.assign(globalThis, { ostrel: { saveMarkdown } });
  onTestFinished(() => {
    Reflect.deleteProperty(globalThis, "ostrel");
  });
  const entries = longConversation(300);
  const isOffered = ({ handle }: Shown) => expect.poll(() => handle.current?.canExport()).toBe(true);
  const whole = await openThread({ entries, pageSize: 60 });
  await isOffered(whole);
  await whole.handle.current?.exportMarkdown();
  expect(saved.join("").match(/^## User$/gm)).toHaveLength(100);

  whole.hide();
  const failing = await openThread({ entries, pageSize: 60 });
  failing.engine.answer({ get: "/session/*/message/page", status: 500, reply: {} });
  await isOffered(failing);
  await failing.handle.current?.exportMarkdown();
  expect(saved).toHaveLength(1);

  // The result is shown when the reader comes back.
  failing.hide();
  whole.show();
  await isOffered(whole);
  expect(document.querySelector(".thread-export-notice")).toBeNull();
  const left = whole.handle.current?.exportMarkdown();
  whole.hide();
  await left;
  whole.show();
  await expect.poll(() => document.querySelector(".thread-export-notice")).not.toBeNull();
});

test("streamed words render nothing but the row that they stand in", async () => {
  const { entries, part, answer } = streaming(longConversation(300));
  const view = await openThread({ entries, busy: true });
  await frames(5);
  globalThis.__ORVANE_PERFORMANCE_AUDIT__ = {};
  onTestFinished(() => {
    globalThis.__ORVANE_PERFORMANCE_AUDIT__ = undefined;
  });
  for (let index = 0; index < 30; index += 1) {
    view.stream(part, " word");
    view.stream(part, " and another");
    await frame();
  }
  await frames(2);
  const audit = globalThis.__ORVANE_PERFORMANCE_AUDIT__;
  expect(Object.keys(audit.rowRendersBySession?.[SESSION] ?? {})).toEqual([answer.info.id]);
  // The view may still have been settling, so a few renders are allowed.
  const renders = audit["threadRendersBySession"];
  expect(typeof renders === "object" ? Number(renders[SESSION]) : 0).toBeLessThan(5);
});

test.each([
  ["the last", 6],
  ["the only", 3],
])("going back to %s prompt puts it into the composer, and undoing takes it out again", async (_, count) => {
  const entries = longConversation(count);
  const last = entries[count - 3];
  const text = last?.parts[0]?.type === "text" ? last.parts[0].text : "";
  const session = sessionRecord(SESSION);
  const view = await openThread({
    entries,
    answers: [
      // The engine is still busy with something when it is asked first.
      { post: "/session/*/revert", status: 409, reply: {}, times: 1 },
      { post: "/session/*/revert", reply: { ...session, revert: { messageID: last?.info.id } } },
      { post: "/session/*/unrevert", reply: session },
    ],
  });
  const prompts = () => rows(view.transcript).filter((row) => row.querySelector('[data-testid="msg-user"]')).length;
  const before = count / 3;
  expect(prompts()).toBe(before);
  const button = rows(view.transcript)
    .find((row) => row.dataset["messageId"] === last?.info.id)
    ?.querySelector<HTMLElement>('[data-testid="revert-btn"]');
  await userEvent.click(button ?? document.body);
  await userEvent.click(page.getByTestId("revert-yes"));
  await expect.poll(() => prompts()).toBe(before - 1);
  await expect.poll(() => readComposerDraft(DIRECTORY, SESSION)).toBe(text);
  await userEvent.click(page.getByTestId("revert-undo"));
  await expect.poll(() => prompts()).toBe(before);
  await expect.poll(() => readComposerDraft(DIRECTORY, SESSION)).toBe("");
});

test("a begun prompt stays whole below a long question in a low window", async () => {
  writeComposerDraft(DIRECTORY, SESSION, "Half a");
  onTestFinished(() => writeComposerDraft(DIRECTORY, SESSION, ""));
  const { send } = await openThread({ entries: [prompt("Clean up")], busy: true });
  const composer = page.getByRole("textbox", { name: "composer" }).element();
  if (composer instanceof HTMLElement) composer.style.height = "300px";
  const options = Array.from({ length: 9 }, (_, at) => ({ label: `Colour ${at}` }));
  const questions = [{ header: "Colour", question: "Which colour?", options }];
  send("question.asked", {
    id: "que_1",
    sessionID: SESSION,
    kind: "ordinary",
    autoReply: "never",
    revision: 1,
    questions,
  });
  await expect.element(page.getByText("Which colour?")).toBeVisible();
  await frames(2);
  expect(composer.getBoundingClientRect().bottom).toBeLessThanOrEqual(innerHeight);
  await expect.element(page.getByRole("button", { name: "Skip" })).toBeInViewport({ ratio: 1 });
});

test("a conversation that was taken back far shows nothing of what came later, also after a restart", async () => {
  const entries = longConversation(360);
  const revert = { messageID: entries[30]?.info.id ?? "" };
  const answers = [{ get: "/session", reply: [{ ...sessionRecord(SESSION), revert }] }];
  const view = await openThread({ entries, pageSize: 60, answers });
  // Left before it has been read that far, and come back to.
  view.hide();
  await frames(3);
  view.show();
  await expect.poll(() => rows(view.transcript).length).toBeGreaterThan(0);
  expect(rows(view.transcript).at(-1)?.dataset["messageId"]).toBe(revert.messageID);
});

test("where the agent has gone on by itself, only its last changes can be undone from their card", async () => {
  const ask = (file: string, turn?: "continuation") => {
    const summary = { diffs: [{ file, additions: 1, deletions: 0 }] };
    const { info, parts } = prompt("Go on", { summary, ...(turn && { turn }) });
    return { info, parts: parts.map((part) => ({ ...part, synthetic: turn !== undefined })) };
  };
  const first = ask("a.ts");
  const answer = reply(first, ["Not yet."]);
  const second = ask("b.ts", "continuation");
  const nextAnswer = reply(second, ["Nearly."]);
  const third = ask("c.ts", "continuation");
  // Stopped before it could say anything: its changes stand on one card with those of the first answer.
  const work = reply(third, [tool("write", { filePath: "c.ts" })], { finish: "tool-calls" });
  const entries = [first, answer, second, nextAnswer, third, work];
  const view = await openThread({ entries, answers: [{ post: "/session/*/revert", reply: {} }] });
  await expect.poll(() => view.transcript.querySelectorAll(".turn-change-summary")).toHaveLength(2);
  await userEvent.click(page.getByTestId("turn-change-summary-undo"));
  const sent = () => view.engine.requests.find(({ path }) => path.includes("/revert"))?.body;
  await expect.poll(sent).toEqual({ messageID: third.info.id });
});

test("large records are loaded first where the reader is", async () => {
  const entries = longConversation(90);
  const window = entries.map(({ info }) => ({ id: info.id, created: info.time.created }));
  const deferred = window.map(({ id: messageID, created }) => {
    return { kind: "part", messageID, partID: `prt_${messageID}`, revision: "a".repeat(64), bytes: 100, created };
  });
  const history = { version: 1, view: "bounded-v1", messages: entries, deferred, window, incomplete: false };
  const view = await openThread({
    entries,
    answers: [
      { get: "/session/*/message/page", reply: { ...history, hasMore: false, nextCursor: null } },
      { get: "/session/*/history/content", status: 500, delayMs: 100 },
    ],
  });
  const asked = () =>
    view.engine.requests.flatMap(
      ({ path }) => new URLSearchParams(path.split("history/content?")[1]).get("messageID") ?? [],
    );
  await expect.poll(asked).toContain(window.at(-1)?.id);
  // What is being loaded goes on while the reader scrolls.
  for (let turns = 0; turns < 10; turns += 1) await turnWheel(view.transcript, -100);
  const atEnd = asked();
  expect(new Set(atEnd).size).toBe(atEnd.length);
  await userEvent.wheel(view.transcript, { delta: { y: -20_000 } });
  await expect.poll(asked).toContain(window[0]?.id);
  expect(asked().length).toBeLessThan(atEnd.length + 15);
  // What comes next is read next.
  await expect.poll(asked).toContain(window[14]?.id);
  expect(asked()).not.toContain(window[25]?.id);
});

test("large records of what was taken back aren't loaded", async () => {
  const entries = longConversation(20);
  const deferred = entries.map(({ info: { id: messageID, time } }) => {
    const size = { revision: "a".repeat(64), bytes: 100, created: time.created };
    return { kind: "part", messageID, partID: `prt_${messageID}`, ...size };
  });
  const window = entries.map(({ info }) => ({ id: info.id, created: info.time.created }));
  const history = { version: 1, view: "bounded-v1", messages: entries, deferred, window, incomplete: false };
  const revert = { messageID: window[4]?.id ?? "" };
  const view = await openThread({
    entries,
    answers: [
      { get: "/session", reply: [{ ...sessionRecord(SESSION), revert }] },
      { get: "/session/*/message/page", reply: { ...history, hasMore: false, nextCursor: null } },
      { get: "/session/*/history/content", status: 500 },
    ],
  });
  const asked = () =>
    view.engine.requests.flatMap(
      ({ path }) => new URLSearchParams(path.split("history/content?")[1]).get("messageID") ?? [],
    );
  // The furthest from the reader comes last.
  await expect.poll(asked).toContain(window[0]?.id);
  await frames(10);
  expect(asked()).not.toContain(window[10]?.id);
});

test("where a whole reply is too large to load, the conversation says so", async () => {
  const question = prompt("Build it");
  const large = reply(question, [], { finish: "tool-calls" });
  const entries = [question, large, reply(question, ["Built"])];
  const { id: messageID, time } = large.info;
  const record = { kind: "part", messageID, partID: "prt_log", revision: "a".repeat(64), bytes: 9_000_000 };
  const deferred = [{ ...record, created: time.created }];
  const window = entries.map(({ info }) => ({ id: info.id, created: info.time.created }));
  const history = { version: 1, view: "bounded-v1", messages: entries, deferred, window, incomplete: false };
  const latest = { get: "/session/*/message/page", reply: { ...history, hasMore: false, nextCursor: null } };
  const view = await openThread({ entries, answers: [latest] });
  await expect.poll(() => view.transcript.textContent).toMatch(/Build it.*too large to display.*Built/);
});

test("the words that a stop or an error cut off can still be read, the steps before them fold", async () => {
  const [first, second] = [prompt("Explain"), prompt("Look")];
  const cutOff = (error: MessageError) => ({ finish: "" as const, error });
  const read = [tool("read", { input: { filePath: "a.md" } })];
  const entries = [
    first,
    reply(first, ["Half an ans"], cutOff(aborted)),
    second,
    reply(second, ["I look first", ...read], { finish: "tool-calls" }),
    reply(second, ["It says th"], cutOff({ name: "UnknownError", data: { message: "The line is dead" } })),
  ];
  const { transcript } = await openThread({ entries });
  expect(transcript.textContent).toContain("Half an ans");
  expect(transcript.textContent).toMatch(/It says th.*The line is dead/);
  expect(transcript.textContent).not.toContain("I look first");
});

test("a row that can't be drawn shows its words among the others, until they change", async () => {
  const reported = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => reported.mockRestore());
  const { entries, part, answer } = streaming();
  part.text = UNDRAWABLE;
  const view = await openThread({ entries, busy: true });
  const { transcript } = view;
  for (let index = 0; index < 20; index += 1) {
    view.stream(part, ` ${words(30, index)}`);
    await frame();
  }
  await expect.poll(() => rows(transcript).at(-1)?.textContent).toContain(part.text);
  expect(distance(transcript)).toBeLessThan(1);
  expect(rows(transcript).length).toBeGreaterThan(3);
  expect(document.querySelector("[aria-label=composer]")).not.toBeNull();
  expect(reported.mock.calls.filter(([first]) => String(first).includes("crashed"))).toHaveLength(1);

  await turnWheel(transcript, -240);
  await expect.poll(() => distance(transcript)).toBeGreaterThan(100);
  part.text = "All is **well**";
  answer.info.time.completed = answer.info.time.created + 5;
  view.send("message.updated", { info: answer.info });
  view.send("message.part.updated", { part });
  await expect.poll(() => rows(transcript).at(-1)?.querySelector("strong")?.textContent).toBe("well");
});

test.each([
  ["told in its own conversation, also when another one was open", "npm test"],
  ["not told once it was run again: it may have gone well", "TOKEN=tide npm run build"],
])("a background command that failed is %s", async (_, next) => {
  const view = await openThread({ entries: longConversation(4) });
  const end = (id: string, sessionID: string, exitCode: number, command = "TOKEN=tide npm run build") => {
    const run = { id, sessionID, command, startedAt: Date.now() };
    view.send("shell.started", { info: { ...run, type: "shell", status: "running" } });
    view.send("shell.exited", { id, sessionID, status: "exited", exitCode });
  };
  view.show({ sessionID: "ses_other" });
  await expect.poll(() => document.querySelector(".thread-message")).toBeNull();
  end("sh_1", SESSION, 1);
  end("sh_2", SESSION, 0, next);
  end("sh_3", "ses_third", 2);
  await expect.poll(() => view.runtime.store.get().instances[DIRECTORY]?.shellNotices["ses_third"]).toBeDefined();
  await frames(5);
  const notice = page.getByTestId("task-notice");
  expect(notice.query()).toBeNull();
  view.show();
  await frames(5);
  const told = "Task failed (1): TOKEN=[REDACTED] npm run build";
  const isTold = () => notice.query()?.textContent?.includes(told) ?? false;
  await expect.poll(isTold).toBe(next === "npm test");
});

test.each(["code", "doc"] as const)("a plan can be read after it was answered, in %s mode", async (mode) => {
  const question = prompt("Plan it");
  const plan = tool("plan_exit", { questions: [{ question: "Begin?", detail: "- [ ] Dredge the harbour" }] });
  const { transcript } = await openThread({ entries: [question, reply(question, [plan, "Dredged."])] }, { mode });
  await page.getByTestId("turn-activity-toggle").click();
  await page.getByRole("button", { name: "Plan completed" }).click();
  await expect.poll(() => transcript.textContent).toContain("Dredge the harbour");
  expect(transcript.textContent).not.toContain("questions");
});
