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

test.each([
  ["the turn's last reply", [finished]],
  ["one with calls, and an empty reply after it", [{ ...finished, finish: "tool-calls" as const }, empty]],
])("an outcome is read when the end of its answer can be seen as it is now: %s", async (_, last) => {
  // Other tests run beside this one and clear the storage that they all share.
  vi.stubGlobal("localStorage", testStorage());
  const world = createThreadWorld({ entries: [asked, answer], busy: true });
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
  root.render(world.wrap(<Conversation isStale />));
  for (const info of last) world.send("message.updated", { info: { ...info } });
  world.send("session.status", { sessionID: SESSION, status: { type: "idle" } });
  const unread = () => attention.getSnapshot().size;
  await expect.poll(unread).toBe(1);

  const view = () => document.querySelector('[data-testid="view"]');
  // The page of a test has no focus by itself.
  window.focus();
  await expect.poll(() => document.hasFocus()).toBe(true);
  const settle = () => new Promise((resolve) => setTimeout(resolve, 100));
  view()?.scrollTo(0, 1000);
  await settle();
  expect(unread()).toBe(1);
  view()?.scrollTo(0, 0);
  root.render(world.wrap(<Conversation isStale={false} />));
  await settle();
  expect(unread()).toBe(1);
  view()?.scrollTo(0, 1000);
  await expect.poll(unread).toBe(0);
});
