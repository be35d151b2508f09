import { expect, onTestFinished, test } from "vitest";
import { DIRECTORY, testRuntime, testSession } from "../../../test/runtime";
import { setCurrentWorkspace } from "../../runtime/workspace/currentWorkspace";
import { getSessionCatalogLoader } from "../../session/lists/catalogue";
import { startSessionKeeper } from "./sessionKeeper";
import { createSessionNavigation } from "./sessionNavigation";
import { createShellContext } from "./shellContext";
import { createShellPage } from "./shellPage";

test("after a long failure the conversation comes back together with the sidebar's list", async () => {
  const { page, runtime } = testRuntime([{ get: "/session", status: 500, reply: {} }]);
  setCurrentWorkspace(DIRECTORY, false);
  const context = createShellContext({
    page: createShellPage(),
    directory: DIRECTORY,
    runtime,
    changes: runtime.store,
    changeDirectory: async () => true,
    cancelSwitch: () => {},
    bridge: undefined,
    storage: page.storage,
    timers: page.clock,
    hash: `#/p/${encodeURIComponent(DIRECTORY)}/t/ses_1`,
  });
  onTestFinished(startSessionKeeper(context, createSessionNavigation(context)));
  const catalog = getSessionCatalogLoader(runtime);
  onTestFinished(catalog.activate());
  catalog.setDirectories([DIRECTORY]);
  runtime.actions.hydrateInstance(DIRECTORY).catch(() => {});
  void catalog.ensureLoaded();
  for (let tries = 0; tries < 6; tries += 1) await page.clock.advance(30_000);

  page.engine.answer({ get: "/session", reply: [testSession("ses_1")] });
  void catalog.ensureLoaded([DIRECTORY], true);
  await page.clock.advance(500);
  expect(runtime.store.get().instances[DIRECTORY]?.hydration).toBe("ready");
});
