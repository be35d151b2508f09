import { asPlainRecord } from "@ostrel/protocol/records";
import { translatePhrase } from "../i18n/translate";
import { isKnowledgeProjectID, isTextUpTo } from "./knowledgeBindings";
import { PROJECT_NAME_MAX_LENGTH } from "./knowledgeSelection";
import { readStoredJson, writeStoredJson } from "./storedJson";

/** The names of knowledge projects that were seen before, by account. */

const PROJECT_NAMES_KEY = "ostrel.knowledge.projectNames.v1";
const PROJECT_NAMES_MAX = 100;

interface KnowledgeAccount {
  readonly endpoint: string;
  readonly actorID: string;
}

function projectNameKey({ endpoint, actorID }: KnowledgeAccount, projectId: string): string {
  return JSON.stringify([endpoint, actorID, projectId]);
}

function readProjectNames(): Map<string, unknown> {
  return new Map(Object.entries(asPlainRecord(readStoredJson(PROJECT_NAMES_KEY)) ?? {}));
}

export function rememberKnowledgeProjectNames(
  endpoint: string,
  actorID: string,
  projects: readonly { readonly id: string; readonly name: string }[],
): void {
  const names = readProjectNames();
  for (const { id, name } of projects) {
    names.set(projectNameKey({ endpoint, actorID }, id), name.slice(0, PROJECT_NAME_MAX_LENGTH));
  }
  writeStoredJson(PROJECT_NAMES_KEY, Object.fromEntries([...names].slice(-PROJECT_NAMES_MAX)));
}

/** What the market shows of an account until its live list arrives. */
export function readRecentKnowledgeProjects(
  endpoint: string,
  actorID: string,
): { id: string; name: string; role: "unverified" }[] {
  return [...readProjectNames()].flatMap(([key, name]) => {
    const id = projectIDOfKey(key, { endpoint, actorID });
    const isName = isTextUpTo(name, PROJECT_NAME_MAX_LENGTH) && name !== "";
    return id && isName ? [{ id, name, role: "unverified" as const }] : [];
  });
}

function projectIDOfKey(key: string, account: KnowledgeAccount): string | undefined {
  try {
    const id: unknown = JSON.parse(key)?.[2];
    return isKnowledgeProjectID(id) && projectNameKey(account, id) === key ? id : undefined;
  } catch {
    return undefined;
  }
}

export function readKnowledgeProjectName(
  binding: KnowledgeAccount & { readonly projectId: string },
  fallback = translatePhrase("已选项目"),
): string {
  const name = readProjectNames().get(projectNameKey(binding, binding.projectId));
  return typeof name === "string" && name !== "" ? name : fallback;
}
