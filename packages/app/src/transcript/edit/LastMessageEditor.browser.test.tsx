import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { page } from "vitest/browser";
import { createThreadWorld, DIRECTORY, prompt, reply, SESSION } from "../../../test/thread";
import { resetAuthStatus, storeAuthStatus } from "../../runtime/account/authStatus";
import { EditButton } from "./LastMessageEditor";

test("the last prompt can be edited as soon as the sign-in is read", async () => {
  const asked = prompt("Measure the tide");
  const models = { connected: ["p"], default: { p: "m" }, all: [{ id: "p", models: { m: { id: "m" } } }] };
  const { runtime, wrap, dispose } = createThreadWorld({
    entries: [asked, reply(asked, ["0.4 m"])],
    answers: [{ get: "/provider", reply: models }],
  });
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  onTestFinished(() => {
    root.unmount();
    host.remove();
    dispose();
    resetAuthStatus();
  });
  await runtime.actions.hydrateInstance(DIRECTORY);
  await runtime.actions.hydrateSession(DIRECTORY, SESSION);
  await expect.poll(() => runtime.sseState.get().state).toBe("connected");
  const place = { runtime, directory: DIRECTORY, sessionID: SESSION, messageID: asked.info.id, childTasks: () => [] };
  root.render(wrap(<EditButton place={place} onOpen={() => {}} />));
  const button = page.getByTestId("last-message-edit");
  // Whatever else the store gets would draw the button anew, too.
  const isAtRest = async () => {
    const { version } = runtime.store;
    await new Promise((resolve) => setTimeout(resolve, 200));
    return version === runtime.store.version;
  };
  await expect.element(button).toBeDisabled();
  await expect.poll(isAtRest).toBe(true);
  storeAuthStatus(DIRECTORY, { status: "ready" });
  await expect.element(button).toBeEnabled();
});
