import { isPlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import { parseDirectory } from "../util/paths";
import { KnowledgeError } from "./knowledge-error";

/** Reads by views and at the beginning of each prompt: they may run beside any other request. */
const FREE_ACTIONS = new Set<unknown>(["account-summary", "publication-status", "session-status"]);
/** Steps of the send path: each conversation has its own, so that no prompt waits for another one's. */
const SEND_ACTIONS = new Set<unknown>(["session-link", "prepare-context"]);

interface Running {
  readonly kind: string;
  readonly controller: AbortController;
}

/** Requests of one kind exclude each other in a window. */
function kindOf(input: unknown): string | undefined {
  const { action, sessionID } = isPlainRecord(input) ? input : {};
  if (FREE_ACTIONS.has(action)) return undefined;
  return SEND_ACTIONS.has(action) ? `${stringOrEmpty(action)} ${stringOrEmpty(sessionID)}` : "settings";
}

/** What runs for the pages, so that it can be refused, cancelled and dropped per window. */
export function createKnowledgeRequestRegistry() {
  const running = new Map<number, Set<Running>>();
  const end = (pageId: number, ends: (request: Running) => boolean) => {
    for (const request of running.get(pageId) ?? []) if (ends(request)) request.controller.abort();
  };
  const abort = (pageId: number) => end(pageId, () => true);

  return {
    /** The workspace of the request. Fails if the page expects another one than its window has. */
    directory(_pageId: number, input: unknown, windowDirectory: string): string {
      const expected = isPlainRecord(input) ? input["expectedDirectory"] : undefined;
      if (expected !== undefined && parseDirectory(expected) !== windowDirectory) {
        throw new KnowledgeError("workspace_changed", "工作区已切换，请重试");
      }
      return windowDirectory;
    },
    /** Gives `undefined` while the window already runs a request of this kind. */
    start(pageId: number, input: unknown): AbortController | undefined {
      const requests = running.get(pageId) ?? new Set();
      const kind = kindOf(input);
      if (kind !== undefined && [...requests].some((request) => request.kind === kind)) return undefined;
      const controller = new AbortController();
      running.set(pageId, requests.add({ kind: kind ?? "", controller }));
      return controller;
    },
    finish(pageId: number, controller: AbortController): void {
      const requests = running.get(pageId);
      for (const request of requests ?? []) if (request.controller === controller) requests?.delete(request);
      if (requests?.size === 0) running.delete(pageId);
    },
    abort,
    /** Ends what the page no longer waits for; the requests of prompts go on. */
    cancelSettings: (pageId: number) => end(pageId, ({ kind }) => kind === "settings"),
    release(pageId: number): void {
      abort(pageId);
      running.delete(pageId);
    },
    dispose(): void {
      for (const pageId of [...running.keys()]) abort(pageId);
      running.clear();
    },
  };
}
