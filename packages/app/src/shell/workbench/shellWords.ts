/** What only a shell could understand: operators, substitutions, comments, patterns, home folders. */
const SPECIAL = new Set([..."`;&|<>()#$*?[]{}~"]);
const QUOTED_ESCAPES = new Set([...'$`"\\']);

/** The words of a command that runs one program with plain arguments; nothing for any other. */
export function parseShellWords(text: string): string[] | undefined {
  if (/[\n\r]/.test(text)) return undefined;
  const words: string[] = [];
  let word: string | undefined;
  let quote: "'" | '"' | undefined;
  for (let index = 0; index < text.length; index += 1) {
    const character = text.charAt(index);
    if (quote === "'") {
      if (character === "'") quote = undefined;
      else word += character;
    } else if (quote === '"') {
      if (character === '"') quote = undefined;
      else if (character === "$" || character === "`") return undefined;
      else if (character === "\\") {
        index += 1;
        const next = text.charAt(index);
        if (!next) return undefined;
        word += QUOTED_ESCAPES.has(next) ? next : `\\${next}`;
      } else word += character;
    } else if (character === "'" || character === '"') {
      quote = character;
      word ??= "";
    } else if (/\s/.test(character)) {
      if (word !== undefined) words.push(word);
      word = undefined;
    } else if (character === "\\") {
      index += 1;
      const next = text.charAt(index);
      if (!next) return undefined;
      word = (word ?? "") + next;
    } else if (SPECIAL.has(character)) return undefined;
    else word = (word ?? "") + character;
  }
  if (quote) return undefined;
  if (word !== undefined) words.push(word);
  return words;
}
