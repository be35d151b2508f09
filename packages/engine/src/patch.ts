/** One file of a patch envelope; `apply` makes the new text of the old one. */
export interface PatchChange {
  type: "add" | "update" | "delete";
  path: string;
  moveTo?: string;
  apply(before: string | null): string | null;
}

interface Section {
  type: PatchChange["type"];
  path: string;
  moveTo?: string;
  lines: string[];
}

const TYPES = { Add: "add", Update: "update", Delete: "delete" } as const;

/** Reads the envelope "*** Begin Patch", "*** Add File: NAME" and so on, "*** End Patch". */
export function parsePatch(text: string): PatchChange[] {
  const sections: Section[] = [];
  for (const line of text.replaceAll("\r\n", "\n").split("\n")) {
    const [, word, path] = /^\*\*\* (Add|Update|Delete) File:\s*(.+)$/.exec(line) ?? [];
    const moveTo = /^\*\*\* Move to:\s*(.+)$/.exec(line)?.[1]?.trim();
    const section = sections.at(-1);
    if (path !== undefined && (word === "Add" || word === "Update" || word === "Delete")) {
      sections.push({ type: TYPES[word], path: path.trim(), lines: [] });
    } else if (moveTo !== undefined && section) section.moveTo = moveTo;
    else if (!line.startsWith("*** ")) section?.lines.push(line);
  }
  if (sections.length === 0) throw new Error("The patch names no file");
  return sections.map((section) => ({
    type: section.type,
    path: section.path,
    ...(section.moveTo === undefined ? {} : { moveTo: section.moveTo }),
    apply: (before) => applySection(section, before),
  }));
}

function applySection({ type, path, lines }: Section, before: string | null): string | null {
  if (type === "add") {
    if (before !== null) throw new Error(`${path} is already there`);
    return lines.flatMap((line) => (line.startsWith("+") ? [`${line.slice(1)}\n`] : [])).join("");
  }
  if (before === null) throw new Error(`There is no file ${path}`);
  if (type === "delete") return null;
  const text = before.split("\n");
  let from = 0;
  for (const hunk of splitHunks(lines)) {
    const pick = (skipped: string) => hunk.flatMap((line) => (line.startsWith(skipped) ? [] : [line.slice(1)]));
    const wanted = pick("+");
    const at = text.findIndex(
      (_, start) => start >= from && wanted.every((line, offset) => text[start + offset] === line),
    );
    if (at < 0) throw new Error(`The patch doesn't fit ${path}`);
    const replacement = pick("-");
    text.splice(at, wanted.length, ...replacement);
    from = at + replacement.length;
  }
  return text.join("\n");
}

function splitHunks(lines: string[]): string[][] {
  const hunks: string[][] = [[]];
  for (const line of lines) {
    if (line.startsWith("@@")) hunks.push([]);
    else if (/^[ +-]/.test(line)) hunks.at(-1)?.push(line);
  }
  return hunks.filter((hunk) => hunk.length > 0);
}
