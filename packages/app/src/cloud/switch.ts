/**
 * Cloud tasks are switched off in this release: no control or view of them is mounted, and the pages ask nothing of the
 * service. The rest of the application meets this folder through `slots.ts`.
 */
export const CLOUD_TASKS_ENABLED: boolean = false;
