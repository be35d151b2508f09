import type { DelegationPreferences } from "@ostrel/protocol/delegation";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { createThreadWorld, DIRECTORY, prompt, SESSION } from "../../../test/thread";
import { setLocale } from "../../i18n/translate";
import { getModelInventoryCoordinator } from "../../runtime/account/modelInventory";
import { sendQueue } from "../../state/sendQueue";
import { saveDelegationPreferences } from "../../state/settings";
import { Composer } from "../Composer";
import { readComposerPrefs, writeComposerPrefs } from "../rules/preferences";

async function show() {
  setLocale("en");
  const model = { id: "m", capabilities: { output: { text: true } }, limit: { context: 100, output: 50 } };
  const models: Record<string, object> = { m: { ...model, variants: { high: {} } }, n: { ...model, id: "n" } };
  const { runtime, engine, wrap, dispose } = createThreadWorld({
    entries: [prompt("Begin")],
    answers: [
      { get: "/provider", reply: { connected: ["p"], default: { p: "m" }, all: [{ id: "p", models }] } },
      { get: "/session/*/auto-mode", reply: { active: false, optIn: true, trust: false, trustOptIn: false } },
      { get: "/command", reply: [{ name: "review" }] },
      {
        get: "/global/health",
        reply: { healthy: true, version: "1", capabilities: { delegationPreferences: { schemaVersion: 1 } } },
      },
      { post: "/session/*/command", reply: {} },
    ],
  });
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
    dispose();
    sendQueue.reset();
  });
  await runtime.actions.hydrate(DIRECTORY, SESSION);
  const readModels = () =>
    getModelInventoryCoordinator(runtime).refreshProviders(DIRECTORY, { anew: true, auth: true });
  await readModels();
  root.render(wrap(<Composer sessionID={SESSION} />));
  const find = (id: string) => place.querySelector<HTMLElement>(`[data-testid="${id}"]`);
  await expect.poll(() => find("composer-run-mode-trigger")?.dataset["permissionPhase"]).toBe("ready");
  const field = find("composer-input");
  const commands = () =>
    engine.requests.flatMap(({ method, path, body }) => (method === "POST" && path.endsWith("/command") ? [body] : []));

  field?.focus();
  return { find, field, commands, models, readModels };
}

test("a command doesn't overtake the prompts that wait, unless the user has stopped them", async () => {
  const { find, field, commands } = await show();
  await userEvent.keyboard("Rename it{Enter}");
  await expect.poll(() => sendQueue.getSnapshot()).toHaveLength(1);
  await userEvent.keyboard("/review all of it{Enter}");
  await expect.poll(() => find("send-error")?.textContent).toContain("queue is not finished");
  expect([field?.textContent, commands()]).toEqual(["/review all of it", []]);

  sendQueue.pauseSession(DIRECTORY, SESSION);
  await userEvent.keyboard(", please{Enter}");
  await expect.poll(commands).toMatchObject([{ command: "review", arguments: "all of it, please" }]);
});

test("settings for subagents go along with the default model where none was chosen", async () => {
  const delegationPreferences: DelegationPreferences = {
    version: 1,
    task: { defaults: { reasoning: { mode: "fixed", variant: "high" } } },
  };
  saveDelegationPreferences(delegationPreferences);
  onTestFinished(() => localStorage.clear());
  const { commands } = await show();
  await userEvent.keyboard("/review all of it{Enter}");
  await expect.poll(commands).toMatchObject([{ model: "p/m", delegationPreferences }]);
  await userEvent.keyboard("Rename it{Enter}");
  const request = { model: { providerID: "p", modelID: "m" }, delegationPreferences };
  await expect.poll(() => sendQueue.getSnapshot()).toMatchObject([{ request }]);
});

test("a model without the chosen effort takes prompts, also where subagents are set up", async () => {
  saveDelegationPreferences({ version: 1, task: { defaults: { model: { mode: "parent" } } } });
  onTestFinished(() => localStorage.clear());
  const { find } = await show();
  find("pill-model")?.click();
  await userEvent.click(page.getByTestId("composer-variant-option-0"));
  await userEvent.click(page.getByRole("button", { name: /\bn\b/ }).first());
  await userEvent.keyboard("{Escape}");
  find("composer-input")?.focus();
  await userEvent.keyboard("Rename it{Enter}");
  const request = { model: { providerID: "p", modelID: "n" } };
  await expect.poll(() => sendQueue.getSnapshot()).toMatchObject([{ request }]);
});

test("a model that is gone for a while is the chosen one again when it is back", async () => {
  writeComposerPrefs(SESSION, { model: "p/n" });
  onTestFinished(() => localStorage.clear());
  const { find, models, readModels } = await show();
  const { n } = models;
  const shown = () => find("pill-model")?.textContent;
  await expect.poll(shown).toMatch(/^n\b/);
  delete models["n"];
  await readModels();
  await expect.poll(shown).toMatch(/^m\b/);
  // Another choice is stored together with the model.
  find("composer-run-mode-trigger")?.click();
  await userEvent.click(page.getByTestId("composer-plan-auto-toggle"));
  await expect.poll(() => readComposerPrefs(SESSION)).toMatchObject({ model: "p/n", planAutoApproval: true });
  expect(readComposerPrefs("").model).toBe("p/n");
  Object.assign(models, { n });
  await readModels();
  await expect.poll(shown).toMatch(/^n\b/);
});
