import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { Agent, EngineCommand, McpConfig, McpMap, Skill } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { HttpError, type Routes, requiredText } from "./http";
import type { Settings } from "./settings";
import { readNote, readProjectNote, replaceText } from "./texts";

const AGENTS: Agent[] = [
  { name: "build", mode: "primary", description: "Works in the folder" },
  { name: "plan", mode: "primary", description: "Plans before it works" },
  { name: "spec", mode: "primary", description: "Describes a change before it is made" },
  {
    name: "general",
    mode: "subagent",
    category: "general",
    description: "Takes over a task of several steps",
    useWhen: "A task can be done on its own",
    cost: "moderate",
  },
  {
    name: "explore",
    mode: "subagent",
    category: "exploration",
    description: "Looks through the folder",
    useWhen: "Something must be found in many files",
    triggers: ["find", "where"],
    cost: "cheap",
  },
];

/**
 * A command plays like a typed line of its name and arguments (see `talk.ts`), "spec" like one of its arguments alone.
 */
export const COMMANDS: EngineCommand[] = [
  { name: "help", description: "Shows what the stand-in can do", template: "help" },
  { name: "sample", description: "Shows a table, a formula, code and links", template: "sample" },
  { name: "todo", description: "Works through a list: A; B; C", template: "todo $ARGUMENTS" },
  { name: "spec", description: "Writes the lines down as a change to review", agent: "spec", template: "$ARGUMENTS" },
];

const MARKET = { name: "sample-market", source: "built-in" };
const PLUGIN = { name: "greeting", description: "Greets everybody who asks for it" };
const PLUGIN_TEXT = `---
name: ${PLUGIN.name}
description: ${PLUGIN.description}
---

Answer each greeting with a greeting.
`;

/** Only so many entries are read: a folder with more doesn't hold skills. */
const MAX_SKILLS = 500;

async function readSkills(folder: string, read: (path: string) => Promise<string | undefined>): Promise<Skill[]> {
  const skills: Skill[] = [];
  // Without the folder there are no skills.
  const names = await readdir(folder).catch(() => []);
  for (const name of names.slice(0, MAX_SKILLS)) {
    const location = join(folder, name, "SKILL.md");
    const text = await read(location);
    if (text === undefined) continue;
    const field = (key: string) =>
      new RegExp(`^${key}:\\s*(.+)$`, "m").exec(text.split(/^---$/m)[1] ?? "")?.[1]?.trim();
    skills.push({ name: field("name") ?? name, description: field("description") ?? "", location });
  }
  return skills;
}

function isConnector(value: unknown): value is McpConfig {
  if (!isPlainRecord(value)) return false;
  return value.type === "local"
    ? Array.isArray(value.command)
    : value.type === "remote" && typeof value.url === "string";
}

/** Agents, commands, skills, the market and connectors. `browser` names the host's browser server, if there is one. */
export function catalogueRoutes(home: string, settings: Settings, browser: string | undefined): Routes {
  const skillHome = join(home, ".config", "orvane", "skill");
  const { data } = settings;

  function connectors(): McpMap {
    const own: McpMap = browser === undefined ? {} : { [browser]: { status: "connected" } };
    for (const [name, { connected }] of Object.entries(data.connectors)) {
      own[name] = { status: connected ? "connected" : "disabled" };
    }
    return own;
  }

  async function connect(name: string | undefined, connected: boolean): Promise<boolean> {
    if (name === browser) return true;
    const connector = Object.hasOwn(data.connectors, name ?? "") ? data.connectors[name ?? ""] : undefined;
    if (!connector) throw new HttpError(404, "This connector doesn't exist");
    connector.connected = connected;
    await settings.save();
    return true;
  }

  return {
    "GET /agent": () => AGENTS,
    "GET /command": () => COMMANDS,
    "GET /skill": async ({ directory }) => [
      ...(await readSkills(skillHome, readNote)),
      ...(await readSkills(join(directory, ".orvane", "skill"), (path) => readProjectNote(directory, path))),
    ],
    "POST /global/instance/dispose": () => true,
    "GET /marketplace": () => [MARKET, ...data.markets],
    "POST /marketplace": async ({ body }) => {
      const source = requiredText(body, "source").trim();
      const name = source.split(/[\\/]/).filter(Boolean).at(-1) ?? source;
      if (!data.markets.some((market) => market.name === name)) data.markets.push({ name, source });
      await settings.save();
      return [MARKET, ...data.markets];
    },
    "GET /marketplace/plugins": ({ query }) => (query.get("name") === MARKET.name ? [PLUGIN] : []),
    "POST /marketplace/install": async ({ body }) => {
      if (requiredText(body, "query") !== `${PLUGIN.name}@${MARKET.name}`) throw new HttpError(404, "Plugin not found");
      await replaceText(join(skillHome, PLUGIN.name, "SKILL.md"), PLUGIN_TEXT);
      return [PLUGIN];
    },
    "GET /mcp": connectors,
    "POST /mcp": async ({ body }) => {
      const name = requiredText(body, "name");
      if (!isConnector(body.config) || name === "__proto__") throw new HttpError(400, "The connector is incomplete");
      data.connectors[name] = { config: body.config, connected: true };
      await settings.save();
      return connectors();
    },
    "POST /mcp/:name/connect": ({ params }) => connect(params.name, true),
    "POST /mcp/:name/disconnect": ({ params }) => connect(params.name, false),
  };
}
