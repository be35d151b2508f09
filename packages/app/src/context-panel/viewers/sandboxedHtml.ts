/** No access to the application, no forms, windows or downloads: only the page's own scripts. */
export const HTML_PREVIEW_SANDBOX = "allow-scripts";

const HTML_PREVIEW_CONTENT_POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'; img-src data: blob:; font-src data:; media-src data: blob:; connect-src 'none'; frame-src 'none'; form-action 'none'; base-uri 'none';";

const BODY_STYLE = "body{margin:12px;font:14px/1.6 system-ui,sans-serif}";

/**
 * Leads to a part of the page: the browser would take "#part" for one of the application's own page. It's no step on the
 * way back to the last conversation.
 */
const PART_LINKS = `addEventListener("click", (event) => {
  const part = event.target.closest("a")?.getAttribute("href");
  if (event.defaultPrevented || !part?.startsWith("#")) return;
  event.preventDefault();
  location.replace("about:srcdoc" + part);
});`;

/** The policy stands before anything of the page, so that nothing there can load or weaken it. */
export function buildSandboxedDocument(html: string): string {
  const policy = `<meta http-equiv="Content-Security-Policy" content="${HTML_PREVIEW_CONTENT_POLICY}">`;
  const head = `<meta charset="utf-8">${policy}<style>${BODY_STYLE}</style><script>${PART_LINKS}</script>`;
  return `<!doctype html><html><head>${head}</head><body>${html}</body></html>`;
}

/**
 * Addresses on the network in a page. Each pattern looks only as far as the next tag, and once at each space: texts are
 * long.
 */
const EXTERNAL_HTML_RESOURCE_PATTERNS: readonly RegExp[] = [
  /<[a-z][a-z0-9-]*\s(?:[^<>]*\s)?src\s*=\s*(?:["']\s*)?(?:https?:)?\/\//i,
  /<link\s(?:[^<>]*\s)?href\s*=\s*(?:["']\s*)?(?:https?:)?\/\//i,
  /url\(\s*(?:["']\s*)?(?:https?:)?\/\//i,
  /@import\s+["']\s*(?:https?:)?\/\//i,
];

export function hasExternalHtmlResources(html: unknown): boolean {
  return (
    typeof html === "string" && html !== "" && EXTERNAL_HTML_RESOURCE_PATTERNS.some((pattern) => pattern.test(html))
  );
}
