import { translate } from "../../i18n/translate";
import type { SessionArtifact } from "../../thread/models/deliverables";
import type { ArtifactEvidence, OfficePreviewCheck } from "../../thread/models/officeChecks";

const MAX_PREVIEWS = 3;

/** What a check of a document says, in a few words. */
export function evidenceSummary({ status, errors, warnings, blockers }: ArtifactEvidence): string {
  if (status === "failed") {
    const issues = blockers || errors;
    return issues > 0
      ? translate("conversation.output.issues", { n: issues })
      : translate("conversation.output.needsAction");
  }
  return warnings > 0
    ? translate("conversation.output.warnings", { n: warnings })
    : translate("conversation.output.needsReview");
}

export const evidenceDetail = ({ errors, warnings, blockers }: ArtifactEvidence): string =>
  translate("conversation.output.evidence", { errors, warnings, blockers });

export function countIssues(evidences: readonly ArtifactEvidence[]): number {
  return evidences.reduce(
    (total, { status, errors, warnings, blockers }) =>
      total + (status === "failed" ? blockers || errors || 1 : warnings || 1),
    0,
  );
}

function specKey({ format, relativeSpecPath }: Pick<SessionArtifact, "format" | "relativeSpecPath">) {
  if (!format || !relativeSpecPath) return undefined;
  const path = relativeSpecPath.replaceAll("\\", "/").replace(/^\.\//, "").replace(/\/+$/, "");
  return `${format}\0${path}`;
}

/** The latest previews of documents that weren't exported since. */
export function pickOfficePreviews(
  previews: readonly OfficePreviewCheck[],
  artifacts: readonly SessionArtifact[],
): readonly OfficePreviewCheck[] {
  const exported = new Set(artifacts.map(specKey));
  const latest = new Map<string, OfficePreviewCheck>();
  for (const preview of previews) {
    const spec = specKey(preview);
    if (spec !== undefined && exported.has(spec)) continue;
    const key = spec ?? `${preview.format}\0${preview.previewURL}`;
    latest.delete(key);
    latest.set(key, preview);
  }
  return [...latest.values()].slice(-MAX_PREVIEWS);
}
