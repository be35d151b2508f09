import type { BridgeEnvironment, BridgeMembers } from "@ostrel/protocol/bridge";
import type { Shell } from "@ostrel/shell/port";

const WINDOWS_ONLY: readonly (keyof BridgeMembers)[] = [
  "getWindowState",
  "showAppMenu",
  "showAppMenuCascade",
  "setTitlebarTheme",
  "setTitlebarThemeSource",
  "onWindowState",
];
/** Without the system's dialogs a page asks by its own means: for a typed path, or with a download. */
const NEED_DIALOGS: readonly (keyof BridgeMembers)[] = [
  "pickDirectory",
  "pickWorkspaceDirectory",
  "pickAttachmentDirectory",
  "pickDocFiles",
  "saveMarkdown",
  "installSkill",
  "importDocMaterials",
];

/** Tells the bridge which members this machine, this shell and this run can't serve. Ask once the shell is ready. */
export function bridgeEnvironment(parts: {
  readonly platform: string;
  readonly shell: Pick<Shell, "dialogs">;
  readonly isUpdaterTest: boolean;
  readonly isDiagnosticsTest: boolean;
}): BridgeEnvironment {
  const absent: (keyof BridgeMembers)[] = [
    ...(parts.platform === "win32" ? [] : WINDOWS_ONLY),
    ...(parts.shell.dialogs ? [] : NEED_DIALOGS),
    ...(parts.isUpdaterTest ? [] : (["setE2EUpdateState", "getE2EUpdateProbe"] as const)),
    ...(parts.isDiagnosticsTest ? [] : (["getE2EDiagnostics", "getE2EResourceSnapshot"] as const)),
  ];
  return { platform: parts.platform, absent };
}
