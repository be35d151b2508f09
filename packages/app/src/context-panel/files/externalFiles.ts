import type { MessageKey } from "../../i18n/catalogue";

/** The host names its reasons inside the message of the error. The first that fits counts. */
const REASONS: readonly (readonly [RegExp, MessageKey])[] = [
  [/not-granted|not-authorized/i, "wb.external.expired"],
  [/too-large/i, "wb.external.large"],
  [/unsupported|binary/i, "wb.external.unsupportedType"],
  [/not-found|missing|stale/i, "wb.external.missing"],
];

export function externalPreviewErrorKey(failure: unknown): MessageKey {
  const message = failure instanceof Error ? failure.message : String(failure);
  return REASONS.find(([pattern]) => pattern.test(message))?.[1] ?? "wb.external.readFailed";
}

export function formatFileSize(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return "";
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 * 1024) return `${Math.round(bytes / 1024)} KB`;
  return `${(bytes / (1024 * 1024)).toFixed(1)} MB`;
}

/** The end of a path, which tells folders apart. */
export function shortDirectoryPath(path: string): string {
  const segments = path.replaceAll("\\", "/").split("/").filter(Boolean);
  return segments.slice(-3).join("/") || path;
}
