import type { Tokens } from "marked";
import { once } from "../../util/once";
import { ASIAN } from "../../util/text";
import { KnownTagsTokenizer } from "./knownTags";

/**
 * Chinese, Japanese and Korean have no blanks between words, on which the standard relies. A bare address would take the
 * sentence behind it along. And opening marks are told from closing ones by blanks and punctuation, so `**注意：**请`
 * would show its asterisks. Beside their signs a mark may open and close: their punctuation counts as letters, and marks
 * between one of their letters and other punctuation as if a blank stood there.
 */

const ASIAN_SIGN = new RegExp(`[${ASIAN}]`, "u");

/**
 * Punctuation that no address holds, a bracket that was opened before it, or words right behind the host's name. Where it
 * has a port, also those behind the page: localhost:3000/login页面, but not localhost:8000/报告·终稿.html.
 */
const ADDRESS_END = new RegExp(
  [
    "[—‘-”…、-〿！-／：-＠［-｀｛-･]",
    String.raw`"(?<!\?[^"]*[=:+{(]".*)`, // but not those in ?query=up{job="node"}
    String.raw`\)(?<!\([^()]*\))[^\w)${ASIAN}]*(?=\p{L})[${ASIAN}]`,
    String.raw`(?=[,;!(]*[${ASIAN}])(?<=^(?:\w+://)?[\w.:-]+)`,
    String.raw`(?=[,;!]*[${ASIAN}])(?<=^(?:\w+://)?[\w.-]+:\d+/(?:[!-~]*\w)?)(?![,;!]*[\p{L}\p{M}\p{N}·・_-]*(?:/|\.\w))`,
  ].join("|"),
  "u",
);

/** A line of data may hold thousands of addresses without a blank between them. */
const MAX_ADDRESS_CHARS = 10_000;

/** The end of a mail address. Without one, as in "debug@4.3.6", it is the version of a package. */
const MAIL_HOST_END = /\.(?:[a-z]{2,}|xn--[\w-]+)$/i;

/** What stands before and behind a run of marks says whether it opens, closes or may do both. */
function markRules(mark: string, run: string, skipped: string) {
  const sign = String.raw`(?:(?![${mark}~${ASIAN}])[\p{P}\p{S}])`;
  const letter = String.raw`(?:(?![${ASIAN}])[^\s\p{P}\p{S}]${mark === "~" ? "" : "|~"})`;
  const asian = `[${ASIAN}]`;
  const word = `(?:${letter}|${asian})`;
  const next = (what: string) => `(?=${run}(?![${mark}])${skipped}(?:${what}))`;
  const either = (...sides: readonly (readonly [string, string])[]) =>
    `(?:${sides.map(([before, behind]) => before + next(behind)).join("|")})(${run})`;
  return {
    opener: sign,
    closers: [
      either([sign, String.raw`\s|$`]),
      either([letter, String.raw`\s|$|${sign}`], [asian, String.raw`\s|$`]),
      either([sign, letter], [String.raw`\s`, word]),
      either([String.raw`\s`, sign]),
      either([sign, `${sign}|${asian}`], [asian, sign]),
      either([word, word]),
    ].join("|"),
  };
}

const SKIPPED_BEFORE_STARS = String.raw`^[^_*]*?__[^_*]*?\*[^_*]*?(?=__)|[^*]+(?=[^*])`;

const asianRules = once(() => {
  const stars = markRules("*", String.raw`\*+`, "~*");
  const waves = markRules("~", "~~?", "");
  return {
    emStrongLDelim: new RegExp(
      String.raw`^(?:\*+(?:(${stars.opener})|([^\s*]))?)|^_+(?:((?![_~])[\p{P}\p{S}])|([^\s_]))?`,
      "u",
    ),
    emStrongRDelimAst: new RegExp(`${SKIPPED_BEFORE_STARS}|${stars.closers}`, "gu"),
    delLDelim: new RegExp(String.raw`^~~?(?:(${waves.opener})|[^\s~])`, "u"),
    delRDelim: new RegExp(`[^~]+(?=[^~])|${waves.closers}`, "gu"),
  };
});

export class AsianTextTokenizer extends KnownTagsTokenizer {
  #judged = "";
  #isAsian = false;

  override emStrong(source: string, masked: string, before = ""): Tokens.Em | Tokens.Strong | undefined {
    const isOther = !source.startsWith("*") || !this.#judge(masked);
    return super.emStrong(source, masked, isOther ? before : withoutAsianSign(before));
  }

  override del(source: string, masked: string, before = ""): Tokens.Del | undefined {
    const isOther = !source.startsWith("~") || !this.#judge(masked);
    return super.del(source, masked, isOther ? before : withoutAsianSign(before));
  }

  override url(source: string): Tokens.Link | undefined {
    const found = super.url(source.slice(0, MAX_ADDRESS_CHARS));
    if (!found) return undefined;
    const end = found.raw.search(ADDRESS_END);
    const link = super.url(end > 0 ? source.slice(0, end) : source);
    return link?.href.startsWith("mailto:") && !MAIL_HOST_END.test(link.text) ? undefined : link;
  }

  /** Whether a text has Asian signs. Only then its lexer gets the rules for them, which take longer. */
  #judge(text: string): boolean {
    if (text !== this.#judged) {
      this.#judged = text;
      this.#isAsian = ASIAN_SIGN.test(text);
    }
    if (this.#isAsian && this.rules.inline.emStrongRDelimAst !== asianRules().emStrongRDelimAst) {
      this.rules = { ...this.rules, inline: { ...this.rules.inline, ...asianRules() } };
    }
    return this.#isAsian;
  }
}

/** Replaces an Asian sign before a mark by nothing: then the mark may open, as behind a blank. */
const withoutAsianSign = (before: string): string => (ASIAN_SIGN.test(before) ? "" : before);
