import path from "node:path";
import { serialChain } from "@ostrel/protocol/async";
import type { KnowledgeAccountSummary, KnowledgeActor, KnowledgeProfile } from "@ostrel/protocol/knowledge";
import { asPlainRecord, isCount, isPlainRecord } from "@ostrel/protocol/records";
import { readSmallFile, writeFileAtomic } from "../util/files";

const MAX_FILE_BYTES = 4 * 1024 * 1024;
/** Beyond this number, the links that were changed longest ago are dropped. */
const MAX_SESSIONS = 1_000;

/** The project that a conversation is linked to. */
interface SessionKnowledgeLink {
  /** Grows with each change of the link. */
  readonly generation: number;
  readonly binding: {
    readonly endpoint: string;
    readonly projectId: string;
    readonly actorID: string;
    readonly accountVersion: number;
  };
}

/** What the service remembers between runs. No credential is among it. */
export interface KnowledgeState {
  readonly accountVersion: number;
  readonly profile?: KnowledgeProfile;
  readonly lastCheck?: NonNullable<KnowledgeAccountSummary["lastCheck"]>;
  readonly sessions: ReadonlyMap<string, SessionKnowledgeLink>;
}

export interface KnowledgeDefaults {
  read(): Promise<KnowledgeState>;
  /** Changes and stores the state, one change after another. A change that can't be stored doesn't count. */
  update(change: (state: KnowledgeState) => KnowledgeState): Promise<KnowledgeState>;
}

export function parseActor(value: unknown): KnowledgeActor | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { id, username, name } = value;
  if (typeof id !== "string" || id === "") return undefined;
  return {
    id,
    ...(typeof username === "string" && username !== "" && { username }),
    ...(typeof name === "string" && name !== "" && { name }),
  };
}

export function parseProfile(value: unknown): KnowledgeProfile | undefined {
  const { endpoint, actor: given } = asPlainRecord(value) ?? {};
  const actor = parseActor(given);
  return typeof endpoint === "string" && endpoint !== "" && actor ? { endpoint, actor } : undefined;
}

function parseLink(value: unknown): SessionKnowledgeLink | undefined {
  const { generation, binding } = asPlainRecord(value) ?? {};
  const { endpoint, projectId, actorID, accountVersion } = asPlainRecord(binding) ?? {};
  const isWhole =
    isCount(generation) &&
    isCount(accountVersion) &&
    typeof endpoint === "string" &&
    typeof projectId === "string" &&
    typeof actorID === "string";
  return isWhole ? { generation, binding: { endpoint, projectId, actorID, accountVersion } } : undefined;
}

function parseState(text: string): KnowledgeState | undefined {
  const stored: unknown = JSON.parse(text);
  if (!isPlainRecord(stored) || stored["version"] !== 1 || !isCount(stored["accountVersion"])) return undefined;
  const profile = parseProfile(stored["profile"]);
  const { outcome, checkedAt } = asPlainRecord(stored["lastCheck"]) ?? {};
  const isCheck = (outcome === "passed" || outcome === "failed") && isCount(checkedAt);
  const sessions = new Map<string, SessionKnowledgeLink>();
  for (const [id, value] of Object.entries(asPlainRecord(stored["sessions"]) ?? {})) {
    const link = parseLink(value);
    if (link) sessions.set(id, link);
  }
  return {
    accountVersion: stored["accountVersion"],
    ...(profile && { profile }),
    ...(isCheck && { lastCheck: { outcome, checkedAt } }),
    sessions,
  };
}

/** The known account and the links of conversations, in one file. */
export function createKnowledgeDefaults({ directory }: { readonly directory: string }): KnowledgeDefaults {
  const file = path.join(directory, "knowledge.v1.json");
  const inOrder = serialChain();
  let known: KnowledgeState | undefined;

  const load = async (): Promise<KnowledgeState> => {
    const text = await readSmallFile(file, MAX_FILE_BYTES).catch(() => null); // the first run has none
    let state: KnowledgeState | undefined;
    try {
      state = text ? parseState(text.toString("utf8")) : undefined;
    } catch {
      // The file is damaged: the user can choose the account and the projects again.
    }
    // After a damaged file the version starts at the present time: pages may still hold the smaller ones from before.
    return state ?? { accountVersion: text ? Date.now() : 0, sessions: new Map() };
  };
  const read = async () => {
    known ??= await load();
    return known;
  };

  return {
    read: () => inOrder(read),
    update: (change) =>
      inOrder(async () => {
        const state = change(await read());
        const sessions = new Map([...state.sessions].slice(-MAX_SESSIONS));
        const stored = { ...state, version: 1, sessions: Object.fromEntries(sessions) };
        await writeFileAtomic(file, JSON.stringify(stored));
        known = { ...state, sessions };
        return known;
      }),
  };
}
