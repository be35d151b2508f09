import { expect, test } from "vitest";
import { DIRECTORY, testMessage, testRuntime, testSession } from "../../../test/runtime";

const IDS = ["ses_1", "ses_2", "ses_3", "ses_4", "ses_5", "ses_6", "ses_7"] as const;
const [WORKING, ...OTHERS] = IDS;

async function setUp(statuses: object = {}) {
  const { runtime, page, send } = testRuntime([
    { get: "/session", reply: [...IDS.map((id) => testSession(id)), testSession("ses_child", { parentID: WORKING })] },
    { get: "/session/status", reply: statuses },
    ...[...IDS, "ses_child"].map((id) => ({
      get: `/session/${id}/message/page`,
      reply: { messages: [testMessage(id, `msg_${id}`, 1)], hasMore: false, nextCursor: null },
    })),
  ]);
  const load = runtime.actions.hydrateInstance(DIRECTORY);
  await page.clock.advance(100);
  await load;
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  const open = async (...ids: readonly string[]) => {
    for (const id of ids) await Promise.all([runtime.actions.hydrateSession(DIRECTORY, id), page.clock.advance(0)]);
  };
  const report = async (sessionID: string, type: "busy" | "idle") => {
    send("session.status", { sessionID, status: { type } });
    await page.clock.advance(100);
  };
  return { runtime, page, open, report, held: () => Object.keys(instance.hydrated).sort(), instance, send };
}

test("a conversation at work stays, however many others are opened; once it rests it goes like any other", async () => {
  const { open, report, held } = await setUp();
  await open(WORKING);
  await report(WORKING, "busy");
  await open(...OTHERS);
  expect(held()).toEqual([WORKING, "ses_3", "ses_4", "ses_5", "ses_6", "ses_7"]);
  await report(WORKING, "idle");
  await open("ses_2");
  expect(held()).toEqual([WORKING, "ses_2", "ses_5", "ses_6", "ses_7"]);
  await open("ses_3", "ses_4", "ses_5", "ses_6", "ses_7");
  expect(held()).not.toContain(WORKING);
});

test("a conversation that is seen at work is loaded before its turn ends; those of subagents aren't", async () => {
  const started = await setUp({ ses_2: { type: "busy" }, ses_child: { type: "busy" } });
  expect(started.held()).toEqual(["ses_2"]);
  await started.report("ses_3", "busy");
  await started.report("ses_child", "busy");
  expect(started.held()).toEqual(["ses_2", "ses_3"]);
});

test("late and repeated events give a deleted conversation no records again", async () => {
  const { runtime, report, send, page, instance } = await setUp();
  const info = testSession("ses_2");
  send("session.deleted", { info });
  await page.clock.advance(100);
  page.engine.answer({ get: "/session", reply: [] });
  await Promise.all([runtime.actions.refreshSessions(DIRECTORY), page.clock.advance(100)]);
  send("session.created", { info });
  send("session.updated", { info });
  await report("ses_2", "busy");
  expect(instance).toMatchObject({ sessions: [], statuses: {} });
});
