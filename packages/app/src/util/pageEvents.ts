/**
 * Requests and notices between views that don't know each other. The owner of an event keeps its detail's type, its
 * sending function and its validator together in one file; this file only lists the names.
 */
export const PAGE_EVENTS = [
  "ostrel:background-task-presentation-changed",
  "ostrel:browser-annotation-draft",
  "ostrel:cloud-compose",
  "ostrel:cloud-composer-ready",
  "ostrel:cloud-open-session",
  "ostrel:composer-file-attachment",
  "ostrel:composer-fill",
  "ostrel:composer-restore-submission",
  "ostrel:composer-snapshot",
  "ostrel:composer-starter",
  "ostrel:composer-starter-draft",
  "ostrel:connect-cloud",
  "ostrel:file-menu-logout",
  "ostrel:file-menu-logout-busy",
  "ostrel:focus-background-task",
  "ostrel:focus-task",
  "ostrel:galaxy-appearance-changed",
  "ostrel:goal-draft-changed",
  "ostrel:historical-draft",
  "ostrel:knowledge-publication-refresh",
  "ostrel:knowledge-reference-draft",
  "ostrel:local-attachment-open-error",
  "ostrel:open-browser",
  "ostrel:open-cloud-task",
  "ostrel:open-detail",
  "ostrel:open-diff",
  "ostrel:open-files",
  "ostrel:open-knowledge-nexil",
  "ostrel:open-knowledge-settings",
  "ostrel:open-local-file-link",
  "ostrel:open-memory",
  "ostrel:open-spec",
  "ostrel:open-subagent",
  "ostrel:open-tasks",
  "ostrel:open-terminal",
  "ostrel:open-todos",
  "ostrel:open-workflow",
  "ostrel:open-workspace-knowledge",
  "ostrel:peer-open-session",
  "ostrel:peer-send-settled",
  "ostrel:prefs-changed",
  "ostrel:project-spec-changed",
  "ostrel:queue-check-delivery",
  "ostrel:retract-changed",
  "ostrel:select-environment",
  "ostrel:session-ownership-changed",
  "ostrel:settings-changed",
  "ostrel:spec-prepare-action",
  "ostrel:spec-submit-action",
  "ostrel:theme-resolved",
  "ostrel:use-knowledge",
  "ostrel:workspace-knowledge-changed",
  "ostrel:workspace-knowledge-picker",
  "ostrel:workspace-send-picker",
] as const;
export type PageEventName = (typeof PAGE_EVENTS)[number];

/**
 * Sends the detail itself, not a copy: a receiver may write its answer into it before this returns. Does nothing
 * outside a page.
 */
export function sendPageEvent(name: PageEventName, detail?: object): void {
  globalThis.window?.dispatchEvent(new CustomEvent(name, { detail }));
}

/** Listens until the returned function is called. The detail may be anything: check it. */
export function onPageEvent(name: PageEventName, handle: (detail: unknown) => void): () => void {
  const page = globalThis.window;
  if (!page) return () => {};
  const listener = (event: Event) => handle(event instanceof CustomEvent ? event.detail : undefined);
  page.addEventListener(name, listener);
  return () => page.removeEventListener(name, listener);
}
