import type { MessageInfo, MessagePart, ShellRecord, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { parseShellWords } from "./shellWords";

/**
 * Finds the pages that the engine's brainstorming skill serves on this computer, so that they can open by themselves.
 * It is strict: only a server that the skill's own script has started, for this very workspace, counts.
 */

const SCRIPT_ENDING = "/scripts/start-server.sh";
const RELATIVE_SCRIPTS: ReadonlySet<string> = new Set(["scripts/start-server.sh", "./scripts/start-server.sh"]);
const VALUE_OPTIONS: ReadonlySet<string> = new Set(["--project-dir", "--host", "--url-host"]);
const FOREGROUND: ReadonlySet<string> = new Set(["--foreground", "--no-daemon"]);
const BACKGROUND: ReadonlySet<string> = new Set(["--background", "--daemon"]);
const HOSTS: ReadonlySet<string> = new Set(["localhost", "127.0.0.1", "[::1]"]);
const COMPANION_SESSION = /^\d+-\d+$/;

interface LocalPath {
  readonly value: string;
  readonly windows: boolean;
}

function normalizeAbsolutePath(text: unknown): LocalPath | undefined {
  if (typeof text !== "string" || text.includes("\0")) return undefined;
  const windows = /^(?:[A-Za-z]:[\\/]|\\\\|\/\/)/.test(text);
  if (!windows && !text.startsWith("/")) return undefined;
  const value = text
    .replaceAll("\\", "/")
    .replace(/\/+/g, "/")
    .replace(/(.)\/$/, "$1");
  return value.split("/").some((segment) => segment === "." || segment === "..") ? undefined : { value, windows };
}

function isSameLocalPath(a: unknown, b: unknown): boolean {
  const [left, right] = [normalizeAbsolutePath(a), normalizeAbsolutePath(b)];
  if (!left || !right) return false;
  const fold = (path: string) => (left.windows || right.windows ? path.toLowerCase() : path);
  return fold(left.value) === fold(right.value);
}

/** Of the scripts that the host has reported: those that start the companion, and the folders of their skill. */
function companionScripts(reported: readonly string[]): { readonly paths: string[]; readonly directories: string[] } {
  const paths = reported.flatMap((script) => {
    const value = normalizeAbsolutePath(script)?.value;
    return value?.toLowerCase().endsWith(SCRIPT_ENDING) ? [value] : [];
  });
  return { paths, directories: paths.map((path) => path.slice(0, -SCRIPT_ENDING.length)) };
}

/** The project for which a command starts the server; nothing for every other command. */
export function matchCompanionStartCommand(
  command: unknown,
  workingDirectory: unknown,
  scripts: readonly string[],
): string | undefined {
  const words = typeof command === "string" ? (parseShellWords(command.trim()) ?? []) : [];
  const program = words[0]?.replaceAll("\\", "/").split("/").at(-1)?.toLowerCase();
  const [script, ...options] = program === "bash" || program === "sh" ? words.slice(1) : words;
  if (script === undefined) return undefined;
  const { paths, directories } = companionScripts(scripts);
  const isReported = RELATIVE_SCRIPTS.has(script)
    ? directories.some((directory) => isSameLocalPath(directory, workingDirectory))
    : paths.some((path) => isSameLocalPath(path, script));
  return isReported ? projectOfOptions(options) : undefined;
}

function projectOfOptions(options: readonly string[]): string | undefined {
  const seen = new Set<string>();
  let project: string | undefined;
  for (let index = 0; index < options.length; index += 1) {
    const option = options[index] ?? "";
    const isFlag = FOREGROUND.has(option) || BACKGROUND.has(option);
    if (seen.has(option) || !(isFlag || VALUE_OPTIONS.has(option))) return undefined;
    seen.add(option);
    if (isFlag) continue;
    index += 1;
    const value = options[index];
    if (value === undefined) return undefined;
    if (option !== "--project-dir") continue;
    project = normalizeAbsolutePath(value)?.value;
    if (!project) return undefined;
  }
  const has = (flags: ReadonlySet<string>) => [...flags].some((flag) => seen.has(flag));
  return has(FOREGROUND) && has(BACKGROUND) ? undefined : project;
}

/** The address when it is a plain page of this computer at the given port. */
export function companionServerUrl(text: unknown, port: unknown): string | undefined {
  if (typeof text !== "string" || !URL.canParse(text)) return undefined;
  const url = new URL(text);
  const isPlain = !url.username && !url.password && url.pathname === "/" && !url.search && !url.hash;
  const isLocal = url.protocol === "http:" && HOSTS.has(url.hostname);
  return isPlain && isLocal && url.port !== "" && Number(url.port) === port ? url.href : undefined;
}

/** The companion's own session id, when the folder is the named one of its sessions in the project. */
function companionSessionOf(directory: unknown, project: string, leaf: string): string | undefined {
  const [path, root] = [normalizeAbsolutePath(directory), normalizeAbsolutePath(project)];
  if (!path || !root) return undefined;
  const fold = (value: string) => (path.windows || root.windows ? value.toLowerCase() : value);
  const area = `${root.value === "/" ? "" : root.value}/.superpowers/brainstorm/`;
  if (!fold(path.value).startsWith(fold(area))) return undefined;
  const [session = "", last, ...rest] = path.value.slice(area.length).split("/");
  return COMPANION_SESSION.test(session) && last?.toLowerCase() === leaf && rest.length === 0 ? session : undefined;
}

function urlsInOutput(output: unknown, project: string): string[] {
  if (typeof output !== "string" || !output.includes("server-started")) return [];
  return output.split(/\r?\n/).flatMap((line) => {
    let record: unknown;
    try {
      record = JSON.parse(line.trim());
    } catch {
      return []; // any other line of the server
    }
    const report = asPlainRecord(record);
    if (report?.["type"] !== "server-started") return [];
    const session = companionSessionOf(report["screen_dir"], project, "content");
    const isPair = session !== undefined && session === companionSessionOf(report["state_dir"], project, "state");
    const url = isPair ? companionServerUrl(report["url"], report["port"]) : undefined;
    return url ? [url] : [];
  });
}

export interface CompanionSnapshot {
  readonly sessionID: string;
  readonly workspaceDirectory: string;
  readonly visualCompanionScripts: readonly string[];
  readonly messages: readonly MessageInfo[];
  readonly parts: Readonly<Record<string, readonly MessagePart[] | undefined>>;
  readonly shells: readonly ShellRecord[];
  readonly shellOutput: Readonly<Record<string, string | undefined>>;
}

function toolCallsOf({ sessionID, messages, parts }: CompanionSnapshot): ToolPart[] {
  return messages
    .filter(({ role, summary }) => role === "assistant" && summary !== true)
    .flatMap(({ id }) => parts[id] ?? [])
    .filter((part) => part.type === "tool")
    .filter((part) => part.sessionID === sessionID);
}

/** Whether the conversation has loaded the skill at all. */
export function hasCompanionSkill(snapshot: CompanionSnapshot): boolean {
  const { directories } = companionScripts(snapshot.visualCompanionScripts);
  if (directories.length === 0) return false;
  return toolCallsOf(snapshot).some(({ tool, state }) => {
    if (tool !== "skill" || state.status !== "completed") return false;
    const { name, dir } = state.metadata;
    const isBrainstorming = state.input["name"] === "brainstorming" && name === "brainstorming";
    return isBrainstorming && directories.some((directory) => isSameLocalPath(directory, dir));
  });
}

/** The addresses found in a conversation, as one text: it changes when they do. */
export function companionUrlsOfSession(snapshot: CompanionSnapshot): string {
  const { sessionID, workspaceDirectory, visualCompanionScripts: scripts, shells, shellOutput } = snapshot;
  if (!hasCompanionSkill(snapshot)) return "[]";
  const urls = new Set<string>();
  const background = new Set<unknown>();
  const scan = (output: unknown) => {
    for (const url of urlsInOutput(output, workspaceDirectory)) urls.add(url);
  };
  for (const { tool, state } of toolCallsOf(snapshot)) {
    if (tool !== "bash" || (state.status !== "completed" && state.status !== "running")) continue;
    const { command, workdir } = state.input;
    if (!isSameLocalPath(matchCompanionStartCommand(command, workdir, scripts), workspaceDirectory)) continue;
    if (state.status === "completed") scan(state.output);
    scan(state.metadata?.["output"]);
    const { background: isBackground, shellId } = state.metadata ?? {};
    if (state.status === "completed" && isBackground === true && typeof shellId === "string") background.add(shellId);
  }
  for (const shell of shells) {
    if (shell.sessionID === sessionID && background.has(shell.id)) scan(shellOutput[shell.id]);
  }
  return JSON.stringify([...urls]);
}

/** What was found in one conversation since it is on show. */
export interface CompanionMemory {
  readonly sessionID: string;
  baselined: boolean;
  readonly seen: Set<string>;
}

/** The page to open now. Pages that were there when the conversation was opened don't count. */
export function nextCompanionUrl(memory: CompanionMemory, urls: readonly string[]): string | undefined {
  let candidate: string | undefined;
  for (const url of urls) {
    if (memory.seen.has(url)) continue;
    memory.seen.add(url);
    if (memory.baselined) candidate = url;
  }
  memory.baselined = true;
  return candidate;
}
