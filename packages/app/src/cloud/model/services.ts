import { createContext, useContext, useEffect } from "react";
import { useRuntime } from "../../runtime/provider/hooks";
import { useStoreValue } from "../../ui/hooks";
import { type EngineCloudApi, engineCloudApi, openCloudTraceStream, performCloudOperation } from "./client";
import { type CloudTaskStoreState, heldCloudTasks } from "./heldTasks";
import { type CloudTaskStore, createCloudTaskStore } from "./taskStore";

/** What the cloud views work with. */
export interface CloudServices {
  /** Through the engine. */
  readonly api: EngineCloudApi;
  /** Through the host. */
  readonly operate: typeof performCloudOperation;
  readonly stream: typeof openCloudTraceStream;
  readonly store: CloudTaskStore;
}

/** The page's one store. */
const cloudTaskStore = createCloudTaskStore({ state: heldCloudTasks });

export const cloudServices: CloudServices = {
  api: engineCloudApi,
  operate: performCloudOperation,
  stream: openCloudTraceStream,
  store: cloudTaskStore,
};

const CloudServicesContext = createContext(cloudServices);
export const CloudServicesProvider = CloudServicesContext.Provider;
export const useCloudServices = (): CloudServices => useContext(CloudServicesContext);

export function useCloudTasks(): CloudTaskStoreState {
  const { store } = useCloudServices();
  return useStoreValue(store);
}

/** `useCloudTasks`, while the store also keeps the workspace's tasks up to date. */
export function useAttachedCloudTasks(directory: string): CloudTaskStoreState {
  const { store } = useCloudServices();
  const { transport } = useRuntime();
  useEffect(() => store.attach(transport, directory), [store, transport, directory]);
  return useCloudTasks();
}
