import { lexMarkdown } from "../html/lexing";
import { closesFence, type Fence, openingFence } from "./lines";

/** Reference links reach across sections, so each section gets the definitions that it uses. */

const ANY_DEFINITION = /^[ \t]{0,3}\[[^\]\n]+\]:[ \t]*\S/m;
const WHOLE_DEFINITION =
  /^[ \t]{0,3}\[[^\]\r\n]+\]:[ \t]*(?:<[^<>\r\n]*>|[^\s<]\S*)(?:[ \t]+(?:"[^"\r\n]*"|'[^'\r\n]*'|\([^()\r\n]*\)))?[ \t]*$/;

function* linesOutsideFences(text: string): Generator<string> {
  let fence: Fence | undefined;
  for (const line of text.split(/\r?\n/)) {
    if (fence) {
      if (closesFence(line, fence)) fence = undefined;
      continue;
    }
    fence = openingFence(line);
    if (!fence) yield line;
  }
}

/** Normalised label to one definition line that says the same. */
export function referenceDefinitionLines(text: string): ReadonlyMap<string, string> {
  const definitions = new Map<string, string>();
  if (!ANY_DEFINITION.test(text)) return definitions;
  const lines = [...linesOutsideFences(text)].filter((line) => WHOLE_DEFINITION.test(line));
  // With blank lines between them: a note, `[^1]: …`, is a paragraph that would swallow the next definitions.
  const { links } = lexMarkdown(lines.join("\n\n"));
  for (const [label, { href, title }] of Object.entries(links)) {
    const destination = href.replace(/[\\>]/g, "\\$&");
    const suffix = title ? ` "${title.replace(/[\\"]/g, "\\$&")}"` : "";
    definitions.set(normalizeLabel(label), `[${label}]: <${destination}>${suffix}`);
  }
  return definitions;
}

function normalizeLabel(label: string): string {
  return label.trim().replace(/\s+/g, " ").toLowerCase();
}

/** The position of the bracket that closes the one at `open`. */
function matchingBracket(line: string, open: number): number | undefined {
  let depth = 0;
  for (let at = open; at < line.length; at += 1) {
    const character = line.charAt(at);
    if (character === "\\") at += 1;
    else if (character === "[") depth += 1;
    else if (character === "]") {
      depth -= 1;
      if (depth === 0) return at;
    }
  }
  return undefined;
}

function referencedLabels(text: string): ReadonlySet<string> {
  const labels = new Set<string>();
  for (const line of linesOutsideFences(text)) if (line.includes("[")) addLabels(line, labels);
  return labels;
}

function addLabels(line: string, labels: Set<string>): void {
  let at = 0;
  while (at < line.length) {
    const character = line.charAt(at);
    if (character === "\\") {
      at += 2;
    } else if (character === "`") {
      const run = /^`+/.exec(line.slice(at))?.[0] ?? character;
      const end = line.indexOf(run, at + run.length);
      at = end < 0 ? line.length : end + run.length;
    } else if (character === "[") {
      const end = matchingBracket(line, at);
      if (end === undefined) return;
      at = addLabelAt(line, at, end, labels);
    } else {
      at += 1;
    }
  }
}

/** Returns where to read on. */
function addLabelAt(line: string, start: number, end: number, labels: Set<string>): number {
  const label = line.slice(start + 1, end);
  // A linked image, for instance, has a reference of its own.
  if (label.includes("[")) addLabels(label, labels);
  const next = line.charAt(end + 1);
  if (next === "(" || next === ":") return end + 1;
  if (next !== "[") {
    labels.add(normalizeLabel(label));
    return end + 1;
  }
  const secondEnd = matchingBracket(line, end + 1);
  if (secondEnd === undefined) return end + 1;
  labels.add(normalizeLabel(line.slice(end + 2, secondEnd) || label));
  return secondEnd + 1;
}

export function definitionsUsedBy(definitions: ReadonlyMap<string, string>, text?: string): string {
  if (definitions.size === 0) return "";
  if (text === undefined) return [...definitions.values()].join("\n");
  const labels = referencedLabels(text);
  return [...definitions].flatMap(([label, line]) => (labels.has(label) ? [line] : [])).join("\n");
}

export function markdownReferenceDefinitions(text: string, usedText?: string): string {
  return definitionsUsedBy(referenceDefinitionLines(text), usedText);
}
