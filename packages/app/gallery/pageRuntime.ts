import type { EngineActions, EngineRuntime } from "../src/runtime/core/engineRuntime";
import { registerRevisionTracker } from "../src/runtime/core/services";
import { createUltraModeStore } from "../src/runtime/session-clients/ultraStore";
import { createEngineStore } from "../src/runtime/store/createEngineStore";
import { createObservableState } from "../src/runtime/store/observableState";
import { createEngineClient } from "../src/runtime/wire/engineClient";
import { createEngineTransport } from "../src/runtime/wire/transport";
import { createIdleWorkflowController, IDLE_SERVICES } from "../test/idleServices";

export interface PageRuntimeOptions {
  /** Replies by path; every other request gets null. */
  readonly answers?: Readonly<Record<string, unknown>>;
  readonly fill?: (store: ReturnType<typeof createEngineStore>) => void;
  readonly actions?: Partial<EngineActions>;
}

/** A runtime whose engine is made up by a gallery page. */
export function pageRuntime({ answers = {}, fill, actions }: PageRuntimeOptions): EngineRuntime {
  const transport = createEngineTransport("http://127.0.0.1:1");
  transport.fetch = async (input) => Response.json(answers[new URL(input).pathname] ?? null);
  const api = createEngineClient(transport);
  const engineStore = createEngineStore(api, { loadSession: async () => {}, isSelected: () => false });
  fill?.(engineStore);
  const nothing = async () => {};
  const runtime: EngineRuntime = {
    transport,
    api,
    ultra: createUltraModeStore(transport),
    workflows: createIdleWorkflowController(),
    store: engineStore.store,
    sseState: createObservableState({ state: "connected" }),
    actions: {
      ...engineStore,
      hydrateVisibleHistory: nothing,
      selectSessionHistory: () => {},
      cancelSessionHistory: () => {},
      loadOlderSessionMessages: nothing,
      loadAllSessionMessages: nothing,
      resync: nothing,
      resyncAll: nothing,
      refreshSessionDiagnostic: nothing,
      ...actions,
    },
    dispose: () => {},
  };
  registerRevisionTracker(runtime, IDLE_SERVICES.revisions.createSessionRevisionTracker());
  return runtime;
}
