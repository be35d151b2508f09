import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { createThreadWorld, DIRECTORY, prompt, reply, SESSION } from "../../../test/thread";
import { historicalDraftStore } from "../../composer/drafts/draftStore";
import { RevertButton } from "./RevertButton";

test("a conversation that can't be taken back says why", async () => {
  const asked = prompt("Measure the tide");
  const { runtime, wrap, dispose } = createThreadWorld({
    entries: [asked, reply(asked, ["0.4 m"])],
    answers: [{ post: "/session/*/revert", status: 500, reply: { message: "The disk is full" } }],
  });
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  onTestFinished(async () => {
    root.unmount();
    host.remove();
    dispose();
    await historicalDraftStore.remove(DIRECTORY, SESSION);
  });
  await runtime.actions.hydrateInstance(DIRECTORY);
  await runtime.actions.hydrateSession(DIRECTORY, SESSION);
  const place = { runtime, directory: DIRECTORY, sessionID: SESSION, messageID: asked.info.id, childTasks: () => [] };
  const onError = vi.fn();
  root.render(wrap(<RevertButton place={place} onError={onError} onNotice={() => {}} />));
  await page.getByTestId("revert-btn").click();
  await page.getByTestId("revert-yes").click();
  await expect.poll(() => onError.mock.lastCall).toEqual(["The disk is full"]);
});
