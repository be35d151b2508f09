import { Marked, Tokenizer, type TokenizerExtension, type Tokens } from "marked";

/**
 * A model that got stuck writes the same signs a thousand times. Read as Markdown they nest deeper than anything could
 * draw, or each of them looks for its partner in all that follows. So such a paragraph is shown as written.
 *
 * So are signs that mean themselves: in "3~5" and 20*30, and notes at the foot of a text.
 */

/** A line in which 13 quotes or lists begin, one inside the other. A rule (`- - -`) isn't a list. */
const STUCK_LINE = /^(?:[ \t]*(?:>|(?!([*-])(?:[ \t]*\1)*[ \t]*(?:\n|$))(?:[*+-]|\d{1,9}[.)])[ \t])){13}/;
const MAX_BLOCK_DEPTH = 12;
const MAX_MARK_DEPTH = 50;
/** To search so much takes some tenths of a second. */
const MAX_SEARCHED_CHARS = 5_000_000;
/** Marks that can open emphasis. Others, as in `2 * 3`, look for no partner. */
const OPENING_MARK = /^(?:\*+[^\s*]|_+[^\s_])/;

/**
 * Asterisks between digits, as in 20*30, （1+2）*3 and 138****8000, pairs of them that stand for folders, blanks to fill in:
 * 甲方：______，共___元, and names within others: __init__.py, src/__tests__, self.__class__. A word that stands alone, as in
 * __so__, is emphasised.
 */
const NO_MARKS =
  /(?<=[\d)）])\*(?=\d)|(?<=\d)\*{3,}(?=\d)|(?<=\/)\*\*(?=\/(?!\*\*))|\*\*(?=\/[^\s*]+\/\*\*\/)|_{3,}|(?<=[./])__[a-z]+(?:_[a-z]+)*__|__[a-z]+(?:_[a-z]+)*__(?=[(/]|\.\w)/g;
/**
 * Opens no emphasis: an asterisk behind a letter, digit or bracket, as in 单价*数量 and 李*明 (the standard has this rule for
 * underscores), one between slashes or quotes, and those of 2**10, x1**2, (a+b)**2, *.ts, COUNT(*) and 李**。
 * In Q1**320万** they do: only a number or a small letter is raised to a power.
 */
const OPENS_NOTHING =
  /×|(?<=[\p{L}\p{N})）])\*(?!\*)|(?<=\b(?:[a-z]?\d+|[a-z]\)?)\*?)\*+(?=\d)|(?<=\/\*?)\*+(?=\/)|(?<=["'“‘]\*?)\*+(?=["'”’](?!\w))|(?:\*\*\/)?\*(?=\.[\w{])|\*+(?=[，。、；：！？）,;)])/uy;
/** *明、*芳 */
const HIDDEN_NAME = /^\*[^*]+[，、；]\*$/;

/** [12月 报表（终稿）.xlsx](账簿/12月 报表（终稿）.xlsx), but not handlers[0](event, context.state) */
const FILE_LINK =
  /^(?!\[\w\]\([^()\n]*,)(!?\[(?:[^[\]\n]|\[[^[\]\n]*\])+\])\(((?:[^()<>\n]|\([^()\n]*\))+\.[a-z][\w:#-]*)\)/i;

/**
 * `[^1]: …` is a note, `[原因]: 端口占用` and `[状态]: OK` are Chinese words. The definition of a link takes them for its
 * address, since they have no blanks, and they would vanish.
 */
const isNote = ({ tag, href }: Tokens.Def): boolean =>
  tag.startsWith("^") || /^[^!-~].*[，。；：！？]/.test(href) || (/[^ -~]/.test(tag + href) && !/[./#]/.test(href));

/** What may stand between two backslashes of a path. */
const NAME = String.raw`[^\s\\/:*?"'\x60|，。、；：（）“”]+`;
/**
 * Nobody escapes a letter, so src\api is a path of Windows. Such a path escapes nothing: each of these has another
 * backslash that means itself. Not so in new\.target and my\_file.
 */
const SEPARATORS = [
  // src\api\_a.ts, C:\_a
  String.raw`(?!\\)(?<=(?:(?<![a-z])[a-z]:|\\${NAME})\\)`,
  // src\_api\a.ts, \\nas\team, but not \(\alpha
  String.raw`(?![([])(?=(?:\\[\p{L}\p{N}]${NAME}|${NAME}(?<!\$))\\[\p{L}\p{N}])`,
  // C:\Li Lei\.ssh, ~\.ssh, %TEMP%\.a
  String.raw`(?=\.\p{L})(?<=(?:(?<![a-z])[a-z]:\\[^\n:*?"|，。、；：（）“”]*|~|[a-z]%)\\)`,
  // src\__init__.py
  String.raw`(?=__)(?<=\w\\)`,
];
const SEPARATOR_AND_NAME = new RegExp(String.raw`\\(?:${SEPARATORS.join("|")})\\?.[\w.-]*`, "iuy");
/** With which a name may begin, or a placeholder such as <name> or *.log. */
const SIGN = /^\\(?:[_.[({@$~#+!%&<\\-]|\*(?![\p{L}\p{N}*\\]))/u;
const MAX_PATH = 260;
const LINK_TO_WINDOWS_PATH = /(?<!\\)\\(?:[\p{L}\p{N}]|__)|\(<?[a-z]:\\(?!\\)/iu;

const windowsPaths: TokenizerExtension = {
  name: "windowsPath",
  level: "inline",
  tokenizer(source, tokens) {
    if (!SIGN.test(source)) return undefined;
    const last = tokens.at(-1);
    const before = last?.type === "text" ? last.raw.slice(-MAX_PATH) : "";
    SEPARATOR_AND_NAME.lastIndex = before.length;
    const raw = SEPARATOR_AND_NAME.exec(before + source.slice(0, MAX_PATH))?.[0];
    return raw === undefined ? undefined : { type: "text", raw, text: raw };
  },
};

/** What is known of a paragraph while it is read. */
interface Reading {
  readonly by: unknown;
  readonly paragraph: string;
  /** Of the marks that are being read, one inside the other. */
  depth: number;
  searchedChars: number;
  /** From now on, marks are text. */
  isStuck: boolean;
}

/** Everything in the pages that reads Markdown is made with this. */
export function createMarkdownReader(tokenizer: Tokenizer = new StuckTextTokenizer()): Marked {
  const emStrongMask = (text: string) => text.replace(NO_MARKS, (found) => "×".repeat(found.length));
  return new Marked({ hooks: { emStrongMask }, extensions: [windowsPaths] }).setOptions({ tokenizer });
}

export class StuckTextTokenizer extends Tokenizer {
  #reading: Reading | undefined;
  #blockDepth = 0;

  override blockquote(source: string): Tokens.Blockquote | undefined {
    return this.#readBlock(source, () => super.blockquote(source));
  }

  override list(source: string): Tokens.List | undefined {
    return this.#readBlock(source, () => super.list(source));
  }

  /** Quotes and lists may also go one step deeper with each line. */
  #readBlock<T>(source: string, read: () => T | undefined): T | undefined {
    if (this.#blockDepth === MAX_BLOCK_DEPTH || STUCK_LINE.test(source)) return undefined;
    this.#blockDepth += 1;
    try {
      return read();
    } finally {
      this.#blockDepth -= 1;
    }
  }

  override emStrong(source: string, masked: string, before = ""): Tokens.Em | Tokens.Strong | undefined {
    const isInWord = source.startsWith("_") && /\w/.test(before);
    if (isInWord || !OPENING_MARK.test(source)) return super.emStrong(source, masked, before);
    OPENS_NOTHING.lastIndex = masked.length - source.length;
    if (OPENS_NOTHING.test(masked)) return undefined;
    const token = this.#readMarks(source, masked, () => super.emStrong(source, masked, before));
    return token && HIDDEN_NAME.test(token.raw) ? undefined : token;
  }

  /** Models write names of files with blanks and backslashes as they are. Markdown wants < > and two backslashes. */
  override link(source: string): Tokens.Link | Tokens.Image | undefined {
    const link = super.link(source);
    const found = link ? null : FILE_LINK.exec(source);
    const written = found ? `${found[1]}(<${found[2]}>)` : (link?.raw ?? "");
    const target = written.slice(written.lastIndexOf("]("));
    const isWindowsPath = LINK_TO_WINDOWS_PATH.test(target);
    if (!found && !isWindowsPath) return link;
    const escaped = isWindowsPath ? target.replaceAll("\\", "\\\\") : target;
    const fileLink = super.link(written.slice(0, -target.length) + escaped);
    return fileLink && { ...fileLink, raw: found?.[0] ?? written };
  }

  override del(source: string, masked: string, before = ""): Tokens.Del | undefined {
    return source.startsWith("~~")
      ? this.#readMarks(source, masked, () => super.del(source, masked, before))
      : undefined;
  }

  override def(source: string): Tokens.Def | undefined {
    const address = super.def(source);
    return address && isNote(address) ? undefined : address;
  }

  override escape(source: string): Tokens.Escape | undefined {
    const reading = this.#reading;
    const isInVain = reading?.by === this.lexer && reading.isStuck && reading.depth > 0;
    // The marks around this text turned out to be plain text: everything is read once more, so this result doesn't
    // matter.
    return isInVain ? { type: "escape", raw: source, text: source } : super.escape(source);
  }

  #readMarks<T extends Tokens.Generic>(source: string, masked: string, read: () => T | undefined): T | undefined {
    const reading = this.#readingOf(masked);
    if (reading.isStuck) return undefined;
    reading.depth += 1;
    const token = reading.depth > MAX_MARK_DEPTH ? undefined : read();
    reading.searchedChars += (token?.raw ?? source).length;
    reading.isStuck ||= reading.depth > MAX_MARK_DEPTH || reading.searchedChars > MAX_SEARCHED_CHARS;
    reading.depth -= 1;
    // The marks around the place are text, too.
    return reading.isStuck ? undefined : token;
  }

  #readingOf(text: string): Reading {
    const { lexer } = this;
    const last = this.#reading?.by === lexer ? this.#reading : undefined;
    // The text inside marks and links is counted with the paragraph around it.
    if (last && (last.depth > 0 || lexer.state.inLink || last.paragraph === text)) return last;
    this.#reading = { by: lexer, paragraph: text, depth: 0, searchedChars: 0, isStuck: false };
    return this.#reading;
  }
}
