import path from "node:path";
import { asPlainRecord } from "@ostrel/protocol/records";
import { firstThatExists, joinOn, type MachineProbes } from "./probes";

interface FileApplication {
  readonly label: string;
  readonly path: string;
}

export interface FileApplications {
  readonly applications: readonly FileApplication[];
  readonly defaultApplication: FileApplication | null;
}

export interface Launch {
  readonly command: string;
  readonly args: readonly string[];
}

/** Asks the workspace service which applications open a file. The file's path comes as an argument, never as code. */
const MAC_FILE_APPLICATIONS_SCRIPT = `ObjC.import("AppKit");
function run(argv) {
  const file = argv[0];
  if (!file) return JSON.stringify({ defaultPath: "", applicationPaths: [] });
  const url = $.NSURL.fileURLWithPath(file);
  const workspace = $.NSWorkspace.sharedWorkspace;
  const pathOf = (application) => (application.isNil() ? "" : ObjC.unwrap(application.path));
  const found = workspace.URLsForApplicationsToOpenURL(url);
  const applicationPaths = [];
  for (let index = 0; index < found.count; index += 1) applicationPaths.push(pathOf(found.objectAtIndex(index)));
  return JSON.stringify({ defaultPath: pathOf(workspace.URLForApplicationToOpenURL(url)), applicationPaths });
}`;

/** The applications of a Mac that open a file; none when the system doesn't say. */
export async function macFileApplications(probes: MachineProbes, file: string): Promise<FileApplications> {
  const args = ["-l", "JavaScript", "-e", MAC_FILE_APPLICATIONS_SCRIPT, file];
  const { status, stdout } = await probes.run("/usr/bin/osascript", args);
  const { defaultPath, applicationPaths } = status === 0 ? parseAnswer(stdout) : {};
  const listed = Array.isArray(applicationPaths) ? applicationPaths : [];
  const bundles = [...new Set(listed.filter(isBundlePath))];
  const existing = await Promise.all(bundles.map((bundle) => probes.exists(bundle)));
  const applications = await Promise.all(
    bundles
      .filter((_bundle, index) => existing[index])
      .map(async (bundle) => ({ label: await macApplicationLabel(probes, bundle), path: bundle })),
  );
  return {
    applications,
    defaultApplication: applications.find((application) => application.path === defaultPath) ?? applications[0] ?? null,
  };
}

function parseAnswer(text: string): Readonly<Record<string, unknown>> {
  try {
    return asPlainRecord(JSON.parse(text.trim())) ?? {};
  } catch {
    return {};
  }
}

function isBundlePath(value: unknown): value is string {
  return typeof value === "string" && path.posix.isAbsolute(value) && value.endsWith(".app");
}

async function macApplicationLabel(probes: MachineProbes, bundle: string): Promise<string> {
  for (const key of ["CFBundleDisplayName", "CFBundleName"]) {
    const label = await readBundleProperty(probes, bundle, key);
    if (label !== "") return label;
  }
  return path.posix.basename(bundle, ".app");
}

/** One text of a bundle's property list, or "". */
export async function readBundleProperty(probes: MachineProbes, bundle: string, key: string): Promise<string> {
  const list = joinOn("darwin", bundle, "Contents", "Info.plist");
  const { status, stdout } = await probes.run("/usr/bin/plutil", ["-extract", key, "raw", "-o", "-", list]);
  return status === 0 ? stdout.trim() : "";
}

/** WPS Office with the file to open, where it is installed. */
export async function wpsExecutableForFile(probes: MachineProbes, file: string): Promise<Launch | null> {
  const { platform, env } = probes;
  if (platform === "darwin") {
    const bundle = "/Applications/wpsoffice.app";
    return (await probes.exists(bundle)) ? { command: "/usr/bin/open", args: ["-a", bundle, file] } : null;
  }
  if (platform !== "win32") return null;
  const program = wpsProgram(file);
  for (const variable of ["LOCALAPPDATA", "ProgramFiles", "ProgramFiles(x86)"]) {
    const base = env[variable];
    if (!base) continue;
    const root = joinOn("win32", base, "Kingsoft", "WPS Office");
    const versions = [...(await probes.list(root))].sort().reverse();
    const command = await firstThatExists(probes, [
      joinOn("win32", root, "office6", program),
      ...versions.map((version) => joinOn("win32", root, version, "office6", program)),
    ]);
    if (command !== null) return { command, args: [file] };
  }
  return null;
}

function wpsProgram(file: string): string {
  const extension = path.win32.extname(file).toLowerCase();
  if (extension === ".ppt" || extension === ".pptx") return "wpp.exe";
  if (extension === ".xls" || extension === ".xlsx") return "et.exe";
  return "wps.exe";
}
