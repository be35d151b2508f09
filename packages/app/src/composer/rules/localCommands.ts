import type { EngineCommand } from "@ostrel/protocol/engine";
import { translate } from "../../i18n/translate";

/** Commands that the page runs by itself: nothing of them reaches the engine as a prompt. */

const LOCAL_COMMAND_NAMES = ["btw", "timeline", "fork", "compact", "goal"] as const;
export type LocalSlashCommandName = (typeof LOCAL_COMMAND_NAMES)[number];

export interface LocalSlashCommand {
  readonly name: LocalSlashCommandName;
  /** Trimmed; may be empty. */
  readonly argument: string;
}

export type SlashCommandEntry = Readonly<EngineCommand>;

/** In the order of the menu. */
const LOCAL_SLASH_COMMANDS: readonly SlashCommandEntry[] = [
  { name: "btw", description: "Ask a side question without changing the transcript" },
  { name: "timeline", description: "Browse the session timeline" },
  {
    name: "fork",
    get description() {
      return `${translate("quickFork.action")} · ${translate("fork.tooltip")}`;
    },
  },
  { name: "compact", description: "Compact the current session" },
  { name: "goal", description: "Set, inspect, pause, resume, or clear the session goal" },
];

/** An older name of "compact", without an entry of its own. */
const COMPACT_ALIAS = "summarize";

export function isLocalCommandName(name: string): name is LocalSlashCommandName {
  return LOCAL_COMMAND_NAMES.some((each) => each === name);
}

/** "btw" and "goal" take an argument; the others count only when nothing follows them. */
export function parseLocalSlashCommand(text: string): LocalSlashCommand | undefined {
  const [, word = "", rest = ""] = /^\/([a-z]+)(?:\s+(.*))?$/s.exec(text.trim()) ?? [];
  const name = word === COMPACT_ALIAS ? "compact" : word;
  if (!isLocalCommandName(name)) return undefined;
  const argument = rest.trim();
  return argument === "" || name === "btw" || name === "goal" ? { name, argument } : undefined;
}

/** Signing in and out belongs to the account menu. */
export function isLoginLogoutCommandName(name: string): boolean {
  return /^log(?:in|out)$/i.test(name.trim());
}

export function isLoginLogoutCommand(text: string): boolean {
  return /^\/log(?:in|out)(?:\s|$)/i.test(text.trim());
}

/** What the command menu lists: the page's own commands, then the engine's others. */
export function mergeSlashCommands(engineCommands: readonly EngineCommand[]): SlashCommandEntry[] {
  const taken = new Set<string>([...LOCAL_COMMAND_NAMES, COMPACT_ALIAS]);
  const others = engineCommands.filter(({ name }) => {
    if (isLoginLogoutCommandName(name) || taken.has(name)) return false;
    taken.add(name);
    return true;
  });
  return [...LOCAL_SLASH_COMMANDS, ...others];
}

/** The agent or skill that hands work to the cloud service: it is started from a place of its own, never picked. */
export function isCloudOmbrixAgent({ name }: { readonly name?: unknown }): boolean {
  return typeof name === "string" && name.trim().toLowerCase() === "cloud-ombrix";
}

/** "/name" with whatever follows it, line breaks included. */
export function parseSlashCommand(text: string): { readonly name: string; readonly argument: string } | undefined {
  const [, name, argument = ""] = /^\/(\S+)(?:\s+(.*))?$/s.exec(text.trim()) ?? [];
  return name === undefined ? undefined : { name, argument };
}
