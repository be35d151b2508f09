/**
 * Carries a session across a change of the workspace: the shell that asks for it is replaced by another one, which
 * selects it. Only the latest request counts; an older one has failed as soon as there is a newer.
 */
export interface PendingSessionSelection {
  /** The result says whether the session is on show in the end. */
  begin(directory: string, sessionID: string): { readonly owner: symbol; readonly result: Promise<boolean> };
  beginUntracked(directory: string, sessionID: string): symbol;
  /** True when there was one. */
  cancelLatest(): boolean;
  cancelLatestIfMatches(directory: string, sessionID: string): boolean;
  /** Whether the window now shows the workspace. */
  completeSwitch(owner: symbol, switched: boolean): boolean;
  /** The shell of that workspace picks the request up, once. */
  take(directory: string): { readonly owner: symbol; readonly sessionID: string } | undefined;
  confirmSelection(owner: symbol, selected: boolean): void;
}

interface PendingRequest {
  readonly owner: symbol;
  readonly directory: string;
  readonly sessionID: string;
  readonly resolve: (selected: boolean) => void;
  taken: boolean;
  switched?: boolean;
  selected?: boolean;
}

export function createPendingSessionSelection(): PendingSessionSelection {
  let latest: PendingRequest | undefined;

  const settle = (selected: boolean): boolean => {
    const request = latest;
    latest = undefined;
    request?.resolve(selected);
    return request !== undefined;
  };

  const start = (directory: string, sessionID: string, resolve: (selected: boolean) => void): symbol => {
    settle(false);
    const owner = Symbol();
    latest = { owner, directory, sessionID, resolve, taken: false };
    return owner;
  };

  return {
    begin(directory, sessionID) {
      let resolve = (_selected: boolean) => {};
      const result = new Promise<boolean>((settled) => {
        resolve = settled;
      });
      return { owner: start(directory, sessionID, resolve), result };
    },
    beginUntracked: (directory, sessionID) => start(directory, sessionID, () => {}),
    cancelLatest: () => settle(false),
    cancelLatestIfMatches: (directory, sessionID) =>
      latest?.directory === directory && latest.sessionID === sessionID && settle(false),
    completeSwitch(owner, switched) {
      if (latest?.owner !== owner) return false;
      latest.switched = switched;
      if (!switched) settle(false);
      else if (latest.selected !== undefined) settle(latest.selected);
      return true;
    },
    take(directory) {
      if (latest?.directory !== directory || latest.taken) return undefined;
      latest.taken = true;
      return { owner: latest.owner, sessionID: latest.sessionID };
    },
    confirmSelection(owner, selected) {
      if (latest?.owner !== owner || !latest.taken) return;
      latest.selected = selected;
      if (!selected || latest.switched) settle(selected);
    },
  };
}
