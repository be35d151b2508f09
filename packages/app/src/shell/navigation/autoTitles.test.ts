import type { SessionInfo } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { DIRECTORY, testMessage, testRuntime, testSession } from "../../../test/runtime";
import { startAutoTitles } from "./autoTitles";
import { giveTitle } from "./sessionActions";
import { createShellContext } from "./shellContext";
import { createShellPage } from "./shellPage";

test("each conversation is named once its first prompt is answered, and after a failure when the user goes elsewhere", async () => {
  const sessions = ["ses_a", "ses_b", "ses_mine"].map((id) =>
    testSession(id, { title: id === "ses_mine" ? "Mine" : "New session" }),
  );
  const history = (id: string) => {
    const prompt = testMessage(id, `msg_${id}`, 1, `Survey ${id}`, "user");
    const { info, parts } = testMessage(id, `msg_${id}_reply`, 2);
    return [prompt, { info: { ...info, parentID: prompt.info.id }, parts }];
  };
  const named: unknown[] = [];
  const { page, runtime } = testRuntime([
    { get: "/session", reply: sessions },
    ...sessions.flatMap((session) => [
      { get: `/session/${session.id}`, reply: session },
      { get: `/session/${session.id}/message`, reply: history(session.id) },
    ]),
    {
      patch: "/session/*",
      reply: ({ path, body }: { path: string; body: Partial<SessionInfo> }) => {
        named.push(body.title);
        if (named.length === 1) throw new Error("The connection is lost");
        return testSession(path.split("/").at(-1) ?? "", body);
      },
    },
  ]);
  await runtime.actions.hydrateInstance(DIRECTORY);
  const context = createShellContext({
    page: createShellPage(),
    directory: DIRECTORY,
    runtime,
    changes: runtime.store,
    changeDirectory: async () => false,
    cancelSwitch: () => {},
    bridge: undefined,
    timers: page.clock,
  });
  const stop = startAutoTitles(context);
  for (const { id } of sessions) await runtime.actions.hydrateSession(DIRECTORY, id);
  await page.clock.advance(2000);
  expect(named).toEqual(["Survey ses_a", "Survey ses_b"]);
  for (const selectedSessionID of ["ses_mine", "ses_b"]) {
    context.patch({ selectedSessionID });
    await page.clock.advance(2000);
  }
  stop();
  expect(named).toEqual(["Survey ses_a", "Survey ses_b", "Survey ses_a"]);
});

test("a late answer to a rename takes back nothing that was changed meanwhile", async () => {
  const session = testSession("ses_a", { title: "New session", autoMode: { active: false, optIn: true } });
  const { page, runtime, send } = testRuntime([
    { get: "/session", reply: [session] },
    { patch: "/session/*", delayMs: 5000, reply: ({ body }: { body: object }) => ({ ...session, ...body }) },
  ]);
  await runtime.actions.hydrateInstance(DIRECTORY);
  const shown = () => {
    const { sessions = [], autoModes } = runtime.store.get().instances[DIRECTORY] ?? {};
    return [sessions[0]?.title, autoModes?.["ses_a"]?.active];
  };
  const naming = giveTitle(runtime, DIRECTORY, "ses_a", "Tides");
  send("session.updated", { info: { ...session, autoMode: { active: true, optIn: true } } });
  await page.clock.advance(5000);
  await naming;
  expect(shown()).toEqual(["Tides", true]);

  const late = giveTitle(runtime, DIRECTORY, "ses_a", "Ebb");
  send("session.updated", { info: { ...session, title: "Flood" } });
  await page.clock.advance(5000);
  await late;
  expect(shown()).toEqual(["Flood", false]);
});
