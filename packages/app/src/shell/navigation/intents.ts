import type { WorkspaceMode } from "../../state/activeSession";

/** The session that a navigation must show, also when the shell that started it is gone. */
export interface SessionNavigationRecord {
  readonly generation: number;
  readonly directory: string;
  readonly sessionID: string;
  readonly mode: WorkspaceMode;
}

/** Numbers what the user wants to see. Work that ends later looks whether its number is still the current one. */
export interface NavigationIntents {
  beginNavigationIntent(): number;
  isNavigationIntentCurrent(generation: number): boolean;
  publishSessionNavigation(directory: string, sessionID: string, mode: WorkspaceMode): number;
  cancelSessionNavigation(generation: number): void;
  updateSessionNavigationMode(mode: WorkspaceMode): void;
  /** The published navigation, if it is newer than the given one and nothing came after it. */
  sessionNavigationAfter(generation: number): SessionNavigationRecord | undefined;
}

export function createNavigationIntents(): NavigationIntents {
  let counter = 0;
  let published: SessionNavigationRecord | undefined;
  return {
    beginNavigationIntent: () => ++counter,
    isNavigationIntentCurrent: (generation) => generation === counter,
    publishSessionNavigation(directory, sessionID, mode) {
      counter += 1;
      published = { generation: counter, directory, sessionID, mode };
      return counter;
    },
    cancelSessionNavigation(generation) {
      if (published?.generation === generation) published = undefined;
    },
    updateSessionNavigationMode(mode) {
      if (published) published = { ...published, mode };
    },
    sessionNavigationAfter: (generation) =>
      published && published.generation > generation && published.generation === counter ? published : undefined,
  };
}
