import { expect, onTestFinished, test } from "vitest";
import type { EngineAnswer } from "../../../test/engine";
import { DIRECTORY, testRuntime, testSession } from "../../../test/runtime";
import { writeComposerDraft } from "../../composer/drafts/composerDraft";
import { setCurrentWorkspace } from "../../runtime/workspace/currentWorkspace";
import { getSessionCatalogLoader } from "../../session/lists/catalogue";
import { rememberWorkspaceSession } from "../../state/viewMemory";
import { startSessionKeeper } from "./sessionKeeper";
import { createSessionNavigation } from "./sessionNavigation";
import { createShellContext } from "./shellContext";
import { createShellPage } from "./shellPage";

function startKeeper(answers: readonly EngineAnswer[], session = "") {
  const { page, runtime } = testRuntime(answers);
  setCurrentWorkspace(DIRECTORY, false);
  rememberWorkspaceSession(DIRECTORY, null); // the page has just been loaded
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
    hash: `#/p/${encodeURIComponent(DIRECTORY)}${session}`,
  });
  onTestFinished(startSessionKeeper(context, createSessionNavigation(context)));
  return { page, runtime, context };
}

const picture = { id: "1798450124803-ya1p61", name: "a.png", mime: "image/png", url: "data:image/png;base64,AA==" };

test.each([
  ["nothing", "", [], "ses_1"],
  ["words", "Half a prom", [], null],
  ["a picture", "", [picture], null],
])("when the page comes back to a new conversation with %s", async (_, text, files, shown) => {
  const { runtime, context } = startKeeper([{ get: "/session", reply: [testSession("ses_1")] }]);
  writeComposerDraft(DIRECTORY, "", text, files);
  await runtime.actions.hydrateInstance(DIRECTORY);
  await expect.poll(() => runtime.store.get().instances[DIRECTORY]?.hydration).toBe("ready");
  expect(context.state.getSnapshot().selectedSessionID).toBe(shown);
});

test("after a long failure the conversation comes back together with the sidebar's list", async () => {
  const { page, runtime } = startKeeper([{ get: "/session", status: 500, reply: {} }], "/t/ses_1");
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
