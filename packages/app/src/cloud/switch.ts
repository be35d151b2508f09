/**
 * Cloud tasks are switched off in this release: no control or view of them is mounted, and the pages ask nothing of the
 * service. The rest of the application meets this folder through `slots.ts`.
 *
 * Two more places stand against it: `engineCloudApi` (`model/client.ts`) refuses every call, until the engine has the
 * routes, and the host keeps the skill and the tool of a retrieval from the engine (`engine-environment.ts`).
 */
export const CLOUD_TASKS_ENABLED: boolean = false;
