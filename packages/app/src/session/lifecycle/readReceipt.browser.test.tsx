import type { MessageEntry, MessageInfo } from "@ostrel/protocol/engine";
import { useRef } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { createThreadWorld, DIRECTORY, prompt, reply, SESSION } from "../../../test/thread";
import { startAttentionFeed } from "./attention";
import { getAttentionStore } from "./attentionStore";
import { useSessionRevisions } from "./hooks";
import { renderedOutcomeMarker, useOutcomeReadReceipt } from "./readReceipt";

const asked = prompt("Go");
const answer = reply(asked, ["Done."], { finish: "" });
const picture = reply(asked, [(key) => ({ ...key, type: "file", mime: "image/png", url: "data:," })], { finish: "" });
const empty = reply(asked, []).info;
const finished = ({ info: { id } }: MessageEntry) => ({ ...empty, id });
/** What became of a task, for the agent only. */
const note = prompt("");

/** A prompt and an answer below the fold of a small conversation. */
function Conversation({ entry, isStale }: { readonly entry: MessageEntry; readonly isStale: boolean }) {
  const ref = useRef<HTMLDivElement>(null);
  const revisions = useSessionRevisions(DIRECTORY, SESSION);
  useOutcomeReadReceipt(ref, DIRECTORY, SESSION, true);
  const { id } = entry.info;
  const marker = renderedOutcomeMarker(finished(entry), isStale ? "old" : revisions.message(id));
  const row = { className: "thread-message", "data-source-message-ids": id, "data-message-id": id };
  return (
    <div ref={ref} data-testid="view" style={{ height: 100, overflow: "auto" }}>
      <div style={{ height: 400 }} />
      <div {...row} data-rendered-session-outcomes={JSON.stringify([marker])}>
        {entry === answer ? <p className="prose">Done.</p> : <p>Go</p>}
      </div>
    </div>
  );
}

async function open(entries: readonly MessageEntry[]) {
  // The outcomes of the last test have the same names, and were read.
  localStorage.clear();
  const world = createThreadWorld({ entries, busy: true });
  const { runtime } = world;
  await runtime.actions.hydrateInstance(DIRECTORY);
  await runtime.actions.hydrateSession(DIRECTORY, SESSION);
  const attention = getAttentionStore(runtime);
  if (!attention) throw new Error("no storage");
  const stopFeed = startAttentionFeed(runtime, attention);
  const place = document.createElement("div");
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
    stopFeed();
    world.dispose();
  });
  // The page of a test has no focus by itself.
  window.focus();
  await expect.poll(() => document.hasFocus()).toBe(true);
  return {
    unread: () => attention.getSnapshot().size,
    show: (entry: MessageEntry, isStale = false) =>
      root.render(world.wrap(<Conversation entry={entry} isStale={isStale} />)),
    end(last: readonly MessageInfo[]) {
      for (const info of last) world.send("message.updated", { info: { ...info } });
      world.send("session.status", { sessionID: SESSION, status: { type: "idle" } });
    },
  };
}

const view = () => document.querySelector('[data-testid="view"]');
const settle = () => new Promise((resolve) => setTimeout(resolve, 100));

test("a turn without a word is read when its end can be seen", async () => {
  const { unread, show, end } = await open([asked]);
  show(asked);
  end([empty]);
  await expect.poll(unread).toBe(1);
  await settle();
  expect(unread()).toBe(1);
  view()?.scrollTo(0, 1000);
  await expect.poll(unread).toBe(0);
});

test.each([
  ["the turn's last reply", [asked, answer], [finished(answer)]],
  ["a picture", [asked, picture], [finished(picture)]],
  [
    "one with calls, and an empty reply after it",
    [asked, answer],
    [{ ...finished(answer), finish: "tool-calls" as const }, empty],
  ],
  ["one with an empty reply to a note after it", [asked, answer, note], [finished(answer), reply(note, []).info]],
])("an outcome is read when the end of its answer can be seen as it is now: %s", async (_, entries, last) => {
  const { unread, show, end } = await open(entries);
  const [, entry = answer] = entries;
  show(entry, true);
  end(last);
  await expect.poll(unread).toBe(1);

  view()?.scrollTo(0, 1000);
  await settle();
  expect(unread()).toBe(1);
  view()?.scrollTo(0, 0);
  show(entry);
  await settle();
  expect(unread()).toBe(1);
  view()?.scrollTo(0, 1000);
  await expect.poll(unread).toBe(0);
});
