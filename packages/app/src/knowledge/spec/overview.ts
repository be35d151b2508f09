import { type Check, hasFields, isAmount, isFlag, isText, listOf, oneOf } from "@ostrel/protocol/checks";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import {
  capabilityOfDeltaPath,
  countScenarios,
  hasMarkdownSection,
  markdownSectionLines,
  parseSpecDelta,
  readSpecTasks,
  SPEC_KINDS,
  type SpecDelta,
  type SpecKind,
} from "./document";

type SpecIssueCode =
  | "missing-proposal"
  | "missing-why"
  | "missing-what-changes"
  | "missing-grounding"
  | "missing-tasks"
  | "no-deltas"
  | "empty-delta"
  | "requirement-keyword"
  | "requirement-scenario"
  | "duplicate-requirement";

export interface SpecIssue {
  readonly severity: "error" | "warning";
  readonly code: SpecIssueCode;
  readonly target: string;
  /** In the language of the moment at which it is read. */
  readonly message: string;
}

export interface SpecRequirementItem {
  readonly name: string;
  readonly kind: SpecKind;
  readonly scenarios: number;
  /** The capability of its delta. */
  readonly cap: string;
}

export interface SpecChangeInput {
  readonly slug: string;
  readonly proposal: string | null;
  readonly design: boolean;
  readonly tasks: string | null;
  /** Paths below the change's folder. */
  readonly deltas: readonly { readonly relativePath: string; readonly content: string }[];
  readonly nextText: (step: SpecNextStep) => string;
}

type SpecPhase = "propose" | "apply" | "ready-to-archive";
export type SpecNextStep = "write-deltas" | "fix-errors" | "implement-tasks" | "archive";

const SPEC_NEXT_STEP_KEYS = {
  "write-deltas": "brief.next.writeDeltas",
  "fix-errors": "brief.next.fixErrors",
  "implement-tasks": "brief.next.implementTasks",
  archive: "brief.next.archive",
} as const satisfies Record<SpecNextStep, MessageKey>;

export const translateNextStep = (step: SpecNextStep): string => translate(SPEC_NEXT_STEP_KEYS[step]);

export interface SpecOverview {
  readonly slug: string;
  readonly phase: SpecPhase;
  /** The proposal says what it is based on. */
  readonly grounding: boolean;
  readonly artifacts: {
    readonly proposal: boolean;
    readonly design: boolean;
    readonly tasks: boolean;
    readonly deltas: readonly string[];
  };
  readonly tasks: { readonly total: number; readonly done: number };
  /** In the language of the moment at which it is read. */
  readonly next: string;
  readonly why: string;
  readonly what: readonly string[];
  readonly requirements: readonly SpecRequirementItem[];
  readonly validation: {
    readonly errors: number;
    readonly warnings: number;
    readonly issues: readonly SpecIssue[];
  };
}

function issue(
  severity: SpecIssue["severity"],
  code: SpecIssueCode,
  target: string,
  readMessage: () => string,
): SpecIssue {
  return {
    severity,
    code,
    target,
    get message() {
      return readMessage();
    },
  };
}

function validateDelta(delta: SpecDelta, path: string): SpecIssue[] {
  const { added, modified, removed, renamed } = delta;
  const issues: SpecIssue[] = [];
  if (added.length + modified.length + removed.length + renamed.length === 0) {
    issues.push(issue("error", "empty-delta", path, () => translate("wb.spec.emptyDelta", { path })));
  }
  for (const block of [...added, ...modified]) {
    const { name, text } = block;
    const variables = { name, target: path };
    if (!/\b(SHALL|MUST)\b/.test(text)) {
      issues.push(issue("error", "requirement-keyword", name, () => translate("wb.spec.keyword", variables)));
    }
    if (countScenarios(block) === 0) {
      issues.push(issue("error", "requirement-scenario", name, () => translate("wb.spec.scenario", variables)));
    }
  }
  const names = [...added, ...modified].map(({ name }) => name);
  const seen = new Set<string>();
  for (const name of [...names, ...removed, ...renamed.map(({ to }) => to)]) {
    if (seen.has(name)) {
      issues.push(issue("error", "duplicate-requirement", name, () => translate("wb.spec.duplicate", { name })));
    }
    seen.add(name);
  }
  return issues;
}

const PROPOSAL_SECTIONS = [
  ["error", "missing-why", "Why", "wb.spec.missingWhy"],
  ["error", "missing-what-changes", "What Changes", "wb.spec.missingWhat"],
  ["warning", "missing-grounding", "Grounding", "wb.spec.missingGrounding"],
] as const;

/** What is wrong with the documents. Whatever stands in them, this never fails. */
function validateSpecChange({ proposal, tasks, deltas }: SpecChangeInput): SpecIssue[] {
  const issues: SpecIssue[] = [];
  if (proposal === null) {
    issues.push(issue("error", "missing-proposal", "proposal.md", () => translate("wb.spec.missingProposal")));
  } else {
    for (const [severity, code, title, key] of PROPOSAL_SECTIONS) {
      if (!hasMarkdownSection(proposal, title)) {
        issues.push(issue(severity, code, "proposal.md", () => translate(key)));
      }
    }
  }
  if (tasks === null) {
    issues.push(issue("warning", "missing-tasks", "tasks.md", () => translate("wb.spec.missingTasks")));
  }
  if (deltas.length === 0) {
    issues.push(issue("error", "no-deltas", "deltas", () => translate("wb.spec.noDeltas")));
  }
  return [
    ...issues,
    ...deltas.flatMap(({ content, relativePath }) => validateDelta(parseSpecDelta(content), relativePath)),
  ];
}

function listSpecRequirements({ deltas }: SpecChangeInput): SpecRequirementItem[] {
  return deltas
    .flatMap(({ relativePath, content }) => {
      const { added, modified, removed, renamed } = parseSpecDelta(content);
      const item = (kind: SpecKind, name: string, scenarios = 0): SpecRequirementItem => ({
        name,
        kind,
        scenarios,
        cap: capabilityOfDeltaPath(relativePath),
      });
      return [
        ...added.map((block) => item("ADDED", block.name, countScenarios(block))),
        ...modified.map((block) => item("MODIFIED", block.name, countScenarios(block))),
        ...removed.map((name) => item("REMOVED", name)),
        ...renamed.map(({ to }) => item("RENAMED", to)),
      ];
    })
    .filter(({ name }) => name !== "");
}

function readWhatChanges(proposal: string): string[] {
  return markdownSectionLines(proposal, "What Changes").flatMap((line) => {
    const text = /^\s*(?:[-*]|\d+[.)])\s+(.+?)\s*$/.exec(line)?.[1];
    return text === undefined ? [] : [text.replaceAll("**", "")];
  });
}

export function buildSpecOverview(input: SpecChangeInput): SpecOverview {
  const { slug, proposal, design, deltas, nextText } = input;
  const issues = validateSpecChange(input);
  const errors = issues.filter(({ severity }) => severity === "error").length;
  const items = readSpecTasks(input.tasks);
  const tasks = { total: items.length, done: items.filter(({ done }) => done).length };
  const isComplete = tasks.total > 0 && tasks.done === tasks.total;
  const phase = deltas.length === 0 || errors > 0 ? "propose" : isComplete ? "ready-to-archive" : "apply";
  const next =
    deltas.length === 0
      ? "write-deltas"
      : errors > 0
        ? "fix-errors"
        : phase === "apply"
          ? "implement-tasks"
          : "archive";
  return {
    slug,
    phase,
    grounding: proposal !== null && hasMarkdownSection(proposal, "Grounding"),
    artifacts: {
      proposal: proposal !== null,
      design,
      tasks: input.tasks !== null,
      deltas: deltas.map(({ relativePath }) => capabilityOfDeltaPath(relativePath)),
    },
    tasks,
    get next() {
      return nextText(next);
    },
    why: markdownSectionLines(proposal ?? "", "Why")
      .join(" ")
      .replace(/\s+/g, " ")
      .trim(),
    what: readWhatChanges(proposal ?? ""),
    requirements: listSpecRequirements(input),
    validation: { errors, warnings: issues.length - errors, issues },
  };
}

export function isSpecOverview(value: unknown): value is SpecOverview {
  return hasFields(value, {
    slug: isText,
    phase: oneOf(["propose", "apply", "ready-to-archive"]),
    grounding: isFlag,
    artifacts: (each) => hasFields(each, { proposal: isFlag, design: isFlag, tasks: isFlag, deltas: listOf(isText) }),
    tasks: (each) =>
      hasFields(each, { total: isAmount, done: isAmount }) && Number(each["done"]) <= Number(each["total"]),
    next: isText,
    why: isText,
    what: listOf(isText),
    requirements: listOf((each) =>
      hasFields(each, { name: isText, cap: isText, kind: oneOf(SPEC_KINDS), scenarios: isAmount }),
    ),
    validation: (each) => hasFields(each, { errors: isAmount, warnings: isAmount, issues: listOf(isIssue) }),
  });
}

const isIssue: Check = (value) =>
  hasFields(value, { severity: oneOf(["error", "warning"]), code: isText, target: isText, message: isText });
