import type { MessageInfo, MessagePart, ShellRecord, TextPart, ToolPart, TurnFileDiff } from "@ostrel/protocol/engine";
import { translate } from "../../../i18n/translate";
import { fileUrlToPath, pathToFileUrl, resolveFileLinkUrl } from "../../../util/fileLinks";
import { isWindowsStylePath, workspaceRelativePath } from "../../../util/paths";
import { changedFilesOfToolPart } from "../changedFiles";
import {
  type ArtifactOrigin,
  findDeliverablePathsInAnswer,
  findDeliveryLinks,
  findWorkspacePathsInText,
  type SessionArtifact,
} from "../deliverables";
import {
  collectOfficeArtifactChecks,
  type OfficeArtifactCheck,
  type OfficePreviewCheck,
  type OfficeValidationCheck,
} from "../officeChecks";
import {
  firstFilledText,
  isCompactionSummaryMessage,
  isOwnPart,
  numberField,
  type PartsByMessage,
  partsOf,
  textField,
  toolFields,
} from "../records";
import { resolveFileReferenceInWorkspace } from "../references";
import { FILE_MUTATION_TOOL_NAMES } from "../toolDiffs";
import { SUBAGENT_TOOL_NAMES } from "../toolFamilies";
import { type AnswerLink, extractAnswerLinks, normalizeLink } from "./answerLinks";
import { rememberForPart } from "./partMemory";
import { collectSessionSourceFiles, type SessionSourceFile } from "./sourceFiles";
import {
  type SessionLiveness,
  type SubagentItemStatus,
  type SubagentOutputItem,
  subagentOutputItem,
} from "./subagentItems";

/** All that one session has produced: files, previews, links, subagents, processes. */
export interface SessionOutputsInput extends SessionLiveness {
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly sessionDiff: readonly TurnFileDiff[];
  /** The session was taken back to this message: what it had changed is undone. */
  readonly revertMessageID?: string | undefined;
  readonly shells: readonly ShellRecord[];
  /** Any value that changes when the records behind `backgroundTask` do. */
  readonly backgroundTaskVersion?: unknown;
  /** The session's outputs revision. With it the messages needn't be compared. */
  readonly revision?: string | number | undefined;
}

export interface SessionOutputsProjection {
  readonly artifacts: readonly SessionArtifact[];
  readonly officePreviews: readonly OfficePreviewCheck[];
  /** Checked documents that were neither previewed nor exported since. */
  readonly artifactChecks: readonly OfficeValidationCheck[];
  readonly references: readonly AnswerLink[];
  readonly sourceFiles: readonly SessionSourceFile[];
  readonly subagents: SubagentOutputs;
  readonly processes: readonly (ShellRecord | HistoricalProcess)[];
  /** A key for each thing above, such as a file, a link or a process. Sorted. */
  readonly keys: readonly string[];
}

interface SubagentOutputs extends Readonly<Record<SubagentItemStatus, number>> {
  readonly total: number;
  /** The latest ones, those at work first. */
  readonly items: readonly SubagentOutputItem[];
}

/** A background command that the engine doesn't list any more. */
interface HistoricalProcess {
  readonly id: string;
  readonly sessionID: string;
  readonly messageID: string;
  readonly command: string;
  readonly description: string;
  readonly type: "shell" | "monitor";
  readonly status: "unknown";
  readonly exitCode: null;
  readonly pid: number | null;
  readonly startedAt: number;
  readonly exitedAt: null;
  readonly historical: true;
}

const MAX_SUBAGENT_ITEMS = 12;

export function buildSessionOutputs(input: SessionOutputsInput): SessionOutputsProjection {
  const { directory, sessionID, messages, parts, revertMessageID } = input;
  const own = messages.filter((message) => message.sessionID === sessionID && !isCompactionSummaryMessage(message));
  const answers = own.filter(({ role }) => role === "assistant");
  const keys = new Set<string>();
  const artifacts = createArtifactList(directory, keys);

  const sessionDiff = revertMessageID ? [] : input.sessionDiff;
  for (const diff of [...sessionDiff, ...own.filter(({ id }) => id !== revertMessageID).flatMap(reportedDiffs)]) {
    artifacts.add(diff.file, { origin: "change", ...lineCounts(diff.additions, diff.deletions) });
  }
  const checks = collectOfficeArtifactChecks({ sessionID, messages, parts, workspaceDirectory: directory });
  const { officePreviews, artifactChecks } = sortOfficeChecks(checks, artifacts);
  const processes = new Map<string, ShellRecord | HistoricalProcess>();
  const subagentItems: SubagentOutputItem[] = [];
  const answerParts: MessagePart[] = [];
  for (const message of answers) {
    for (const part of partsOf(parts, message.id)) {
      if (!isOwnPart(part, message)) continue;
      answerParts.push(part);
      if (part.type === "text")
        for (const { path, ...facts } of filesOfAnswer(part, directory)) artifacts.add(path, facts);
      else if (part.type === "patch") for (const file of part.files) artifacts.add(file, { origin: "change" });
      else if (part.type !== "tool") continue;
      else if (SUBAGENT_TOOL_NAMES.has(part.tool)) {
        if (keys.has(`tool:${part.id}`)) continue;
        subagentItems.push(subagentOutputItem(part, message, subagentItems.length + 1, input));
        keys.add(`tool:${part.id}`);
      } else {
        for (const { path, ...facts } of filesOfCall(part, directory)) artifacts.add(path, facts);
        const process = processOfCall(part, message);
        if (process) processes.set(process.id, process);
      }
    }
  }
  const previewLinks = new Set(officePreviews.map(({ previewURL }) => normalizeLink(previewURL)));
  const references = extractAnswerLinks(answerParts, Number.POSITIVE_INFINITY).filter(
    ({ url }) => !previewLinks.has(normalizeLink(url)),
  );
  for (const shell of input.shells) if (shell.sessionID === sessionID) processes.set(shell.id, shell);

  for (const { partID, format } of officePreviews) keys.add(`office-preview:${partID}:${format}`);
  for (const { url } of references) keys.add(`assistant-url:${normalizeLink(url)}`);
  for (const id of processes.keys()) keys.add(`shell:${id}`);
  for (const { key } of artifactChecks) keys.add(`office-validation:${key}`);
  return {
    artifacts: artifacts.list(),
    officePreviews,
    artifactChecks,
    references,
    sourceFiles: collectSessionSourceFiles(own, parts),
    subagents: summarizeSubagents(subagentItems),
    processes: [...processes.values()],
    keys: [...keys].sort(),
  };
}

function reportedDiffs({ role, summary }: MessageInfo): readonly TurnFileDiff[] {
  return role === "user" && typeof summary === "object" && Array.isArray(summary.diffs) ? summary.diffs : [];
}

function lineCounts(added: number | undefined, removed: number | undefined) {
  return { ...(added !== undefined && { added }), ...(removed !== undefined && { removed }) };
}

// Files

type ArtifactFacts = Omit<SessionArtifact, "path" | "source" | "origin"> & { readonly origin: ArtifactOrigin };

interface ArtifactList {
  add(path: string, facts: ArtifactFacts): void;
  list(): SessionArtifact[];
}

/** What says more about a file replaces what says less. */
const ORIGIN_RANK: Readonly<Record<ArtifactOrigin, number>> = { change: 0, tool: 1, assistant: 2, export: 3 };

/** Each file once, in the order of its first mention. */
function createArtifactList(directory: string, keys: Set<string>): ArtifactList {
  const artifacts = new Map<string, SessionArtifact & { readonly origin: ArtifactOrigin }>();
  const isWindowsWorkspace = isWindowsStylePath(directory);
  return {
    add(given, facts) {
      const isExternal = facts.scope === "external";
      const url = isExternal ? pathToFileUrl(given) : undefined;
      const path = isExternal ? url && fileUrlToPath(url) : workspaceRelativePath(directory, given);
      if (!path) return;
      const ignoresCase = isExternal ? isWindowsStylePath(path) : isWindowsWorkspace;
      const key = (isExternal ? "external-file:" : "file:") + (ignoresCase ? path.toLowerCase() : path);
      keys.add(key);
      const known = artifacts.get(key);
      const isStronger = !known || ORIGIN_RANK[facts.origin] > ORIGIN_RANK[known.origin];
      const origin = isStronger ? facts.origin : known.origin;
      artifacts.set(key, { ...known, ...facts, origin, path: known?.path ?? path, source: "session" });
    },
    list: () => [...artifacts.values()],
  };
}

function sortOfficeChecks(checks: readonly OfficeArtifactCheck[], artifacts: ArtifactList) {
  const officePreviews: OfficePreviewCheck[] = [];
  const pending = new Map<string, OfficeValidationCheck>();
  for (const check of checks) {
    const { format, relativeSpecPath, evidence } = check;
    const document = `${format}:${relativeSpecPath}`;
    // Removed first, so that a later check also takes the later place.
    if (relativeSpecPath !== undefined) pending.delete(document);
    if (check.kind === "validation") pending.set(document, check);
    else if (check.kind === "preview") officePreviews.push(check);
    else {
      const facts = { format, ...(evidence && { evidence }), ...(relativeSpecPath && { relativeSpecPath }) };
      artifacts.add(check.relativePath, { origin: "export", ...facts });
    }
  }
  return { officePreviews, artifactChecks: [...pending.values()] };
}

type FoundFile = ArtifactFacts & { readonly path: string };

/** Files that an answer hands over, by path or by link. */
const filesOfAnswer = rememberForPart(({ text }: TextPart, directory): readonly FoundFile[] => {
  const origin = "assistant";
  const linked = findDeliveryLinks(text).flatMap((target): FoundFile | [] => {
    const url = resolveFileLinkUrl(target);
    const localPath = url === undefined ? undefined : fileUrlToPath(url);
    const file = resolveFileReferenceInWorkspace(directory, localPath ?? target);
    if (file) return { path: file.absolutePath, origin };
    return localPath === undefined ? [] : { path: localPath, origin, scope: "external" };
  });
  return [...findDeliverablePathsInAnswer(directory, [text]).map((path) => ({ path, origin }) as const), ...linked];
});

/** The files that a call has changed or printed. */
const filesOfCall = rememberForPart((part: ToolPart, directory): readonly FoundFile[] => {
  const { status, metadata, output } = toolFields(part);
  if (status !== "completed") return [];
  if (FILE_MUTATION_TOOL_NAMES.has(part.tool)) {
    return changedFilesOfToolPart(directory, part).map(({ path, additions, deletions }) => ({
      path,
      origin: "change",
      ...lineCounts(additions, deletions),
    }));
  }
  if (part.tool !== "bash") return [];
  return findWorkspacePathsInText(directory, [output, metadata["output"]]).map((path) => ({ path, origin: "tool" }));
});

/** The process of a command that went on in the background. */
function processOfCall(part: ToolPart, message: MessageInfo): HistoricalProcess | undefined {
  const { metadata } = toolFields(part);
  const shellId = part.tool === "bash" ? firstFilledText(metadata["shellId"]) : undefined;
  return metadata["background"] === true && shellId ? historicalProcess(shellId, part, message) : undefined;
}

function historicalProcess(id: string, part: ToolPart, message: MessageInfo): HistoricalProcess {
  const { input, metadata, start } = toolFields(part);
  const description = firstFilledText(metadata["description"], input["description"]);
  return {
    id,
    sessionID: message.sessionID,
    messageID: message.id,
    command: textField(input, "command") ?? "",
    // Looked up when it is read, since the summary outlives a change of language.
    get description() {
      return description ?? translate("shell.backgroundProcess");
    },
    type: metadata["type"] === "monitor" ? "monitor" : "shell",
    status: "unknown",
    exitCode: null,
    pid: numberField(metadata, "pid") ?? null,
    startedAt: start ?? message.time.created,
    exitedAt: null,
    historical: true,
  };
}

// Subagents

const STATUS_RANK: Readonly<Record<SubagentItemStatus, number>> = {
  running: 0,
  failed: 1,
  interrupted: 1,
  unknown: 1,
  warning: 1,
  completed: 2,
};

function summarizeSubagents(items: readonly SubagentOutputItem[]): SubagentOutputs {
  const counts = { running: 0, completed: 0, failed: 0, interrupted: 0, unknown: 0, warning: 0 };
  for (const { status } of items) counts[status] += 1;
  const sorted = [...items].sort(
    (a, b) => STATUS_RANK[a.status] - STATUS_RANK[b.status] || b.updatedAt - a.updatedAt || b.order - a.order,
  );
  return { ...counts, total: items.length, items: sorted.slice(0, MAX_SUBAGENT_ITEMS) };
}
