import type { MessagePart, PermissionRequest, QuestionRecord } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { sessionRootOrSelf, sessionSubtreeIds } from "../session/lists/sessionTree";
import type { PartsByMessage } from "../thread/models/records";

/** What waits for the user in a conversation and below it: requests of its subagents belong to it too. */

/** Which subagent asks. */
export interface PromptSource {
  readonly agent?: string;
  readonly description: string;
}

interface PromptOwner {
  readonly ownerSessionID: string;
  /** Nothing when the conversation itself asks. */
  readonly source?: PromptSource | undefined;
}

type PermissionPrompt = PromptOwner & { readonly kind: "permission"; readonly request: PermissionRequest };
type QuestionPrompt = PromptOwner & { readonly kind: "question"; readonly request: QuestionRecord };
export type PendingPrompt = PermissionPrompt | QuestionPrompt;

export function pendingPromptKey({ kind, ownerSessionID, request }: PendingPrompt): string {
  return JSON.stringify([kind, ownerSessionID, request.id]);
}

/** A session's requests as they are stored: what names another session is left out. */
type StoredRequests<T> = (sessionID: string) => readonly T[] | undefined;

export interface PendingPromptsInput {
  readonly rootSessionID: string;
  readonly sessions: readonly unknown[];
  readonly permissions: Readonly<Record<string, readonly PermissionRequest[] | undefined>>;
  readonly questions: ReadonlyMap<string, readonly QuestionRecord[]>;
  readonly parts: PartsByMessage;
}

interface SessionRecord {
  readonly parentID: string | undefined;
  readonly title: string;
}

function readSessions(sessions: readonly unknown[]): ReadonlyMap<string, SessionRecord> {
  const records = new Map<string, SessionRecord>();
  for (const session of sessions) {
    if (!isPlainRecord(session)) continue;
    const { id, parentID, title = "" } = session;
    const isValid = typeof id === "string" && id !== "" && typeof title === "string";
    if (!isValid || (parentID !== undefined && typeof parentID !== "string") || records.has(id)) continue;
    records.set(id, { parentID: parentID || undefined, title });
  }
  return records;
}

const NO_PROMPTS: readonly PendingPrompt[] = Object.freeze([]);

/** Permissions first. A subagent's own view shows only its own. */
export function collectPendingPrompts(input: PendingPromptsInput): readonly PendingPrompt[] {
  const { rootSessionID, sessions, permissions, questions, parts } = input;
  // This runs with every piece of streamed text, and nearly always nothing waits.
  const isQuiet = ![...Object.values(permissions), ...questions.values()].some((list) => list && list.length > 0);
  if (isQuiet) return NO_PROMPTS;
  const isRoot = sessionRootOrSelf(sessions, rootSessionID) === rootSessionID;
  const tree = isRoot ? sessionSubtreeIds(sessions, rootSessionID) : [rootSessionID];
  const treeIDs = new Set(tree);
  const records = readSessions(sessions);
  const seen = new Set<string>();

  function collect<T extends PermissionRequest | QuestionRecord>(read: StoredRequests<T>, kind: PendingPrompt["kind"]) {
    return tree.flatMap((sessionID) => {
      return (read(sessionID) ?? []).flatMap((request) => {
        const key = JSON.stringify([kind, sessionID, request?.id]);
        if (!request?.id || typeof request.id !== "string" || request.sessionID !== sessionID || seen.has(key))
          return [];
        seen.add(key);
        const source = resolvePromptSource(rootSessionID, sessionID, treeIDs, records, parts);
        return [{ ownerSessionID: sessionID, source, request }];
      });
    });
  }
  return [
    ...collect((id) => (Object.hasOwn(permissions, id) ? permissions[id] : undefined), "permission").map((prompt) => ({
      ...prompt,
      kind: "permission" as const,
    })),
    ...collect((id) => questions.get(id), "question").map((prompt) => ({ ...prompt, kind: "question" as const })),
  ];
}

function resolvePromptSource(
  rootSessionID: string,
  sessionID: string,
  treeIDs: ReadonlySet<string>,
  sessions: ReadonlyMap<string, SessionRecord>,
  parts: PartsByMessage,
): PromptSource | undefined {
  if (sessionID === rootSessionID) return undefined;
  const session = sessions.get(sessionID);
  const parentID = session?.parentID;
  const launches =
    parentID !== undefined && treeIDs.has(parentID)
      ? Object.values(parts).flatMap((list = []) => list.filter((part) => isLaunchOf(part, parentID, sessionID)))
      : [];
  const [launch] = launches;
  if (launches.length === 1 && launch) {
    const input = asPlainRecord(asPlainRecord(asPlainRecord(launch)?.["state"])?.["input"]);
    const read = (key: string) => (typeof input?.[key] === "string" ? input[key].trim() : "");
    const agent = read("subagent_type");
    const description = read("description");
    if (description !== "") return { ...(agent !== "" && { agent }), description };
  }
  return { description: session?.title.trim() || sessionID };
}

function isLaunchOf(part: MessagePart, parentID: string, sessionID: string): boolean {
  if (part?.type !== "tool" || part.tool !== "task" || part.sessionID !== parentID) return false;
  return asPlainRecord(asPlainRecord(part.state)?.["metadata"])?.["sessionId"] === sessionID;
}
