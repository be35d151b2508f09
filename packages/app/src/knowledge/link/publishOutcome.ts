import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { stringOrEmpty } from "@ostrel/protocol/records";
import { isKnowledgeProjectID, isTextUpTo } from "../../state/knowledgeBindings";
import { type PartsByMessage, partsOf, toolOutputRecord } from "../../thread/models/records";
import { checkKnowledgeServiceUrl } from "../credentials/servicePage";

/** The receipt of a publication that the agent made during a turn. */
export interface KnowledgePublishOutcome {
  readonly status: "verified" | "pending";
  readonly projectId: string;
  readonly endpoint: string;
  readonly actorId: string;
  /** Only of a verified one. */
  readonly revision?: string;
  readonly changeId?: string;
  readonly paths: readonly string[];
}

const MAX_PATHS = 20;
const MAX_PATH_CHARS = 1_000;
const PENDING_STATES: readonly unknown[] = [
  "committed-but-unverified",
  "committed_unverified",
  "pending",
  "accepted",
  "unknown",
  "conflict",
  "reconcile_pending",
  "offline",
  "applying",
];

/** The publishing command alone: the output of a second one on the same line could be mistaken for a receipt. */
const isPublishCommand = (command: string) =>
  /^orvane\s+knowledge\s+publish(?:\s|$)/.test(command) && !/[;|&\r\n`]|\$\(/.test(command);

function readReceipt(part: MessagePart): KnowledgePublishOutcome | undefined {
  if (part.type !== "tool" || part.tool !== "bash" || part.state.status !== "completed") return undefined;
  if (!isPublishCommand(stringOrEmpty(toolOutputRecord(part.state.input)["command"]).trim())) return undefined;
  const [output] = stringOrEmpty(part.state.output).split("\n<bash_metadata>");
  const { projectId, endpoint, actorId, status, verified, revision, changeId, paths } = toolOutputRecord(output);
  if (!isKnowledgeProjectID(projectId) || typeof actorId !== "string") return undefined;
  if (typeof endpoint !== "string" || !checkKnowledgeServiceUrl(endpoint)) return undefined;
  const listed: readonly unknown[] = Array.isArray(paths) ? paths : [];
  const shown = listed.filter((path) => isTextUpTo(path, MAX_PATH_CHARS)).slice(0, MAX_PATHS);
  const receipt = { projectId, endpoint, actorId, paths: shown };
  const isRevision = typeof revision === "string" && /^[a-f0-9]{40,64}$/.test(revision);
  if (verified === true && status === "committed" && isRevision && typeof changeId === "string") {
    return { ...receipt, status: "verified", revision, changeId };
  }
  return PENDING_STATES.includes(status) ? { ...receipt, status: "pending" } : undefined;
}

/** The last receipt among the commands that the agent ran in a turn. */
export function findKnowledgePublishOutcome(
  turnID: string,
  messages: readonly MessageInfo[],
  parts: PartsByMessage,
): KnowledgePublishOutcome | undefined {
  return messages
    .filter(({ role, parentID }) => role === "assistant" && parentID === turnID)
    .flatMap(({ id }) => partsOf(parts, id).flatMap((part) => readReceipt(part) ?? []))
    .at(-1);
}
