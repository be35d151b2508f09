import { translate } from "../i18n/translate";
import { DiffCounts } from "./DiffCounts";

export interface ChangeCountsProps {
  readonly additions?: number | undefined;
  readonly deletions?: number | undefined;
  /** git couldn't count, as with binary files. */
  readonly unavailable?: boolean | undefined;
}

/** The lines that a change adds and removes, or that they weren't counted. */
export function ChangeCounts({ additions = 0, deletions = 0, unavailable }: ChangeCountsProps) {
  if (unavailable) return <span className="muted counts-unavailable">{translate("wb.review.countsUnavailable")}</span>;
  const label = translate("wb.review.counts", { additions, deletions });
  return <DiffCounts role="img" aria-label={label} additions={additions} deletions={deletions} />;
}
