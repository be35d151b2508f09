import { asPlainRecord } from "@ostrel/protocol/records";
import { translate } from "../../i18n/translate";
import { normalizeToolName, WEB_SEARCH_TOOLS } from "../../thread/models/toolFamilies";

/** A failed search whose reason is known, in words that help. */
export interface SearchToolErrorPresentation {
  readonly kind: "exa-public-rate-limit";
  readonly summary: string;
  readonly explanation: string;
  /** The whole text, as received. */
  readonly detail: string;
}

const CODE_SEARCH_TOOLS: ReadonlySet<string> = new Set(["codesearch", "code_search"]);
const SEARCH_RATE_LIMIT_TOOLS: ReadonlySet<string> = new Set([...WEB_SEARCH_TOOLS, ...CODE_SEARCH_TOOLS]);
const PUBLIC_LIMIT = /\bexa(?:['’]s)?\s+free MCP rate limit/i;

/** The message inside "Search error (429): {…}"; else the text itself. */
function extractSearchErrorMessage(text: string): string {
  const body = /^(?:Code search|Search) error \(\d+\):\s*(\{[\s\S]*\})$/.exec(text.trim())?.[1];
  if (body === undefined) return text;
  try {
    const message = asPlainRecord(asPlainRecord(JSON.parse(body))?.["error"])?.["message"];
    return typeof message === "string" ? message : text;
  } catch {
    // Cut or damaged: the whole text is searched.
    return text;
  }
}

export function classifySearchToolError(name: string, text: string): SearchToolErrorPresentation | undefined {
  const tool = normalizeToolName(name);
  if (!SEARCH_RATE_LIMIT_TOOLS.has(tool) || !/\b429\b/.test(text)) return undefined;
  if (!PUBLIC_LIMIT.test(extractSearchErrorMessage(text))) return undefined;
  return {
    kind: "exa-public-rate-limit",
    summary: translate(
      CODE_SEARCH_TOOLS.has(tool) ? "helpers.toolError.exaCodeLimit" : "helpers.toolError.exaWebLimit",
    ),
    explanation: translate("helpers.toolError.exaExplanation"),
    detail: text,
  };
}
