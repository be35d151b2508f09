import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { type StandIn, startEngine } from "../../../../engine/test/standin";
import { createMessageID } from "../../util/ids";
import { getAuthSnapshot, refreshAuthStatus } from "../account/authStatus";
import { listModelOptions } from "../account/modelOptions";
import { createOstrelRuntime } from "./createOstrelRuntime";
import { IDLE_SERVICES } from "./idleServices";

let engine: StandIn;
let directory: string;

beforeAll(async () => {
  engine = await startEngine();
  directory = await mkdtemp(join(tmpdir(), "ostrel-workspace-"));
  await writeFile(join(directory, "README.md"), "# Hello\n");
});

afterAll(async () => {
  await engine?.stop();
  await rm(directory, { recursive: true, force: true });
});

function connect() {
  const runtime = createOstrelRuntime({
    baseUrl: engine.url,
    password: engine.password,
    localEngine: true,
    workspaceEnabled: () => true,
    isWorkspaceActive: () => true,
    onEvent: () => {},
    onState: () => {},
    storage: undefined,
    services: IDLE_SERVICES,
  });
  onTestFinished(runtime.dispose);
  return runtime;
}

test("from the sign-in status to a streamed answer", async () => {
  const runtime = connect();
  const { actions, api, store } = runtime;
  await refreshAuthStatus(api, directory);
  expect(getAuthSnapshot(directory)?.status).toBe("ready");
  await actions.hydrateInstance(directory);
  await api.getProviders(directory);
  const instance = actions.ensureInstance(directory);
  expect(listModelOptions(instance.providers).length).toBeGreaterThan(0);

  const session = await actions.createSession(directory);
  await actions.hydrateSession(directory, session.id);
  const messageID = createMessageID(Date.now());
  await actions.sendPrompt(directory, session.id, { messageID, parts: [{ type: "text", text: "read README.md" }] });
  const texts = () =>
    (instance.messages[session.id] ?? []).flatMap((message) =>
      (instance.parts[message.id] ?? []).map((part) => (part.type === "text" ? part.text : part.type)),
    );
  await vi.waitFor(() => expect(instance.messages[session.id]?.at(-1)?.finish).toBe("stop"), 10_000);
  expect(instance.messages[session.id]?.[0]?.id).toBe(messageID);
  expect(texts()).toContain("tool");
  await vi.waitFor(() => expect(instance.statuses[session.id]?.type ?? "idle").toBe("idle"));
  expect(store.get().instances[directory]?.sessions.map((each) => each.id)).toContain(session.id);
});
