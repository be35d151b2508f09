import { asPlainRecord, filledTexts, isNonBlankText, stringOrEmpty } from "@ostrel/protocol/records";
import { isCloudOmbrixAgent } from "../../composer/rules/localCommands";
import { translate } from "../../i18n/translate";

/** How the market shows what the engine lists. */

export interface SkillEntry {
  readonly name: string;
  readonly description: string;
  readonly location: string;
  readonly assets?: readonly string[];
}

/** The record at this position of the engine's list. */
export function normalizeSkillEntry(value: unknown, index: number): SkillEntry {
  const { name, description, location, assets } = asPlainRecord(value) ?? {};
  return {
    name: isNonBlankText(name) ? name.trim() : translate("shell.unnamedSkill", { n: index + 1 }),
    description: stringOrEmpty(description),
    location: isNonBlankText(location) ? location : translate("shell.unknownSource"),
    ...(Array.isArray(assets) && { assets: assets.filter((asset) => typeof asset === "string") }),
  };
}

const SKILL_GROUP_ORDER = ["mine", "orvane", "claude", "marketplace", "builtin"] as const;
export type SkillSourceKind = (typeof SKILL_GROUP_ORDER)[number];

function classifySkillSource(location: unknown): SkillSourceKind {
  const path = stringOrEmpty(location).replaceAll("\\", "/").toLowerCase();
  if (path.includes("/.config/orvane/")) return "mine";
  if (path.includes("/.claude/")) return "claude";
  if (path.includes("/.orvane/")) return "orvane";
  return path.includes("marketplace") || path.includes("plugins") ? "marketplace" : "builtin";
}

/**
 * The folder below the user's own skills that holds this one and nothing else, by which the host removes it. A skill's
 * name needn't be its folder's, and another folder may bear it.
 */
export function removableSkillFolder({ location }: SkillEntry): string | undefined {
  const path = location.replaceAll("\\", "/");
  return /\/\.config\/orvane\/skill\/([^/]+)(?:\/(?:SKILL\.md)?)?$/i.exec(path)?.[1];
}

export interface SkillGroup {
  readonly kind: SkillSourceKind;
  readonly skills: readonly SkillEntry[];
}

export function groupSkills(skills: readonly SkillEntry[], query: string): SkillGroup[] {
  const wanted = query.toLowerCase();
  const shown = skills.filter(({ name, description, location }) => {
    // The service behind it has a card of its own.
    const isCard = name.toLowerCase() === "knowledge" && classifySkillSource(location) === "builtin";
    if (isCloudOmbrixAgent({ name }) || isCard) return false;
    return [name, description].some((text) => text.toLowerCase().includes(wanted));
  });
  return SKILL_GROUP_ORDER.flatMap((kind) => {
    const members = shown.filter(({ location }) => classifySkillSource(location) === kind);
    return members.length > 0 ? [{ kind, skills: members }] : [];
  });
}

/** A quotation begins a word or stands behind "=". Other quotes are letters, as in `--opts={"n":1}`. */
const QUOTATION = String.raw`(?<![^\s=])(?:"([^"]*)"|'([^']*)')`;
const WORDS = new RegExp(`(?:${QUOTATION}|\\S)+`, "g");

/** Quotes keep a path with blanks together. */
export function splitCommandLine(line: string): string[] {
  const unquote = (_: string, double?: string, single = "") => double ?? single;
  return Array.from(line.matchAll(WORDS), ([word]) => word.replace(new RegExp(QUOTATION, "g"), unquote));
}

const AGENT_CATEGORY_ORDER = ["exploration", "coding", "review", "documentation", "infrastructure", "general"];

export interface MarketAgent {
  readonly name: string;
  readonly description?: string;
  readonly useWhen?: string;
  readonly category?: string;
  readonly mode?: string;
  readonly cost?: string;
  readonly hidden?: boolean;
  readonly triggers?: readonly string[];
}

export function readMarketAgents(values: readonly unknown[]): MarketAgent[] {
  return values.flatMap((value) => {
    const record = asPlainRecord(value) ?? {};
    const name = stringOrEmpty(record["name"]);
    if (name === "") return [];
    // Some engines describe a trigger in more than a word.
    const triggers = Array.isArray(record["triggers"]) ? record["triggers"] : [];
    return [
      {
        name,
        hidden: record["hidden"] === true,
        triggers: triggers.filter((trigger) => typeof trigger === "string"),
        ...filledTexts(record, "description", "useWhen", "category", "mode", "cost"),
      },
    ];
  });
}

/** Known categories first, then the others as they come. */
export function groupAgents(
  agents: readonly MarketAgent[],
  query: string,
): { readonly category: string; readonly agents: readonly MarketAgent[] }[] {
  const wanted = query.trim().toLowerCase();
  const groups = new Map<string, MarketAgent[]>(AGENT_CATEGORY_ORDER.map((category) => [category, []]));
  for (const agent of agents) {
    const { name, description, useWhen, hidden } = agent;
    const isFound = [name, description, useWhen].some((text) => text?.toLowerCase().includes(wanted));
    if (hidden || !isFound) continue;
    const category = agent.category?.trim() ? agent.category : "general";
    groups.set(category, [...(groups.get(category) ?? []), agent]);
  }
  return [...groups].flatMap(([category, members]) => (members.length > 0 ? [{ category, agents: members }] : []));
}
