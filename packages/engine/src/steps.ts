import type {
  Fields,
  MessageError,
  PermissionRequest,
  QuestionRecord,
  SubQuestion,
  ToolAttachment,
} from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { WorkflowAgentSpec, WorkflowExpandSpec, WorkflowRun } from "@ostrel/protocol/workflow";

/** What a turn is made of: typed prompts become steps, tests send them as JSON. */
export type Step =
  /** Streamed at `cps` characters a second; 0 = at once. */
  | { say: string; cps?: number }
  | { think: string; cps?: number }
  | ToolStep
  | QuestionStep
  | TaskStep
  | WorkflowStep
  | { retry: string; inMs: number }
  | { fail: MessageError }
  | { wait: number }
  /** Sends any event. One about a session is about the turn's own, unless it names another. */
  | { emit: string; properties: object }
  /** Ends the program with a code, or by a signal. */
  | { exit: number | string };

/** Without `output` and `error` the tool does its work for real. */
export interface ToolStep {
  tool: string;
  input: Fields;
  ask?: boolean | Partial<PermissionRequest>;
  output?: string | Fields;
  metadata?: Fields;
  attachments?: ToolAttachment[];
  error?: string;
  ms?: number;
  /** Left out when the call before it failed or was refused. */
  onlyAfterSuccess?: boolean;
}

/** A question to the user. With `timeoutMs` the agent doesn't wait: the answer comes later, as a message. */
export interface QuestionStep {
  ask: SubQuestion[];
  timeoutMs?: number;
  kind?: QuestionRecord["kind"];
  /** The call that asks; by default one of the tool `question`. */
  by?: Pick<ToolStep, "tool" | "input" | "output" | "metadata">;
}

export interface TaskStep {
  task: Step[];
  description: string;
  agent?: string;
  background?: boolean;
}

export interface WorkflowStep {
  workflow: {
    title: string;
    nodes: {
      title: string;
      steps: Step[];
      /** By default each node waits for the one before it, as `step-NUMBER`. */
      spec?: Partial<Omit<WorkflowAgentSpec, "kind">>;
      /** Makes the node an expansion: each of its children plays the `steps`. */
      expand?: Omit<WorkflowExpandSpec, "id" | "title" | "kind">;
    }[];
    /** Further fields of the run's record. */
    run?: Partial<Pick<WorkflowRun, "deadline" | "replans" | "usage" | "workspaces">>;
  };
}

/** How one tool call went; the closing sentence is made of it. */
export interface Outcome {
  tool: string;
  title: string;
  result: "completed" | "failed" | "rejected";
  /** What came out, or the note of a refusal. */
  detail?: string;
}

const KINDS: Record<string, (value: unknown) => boolean> = {
  say: isText,
  think: isText,
  tool: isText,
  ask: Array.isArray,
  task: isStepList,
  workflow: (value) =>
    isPlainRecord(value) &&
    isText(value.title) &&
    Array.isArray(value.nodes) &&
    value.nodes.every((node) => isPlainRecord(node) && isText(node.title) && isStepList(node.steps)),
  retry: isText,
  fail: isPlainRecord,
  wait: (value) => typeof value === "number",
  emit: isText,
  exit: (value) => typeof value === "number" || isText(value),
};

function isText(value: unknown): value is string {
  return typeof value === "string";
}

function isStep(value: unknown): value is Step {
  if (!isPlainRecord(value)) return false;
  // A tool step may carry `ask`, so the first kind that is there decides.
  const kind = ["tool", ...Object.keys(KINDS)].find((name) => value[name] !== undefined);
  if (kind === "tool" && !isPlainRecord(value.input)) return false;
  return kind !== undefined && KINDS[kind]?.(value[kind]) === true;
}

export function isStepList(value: unknown): value is Step[] {
  return Array.isArray(value) && value.every(isStep);
}
