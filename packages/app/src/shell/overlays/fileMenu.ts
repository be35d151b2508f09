import type { FileMenuCommand, FileMenuState, OstrelBridge } from "@ostrel/protocol/bridge";

export interface FileMenuInputs {
  /** The shell stands, and the home view too if that is on show. */
  readonly ready: boolean;
  /** A dialog or a card has the user's attention. */
  readonly blocked: boolean;
  readonly workspaceBusy: boolean;
  readonly creating: boolean;
  readonly home: boolean;
  readonly workspaceAvailable: boolean;
  readonly currentProjectOpen: boolean;
  readonly canPickDirectory: boolean;
  readonly canClearCredentials: boolean;
  readonly logoutBusy: boolean;
}

export function fileMenuStateOf(inputs: FileMenuInputs): FileMenuState {
  const { home, workspaceAvailable } = inputs;
  const isFree = inputs.ready && !inputs.blocked && !inputs.workspaceBusy && !inputs.creating;
  return {
    canNewSession: isFree && (home || workspaceAvailable),
    canOpenFolder: isFree && inputs.canPickDirectory,
    canCloseProject: isFree && !home && inputs.currentProjectOpen,
    canLogout: isFree && inputs.canClearCredentials && !inputs.logoutBusy,
  };
}

const ALLOWED_BY: Readonly<Record<FileMenuCommand, keyof FileMenuState>> = {
  "new-session": "canNewSession",
  "open-folder": "canOpenFolder",
  "close-project": "canCloseProject",
  logout: "canLogout",
};

export interface FileMenuLink {
  /** Tells the host what its File menu may offer, if that has changed. */
  update(): void;
  allows(command: FileMenuCommand): boolean;
  stop(): void;
}

export function createFileMenuLink(
  bridge: OstrelBridge | undefined,
  read: () => FileMenuInputs,
  run: (command: FileMenuCommand) => void,
): FileMenuLink {
  let sent = "";
  const send = (state: FileMenuState) => {
    const text = JSON.stringify(state);
    if (text === sent) return;
    sent = text;
    // If this fails, the menu keeps its old state; each command is checked again before it runs.
    bridge?.updateFileMenuState?.(state).catch(() => {});
  };
  const allows = (command: FileMenuCommand) => fileMenuStateOf(read())[ALLOWED_BY[command]];
  const stopActions = bridge?.onFileMenuAction?.((command) => {
    if (allows(command)) run(command);
  });
  return {
    update: () => send(fileMenuStateOf(read())),
    allows,
    stop() {
      stopActions?.();
      send(fileMenuStateOf({ ...read(), ready: false }));
    },
  };
}
