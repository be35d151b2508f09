import type { EngineActions, EngineRuntime } from "../src/runtime/core/engineRuntime";
import { createSessionRevisionTracker, registerRevisionTracker } from "../src/runtime/revision/revisionTracker";
import { createUltraModeStore } from "../src/runtime/session-clients/ultraStore";
import { createEngineStore } from "../src/runtime/store/createEngineStore";
import { createObservableState } from "../src/runtime/store/observableState";
import { createEngineClient, type EngineClient } from "../src/runtime/wire/engineClient";
import { createEngineTransport, wrapFetch } from "../src/runtime/wire/transport";
import { createIdleWorkflowController } from "../test/idleWorkflows";

export interface PageRuntimeOptions {
  /** Replies by path; every other request gets null. A function gets the address. */
  readonly answers?: Readonly<Record<string, unknown>>;
  readonly api?: Partial<EngineClient>;
  readonly fill?: (store: ReturnType<typeof createEngineStore>) => void;
  readonly actions?: Partial<EngineActions>;
}

/** A runtime whose engine is made up by a gallery page. */
export function pageRuntime({ answers = {}, api: routes, fill, actions }: PageRuntimeOptions): EngineRuntime {
  const transport = wrapFetch(createEngineTransport("http://127.0.0.1:1"), () => async (input) => {
    const url = new URL(input);
    const answer = answers[url.pathname] ?? null;
    return Response.json(typeof answer === "function" ? answer(url) : answer);
  });
  const api = { ...createEngineClient(transport), ...routes };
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
  registerRevisionTracker(runtime, createSessionRevisionTracker());
  return runtime;
}
