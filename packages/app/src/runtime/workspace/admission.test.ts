import { expect, test } from "vitest";
import type { EngineAnswer } from "../../../test/engine";
import { DIRECTORY, testRuntime } from "../../../test/runtime";
import { storeAuthStatus } from "../account/authStatus";
import {
  admitWorkspace,
  disposeWorkspaceAdmission,
  getActiveWorkspaceAdmission,
  isWorkspaceAdmissionValid,
  prepareWorkspaceAdmission,
} from "./admission";

async function setUp(...answers: EngineAnswer[]) {
  const { runtime, page } = testRuntime(answers);
  await page.clock.advance(0);
  const prepare = (directory = DIRECTORY, signal = new AbortController().signal) =>
    prepareWorkspaceAdmission(runtime, directory, signal, { reuse: true, timers: page.clock });
  const reads = () => page.engine.requests.filter(({ path }) => path === "/auth/status" || path === "/provider").length;
  return { runtime, page, prepare, reads };
}

test("a workspace that was ready is taken for ready, until the account changes or the connection breaks", async () => {
  const { runtime, page, prepare, reads } = await setUp();
  const proof = await prepare();
  expect(isWorkspaceAdmissionValid(runtime, DIRECTORY, proof)).toBe(true);
  expect(isWorkspaceAdmissionValid(runtime, "/other", proof)).toBe(false);
  expect(admitWorkspace(runtime, proof)).toBe(true);
  expect(getActiveWorkspaceAdmission(runtime, DIRECTORY)).toBe(proof);

  expect(admitWorkspace(runtime, await prepare())).toBe(true);
  expect(reads()).toBe(2);
  storeAuthStatus(DIRECTORY, { status: "expired" });
  expect(getActiveWorkspaceAdmission(runtime, DIRECTORY)).toBeUndefined();
  admitWorkspace(runtime, await prepare());
  expect(reads()).toBe(4);
  runtime.sseState.update((box) => {
    box.state = "reconnecting";
  });
  runtime.sseState.update((box) => {
    box.state = "connected";
  });
  await prepare();
  expect(reads()).toBe(6);
  disposeWorkspaceAdmission(runtime);
  await page.clock.advance(0);
  expect(page.clock.pending).toBe(0);
});

test.each<[string, EngineAnswer, object]>([
  ["signed out", { get: "/auth/status", reply: { status: "expired" } }, { kind: "auth", auth: { status: "expired" } }],
  ["without models", { get: "/provider", reply: { connected: [], default: {}, all: [] } }, { kind: "models" }],
  ["whose engine refuses", { get: "/auth/status", status: 500 }, { kind: "auth", auth: undefined }],
])("a workspace %s", async (_name, answer, expected) => {
  const { prepare } = await setUp(answer);
  await expect(prepare()).rejects.toMatchObject(expected);
});

test("only the last preparation counts, and each ends in time", async () => {
  const { page, prepare } = await setUp({ get: "/auth/status", delayMs: 1_000_000 });
  const first = expect(prepare("/a")).rejects.toMatchObject({ kind: "superseded" });
  const abort = new AbortController();
  const second = expect(prepare("/b", abort.signal)).rejects.toMatchObject({ kind: "cancelled" });
  await first;
  abort.abort();
  await second;
  const third = expect(prepare("/c")).rejects.toMatchObject({ kind: "timeout" });
  await page.clock.advance(30_000);
  await third;
});
