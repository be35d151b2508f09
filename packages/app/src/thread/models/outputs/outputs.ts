import { createLruCache } from "@ostrel/protocol/collections";
import type { MessageInfo, MessagePart, ToolPart } from "@ostrel/protocol/engine";
import type { PlainRecord } from "@ostrel/protocol/records";
import { fnv1aToken } from "../../../util/hash";
import { directorySessionKey } from "../../../util/ids";
import { addressMark } from "../../../util/pictures";
import { listMessageAttachments } from "../attachments";
import { findDeliveryLinks, findDeliveryPathLines } from "../deliverables";
import {
  isCompactionSummaryMessage,
  isOwnPart,
  type PartsByMessage,
  partsOf,
  toolFields,
  toolOutputRecord,
} from "../records";
import { FILE_MUTATION_TOOL_NAMES } from "../toolDiffs";
import { SUBAGENT_TOOL_NAMES } from "../toolFamilies";
import { extractAnswerLinks, normalizeLink } from "./answerLinks";
import { buildSessionOutputs, type SessionOutputsInput, type SessionOutputsProjection } from "./projection";
import { inlineImageDataUrl, type SessionSourceFile } from "./sourceFiles";
import { subagentCallRefs } from "./subagentItems";

/** Remembers what the last sessions have produced, and tells when that may have changed. */
export interface SessionOutputsSnapshot {
  readonly summary: SessionOutputsProjection;
  readonly activityFingerprint: string;
  /** Of the live previews of presentations. */
  readonly presentationFingerprint: string;
  /** Both fingerprints together. */
  readonly snapshot: string;
}

interface Remembered {
  readonly fingerprint: string;
  readonly snapshot: SessionOutputsSnapshot;
}

const MAX_SESSIONS = 12;

export function createSessionOutputsMemo(build = buildSessionOutputs, limit = MAX_SESSIONS) {
  const sessions = createLruCache<string, Remembered>({ entries: limit });
  return {
    /** The same object as long as nothing has changed. */
    project(input: SessionOutputsInput): SessionOutputsSnapshot {
      const key = directorySessionKey(input.directory, input.sessionID);
      const fingerprint = memoFingerprint(input);
      const known = sessions.get(key);
      if (known?.fingerprint === fingerprint) return known.snapshot;
      const snapshot = takeSnapshot(build(input));
      sessions.set(key, { fingerprint, snapshot });
      return snapshot;
    },
  };
}

/** One memory for the whole page. */
export const { project: projectSessionOutputs } = createSessionOutputsMemo();

function takeSnapshot(summary: SessionOutputsProjection): SessionOutputsSnapshot {
  const presentations = summary.officePreviews.filter(({ format }) => format === "presentation");
  const activityFingerprint = JSON.stringify(summary.keys);
  const presentationFingerprint = JSON.stringify([
    ...new Set(presentations.map(({ previewURL }) => normalizeLink(previewURL))),
  ]);
  const snapshot = JSON.stringify([activityFingerprint, presentationFingerprint]);
  return { summary, activityFingerprint, presentationFingerprint, snapshot };
}

// Has anything changed?

function memoFingerprint(input: SessionOutputsInput): string {
  if (input.revision === undefined) return sessionOutputsFingerprint(input);
  return `revision:${input.revision}:liveness:${JSON.stringify(livenessOf(input))}`;
}

function livenessOf(input: SessionOutputsInput): unknown[] {
  const { activeSessionIDs, activeTurnParentID, backgroundTaskVersion, revertMessageID } = input;
  const active = activeSessionIDs ? [...activeSessionIDs].sort() : null;
  return [active, activeTurnParentID, backgroundTaskVersion, revertMessageID];
}

/** Changes whenever the projection may. */
function sessionOutputsFingerprint(input: SessionOutputsInput): string {
  const { sessionID, directory, messages, parts, sessionDiff, shells } = input;
  const signatures = messages
    .filter((message) => message.sessionID === sessionID)
    .flatMap((message) => messageOutputSignature(message, partsOf(parts, message.id)) ?? []);
  const ownShells = shells.filter((shell) => shell.sessionID === sessionID);
  return JSON.stringify([sessionID, directory, signatures, sessionDiff, ownShells, ...livenessOf(input)]);
}

const ARTIFACT_KIND = /^artifact-(?:validation|preview|export)$/;
const METADATA_KEYS = `kind status phase taskId taskID background shellId shellID type description pid format specPath
  previewURL revision artifactPath mime issues quality verification`.split(/\s+/);
const INPUT_KEYS = ["filePath", "command", "description", "cwd", "path"];
const OUTPUT_KEYS = ["status", "phase", "taskId", "taskID", "id", "background"];

function pick(record: PlainRecord, keys: readonly string[]): PlainRecord {
  return Object.fromEntries(keys.filter((key) => key in record).map((key) => [key, record[key]]));
}

/** What a part adds to the outputs, as a text. Nothing for texts: what they name is judged with their message. */
export function sessionOutputPartSignature(part: MessagePart): string | undefined {
  const signature = partSignature(part);
  return signature && JSON.stringify(signature);
}

function partSignature(part: MessagePart): unknown[] | undefined {
  switch (part.type) {
    case "file":
      return [part.id, "file", part.filename, part.mime, addressMark(part.url), part.source];
    case "patch":
      return [part.id, "patch", part.files];
    case "tool":
      return toolSignature(part);
    default:
      return undefined;
  }
}

function toolSignature(part: ToolPart): unknown[] | undefined {
  const { id, tool } = part;
  const fields = toolFields(part);
  const { status, input, output } = fields;
  const metadata = pick(fields.metadata, METADATA_KEYS);
  if (typeof metadata["kind"] === "string" && ARTIFACT_KIND.test(metadata["kind"])) return [id, tool, status, metadata];
  if (SUBAGENT_TOOL_NAMES.has(tool)) return [id, tool, status, metadata, pick(toolOutputRecord(output), OUTPUT_KEYS)];
  // A command in the background counts as soon as it has a shell.
  const hasResult = status === "completed" || (tool === "bash" && "shellId" in metadata);
  if (!hasResult || (tool !== "bash" && !FILE_MUTATION_TOOL_NAMES.has(tool))) return undefined;
  const outputText = typeof output === "string" ? output : JSON.stringify(output ?? null);
  return [id, tool, status, pick(input, INPUT_KEYS), metadata, fnv1aToken(outputText)];
}

/** What a message with its parts adds to the outputs, as a text. */
export function messageOutputSignature(message: MessageInfo, parts: readonly MessagePart[]): string | undefined {
  const { id, role, time, summary } = message;
  if (isCompactionSummaryMessage(message)) return undefined;
  const entries = parts.filter((part) => isOwnPart(part, message)).flatMap((part) => outputEntries(part, role));
  const diffs = role === "user" && typeof summary === "object" ? summary.diffs : undefined;
  if (entries.length === 0 && !diffs) return undefined;
  return JSON.stringify([id, role, role === "user" ? time.created : null, diffs, entries]);
}

function outputEntries(part: MessagePart, role: MessageInfo["role"]): unknown[][] {
  if (part.type === "text" && role === "assistant") {
    const found = [
      [part.id, "references", ...extractAnswerLinks([part], Number.POSITIVE_INFINITY).map(({ url }) => url)],
      [part.id, "deliveries", ...findDeliveryLinks(part.text)],
      [part.id, "paths", ...findDeliveryPathLines(part.text)],
    ];
    return found.filter(({ length }) => length > 2);
  }
  if (part.type === "text") {
    const attachments = listMessageAttachments([part]);
    return attachments.length > 0 ? [[part.id, "attachment", attachments]] : [];
  }
  const isExpected = role === "user" ? part.type === "file" : part.type === "patch" || part.type === "tool";
  const signature = isExpected ? partSignature(part) : undefined;
  return signature ? [signature] : [];
}

export function hasOutputContent(message: MessageInfo, parts: readonly MessagePart[]): boolean {
  return messageOutputSignature(message, parts) !== undefined;
}

// What to ask others

/** The child sessions and background tasks that a session's subagent calls name. */
export function collectSubagentReferences(input: {
  readonly sessionID: string;
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
}): { readonly childSessionIDs: string[]; readonly backgroundTaskIDs: string[] } {
  const childSessionIDs = new Set<string>();
  const backgroundTaskIDs = new Set<string>();
  for (const message of input.messages) {
    if (message.role !== "assistant" || message.sessionID !== input.sessionID) continue;
    if (isCompactionSummaryMessage(message)) continue;
    for (const part of partsOf(input.parts, message.id)) {
      if (part.type !== "tool" || !isOwnPart(part, message) || !SUBAGENT_TOOL_NAMES.has(part.tool)) continue;
      const { childSessionID, taskID } = subagentCallRefs(part);
      if (childSessionID !== undefined) childSessionIDs.add(childSessionID);
      if (taskID !== undefined) backgroundTaskIDs.add(taskID);
    }
  }
  return { childSessionIDs: [...childSessionIDs].sort(), backgroundTaskIDs: [...backgroundTaskIDs].sort() };
}

export interface SourceFileQuery {
  readonly paths: string[];
  /** Where each file was attached, which proves that the page may ask for it. */
  readonly sources: { readonly path: string; readonly messageID: string; readonly partID: string }[];
}

/** What to ask the host about: whether the attached files are still there. */
export function sourceFileAvailabilityRequest(files: readonly SessionSourceFile[]): SourceFileQuery {
  const query: SourceFileQuery = { paths: [], sources: [] };
  const seen = new Set<string>();
  for (const file of files) {
    const { path, messageID, partID, kind } = file;
    if (!path || seen.has(path) || inlineImageDataUrl(file) !== undefined) continue;
    seen.add(path);
    query.paths.push(path);
    if (kind !== "directory") query.sources.push({ path, messageID, partID });
  }
  return query;
}
