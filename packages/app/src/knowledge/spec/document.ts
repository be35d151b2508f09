/** The Markdown of a change, exactly as it is read. */

export const SPEC_KINDS = ["ADDED", "MODIFIED", "REMOVED", "RENAMED"] as const;
export type SpecKind = (typeof SPEC_KINDS)[number];

export interface SpecRequirementBlock {
  readonly name: string;
  /** The heading and all lines below it. */
  readonly text: string;
}

export interface SpecDelta {
  readonly added: readonly SpecRequirementBlock[];
  readonly modified: readonly SpecRequirementBlock[];
  readonly removed: readonly string[];
  readonly renamed: readonly { readonly from: string; readonly to: string }[];
}

const SECTION = /^## (ADDED|MODIFIED|REMOVED|RENAMED) Requirements\s*$/;
const REQUIREMENT = /^### Requirement:\s*(.+?)\s*$/;
const RENAMED_FROM = /^-\s*FROM:\s*`?(?:### Requirement:\s*)?(.+?)`?\s*$/;
const RENAMED_TO = /^-\s*TO:\s*`?(?:### Requirement:\s*)?(.+?)`?\s*$/;

function readBlocks(lines: readonly string[]): SpecRequirementBlock[] {
  const blocks: { name: string; lines: string[] }[] = [];
  for (const line of lines) {
    const name = REQUIREMENT.exec(line)?.[1];
    if (name !== undefined) blocks.push({ name, lines: [line] });
    else blocks.at(-1)?.lines.push(line);
  }
  return blocks.map((block) => ({ name: block.name, text: block.lines.join("\n").replace(/\n+$/, "") }));
}

function readRenames(lines: readonly string[]): SpecDelta["renamed"] {
  const renamed: { from: string; to: string }[] = [];
  let from: string | undefined;
  for (const line of lines) {
    const old = RENAMED_FROM.exec(line)?.[1];
    if (old !== undefined) {
      from = old;
      continue;
    }
    const to = RENAMED_TO.exec(line)?.[1];
    if (to === undefined || from === undefined) continue;
    renamed.push({ from, to });
    from = undefined;
  }
  return renamed;
}

export function parseSpecDelta(text: string): SpecDelta {
  const sections: Record<SpecKind, string[][]> = { ADDED: [], MODIFIED: [], REMOVED: [], RENAMED: [] };
  let section: string[] | undefined;
  for (const line of text.split("\n")) {
    const heading = SECTION.exec(line)?.[1];
    const kind = SPEC_KINDS.find((each) => each === heading);
    if (kind) {
      section = [];
      sections[kind].push(section);
    } else if (line.startsWith("## ")) section = undefined;
    else section?.push(line);
  }
  return {
    added: sections.ADDED.flatMap(readBlocks),
    modified: sections.MODIFIED.flatMap(readBlocks),
    removed: sections.REMOVED.flatMap(readBlocks).map(({ name }) => name),
    renamed: sections.RENAMED.flatMap(readRenames),
  };
}

/** The lines below a heading of the second level, up to the next one. */
export function markdownSectionLines(text: string, title: string): string[] {
  const lines = text.split("\n");
  const start = lines.findIndex((line) => line.trimEnd() === `## ${title}`);
  if (start < 0) return [];
  const rest = lines.slice(start + 1);
  const end = rest.findIndex((line) => line.startsWith("## "));
  return end < 0 ? rest : rest.slice(0, end);
}

export function hasMarkdownSection(text: string, title: string): boolean {
  return text.split("\n").some((line) => line.trimEnd() === `## ${title}`);
}

const FENCE = /^\s*(?:```|~~~)/;
const NUMBER = "[\\d一二三四五六七八九十]+";
/** What begins a line of its own */
const BEGINNING = new RegExp(
  `^\\s*(?:${[
    String.raw`#{1,6}\s|=+$|(?:[-*_]\s*){3,}$|$`, // a heading, a rule
    String.raw`[-*+]\s|\d+[.．]\D|[•·●○■□◆①-⑳]`, // a list item
    `[（(]?(?:${NUMBER}|[a-z]|[ivx]+)[、）)]|第${NUMBER}[章节条款步](?:[\\s、：:]|$)`, // 一、 （1） a) 第一章
    String.raw`\[[^\]]+\]:|[>|<]`, // an address for links, a quotation, a row of a table, HTML
  ].join("|")})`,
  "i",
);
/** Behind these nothing goes on: a heading, a rule, a row of a table, a break that is meant. */
const END = /^\s*(?:#{1,6}\s.*|=+|(?:[-*_]\s*){3,})?$|(?:\||\\| {2})$/;
const CHINESE = String.raw`[\p{scx=Han}\u3001-\u303f\uff01-\uffef]`;
const BETWEEN_CHINESE = new RegExp(`(?<=${CHINESE})\0(?=${CHINESE})`, "gu");

/** Texts in files are wrapped at some width, but the view has its own: a single line break in a paragraph is a blank. */
export function flowingText(text: string): string {
  let isFenced = false;
  let wasCode = false;
  let last = "";
  let flowing = "";
  for (const line of text.split(/\r?\n/)) {
    const isFence = FENCE.test(line);
    const isCode: boolean = isFenced || isFence || (/^(?: {4}|\t)/.test(line) && (wasCode || last.trim() === ""));
    const isJoined = !isCode && !wasCode && !BEGINNING.test(line) && !END.test(last);
    flowing += isJoined ? `\0${line.trimStart()}` : `\n${line}`;
    if (isFence) isFenced = !isFenced;
    wasCode = isCode;
    last = line;
  }
  return flowing.slice(1).replace(BETWEEN_CHINESE, "").replaceAll("\0", " ");
}

export interface SpecTaskItem {
  readonly label: string;
  readonly done: boolean;
}

export function readSpecTasks(text: string | null): SpecTaskItem[] {
  const items: { label: string; readonly done: boolean }[] = [];
  let open: { label: string } | undefined;
  for (const line of (text ?? "").split("\n")) {
    const [, mark, label] = /^\s*- \[([xX ])\](.*)$/.exec(line.replace(/\r$/, "")) ?? [];
    if (mark !== undefined && label !== undefined) {
      const item = { label: label.trim(), done: mark !== " " };
      items.push(item);
      open = item;
    } else if (open && /^\s+[^\s*+-]/.test(line)) {
      open.label += ` ${line.trim()}`; // a long task goes on in the next line
    } else open = undefined;
  }
  return items;
}

export function countScenarios({ text }: SpecRequirementBlock): number {
  return text.split("\n").filter((line) => line.startsWith("#### Scenario:")).length;
}

/** `deltas/auth/login/spec.md` says what is required of `auth/login`. */
export function capabilityOfDeltaPath(relativePath: string): string {
  return relativePath.split("/").slice(1, -1).join("/");
}

const TARGET_LABEL =
  /^\s*(?:[-*]\s*)?(?:\*\*|__)?(?:outcome\s+target|publish(?:ing)?\s+target|成果目标|成果保存(?:到)?|发布目标|目标项目|目标知识库)(?:\*\*|__)?(?:[,，][^:：\r\n]+)?\s*[:：](.*)$/i;
const REFERENCE_LABEL =
  /^\s*(?:[-*]\s*)?(?:\*\*|__)?(?:reference\s+sources?|参考(?:来源|知识库|项目)?|maintenance\s+scope|维护范围)(?:\*\*|__)?\s*[:：]/i;
const EVIDENCE_SECTIONS = ["Publication evidence", "发布证据", "发布回执", "发布结果"];

function uniqueProjectId(lines: readonly string[]): string | null {
  const ids = lines.join("\n").match(/\bprj_[a-f0-9-]{36}\b/gi) ?? [];
  const unique = new Set(ids.map((id) => id.toLowerCase()));
  return unique.size === 1 ? ([...unique][0] ?? null) : null;
}

/** The project that a change's knowledge goes to, if its record names exactly one. */
export function readPublicationTarget(text: string | null): string | null {
  if (!text) return null;
  const lines = text.split("\n");
  const start = lines.findIndex((line) => TARGET_LABEL.test(line.replace(/\r$/, "")));
  if (start >= 0) {
    const rest = lines.slice(start + 1);
    const end = rest.findIndex((line) => line.trim() === "" || /^#{1,6}\s/.test(line) || REFERENCE_LABEL.test(line));
    return uniqueProjectId([lines[start] ?? "", ...(end < 0 ? rest : rest.slice(0, end))]);
  }
  for (const section of EVIDENCE_SECTIONS) {
    const id = uniqueProjectId(markdownSectionLines(text, section));
    if (id) return id;
  }
  return null;
}
