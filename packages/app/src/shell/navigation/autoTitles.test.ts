import type { SessionInfo } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { DIRECTORY, testMessage, testRuntime, testSession } from "../../../test/runtime";
import { startAutoTitles } from "./autoTitles";
import { createShellContext } from "./shellContext";
import { createShellPage } from "./shellPage";

test("each conversation is named once its first prompt is answered, also when the user has gone on to another", async () => {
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
  stop();
  expect(named.sort()).toEqual(["Survey ses_a", "Survey ses_b"]);
});
