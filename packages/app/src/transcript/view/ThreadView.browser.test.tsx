import type { MessageEntry } from "@ostrel/protocol/engine";
import { createRef } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import "../../ui/tokens.css";
import "../../ui/base.css";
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
  words,
} from "../../../test/thread";
import { readComposerDraft } from "../../composer/drafts/composerDraft";
import { setLocale } from "../../i18n/translate";
import { ThreadView, type ThreadViewHandle, type ThreadViewProps } from "./ThreadView";

// The view is about what stands above it.
vi.mock("../../composer/Composer", () => ({ Composer: () => <textarea aria-label="composer" /> }));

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
  place.style.cssText = "position:fixed;inset:0;width:760px;height:600px";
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
  await vi.waitFor(() => expect(place.querySelector(".thread-message")).not.toBeNull());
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

test("one turn of the wheel lets go, and what the reader sees stays in place", async () => {
  const { entries, part } = streaming();
  const view = await openThread({ entries, busy: true });
  const { transcript } = view;
  await userEvent.wheel(transcript, { delta: { y: -240 } });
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

test("the button leads back to the newest words", async () => {
  const view = await openThread({ entries: longConversation(900) });
  const { transcript } = view;
  await userEvent.wheel(transcript, { delta: { y: -9000 } });
  await frames(8);
  const jump = await vi.waitFor(() => {
    const button = transcript.querySelector<HTMLElement>('[data-testid="jump-latest"]');
    if (!button) throw new Error("No button");
    return button;
  });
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
  });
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

test("a conversation comes back where the reader left it", async () => {
  const view = await openThread({ entries: longConversation(600) });
  await userEvent.wheel(view.transcript, { delta: { y: -2900 } });
  await frames(12);
  const first = rows(view.transcript).find((row) => topOf(row) >= 1);
  const [id, top] = [first?.dataset["messageId"], topOf(first)];
  view.hide();
  await frames(2);
  view.show();
  await vi.waitFor(() => expect(view.transcript.querySelector(".thread-message")).not.toBeNull());
  await frames(4);
  const again = rows(view.transcript).find((row) => row.dataset["messageId"] === id);
  expect(Math.abs(topOf(again) - top)).toBeLessThan(2);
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

test("a row that doesn't change doesn't render", async () => {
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
  const renders = audit["threadRendersBySession"];
  expect(typeof renders === "object" && Number(renders[SESSION])).toBeLessThanOrEqual(32);
});

test("going back to a prompt puts it into the composer, and undoing takes it out again", async () => {
  const entries = longConversation(6);
  const last = entries[3];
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
  expect(prompts()).toBe(2);
  const button = rows(view.transcript)
    .find((row) => row.dataset["messageId"] === last?.info.id)
    ?.querySelector<HTMLElement>('[data-testid="revert-btn"]');
  await userEvent.click(button ?? document.body);
  await userEvent.click(page.getByTestId("revert-yes"));
  await vi.waitFor(() => expect(prompts()).toBe(1), { timeout: 4000 });
  await vi.waitFor(() => expect(readComposerDraft(DIRECTORY, SESSION)).toBe(text));
  await userEvent.click(page.getByTestId("revert-undo"));
  await vi.waitFor(() => expect(prompts()).toBe(2));
  await vi.waitFor(() => expect(readComposerDraft(DIRECTORY, SESSION)).toBe(""));
});
