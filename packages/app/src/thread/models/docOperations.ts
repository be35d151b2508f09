import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { browserActionLabel, browserToolAction } from "./toolFamilies";
import type { ToolInterruption } from "./toolStatus";

/** Tool calls in the words of somebody who writes documents, not code. */
export type DocFamily = "write" | "research" | "read" | "organize" | "general";

export type DocOperationStatus =
  | "pending"
  | "running"
  | "completed"
  | "error"
  | "failed"
  | "interrupted"
  | "killed"
  | "warning"
  | "unknown"
  | "waiting-approval";

export interface DocToolOperation {
  readonly id: string;
  /** The tool's name, "reasoning", or the type of another item. */
  readonly tool: string;
  readonly status: DocOperationStatus;
  readonly interruption?: ToolInterruption;
  readonly exitCode?: number;
  /** What it works on. */
  readonly target?: string;
}

interface FamilyTexts {
  readonly tools?: RegExp;
  readonly action: MessageKey;
  readonly target:
    | "conversation.docReadTarget"
    | "conversation.docWriteTarget"
    | "conversation.docResearchTarget"
    | "conversation.docProcessTarget";
  readonly completed: MessageKey;
}

/** The first family that one of the tools belongs to counts. */
const FAMILIES: Readonly<Record<DocFamily, FamilyTexts>> = {
  write: {
    tools: /write|edit|patch|create|save|render|export/i,
    action: "conversation.docWrite",
    target: "conversation.docWriteTarget",
    completed: "conversation.docWriteCompleted",
  },
  research: {
    tools: /web|search|fetch|browse/i,
    action: "conversation.docResearch",
    target: "conversation.docResearchTarget",
    completed: "conversation.docResearchCompleted",
  },
  read: {
    tools: /read|glob|grep|find|list|file/i,
    action: "conversation.docRead",
    target: "conversation.docReadTarget",
    completed: "conversation.docReadCompleted",
  },
  organize: {
    tools: /task|batch|todo|skill|agent|reason|think|analysis/i,
    action: "conversation.docOrganize",
    target: "conversation.docProcessTarget",
    completed: "conversation.docOrganizeCompleted",
  },
  general: {
    action: "conversation.docProcess",
    target: "conversation.docProcessTarget",
    completed: "conversation.docProcessCompleted",
  },
};
const FAMILY_ORDER = ["write", "research", "read", "organize"] as const satisfies readonly DocFamily[];

function docToolFamily(tools: readonly string[]): DocFamily {
  return FAMILY_ORDER.find((family) => tools.some((tool) => FAMILIES[family].tools?.test(tool))) ?? "general";
}

function docActionText(family: DocFamily, target?: string): string {
  return target ? translate(FAMILIES[family].target, { target }) : translate(FAMILIES[family].action);
}

function hasFailed({ status, exitCode }: DocToolOperation): boolean {
  return status === "error" || status === "failed" || (status === "completed" && Boolean(exitCode));
}

export function describeDocToolOperation(operation: DocToolOperation): {
  readonly label: string;
  readonly status: DocOperationStatus;
  readonly kind: DocFamily;
} {
  const { tool, status, interruption } = operation;
  const kind = docToolFamily([tool]);
  if (interruption && status !== "waiting-approval") {
    return { label: interruption.label, status: interruption.status, kind };
  }
  const target = operation.target?.trim();
  const browserAction = browserToolAction(tool);
  const action = browserAction
    ? [browserActionLabel(browserAction), target].filter(Boolean).join(" ")
    : docActionText(kind, target);
  if (hasFailed(operation))
    return { label: translate("conversation.docActionError", { action }), status: "error", kind };
  return { label: translate(ACTION_KEYS[status], { action }), status, kind };
}

const ACTION_KEYS = {
  pending: "conversation.docActionPending",
  running: "conversation.docActionRunning",
  completed: "conversation.docActionCompleted",
  error: "conversation.docActionError",
  failed: "conversation.docActionError",
  interrupted: "conversation.docActionStopped",
  killed: "conversation.docActionStopped",
  warning: "conversation.docActionWarning",
  unknown: "conversation.docActionUnknown",
  "waiting-approval": "conversation.docActionApproval",
} as const satisfies Record<DocOperationStatus, MessageKey>;

/** Sums up the calls of a turn that has ended. */
export function summarizeDocOperations(
  operations: readonly DocToolOperation[],
): { readonly label: string; readonly tone: "success" | "warning" } | undefined {
  const hasFailure = operations.some(hasFailed);
  const succeeded = operations.filter((each) => each.status === "completed" && !hasFailed(each)).length;
  if (succeeded === 0) {
    return hasFailure ? { label: translate("conversation.docNoneCompleted"), tone: "warning" } : undefined;
  }
  if (hasFailure) return { label: translate("conversation.docSomeFailed"), tone: "warning" };
  if (succeeded < operations.length) return { label: translate("conversation.docSomePending"), tone: "warning" };
  const family = docToolFamily(operations.map(({ tool }) => tool));
  return { label: translate(FAMILIES[family].completed), tone: "success" };
}
