import { validSessionID } from "@ostrel/protocol/bridge-input";
import type { Sender } from "@ostrel/shell/port";
import { parseDirectory } from "../util/paths";
import type { HostEvents, Invalidation } from "./host-events";

interface WindowBinding {
  readonly directory: string;
  /** The directory is only the start-up default, which nobody chose. */
  readonly bootstrap: boolean;
  readonly session: string | null;
}

/** The workspace and the conversation of each application window, by page id. */
export interface WindowBindings {
  readonly defaultWorkspace: string;
  /** The binding of a page; undefined once its window has closed. */
  get(pageId: number): WindowBinding | undefined;
  /** The workspace of the window whose page sent a request, else the default one. */
  dirForEvent(sender: Pick<Sender, "page" | "window">): string;
  /** A new window. Its records exist before its page loads, so that the page's first requests find them. */
  bind(pageId: number, binding: { readonly directory: string; readonly bootstrap: boolean }): void;
  /** The page chose a workspace. Throws for anything but an absolute directory, and changes nothing then. */
  setDirectory(pageId: number, value: unknown): void;
  /** The user picked a workspace folder in the system's dialog. */
  setPickedDirectory(pageId: number, directory: string): void;
  /** The page shows this conversation, or none (null). */
  setSession(pageId: number, value: unknown): void;
  /** A page that is loaded again after a crash reports its conversation anew; nothing else changes. */
  dropSession(pageId: number): void;
}

export function createWindowBindings(parts: {
  readonly defaultWorkspace: string;
  readonly events: HostEvents;
}): WindowBindings {
  const { defaultWorkspace, events } = parts;
  const bindings = windowRecords<{ directory: string; bootstrap: boolean; session: string | null }>(events, () => ({
    directory: defaultWorkspace,
    bootstrap: false,
    session: null,
  }));
  const changed = (pageId: number, ...ends: Invalidation[]) => events.emit("workspaceChanged", { pageId, ends });

  return {
    defaultWorkspace,
    get: (pageId) => bindings.peek(pageId),
    dirForEvent: ({ page, window }) =>
      (bindings.peek(page.id) ?? (window ? bindings.peek(window.page.id) : undefined))?.directory ?? defaultWorkspace,
    bind(pageId, { directory, bootstrap }) {
      Object.assign(bindings.get(pageId), { directory: parseDirectory(directory), bootstrap, session: null });
    },
    setDirectory(pageId, value) {
      const directory = parseDirectory(value);
      if (directory !== bindings.peek(pageId)?.directory) {
        changed(pageId, "attachment-checks", "context-menus", "read-previews");
      }
      changed(pageId, "knowledge");
      Object.assign(bindings.get(pageId), { directory, bootstrap: false });
    },
    setPickedDirectory(pageId, value) {
      const directory = parseDirectory(value);
      if (directory !== bindings.peek(pageId)?.directory) changed(pageId, "attachment-checks", "read-previews");
      changed(pageId, "knowledge");
      bindings.get(pageId).directory = directory;
    },
    setSession(pageId, value) {
      const bound = bindings.peek(pageId)?.session ?? null;
      // Menus and checks end before the value is checked: the page has moved on in any case.
      if (value === null || value !== bound) changed(pageId, "attachment-checks", "context-menus");
      if (value !== null && !validSessionID(value)) throw new TypeError("invalid active session");
      if (value === null || value !== bound) changed(pageId, "read-previews");
      bindings.get(pageId).session = value;
    },
    dropSession(pageId) {
      const binding = bindings.peek(pageId);
      if (binding) binding.session = null;
    },
  };
}

/** One record per page that ends with its window. Each feature keeps what it needs to know of a window in its own. */
export interface WindowRecords<T> {
  /** The page's record, made on first use. */
  get(pageId: number): T;
  peek(pageId: number): T | undefined;
  /** Ends a record early. */
  drop(pageId: number): void;
  entries(): IterableIterator<[number, T]>;
}

export function windowRecords<T>(
  events: Pick<HostEvents, "on">,
  create: (pageId: number) => T,
  end?: (record: T, pageId: number) => void,
): WindowRecords<T> {
  const records = new Map<number, T>();
  const drop = (pageId: number) => {
    const record = records.get(pageId);
    if (record === undefined) return;
    records.delete(pageId);
    end?.(record, pageId);
  };
  events.on("windowForgotten", ({ pageId }) => drop(pageId));
  return {
    get(pageId) {
      const known = records.get(pageId);
      if (known !== undefined) return known;
      const record = create(pageId);
      records.set(pageId, record);
      return record;
    },
    peek: (pageId) => records.get(pageId),
    drop,
    entries: () => records.entries(),
  };
}
