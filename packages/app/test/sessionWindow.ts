/** For tests: a window that is connected to an engine, with all that follows its sessions. */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { EngineEvent } from "@ostrel/protocol/engine";
import { afterAll, onTestFinished } from "vitest";
import { type StandIn, startEngine } from "../../engine/test/standin";
import { createOstrelRuntime, type RuntimeParts } from "../src/connection/createOstrelRuntime";
import type { EngineRuntime } from "../src/runtime/core/engineRuntime";
import { getWorkspaceSessionSummaries } from "../src/session/lifecycle/summaries";
import { installSessionWorkSnapshots } from "../src/session/lifecycle/work";
import { disposeSessionCatalogLoader, routeSessionCatalogEvent } from "../src/session/lists/catalogue";
import { type BackgroundTaskRegistry, createBackgroundTaskRegistry } from "../src/thread/models/tasks/registry";
import { localPageStorage } from "../src/util/storage";
import { TEST_RUNTIME_PARTS } from "./runtimeParts";

export interface TestWindow {
  readonly runtime: EngineRuntime;
  readonly registry: BackgroundTaskRegistry;
}

export function openTestWindow(
  engine: Pick<StandIn, "url" | "password">,
  parts: Partial<RuntimeParts> = {},
): TestWindow {
  const registry = createBackgroundTaskRegistry();
  const onEvent = (event: EngineEvent) => {
    registry.dispatch(event);
    routeSessionCatalogEvent(runtime, event);
    parts.onEvent?.(event);
  };
  const runtime = createOstrelRuntime({
    ...TEST_RUNTIME_PARTS,
    baseUrl: engine.url,
    password: engine.password,
    storage: localPageStorage(),
    ...parts,
    onEvent,
  });
  const summaries = getWorkspaceSessionSummaries(runtime);
  const stopWork = installSessionWorkSnapshots(runtime, registry, () => summaries.refreshAll());
  summaries.bindWork(runtime);
  onTestFinished(() => {
    stopWork();
    disposeSessionCatalogLoader(runtime);
    runtime.dispose();
  });
  return { runtime, registry };
}

/** The stand-in engine with a project in an empty folder, for all tests of a file. */
export async function startTestWorkspace(): Promise<{ readonly engine: StandIn; readonly directory: string }> {
  const engine = await startEngine();
  const directory = await mkdtemp(join(tmpdir(), "ostrel-workspace-"));
  await writeFile(join(directory, "README.md"), "# Hello\n");
  afterAll(async () => {
    await engine.stop();
    await rm(directory, { recursive: true, force: true });
  });
  return { engine, directory };
}
