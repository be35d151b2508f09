import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { hasWordSequence, type WordSequence } from "../../util/patterns";
import { redactedHead } from "./redaction";

/** Sorts the raw error of a document's production, so that people are told what happened and what to do next. */
export type DocumentErrorKind = "provider" | "image-format" | "font" | "preview-required" | "shell-syntax" | "unknown";

export interface DocumentErrorClassification {
  readonly kind: DocumentErrorKind;
  readonly summary: string;
  readonly action: string;
  /** The error without secrets. */
  readonly detail: string;
  readonly truncated: boolean;
}

const DOCUMENT_ERROR_DETAIL_LIMIT = 2000;
const DOCUMENT_ERROR_SCAN_LIMIT = 32_768;

const TEXT_KEYS: Readonly<Record<DocumentErrorKind, readonly [summary: MessageKey, action: MessageKey]>> = {
  provider: ["conversation.docError.provider", "conversation.docError.providerAction"],
  "image-format": ["conversation.docError.image", "conversation.docError.imageAction"],
  font: ["conversation.docError.font", "conversation.docError.fontAction"],
  "preview-required": ["conversation.docError.preview", "conversation.docError.previewAction"],
  "shell-syntax": ["conversation.docError.syntax", "conversation.docError.syntaxAction"],
  unknown: ["conversation.docError.unknown", "conversation.docError.unknownAction"],
};

interface ErrorTest {
  readonly kind: DocumentErrorKind;
  readonly pattern: RegExp;
  /** Each within one line. */
  readonly sequences?: readonly WordSequence[];
}

/** The first that matches decides. */
const ERROR_TESTS: readonly ErrorTest[] = [
  {
    kind: "provider",
    pattern: /connection interrupted by provider|econnreset|etimedout|fetch failed|socket connection|socket hang up/i,
    sequences: [
      [/provider/i, /connection/i, /closed|reset/i],
      [/provider/i, /stream/i, /interrupt/i],
    ],
  },
  {
    kind: "image-format",
    pattern:
      /unknown image format|unsupported (?:pdf )?image (?:format|type)|invalid (?:png|jpeg) image|incomplete or corrupt png file/i,
    sequences: [
      [/pdf/i, /png|jpeg/i, /only|support/i],
      [/图片格式/, /不支持|无法识别/],
    ],
  },
  {
    kind: "font",
    pattern:
      /no installed pdf font covers all required characters|missing glyphs|orvane_pdf_font_path (?:is required|does not point to a file|cannot be used)/i,
    sequences: [
      [/font|字体/i, /not found|missing|unsupported|unavailable|cannot|could not|not available|缺失|找不到|不支持/i],
      [/cannot|could not|unable to/i, /load|open|find/i, /font/i],
    ],
  },
  {
    kind: "preview-required",
    pattern:
      /export requires a successful live preview|changed after preview|preview(?: evidence)?\s+(?:(?:is|was|has become|became)\s+)?(?:stale|missing|required|not found|out.of.date)|(?:stale|missing|required)\s+(?:live\s+)?preview|预览(?:记录|凭据)?(?:已经|已过|已)?(?:过期|失效|缺失|未完成)/i,
  },
  {
    kind: "shell-syntax",
    pattern: /\b(?:parsererror|syntaxerror)\b|missingendcurlybrace|missingendparenthesis/i,
    sequences: [[/unexpected token/i, /expression|statement/i]],
  },
];

export function classifyDocumentError(text: string): DocumentErrorClassification {
  const examined = redactedHead(text, DOCUMENT_ERROR_SCAN_LIMIT);
  const lines = examined.split(/[\r\n]+/);
  const kind =
    ERROR_TESTS.find(
      ({ pattern, sequences = [] }) =>
        pattern.test(examined) || sequences.some((words) => lines.some((line) => hasWordSequence(line, words))),
    )?.kind ?? "unknown";
  const [summary, action] = TEXT_KEYS[kind];
  return {
    kind,
    summary: translate(summary),
    action: translate(action),
    detail: examined.slice(0, DOCUMENT_ERROR_DETAIL_LIMIT),
    truncated: text.length > DOCUMENT_ERROR_SCAN_LIMIT || examined.length > DOCUMENT_ERROR_DETAIL_LIMIT,
  };
}
