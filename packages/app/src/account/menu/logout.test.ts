import { expect, test } from "vitest";
import type { TestEngine } from "../../../test/engine";
import { DIRECTORY, testRuntime, testSession } from "../../../test/runtime";
import { logoutAccount } from "./logout";

const pathsOf = ({ requests }: TestEngine) => requests.flatMap(({ method, path }) => (method === "POST" ? path : []));

test("an engine that has no route for it signs out by a command of the session", async () => {
  const { runtime, page } = testRuntime([{ post: "/session/*/command", reply: {} }]);
  runtime.actions.ensureInstance(DIRECTORY);
  runtime.actions.upsertSession(DIRECTORY, testSession("ses_1"));
  await logoutAccount(runtime, DIRECTORY, "ses_1");
  expect(pathsOf(page.engine)).toEqual(["/auth/logout", "/session/ses_1/command"]);
  await expect(logoutAccount(runtime, DIRECTORY, "ses_other")).rejects.toThrow();
});

test("another sign-out takes the place of one that still runs", async () => {
  const { runtime, page } = testRuntime([{ post: "/auth/logout", reply: {}, delayMs: 5000 }]);
  const first = logoutAccount(runtime, DIRECTORY);
  const failed = expect(first).rejects.toThrow("Logout superseded");
  const second = logoutAccount(runtime, DIRECTORY);
  await page.clock.advance(5000);
  await Promise.all([failed, second]);
});
