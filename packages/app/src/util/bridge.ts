import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { sanitizeMarkdownFilename } from "@ostrel/protocol/text";

declare global {
  var ostrel: OstrelBridge | undefined;
}

/** The host's operations, or nothing in a plain browser. Each operation may be missing by itself. */
export function getDesktopBridge(): OstrelBridge | undefined {
  return globalThis.ostrel;
}

/** Opens a web address outside the application. Rejects when the host refuses it. */
export async function openExternalLink(url: string): Promise<void> {
  const openExternal = getDesktopBridge()?.openExternal;
  if (openExternal) await openExternal(url);
  else window.open(url, "_blank", "noopener,noreferrer");
}

export interface MarkdownExport {
  readonly defaultName: string;
  readonly content: string;
}

/** Saves through the host's dialog, without a host as a download. `saved` is false when the user cancelled. */
export async function saveMarkdownExport(document: MarkdownExport): Promise<{ saved: boolean }> {
  const saveMarkdown = getDesktopBridge()?.saveMarkdown;
  if (!saveMarkdown) return downloadMarkdownExport(document);
  const { saved } = await saveMarkdown({ defaultName: document.defaultName, content: document.content });
  return { saved };
}

const DOWNLOAD_URL_LIFETIME_MS = 1000;

function downloadMarkdownExport({ defaultName, content }: MarkdownExport): { saved: boolean } {
  const url = URL.createObjectURL(new Blob([content], { type: "text/markdown;charset=utf-8" }));
  const link = window.document.createElement("a");
  link.href = url;
  link.download = sanitizeMarkdownFilename(defaultName);
  link.rel = "noopener";
  link.hidden = true;
  window.document.body.append(link);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(url), DOWNLOAD_URL_LIFETIME_MS);
  return { saved: true };
}
