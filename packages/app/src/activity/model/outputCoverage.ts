import type { ToolPart } from "@ostrel/protocol/engine";
import type { PlainRecord } from "@ostrel/protocol/records";
import { translate } from "../../i18n/translate";
import type { ThreadPartItem } from "../../thread/models/displayItems";
import { toolFields } from "../../thread/models/records";
import { normalizeToolName } from "../../thread/models/toolFamilies";
import { bashExitCode, resolveToolStatus } from "../../thread/models/toolStatus";
import { isBashOutputView } from "./items";
import type { ActivityStatus } from "./status";

/** How complete the output of a call is; only what applies is there. */
export interface ToolOutputCoverage {
  /** Characters that the engine's buffer has dropped. */
  readonly omittedCodeUnits?: number;
  /** The call shows a part of its output. */
  readonly truncated: boolean;
  /** Where the engine has saved the output. */
  readonly outputPath?: string;
  readonly outputState?: "empty" | "no_match" | "output";
  readonly process?: { readonly status: "running" | "exited" | "killed"; readonly exitCode?: number | null };
}

const MAX_PATH_CHARS = 4096;

function isAbsoluteOutputPath(path: string): boolean {
  return (
    path !== "" &&
    path.length <= MAX_PATH_CHARS &&
    !/[\u0000-\u001f\u007f]/.test(path) &&
    /^(?:\/|[a-z]:[\\/]|\\\\)/i.test(path)
  );
}

function oneOf<T extends string>(value: unknown, allowed: readonly T[]): T | undefined {
  return allowed.find((each) => each === value);
}

export function readToolOutputCoverage(part: ToolPart): ToolOutputCoverage | undefined {
  const { metadata } = toolFields(part);
  const { outputOmitted, truncated, outputPath } = metadata;
  const omittedCodeUnits = Number.isSafeInteger(outputOmitted) && Number(outputOmitted) > 0 && Number(outputOmitted);
  const path = typeof outputPath === "string" ? outputPath.trim() : "";
  const outputState = oneOf(metadata["outputState"], ["empty", "no_match", "output"]);
  const process = processOf(part, metadata);
  const coverage: ToolOutputCoverage = {
    ...(omittedCodeUnits && { omittedCodeUnits }),
    truncated: truncated === true,
    ...(isAbsoluteOutputPath(path) && { outputPath: path }),
    ...(outputState && { outputState }),
    ...(process && { process }),
  };
  return Object.keys(coverage).length > 1 || coverage.truncated ? coverage : undefined;
}

function processOf(part: ToolPart, metadata: PlainRecord): ToolOutputCoverage["process"] {
  const tool = normalizeToolName(part.tool);
  if (tool === "bash_output") {
    const status = oneOf(metadata["status"], ["running", "exited", "killed"]);
    const { exitCode } = metadata;
    const isCode = exitCode === null || Number.isSafeInteger(exitCode);
    if (!status) return undefined;
    return status !== "running" && isCode
      ? { status, exitCode: exitCode === null ? null : Number(exitCode) }
      : { status };
  }
  const exitCode = tool === "ssh_exec" ? remoteExitCode(part, metadata) : bashExitCode(part);
  return exitCode ? { status: "exited", exitCode } : undefined;
}

function remoteExitCode(part: ToolPart, { exit }: PlainRecord): number | undefined {
  const { status } = toolFields(part);
  return (status === "completed" || status === "error") && Number.isSafeInteger(exit) ? Number(exit) : undefined;
}

/** Whether there is something to add beside the call's title. */
export function hasOutputSummary(coverage: ToolOutputCoverage | undefined): coverage is ToolOutputCoverage {
  if (!coverage) return false;
  const { omittedCodeUnits, outputPath, process, outputState } = coverage;
  return Boolean(omittedCodeUnits || outputPath || process || outputState === "empty" || outputState === "no_match");
}

export interface CombinedOutputCoverage {
  readonly omitted: boolean;
  readonly truncated: boolean;
}

export function combinedOutputCoverage(parts: readonly ToolPart[]): CombinedOutputCoverage | undefined {
  const coverages = parts.map(readToolOutputCoverage);
  const omitted = coverages.some((coverage) => coverage?.omittedCodeUnits !== undefined);
  const truncated = coverages.some((coverage) => coverage?.truncated);
  return omitted || truncated ? { omitted, truncated } : undefined;
}

// Reads of a background command's output

export function backgroundOutputReadTitle(status: string): string {
  switch (status) {
    case "completed":
      return translate("toolOutput.readReturned");
    case "error":
      return translate("toolOutput.readFailed");
    case "running":
      return translate("toolOutput.reading");
    case "interrupted":
    case "killed":
      return translate("toolOutput.readInterrupted");
    default:
      return translate("toolOutput.readPending");
  }
}

/** A read that returned tells how the process has ended. */
export function backgroundOutputReadStatus(part: ToolPart, live = true): ActivityStatus {
  const status = resolveToolStatus(part, undefined, live) ?? "unknown";
  const process = status === "completed" ? readToolOutputCoverage(part)?.process : undefined;
  if (process?.status === "killed") return "interrupted";
  return process?.status === "exited" && process.exitCode ? "error" : status;
}

export interface BackgroundOutputReadGroup {
  readonly parts: readonly ToolPart[];
  readonly status: ActivityStatus;
  readonly readCount: number;
  /** Reads that failed, were cut off, or whose end isn't known. */
  readonly attentionCount: number;
}

const GROUP_STATUS_RANK: readonly ActivityStatus[] = ["error", "interrupted", "running", "pending", "unknown"];
const ATTENTION_STATUSES: ReadonlySet<ActivityStatus> = new Set(["error", "interrupted", "unknown"]);

export function groupBackgroundOutputReads(views: readonly ThreadPartItem[], live = true): BackgroundOutputReadGroup {
  const parts = views.flatMap((view) => (view.type === "tool" && isBashOutputView(view) ? view.part : []));
  const statuses = parts.map((part) => backgroundOutputReadStatus(part, live));
  return {
    parts,
    status: GROUP_STATUS_RANK.find((status) => statuses.includes(status)) ?? "completed",
    readCount: parts.length,
    attentionCount: statuses.filter((status) => ATTENTION_STATUSES.has(status)).length,
  };
}
