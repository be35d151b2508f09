import { isPlainRecord } from "@ostrel/protocol/records";
import { sendPageEvent } from "../../util/pageEvents";

const MAX_URL_CHARS = 4_096;

/** The address in full, if it is a web address that carries neither credentials nor anything behind the path. */
export function checkKnowledgeServiceUrl(value: unknown): string | undefined {
  if (typeof value !== "string" || value.trim() === "" || value.length > MAX_URL_CHARS) return undefined;
  if (!URL.canParse(value.trim())) return undefined;
  const url = new URL(value.trim());
  const isPlain = /^https?:$/.test(url.protocol) && !url.username && !url.password && !url.search && !url.hash;
  return isPlain ? url.href : undefined;
}

/** The shell opens the page in the system's browser. */
export function openKnowledgeServicePage(value: unknown): void {
  const url = checkKnowledgeServiceUrl(value);
  if (url) sendPageEvent("ostrel:open-knowledge-nexil", { url });
}

export function readKnowledgeServicePageRequest(detail: unknown): string | undefined {
  return isPlainRecord(detail) ? checkKnowledgeServiceUrl(detail["url"]) : undefined;
}
