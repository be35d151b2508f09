import type { WorkflowArtifactMetadata, WorkflowCommandRecord } from "@ostrel/protocol/workflow";
import { joinList } from "../../i18n/format";
import { getLocale, translate } from "../../i18n/translate";

/** How well a result is backed by what its step has done. */
export interface EvidenceSummary {
  readonly label: string;
  /** Several lines, for the tooltip. */
  readonly title: string;
  readonly severity: "error" | "warning" | "success";
}

const UNVERIFIED: ReadonlySet<string> = new Set(["no-commands", "no-commands-after-edit", "unknown"]);
const SHORT_COMMIT_CHARS = 8;

export function summarizeNodeEvidence(metadata: WorkflowArtifactMetadata | undefined): EvidenceSummary | undefined {
  if (!metadata) return undefined;
  const { evidence, changedFiles = [], tests = [], commands = [], commit } = metadata;
  const hasIssue =
    evidence !== undefined &&
    (evidence.failedCommands > 0 || evidence.unresolvedCommands > 0 || evidence.issues.length > 0);
  const isUnverified = !evidence || UNVERIFIED.has(evidence.freshness);
  const isIncomplete =
    evidence?.truncated === true ||
    evidence?.diffTruncated === true ||
    [...commands, ...tests].some(({ outputTruncated }) => outputTruncated === true);
  const verdict = hasIssue ? "issue" : isUnverified ? "stale" : isIncomplete ? "incomplete" : "verified";

  const label = [
    changedFiles.length > 0 && translate("wb.evidence.files", { count: changedFiles.length }),
    tests.length > 0 && translate("wb.evidence.tests", { done: tests.filter(hasPassed).length, total: tests.length }),
    commit && `@${commit.slice(0, SHORT_COMMIT_CHARS)}`,
    translate(`wb.evidence.${verdict}`),
  ];
  const testList = tests.map(({ command, exitCode, status }) => {
    return `${command} (${exitCode ?? status ?? translate("wb.evidence.notRecorded")})`;
  });
  const title = [
    changedFiles.length > 0 && translate("wb.evidence.changedFiles", { files: joinList(changedFiles) }),
    tests.length > 0 && translate("wb.evidence.testList", { tests: testList.join(getLocale() === "en" ? "; " : "；") }),
    commit && translate("wb.evidence.commit", { commit }),
    evidence
      ? translate("wb.evidence.summary", {
          success: evidence.successfulCommandsAfterLastEdit,
          failed: evidence.failedCommands,
          unresolved: evidence.unresolvedCommands,
        })
      : translate("wb.evidence.missing"),
  ];
  return {
    label: label.filter(Boolean).join(" · "),
    title: title.filter(Boolean).join("\n"),
    severity: hasIssue ? "error" : isUnverified || isIncomplete ? "warning" : "success",
  };
}

/** "Completed" only says that the command has ended. */
function hasPassed({ exitCode, status }: WorkflowCommandRecord): boolean {
  return exitCode === undefined ? status === "completed" : exitCode === 0;
}
