import { expect, onTestFinished, test } from "vitest";
import { createThreadWorld, DIRECTORY, prompt, reply, SESSION, sessionRecord } from "../../../test/thread";
import { historicalDraftStore } from "../../composer/drafts/draftStore";
import { sendQueue } from "../../state/sendQueue";
import { revertToPrompt } from "./takeBack";

const first = prompt("Measure the tide");
const reverted = { ...sessionRecord(SESSION), revert: { messageID: first.info.id } };

test.each([
  ["is taken back", { reply: reverted }, false, true],
  ["may have been taken back", { cut: "before" as const }, false, true],
  ["stays as it was", { status: 500, reply: {} }, false, false],
  ["stays as it was, and the user had stopped it", { status: 500, reply: {} }, true, true],
])("a prompt waits for the user when its conversation %s", async (_, answer, wasStopped, waits) => {
  const world = createThreadWorld({
    entries: [first, reply(first, ["0.4 m"])],
    answers: [{ post: "/session/*/revert", ...answer }],
  });
  onTestFinished(async () => {
    sendQueue.reset();
    world.dispose();
    await historicalDraftStore.remove(DIRECTORY, SESSION);
  });
  const { runtime } = world;
  await runtime.actions.hydrateInstance(DIRECTORY);
  await runtime.actions.hydrateSession(DIRECTORY, SESSION);
  sendQueue.enqueue({ directory: DIRECTORY, sessionID: SESSION, text: "Write it down", request: { parts: [] } });
  if (wasStopped) sendQueue.pauseSession(DIRECTORY, SESSION);
  const place = { runtime, directory: DIRECTORY, sessionID: SESSION, messageID: first.info.id, childTasks: () => [] };
  await revertToPrompt(place).catch(() => {});
  expect(sendQueue.isSessionPaused(DIRECTORY, SESSION)).toBe(waits);
});
