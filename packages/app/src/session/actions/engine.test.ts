import { expect, test } from "vitest";
import { testPage } from "../../../test/page";
import { makeReady } from "../../../test/runtime";
import { openTestWindow, startTestWorkspace } from "../../../test/sessionWindow";
import { createMessageID } from "../../util/ids";
import {
  askBtwQuestion,
  clearBtwEntries,
  fetchSessionIfPresent,
  forkSession,
  listBtwEntries,
  listChildSessions,
  listSessionTimeline,
  renameSession,
  summarizeSession,
} from "./capabilityClient";
import { submitGoalCommand } from "./goal";
import { preflightForkFromEngine, verifyForkCopy } from "./verifiedFork";

const { engine, directory } = await startTestWorkspace();

async function openSession(...prompts: readonly string[]) {
  testPage();
  const { runtime } = openTestWindow(engine);
  await runtime.actions.hydrateInstance(directory);
  await makeReady(runtime, directory);
  const { id } = await runtime.actions.createSession(directory);
  const events = await engine.events();
  const image = "data:image/png;base64,iVBORw0KGgo=";
  for (const text of prompts) {
    const from = events.all.length;
    const messageID = createMessageID(Date.now());
    const parts = [
      { type: "text", text } as const,
      { type: "file", mime: "image/png", filename: "a.png", url: image } as const,
    ];
    await runtime.actions.sendPrompt(directory, id, { messageID, parts });
    await events.next("session.idle", (properties) => properties.sessionID === id, from);
  }
  events.close();
  return { runtime, transport: runtime.transport, id };
}

test("a fork is checked against its source", async () => {
  const { runtime, transport, id } = await openSession("read README.md", "think");
  const [first, second] = (await listSessionTimeline(transport, directory, id)).items.toReversed();
  for (const messageID of [undefined, second?.id]) {
    const { target, expected } = await preflightForkFromEngine(runtime, directory, id, messageID);
    const boundary = target.kind === "boundary" ? target.messageID : undefined;
    const fork = await forkSession(transport, directory, id, boundary);
    await verifyForkCopy(runtime, directory, { createdSessionID: fork.id, expected });
    await expect(
      verifyForkCopy(runtime, directory, { createdSessionID: id, expected: `${expected} ` }),
    ).rejects.toThrow(id);
  }
  expect(first?.preview).toContain("README.md");
});

test("the requests about one conversation reach the engine", async () => {
  const { runtime, transport, id } = await openSession("read README.md");
  expect((await renameSession(transport, directory, id, "Mine")).title).toBe("Mine");
  expect((await fetchSessionIfPresent(transport, directory, id))?.title).toBe("Mine");
  expect(await fetchSessionIfPresent(transport, directory, "ses_gone")).toBeUndefined();
  expect(await listChildSessions(transport, directory, id)).toEqual([]);

  const { entry } = await askBtwQuestion(transport, directory, id, "And you?");
  expect(await listBtwEntries(transport, directory, id)).toEqual([entry]);
  expect(await clearBtwEntries(transport, directory, id)).toEqual([]);

  const { goal } = await submitGoalCommand(runtime, directory, id, { objective: "Ship it" });
  expect(goal).toMatchObject({ objective: "Ship it", status: "active" });
  await submitGoalCommand(runtime, directory, id, { action: "clear" });
  await expect.poll(() => runtime.store.get().instances[directory]?.goals[id] ?? null).toBeNull();
  expect(await summarizeSession(transport, directory, id, { providerID: "scripted", modelID: "default" })).toBe(true);
});
