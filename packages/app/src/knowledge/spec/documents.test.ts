import { expect, test } from "vitest";
import { flowingText, parseSpecDelta, readPublicationTarget, readSpecTasks } from "./document";
import { buildSpecOverview, type SpecChangeInput } from "./overview";

const PROPOSAL = "# T\n## Why\nIt\n  drifts.\n## What Changes\n- **One**\n  2) Two\nprose\n## Grounding\ncode-only";
const requirement = (name: string, body = "It SHALL.\n#### Scenario: s") => `### Requirement: ${name}\n${body}\n`;
const ADDED = `## ADDED Requirements\n${requirement("A")}`;
const deltas = (...contents: string[]) =>
  contents.map((content, at) => ({ relativePath: `deltas/auth/v${at}/spec.md`, content }));

const overviewOf = (input: Partial<SpecChangeInput>) =>
  buildSpecOverview({
    slug: "s",
    proposal: PROPOSAL,
    design: false,
    tasks: "- [x] a\n- [ ] b",
    deltas: deltas(ADDED),
    nextText: (step) => step,
    ...input,
  });

test.each<[string, Partial<SpecChangeInput>, string, string[]]>([
  ["open tasks", {}, "apply implement-tasks", []],
  ["all tasks done, other bullets no tasks", { tasks: "- [X] a\r\n* [ ] b\n-[ ] c" }, "ready-to-archive archive", []],
  ["no task list", { tasks: null }, "apply implement-tasks", ["missing-tasks"]],
  ["nothing yet", { proposal: null, deltas: [] }, "propose write-deltas", ["missing-proposal", "no-deltas"]],
  ["bare headings", { proposal: "## Why" }, "propose fix-errors", ["missing-what-changes", "missing-grounding"]],
  [
    "a heading in another case",
    { deltas: deltas(ADDED.replace("ADDED", "Added")) },
    "propose fix-errors",
    ["empty-delta"],
  ],
  [
    "a word that only begins like the keyword",
    { deltas: deltas(`## MODIFIED Requirements\n${requirement("A", "MUSTARD shall")}`) },
    "propose fix-errors",
    ["requirement-keyword", "requirement-scenario"],
  ],
  [
    "a name twice in one delta",
    { deltas: deltas(`${ADDED}## REMOVED Requirements\n${requirement("A")}`) },
    "propose fix-errors",
    ["duplicate-requirement"],
  ],
  ["a name in two deltas", { deltas: deltas(ADDED, ADDED) }, "apply implement-tasks", []],
])("phase, next step and issues: %s", (_, input, state, codes) => {
  const { phase, next, validation } = overviewOf(input);
  expect([`${phase} ${next}`, validation.issues.map(({ code }) => code)]).toEqual([state, codes]);
});

test("the overview tells why, what and which requirements", () => {
  expect(overviewOf({})).toMatchObject({
    why: "It drifts.",
    what: ["One", "Two"],
    tasks: { done: 1, total: 2 },
    requirements: [{ name: "A", kind: "ADDED", scenarios: 1, cap: "auth/v0" }],
  });
});

test("sections of a kind add up, and what stands between them belongs to no requirement", () => {
  const renames =
    "## RENAMED Requirements\r\n- FROM: `### Requirement: Old`\r\n- TO: `### Requirement: New`\r\n- TO: X";
  const delta = parseSpecDelta(
    `## ADDED Requirements\n${requirement("A", "a")}## Notes\nnote\n## ADDED Requirements\nIt SHALL.\n${requirement("B", "b")}${renames}`,
  );
  expect(delta.added.map(({ text }) => text)).toEqual(["### Requirement: A\na", "### Requirement: B\nb"]);
  expect(delta.renamed).toEqual([{ from: "Old", to: "New" }]);
});

test("a task goes on in the lines below it", () => {
  expect(readSpecTasks("- [ ] a long\r\n      task\r\n  - a note\r\n  of its own\r\n- [x] b\n\n  no task")).toEqual([
    { label: "a long task", done: false },
    { label: "b", done: true },
  ]);
});

const [A, B] = [`prj_${"a".repeat(36)}`, `prj_${"b".repeat(36)}`];
test.each([
  [`- **Publish target**: ${A}\n  ${A.toUpperCase()}`, A],
  [`成果目标，本次：${A}\r\n参考来源：${B}`, A],
  [`Outcome target: ${A} ${B}\n\n## Publication evidence\n${A}`, null],
  [`## Notes\n${A}\n## 发布回执\n${B}`, B],
  [A, null],
])("knowledge goes to one project or to none (case %$)", (text, target) => {
  expect(readPublicationTarget(text)).toBe(target);
});

test.each<[string, string, string]>([
  ["a paragraph flows", "one\ntwo\r\nthree\n\nfour", "one two three\n\nfour"],
  [
    "list items stay apart",
    "- one\n  goes on\n- two\n    deep down\n1. three",
    "- one goes on\n- two deep down\n1. three",
  ],
  [
    "so do Chinese ones, and what is underlined",
    "一、背景\n（二）目标\n3、范围\n④步骤\n第十五条 费用\n• 其他\n\nTitle\n===\ntext",
    "一、背景\n（二）目标\n3、范围\n④步骤\n第十五条 费用\n• 其他\n\nTitle\n===\ntext",
  ],
  ["Chinese needs no blank", "第一行，\n第二行\nand words", "第一行，第二行 and words"],
  ["code stays", "see\n```\na\nb\n```\nend\nhere\n\n    c\n    d", "see\n```\na\nb\n```\nend here\n\n    c\n    d"],
  ["a table stays", "| a |\n| - |\n| b |\n\n## Title\ntext", "| a |\n| - |\n| b |\n\n## Title\ntext"],
  ["a break that is meant stays", "one  \ntwo\\\nthree", "one  \ntwo\\\nthree"],
])("%s", (_, text, flowing) => {
  expect(flowingText(text)).toBe(flowing);
});
