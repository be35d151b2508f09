import type { MessageInfo, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, isNonBlankText, type PlainRecord } from "@ostrel/protocol/records";
import { absolutePathFlavor, pathBaseName, workspaceRelativePath } from "../../util/paths";
import {
  firstFilledText,
  isCompactionSummaryMessage,
  isOwnPart,
  type PartsByMessage,
  partsOf,
  textField,
  toolFields,
} from "./records";

/** What the agent's tools report of the Office documents that they check, preview and export. */
export type OfficeFormat = "document" | "pdf" | "presentation" | "spreadsheet";

const OFFICE_FORMATS: ReadonlyMap<unknown, { format: OfficeFormat; extension: string; mime: string }> = new Map(
  (
    [
      ["document", ".docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"],
      ["pdf", ".pdf", "application/pdf"],
      ["presentation", ".pptx", "application/vnd.openxmlformats-officedocument.presentationml.presentation"],
      ["spreadsheet", ".xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"],
    ] as const
  ).map(([format, extension, mime]) => [format, { format, extension, mime }]),
);

export interface ArtifactEvidence {
  readonly status: "failed" | "warning" | "verified";
  readonly stage: "validation" | "export";
  readonly errors: number;
  readonly warnings: number;
  readonly blockers: number;
  readonly reopened?: true;
}

interface OfficeCheckBase {
  readonly key: string;
  readonly format: OfficeFormat;
  readonly partID: string;
  /** The file that describes the document. */
  readonly specPath?: string;
  readonly relativeSpecPath?: string;
  readonly evidence?: ArtifactEvidence;
}

export interface OfficeValidationCheck extends OfficeCheckBase {
  readonly kind: "validation";
  readonly specPath: string;
  readonly relativeSpecPath: string;
  readonly evidence: ArtifactEvidence;
}

export interface OfficePreviewCheck extends OfficeCheckBase {
  readonly kind: "preview";
  readonly previewURL: string;
  readonly revision: string;
}

interface OfficeExportCheck extends OfficeCheckBase {
  readonly kind: "export";
  readonly artifactPath: string;
  readonly relativePath: string;
  readonly name: string;
  readonly mime: string;
}

export type OfficeArtifactCheck = OfficeValidationCheck | OfficePreviewCheck | OfficeExportCheck;

// Evidence

const MAX_ISSUES = 1000;
const MAX_COUNT = 10_000;
const ARTIFACT_KINDS: ReadonlySet<unknown> = new Set(["artifact-validation", "artifact-preview", "artifact-export"]);

interface IssueCounts {
  readonly errors: number;
  readonly warnings: number;
  readonly blockers: number;
}

/** Nothing when a single issue isn't understood: a count that leaves some out would be wrong. */
function countArtifactIssues(issues: unknown): IssueCounts | undefined {
  if (!Array.isArray(issues) || issues.length > MAX_ISSUES) return undefined;
  const counts = { errors: 0, warnings: 0, blockers: 0 };
  for (const issue of issues) {
    const { level, message, blocksExport } = asPlainRecord(issue) ?? {};
    const isKnown = level === "error" || level === "warning";
    if (!isKnown || !isNonBlankText(message) || !(blocksExport === undefined || typeof blocksExport === "boolean")) {
      return undefined;
    }
    counts[level === "error" ? "errors" : "warnings"] += 1;
    if (level === "error" || blocksExport) counts.blockers += 1;
  }
  return counts;
}

export function officeArtifactEvidence(
  metadata: unknown,
  stage: ArtifactEvidence["stage"],
): ArtifactEvidence | undefined {
  const { issues, quality: qualityField, verification } = asPlainRecord(metadata) ?? {};
  const quality = asPlainRecord(qualityField) ?? {};
  const counted = countArtifactIssues(issues);
  const errors = counted?.errors ?? readCount(quality["errors"]);
  const warnings = counted?.warnings ?? readCount(quality["warnings"]);
  const blockers = counted?.blockers ?? readCount(quality["blockers"]) ?? errors;
  if (errors === undefined || warnings === undefined || blockers === undefined) return undefined;
  const hasFailed = quality["status"] === "failed" || errors > 0 || blockers > 0;
  const status = hasFailed ? "failed" : quality["status"] === "warning" || warnings > 0 ? "warning" : "verified";
  const isReopened = asPlainRecord(verification)?.["reopened"] === true || quality["reopened"] === true;
  return { status, stage, errors, warnings, blockers, ...(isReopened && { reopened: true }) };
}

function readCount(value: unknown): number | undefined {
  return Number.isSafeInteger(value) && Number(value) >= 0 && Number(value) <= MAX_COUNT ? Number(value) : undefined;
}

export function isFailedArtifactCheck(metadata: unknown): boolean {
  const { kind, quality } = asPlainRecord(metadata) ?? {};
  if (!ARTIFACT_KINDS.has(kind)) return false;
  const stage = kind === "artifact-export" ? "export" : "validation";
  return (
    asPlainRecord(quality)?.["status"] === "failed" || officeArtifactEvidence(metadata, stage)?.status === "failed"
  );
}

// Checks

/** The checks of a whole session, in the order of its messages, each once. */
export function collectOfficeArtifactChecks(input: {
  readonly sessionID: string;
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly workspaceDirectory: string;
}): OfficeArtifactCheck[] {
  const checks = new Map<string, OfficeArtifactCheck>();
  for (const message of input.messages) {
    if (message.role !== "assistant" || message.sessionID !== input.sessionID) continue;
    if (isCompactionSummaryMessage(message)) continue;
    for (const part of partsOf(input.parts, message.id)) {
      if (part.type !== "tool" || !isOwnPart(part, message) || !isNonBlankText(part.id)) continue;
      const check = readCheck(part, input.workspaceDirectory);
      if (check && !checks.has(check.key)) checks.set(check.key, check);
    }
  }
  return [...checks.values()];
}

function readCheck(part: ToolPart, directory: string): OfficeArtifactCheck | undefined {
  const { metadata } = toolFields(part);
  const known = OFFICE_FORMATS.get(metadata["format"]);
  if (!known) return undefined;
  const spec = readWorkspaceFile(metadata["specPath"], directory, ".json");
  const evidence = officeArtifactEvidence(metadata, metadata["kind"] === "artifact-export" ? "export" : "validation");
  const evidenceKey = evidence
    ? [
        evidence.status,
        evidence.errors,
        evidence.warnings,
        evidence.blockers,
        evidence.reopened ? "reopened" : "",
      ].join(":")
    : "";
  const specFields = spec && { specPath: spec.path, relativeSpecPath: spec.relativePath };
  const base = { format: known.format, partID: part.id, ...specFields, ...(evidence && { evidence }) };
  const keyOf = (kind: string, subject: string, state = evidenceKey) =>
    JSON.stringify([part.sessionID, part.id, kind, subject, state]);

  switch (metadata["kind"]) {
    case "artifact-validation":
      if (!specFields || !evidence) return undefined;
      return { ...base, ...specFields, evidence, kind: "validation", key: keyOf("validation", specFields.specPath) };
    case "artifact-preview": {
      const previewURL = readPreviewUrl(metadata);
      const revision = readRevision(metadata["revision"]);
      if (!previewURL || !revision) return undefined;
      const key = keyOf("preview", previewURL, `${revision}:${evidenceKey}`);
      return { ...base, kind: "preview", key, previewURL, revision };
    }
    case "artifact-export": {
      const artifact = readWorkspaceFile(metadata["artifactPath"], directory, known.extension);
      if (!artifact || metadata["mime"] !== known.mime) return undefined;
      const { path: artifactPath, relativePath } = artifact;
      const name = pathBaseName(relativePath);
      return {
        ...base,
        kind: "export",
        key: keyOf("export", artifactPath),
        artifactPath,
        relativePath,
        name,
        mime: known.mime,
      };
    }
    default:
      return undefined;
  }
}

function readWorkspaceFile(
  value: unknown,
  directory: string,
  extension: string,
): { readonly path: string; readonly relativePath: string } | undefined {
  const path = firstFilledText(value);
  if (!path || !absolutePathFlavor(path)) return undefined;
  const relativePath = workspaceRelativePath(directory, path);
  return relativePath?.toLowerCase().endsWith(extension) ? { path, relativePath } : undefined;
}

/** Previews are served on this machine only. */
function readPreviewUrl(metadata: PlainRecord): string | undefined {
  const text = textField(metadata, "previewURL")?.trim() ?? "";
  if (!URL.canParse(text)) return undefined;
  const url = new URL(text);
  const isLocal = ["127.0.0.1", "localhost", "[::1]"].includes(url.hostname.toLowerCase());
  return url.protocol === "http:" && !url.username && !url.password && isLocal ? url.href : undefined;
}

function readRevision(value: unknown): string | undefined {
  return typeof value === "number" && Number.isFinite(value) ? String(value) : firstFilledText(value);
}
