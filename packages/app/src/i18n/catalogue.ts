import { account } from "./catalogue/account";
import { activity } from "./catalogue/activity";
import { composer } from "./catalogue/composer";
import { conversation } from "./catalogue/conversation";
import { conversationPanel } from "./catalogue/conversationPanel";
import { home } from "./catalogue/home";
import { navigation } from "./catalogue/navigation";
import { prompts } from "./catalogue/prompts";
import { settings } from "./catalogue/settings";
import { shell } from "./catalogue/shell";
import { tools } from "./catalogue/tools";
import { transcript } from "./catalogue/transcript";
import { workbench } from "./catalogue/workbench";
import { workbenchWorkflows } from "./catalogue/workbenchWorkflows";
import { workflows } from "./catalogue/workflows";
import { ws } from "./catalogue/ws";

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
] as const;

/** Every text by its key, as the compiler sees it. */
type Texts = UnionToIntersection<(typeof TABLES)[number]>;
type UnionToIntersection<Union> = (Union extends unknown ? (member: Union) => void : never) extends (
  all: infer All,
) => void
  ? All
  : never;

export type MessageKey = keyof Texts;

type Placeholders<Text extends string> = Text extends `${string}{${infer Name}}${infer Rest}`
  ? Name | Placeholders<Rest>
  : never;

/** Names of the variables that the text of a key needs; `never` for most keys. */
export type VariableName<K extends MessageKey> = Placeholders<Texts[K][0]>;

/** Both texts of a key, Simplified Chinese first. */
type Entry = readonly [chinese: string, english: string];

/** A map, not an object: a key from outside such as "constructor" must find nothing. */
export const CATALOGUE: ReadonlyMap<string, Entry> = new Map(TABLES.flatMap((table) => Object.entries<Entry>(table)));
