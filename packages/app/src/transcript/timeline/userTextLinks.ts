import { findAddresses } from "../../util/addresses";

/** The links in what a user has written. */
export type UserTextSegment =
  | { readonly kind: "text"; readonly text: string }
  | { readonly kind: "url" | "github-repository"; readonly href: string; readonly label: string };

const REPOSITORY_HOST = "github.com";
const MAX_LINK_CHARS = 4096;
const OWNER_PATTERN = /^[a-z0-9](?:[a-z0-9-]{0,37}[a-z0-9])?$/i;
const REPOSITORY_PATTERN = /^[a-z0-9_.-]{1,100}$/i;

export function parseUserTextLinks(text: string): UserTextSegment[] {
  const segments: UserTextSegment[] = [];
  let textStart = 0;
  for (const { start, address: label } of findAddresses(text)) {
    // "xhttp://" is no link.
    if (/[a-z0-9]/i.test(text.charAt(start - 1))) continue;
    const url = parseWebUrl(label);
    if (!url) continue;
    if (start > textStart) segments.push({ kind: "text", text: text.slice(textStart, start) });
    segments.push(repositoryLinkOf(url) ?? { kind: "url", href: url.href, label });
    textStart = start + label.length;
  }
  if (textStart < text.length || segments.length === 0) segments.push({ kind: "text", text: text.slice(textStart) });
  return segments;
}

function parseWebUrl(text: string): URL | undefined {
  if (text.length > MAX_LINK_CHARS || !URL.canParse(text)) return undefined;
  const url = new URL(text);
  const isWeb = url.protocol === "http:" || url.protocol === "https:";
  return isWeb && url.username === "" && url.password === "" ? url : undefined;
}

function repositoryLinkOf(url: URL): UserTextSegment | undefined {
  if (url.hostname.toLowerCase().replace(/^www\./, "") !== REPOSITORY_HOST || url.search || url.hash) return undefined;
  const segments = url.pathname.split("/").filter(Boolean);
  const [owner = "", name = ""] = segments;
  const repository = name.replace(/\.git$/i, "");
  if (segments.length !== 2 || !OWNER_PATTERN.test(owner) || !REPOSITORY_PATTERN.test(repository)) return undefined;
  const label = `${owner}/${repository}`;
  return { kind: "github-repository", href: `https://${REPOSITORY_HOST}/${label}`, label };
}
