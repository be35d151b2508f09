import { OPEN_WITH_TEXTS } from "../util/texts";
import { firstThatExists, joinOn, type MachineProbes } from "./probes";

/** An installed application that opens a folder; the folder's path comes after its arguments. */
export interface OpenWithTarget {
  readonly id: string;
  readonly label: string;
  readonly path: string;
  readonly command: string;
  readonly args: readonly string[];
}

interface MacApplication {
  readonly id: string;
  readonly label: string;
  readonly paths?: readonly string[];
  readonly bundles: readonly string[];
  readonly prefixes: readonly string[];
}

const MAC_WORKSPACE_APPLICATIONS: readonly MacApplication[] = [
  {
    id: "terminal",
    label: "Terminal",
    paths: ["/System/Applications/Utilities/Terminal.app", "/Applications/Utilities/Terminal.app"],
    bundles: ["Terminal.app"],
    prefixes: ["Terminal"],
  },
  {
    id: "xcode",
    label: "Xcode",
    paths: ["/Applications/Xcode.app"],
    bundles: ["Xcode.app"],
    prefixes: ["Xcode"],
  },
  {
    id: "intellij",
    label: "IntelliJ IDEA",
    bundles: ["IntelliJ IDEA.app", "IntelliJ IDEA Ultimate.app", "IntelliJ IDEA CE.app"],
    prefixes: ["IntelliJ IDEA"],
  },
  { id: "goland", label: "GoLand", bundles: ["GoLand.app"], prefixes: ["GoLand"] },
  {
    id: "pycharm",
    label: "PyCharm",
    bundles: ["PyCharm.app", "PyCharm Professional.app", "PyCharm CE.app"],
    prefixes: ["PyCharm"],
  },
  { id: "webstorm", label: "WebStorm", bundles: ["WebStorm.app"], prefixes: ["WebStorm"] },
  {
    id: "vscode",
    label: "Visual Studio Code",
    bundles: ["Visual Studio Code.app"],
    prefixes: ["Visual Studio Code"],
  },
  { id: "cursor", label: "Cursor", bundles: ["Cursor.app"], prefixes: ["Cursor"] },
];

interface WindowsApplication {
  readonly id: string;
  readonly label: string;
  /** Variable that names a folder, and the program below it. */
  readonly files: readonly (readonly [variable: string, file: string])[];
  readonly args: readonly string[];
}

const WINDOWS_WORKSPACE_APPLICATIONS: readonly WindowsApplication[] = [
  {
    id: "terminal",
    label: "Terminal",
    files: [["LOCALAPPDATA", "Microsoft/WindowsApps/wt.exe"]],
    args: ["-d"],
  },
  {
    id: "vscode",
    label: "Visual Studio Code",
    files: [
      ["LOCALAPPDATA", "Programs/Microsoft VS Code/Code.exe"],
      ["ProgramFiles", "Microsoft VS Code/Code.exe"],
      ["ProgramFiles(x86)", "Microsoft VS Code/Code.exe"],
    ],
    args: [],
  },
  {
    id: "cursor",
    label: "Cursor",
    files: [
      ["LOCALAPPDATA", "Programs/cursor/Cursor.exe"],
      ["ProgramFiles", "Cursor/Cursor.exe"],
    ],
    args: [],
  },
];

/** The applications of this machine that open a folder, in the order of their table. */
export async function workspaceOpenTargets(probes: MachineProbes): Promise<OpenWithTarget[]> {
  const found = await Promise.all(
    probes.platform === "darwin"
      ? MAC_WORKSPACE_APPLICATIONS.map((application) => macTarget(probes, application))
      : probes.platform === "win32"
        ? WINDOWS_WORKSPACE_APPLICATIONS.map((application) => windowsTarget(probes, application))
        : [],
  );
  return found.filter((target) => target !== null);
}

async function macTarget(probes: MachineProbes, application: MacApplication): Promise<OpenWithTarget | null> {
  const { id, label, paths = [], bundles, prefixes } = application;
  const folders = ["/Applications", joinOn("darwin", probes.home, "Applications")];
  const bundle =
    (await firstThatExists(probes, paths)) ??
    (await firstThatExists(
      probes,
      folders.flatMap((folder) => bundles.map((name) => joinOn("darwin", folder, name))),
    )) ??
    (await matchingMacApplication(probes, folders, prefixes));
  return bundle === null ? null : { id, label, path: bundle, command: "/usr/bin/open", args: ["-a", bundle] };
}

/** Versions stand in bundle names; the greatest name is the newest. */
async function matchingMacApplication(
  probes: MachineProbes,
  folders: readonly string[],
  prefixes: readonly string[],
): Promise<string | null> {
  for (const folder of folders) {
    const name = (await probes.list(folder))
      .filter((entry) => entry.endsWith(".app") && prefixes.some((prefix) => entry.startsWith(prefix)))
      .sort()
      .at(-1);
    if (name !== undefined) return joinOn("darwin", folder, name);
  }
  return null;
}

async function windowsTarget(probes: MachineProbes, application: WindowsApplication): Promise<OpenWithTarget | null> {
  const { id, label, files, args } = application;
  const program = await firstThatExists(
    probes,
    files.map(([variable, file]) => {
      const root = probes.env[variable];
      return root ? joinOn("win32", root, file) : null;
    }),
  );
  return program === null ? null : { id, label, path: program, command: program, args };
}

/** What a target is started with. Windows Terminal runs what stands behind a semicolon, in quotes too. */
export function folderArguments({ command, args }: OpenWithTarget, folder: string): string[] {
  return [...args, command.endsWith("\\wt.exe") ? folder.replaceAll(";", "\\;") : folder];
}

/** The system's own way to show a folder. */
export function defaultWorkspaceOpenTarget({ platform, env }: MachineProbes): {
  readonly label: string;
  readonly path: string | null;
} {
  if (platform === "darwin") return { label: "Finder", path: "/System/Library/CoreServices/Finder.app" };
  if (platform === "win32") {
    return {
      label: OPEN_WITH_TEXTS.windowsFileManager,
      path: joinOn("win32", env["WINDIR"] || "C:\\Windows", "explorer.exe"),
    };
  }
  return { label: OPEN_WITH_TEXTS.defaultApplication, path: null };
}
