import { isPlainRecord } from "@ostrel/protocol/records";

/** A workspace's link to a project of the knowledge service. */
export interface WorkspaceKnowledgeBinding {
  readonly endpoint: string;
  readonly actorID: string;
  readonly projectId: string;
  readonly projectName: string;
  /** After each task the agent may publish verified facts to the project. */
  readonly maintain: boolean;
}

/** The knowledge service that the engine uses, and the environment variable with its token. */
export interface KnowledgeServiceTarget {
  readonly endpoint: string;
  readonly tokenEnv: string;
}

const PROJECT_ID_PATTERN = /^prj_[a-f0-9-]{36}$/;
const TOKEN_ENV_PATTERN = /^[A-Za-z_][A-Za-z0-9_]{0,127}$/;

export function isKnowledgeProjectID(value: unknown): value is string {
  return typeof value === "string" && PROJECT_ID_PATTERN.test(value);
}

export function isTextUpTo(value: unknown, maxLength: number): value is string {
  return typeof value === "string" && value.length <= maxLength;
}

/** An http or https address that carries neither credentials nor query nor fragment. */
function parseServiceAddress(text: string): URL | undefined {
  if (!URL.canParse(text)) return undefined;
  const url = new URL(text);
  const isWeb = url.protocol === "https:" || url.protocol === "http:";
  return isWeb && !url.username && !url.password && !url.search && !url.hash ? url : undefined;
}

export function isWorkspaceKnowledgeBinding(value: unknown): value is WorkspaceKnowledgeBinding {
  if (!isPlainRecord(value)) return false;
  const { endpoint, actorID, projectId, projectName, maintain } = value;
  return (
    isTextUpTo(endpoint, 2048) &&
    parseServiceAddress(endpoint) !== undefined &&
    isTextUpTo(actorID, 300) &&
    actorID !== "" &&
    isKnowledgeProjectID(projectId) &&
    isTextUpTo(projectName, 300) &&
    typeof maintain === "boolean"
  );
}

/** The valid links among stored ones, by workspace directory. */
export function normalizeWorkspaceKnowledgeBindings(
  value: unknown,
): Record<string, WorkspaceKnowledgeBinding> | undefined {
  if (!isPlainRecord(value)) return undefined;
  const bindings = new Map<string, WorkspaceKnowledgeBinding>();
  for (const [directory, binding] of Object.entries(value)) {
    if (directory === "" || directory.length > 4096 || directory.includes("\0")) continue;
    if (!isWorkspaceKnowledgeBinding(binding)) continue;
    const { endpoint, actorID, projectId, projectName, maintain } = binding;
    bindings.set(directory, { endpoint, actorID, projectId, projectName, maintain });
  }
  return Object.fromEntries(bindings);
}

export function normalizeKnowledgeServiceTarget(value: unknown): KnowledgeServiceTarget | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { endpoint, tokenEnv } = value;
  if (!isTextUpTo(endpoint, 2000) || /[\u0000-\u001f\u007f]/.test(endpoint)) return undefined;
  if (typeof tokenEnv !== "string" || !TOKEN_ENV_PATTERN.test(tokenEnv)) return undefined;
  const url = parseServiceAddress(endpoint.trim());
  return url && { endpoint: url.origin + url.pathname.replace(/\/+$/, ""), tokenEnv };
}
