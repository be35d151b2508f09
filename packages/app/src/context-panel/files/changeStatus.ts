import { translate } from "../../i18n/translate";

/** How a file has changed, as one letter and in words. Whatever isn't known counts as modified. */
export function changeLetter(status: string): "A" | "D" | "M" {
  if (status === "added") return "A";
  return status === "deleted" ? "D" : "M";
}

export function changeStatusLabel(status: string): string {
  if (status === "added") return translate("wb.review.added");
  return translate(status === "deleted" ? "wb.review.deleted" : "wb.review.modified");
}
