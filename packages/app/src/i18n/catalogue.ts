import account from "./catalogue/account.json";
import activity from "./catalogue/activity.json";
import composer from "./catalogue/composer.json";
import conversation from "./catalogue/conversation.json";
import conversationPanel from "./catalogue/conversationPanel.json";
import home from "./catalogue/home.json";
import navigation from "./catalogue/navigation.json";
import prompts from "./catalogue/prompts.json";
import settings from "./catalogue/settings.json";
import shell from "./catalogue/shell.json";
import tools from "./catalogue/tools.json";
import transcript from "./catalogue/transcript.json";
import workbench from "./catalogue/workbench.json";
import workbenchWorkflows from "./catalogue/workbenchWorkflows.json";
import workflows from "./catalogue/workflows.json";
import ws from "./catalogue/ws.json";
import type { PLACEHOLDERS } from "./placeholders";

const TABLES = [
  account,
  activity,
  composer,
  conversation,
  conversationPanel,
  home,
  navigation,
  prompts,
  settings,
  shell,
  tools,
  transcript,
  workbench,
  workbenchWorkflows,
  workflows,
  ws,
];

/** Every key of the catalogue, read from its files. */
export type MessageKey =
  | keyof typeof account
  | keyof typeof activity
  | keyof typeof composer
  | keyof typeof conversation
  | keyof typeof conversationPanel
  | keyof typeof home
  | keyof typeof navigation
  | keyof typeof prompts
  | keyof typeof settings
  | keyof typeof shell
  | keyof typeof tools
  | keyof typeof transcript
  | keyof typeof workbench
  | keyof typeof workbenchWorkflows
  | keyof typeof workflows
  | keyof typeof ws;

type Placeholders = typeof PLACEHOLDERS;

/** Names of the variables that the text of a key needs; `never` for most keys. */
export type VariableName<K extends MessageKey> = K extends keyof Placeholders ? Placeholders[K][number] : never;

/** Both texts of a key, Simplified Chinese first. */
type Entry = readonly string[];

/** A map, not an object: a key from outside such as "constructor" must find nothing. */
export const CATALOGUE: ReadonlyMap<string, Entry> = new Map(TABLES.flatMap((table) => Object.entries<Entry>(table)));
