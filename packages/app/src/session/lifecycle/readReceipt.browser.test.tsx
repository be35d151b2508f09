import type { MessageEntry, MessageInfo } from "@ostrel/protocol/engine";
import { useRef } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { testStorage } from "../../../test/storage";
import { createThreadWorld, DIRECTORY, prompt, reply, SESSION } from "../../../test/thread";
import { startAttentionFeed } from "./attention";
import { getAttentionStore } from "./attentionStore";
import { useSessionRevisions } from "./hooks";
import { renderedOutcomeMarker, useOutcomeReadReceipt } from "./readReceipt";

const asked = prompt("Go");
const answer = reply(asked, ["Done."], { finish: "" });
const finished = { ...reply(asked, []).info, id: answer.info.id };
const empty = reply(asked, []).info;
/** What became of a task, for the agent only. */
const note = prompt("");

/** An answer below the fold of a small conversation. */
function Conversation({ isStale }: { readonly isStale: boolean }) {
  const ref = useRef<HTMLDivElement>(null);
  const revisions = useSessionRevisions(DIRECTORY, SESSION);
  useOutcomeReadReceipt(ref, DIRECTORY, SESSION, true);
  const { id } = answer.info;
  const marker = renderedOutcomeMarker(finished, isStale ? "old" : revisions.message(id));
  return (
    <div ref={ref} data-testid="view" style={{ height: 100, overflow: "auto" }}>
      <div style={{ height: 400 }} />
      <div data-rendered-session-outcomes={JSON.stringify([marker])} data-message-id={id}>
        <p className="prose">Done.</p>
      </div>
    </div>
  );
}

async function open(entries: readonly MessageEntry[]) {
  // Other tests run beside this one and clear the storage that they all share.
  vi.stubGlobal("localStorage", testStorage());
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
    vi.unstubAllGlobals();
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
    show: (isStale: boolean) => root.render(world.wrap(<Conversation isStale={isStale} />)),
    end(last: readonly MessageInfo[]) {
      for (const info of last) world.send("message.updated", { info: { ...info } });
      world.send("session.status", { sessionID: SESSION, status: { type: "idle" } });
    },
  };
}

test("a turn without a word is read when its conversation is seen", async () => {
  const { unread, show, end } = await open([asked]);
  end([empty]);
  await expect.poll(unread).toBe(1);
  show(false);
  await expect.poll(unread).toBe(0);
});

const isNoted = ({ parentID }: MessageInfo) => parentID === note.info.id;

test.each([
  ["the turn's last reply", [finished]],
  ["one with calls, and an empty reply after it", [{ ...finished, finish: "tool-calls" as const }, empty]],
  ["one with an empty reply to a note after it", [finished, reply(note, []).info]],
])("an outcome is read when the end of its answer can be seen as it is now: %s", async (_, last) => {
  const { unread, show, end } = await open([asked, answer, ...(last.some(isNoted) ? [note] : [])]);
  show(true);
  end(last);
  await expect.poll(unread).toBe(1);

  const view = () => document.querySelector('[data-testid="view"]');
  const settle = () => new Promise((resolve) => setTimeout(resolve, 100));
  view()?.scrollTo(0, 1000);
  await settle();
  expect(unread()).toBe(1);
  view()?.scrollTo(0, 0);
  show(false);
  await settle();
  expect(unread()).toBe(1);
  view()?.scrollTo(0, 1000);
  await expect.poll(unread).toBe(0);
});
