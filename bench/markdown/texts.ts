import { readFileSync } from "node:fs";
import { createRequire } from "node:module";

/** Texts like those that agents write: the same for every run. */

const WORDS =
  `gauge river level reading filter average sample silence minute weigh station table survey clock drift harbour
tide window error result before after because however therefore every small large first last`.split(/\s+/);
const CHINESE = "水位计在沉默之后的读数几乎说明不了河流现在的情况所以增益取决于两次之间的时间";

function createRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}

function createWriter(seed: number) {
  const random = createRandom(seed);
  const pick = <T>(items: readonly T[]): T => items[Math.floor(random() * items.length)] ?? (items[0] as T);
  const words = (count: number) => Array.from({ length: count }, () => pick(WORDS)).join(" ");
  const marked = () =>
    pick([`**${words(2)}**`, `*${words(2)}*`, `\`${pick(WORDS)}\``, `[${words(2)}](https://example.org/a)`]);
  const sentence = () => `${words(6)} ${marked()} ${words(5)}.`;
  return { random, pick, words, sentence };
}

export function mixedText(chars: number, seed = 7): string {
  const { random, pick, words, sentence } = createWriter(seed);
  const lines = (count: number, line: (index: number) => string) => Array.from({ length: count }, (_, at) => line(at));
  const blocks: (() => string)[] = [
    () => lines(4, sentence).join(" "),
    () => lines(3, sentence).join(" "),
    () => `## ${words(4)}`,
    () => lines(5, () => `- ${sentence()}`).join("\n"),
    () => lines(4, (at) => `${at + 1}. ${sentence()}`).join("\n"),
    () => `| ${words(1)} | ${words(1)} |\n|---|--:|\n${lines(6, (at) => `| ${words(2)} | ${at}.5 |`).join("\n")}`,
    () => `\`\`\`ts\n${lines(9, (at) => `const ${pick(WORDS)}${at} = ${pick(WORDS)}(${at});`).join("\n")}\n\`\`\``,
    () => lines(3, () => `${CHINESE.slice(Math.floor(random() * 12))}，**${CHINESE.slice(0, 5)}**。`).join(""),
    () => `> ${sentence()}`,
  ];
  let text = "";
  while (text.length < chars) text += `${pick(blocks)()}\n\n`;
  return text.slice(0, chars);
}

/** A mix of this length whose last characters are the same whatever the length, so that lengths can be compared. */
export function mixedTextWithEnding(chars: number, endingChars: number): string {
  const before = mixedText(chars - endingChars, 1);
  // Cut in the middle of a code block, it would turn the ending into code.
  return `${before.slice(0, before.lastIndexOf("\n\n") + 1)}\n${mixedText(endingChars)}`;
}

/** Texts that are hard to cut into sections, and a real document. */
export const HARD_TEXTS: Readonly<Record<string, () => string>> = {
  "open fence of 64 KiB": () =>
    `Code:\n\n\`\`\`ts\n${"const level = series[0].level; // 水位\n".repeat(1700)}`.slice(0, 65_536),
  "list of 64 KiB": () => {
    const { sentence } = createWriter(3);
    return Array.from({ length: 1000 }, () => `- ${sentence()}\n`)
      .join("")
      .slice(0, 65_536);
  },
  "unclosed <div> of 64 KiB": () => `<div>\n\n${mixedText(65_536, 5)}`.slice(0, 65_536),
  "table of 500 rows": () =>
    `| Station | Level | Error |\n|---|--:|--:|\n${Array.from({ length: 500 }, (_, at) => `| gauge **${at}** | ${at}.5 m | ${at % 7} cm |`).join("\n")}`,
  "CommonMark's own text": () =>
    readFileSync(createRequire(import.meta.url).resolve("commonmark-spec/spec.txt"), "utf8"),
};

/** Ends of the appends, 1 to 32 characters apart, from one length of the text to another. */
export function appendEnds(from: number, to: number, seed = 11): number[] {
  const random = createRandom(seed);
  const ends: number[] = [];
  for (let end = from; end < to; ) {
    end = Math.min(to, end + 1 + Math.floor(random() * 32));
    ends.push(end);
  }
  return ends;
}
