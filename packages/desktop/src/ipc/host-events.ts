import type { Events, Stop, Window } from "@ostrel/shell/port";

/** What may end when a window changes its workspace or conversation. */
export type Invalidation = "attachment-checks" | "context-menus" | "read-previews" | "knowledge";

/**
 * What happens to windows and pages. A feature that keeps records for a window drops them on these events, so that
 * `windows/` needn't know any feature.
 */
export interface HostEventMap {
  /** A window of any kind was made; sent by `windows/` before its first document loads. */
  windowOpened: { readonly window: Window };
  windowFocused: { readonly window: Window };
  /** An application window has closed, or was given up. Its page is dead: only the id is left. */
  windowForgotten: { readonly window: Window; readonly pageId: number };
  /** The page's main frame started a navigation (`replaced`: to another document), or the page is gone. */
  pageReleased: { readonly pageId: number; readonly replaced: boolean };
  workspaceChanged: { readonly pageId: number; readonly ends: readonly Invalidation[] };
}

export interface HostEvents extends Events<HostEventMap> {
  emit<K extends keyof HostEventMap>(event: K, value: HostEventMap[K]): void;
}

/** Makes the host's one place for these events. A listener that fails doesn't keep the others from hearing. */
export function hostEvents(): HostEvents {
  const listeners: { [K in keyof HostEventMap]: Set<(value: HostEventMap[K]) => void> } = {
    windowOpened: new Set(),
    windowFocused: new Set(),
    windowForgotten: new Set(),
    pageReleased: new Set(),
    workspaceChanged: new Set(),
  };
  return {
    on(event, listener): Stop {
      listeners[event].add(listener);
      return () => listeners[event].delete(listener);
    },
    emit(event, value) {
      for (const listener of [...listeners[event]]) {
        try {
          listener(value);
        } catch (error) {
          console.error(`host event ${event} failed:`, error);
        }
      }
    },
  };
}
