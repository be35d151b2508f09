import type { MessageInfo, ToolPart } from "@ostrel/protocol/engine";
import { isCount, type PlainRecord } from "@ostrel/protocol/records";
import { isSpecChangePath } from "../../composer/spec/specRequests";
import {
  isCompactionSummaryMessage,
  type PartsByMessage,
  partsOf,
  toolOutputRecord,
} from "../../thread/models/records";
import { isSpecSlug } from "../../thread/models/specAction";

/** What the agent has done to one change in one turn. */
export interface SpecTranscriptCard {
  readonly key: string;
  /** The first answer of the turn that touched the change. */
  readonly messageID: string;
  readonly slug: string;
  readonly changePath: string;
  readonly phase?: "propose" | "apply" | "ready-to-archive" | "archived";
  readonly tasks?: { readonly total: number; readonly done: number };
  readonly errors?: number;
  readonly failed: boolean;
}

export interface SpecTranscriptInput {
  readonly directory: string;
  readonly sessionID: string;
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
}

const MAX_ACTIVE_CHANGES = 100;
const COMMANDS: readonly unknown[] = ["new", "status", "validate", "archive"];
const PHASES = ["propose", "apply", "ready-to-archive"] as const;

/** Only what is valid: the rest must not overwrite what is known. */
function specCardFields(entry: PlainRecord): Pick<SpecTranscriptCard, "phase" | "tasks" | "errors"> {
  const phase = PHASES.find((each) => each === entry["phase"]);
  const { total, done } = toolOutputRecord(entry["tasks"]);
  const errors = [toolOutputRecord(entry["validation"])["errors"], entry["errors"]].find(isCount);
  return {
    ...(phase && { phase }),
    ...(isCount(total) && isCount(done) && done <= total && { tasks: { total, done } }),
    ...(errors !== undefined && { errors }),
  };
}

function archivedChangePathOf(value: unknown, directory: string): string | undefined {
  if (typeof value !== "string") return undefined;
  const root = `${directory.replaceAll("\\", "/").replace(/\/+$/, "")}/`;
  const path = value.replaceAll("\\", "/");
  const relative = path.startsWith(root) ? path.slice(root.length) : path;
  return relative.startsWith("specs/changes/archive/") && isSpecChangePath(relative) ? relative : undefined;
}

interface SpecCall {
  readonly command: unknown;
  readonly change: string | undefined;
  readonly status: unknown;
  readonly rawOutput: unknown;
}

function readCall(part: ToolPart): SpecCall {
  const state = toolOutputRecord(part.state);
  const { command, change } = toolOutputRecord(state["input"]);
  const { status } = state;
  const rawOutput = status === "completed" ? state["output"] : undefined;
  return { command, change: isSpecSlug(change) ? change : undefined, status, rawOutput };
}

function specCallsOf(message: MessageInfo, { sessionID, parts }: SpecTranscriptInput): ToolPart[] {
  if (message.sessionID !== sessionID || message.role !== "assistant" || isCompactionSummaryMessage(message)) return [];
  return partsOf(parts, message.id).filter(
    (part): part is ToolPart =>
      part.type === "tool" && part.tool === "spec" && part.sessionID === sessionID && part.messageID === message.id,
  );
}

function entriesOf({ command, change, status }: SpecCall, output: PlainRecord): PlainRecord[] {
  if (command !== "status") return change === undefined ? [] : [{ slug: change, ...output }];
  if (status === "error") return change === undefined ? [] : [{ slug: change }];
  const active = output["activeChanges"];
  const entries = Array.isArray(active) ? active.slice(0, MAX_ACTIVE_CHANGES) : [];
  return entries.map(toolOutputRecord);
}

/** One card for each change and turn, in the order of their first appearance. */
export function buildSpecTranscriptCards(input: SpecTranscriptInput): readonly SpecTranscriptCard[] {
  const { directory, messages } = input;
  const cards = new Map<string, SpecTranscriptCard>();
  /** Each change since its last creation: a name can be used again once the change is archived. */
  const lives = new Map<string, { readonly mark: string; readonly keys: Set<string> }>();

  for (const message of messages) {
    for (const part of specCallsOf(message, input)) {
      const call = readCall(part);
      const { command, change, status } = call;
      if (!COMMANDS.includes(command) || (status !== "completed" && status !== "error")) continue;
      const isDone = status === "completed";
      const output = toolOutputRecord(call.rawOutput);
      for (const entry of entriesOf(call, output)) {
        const { slug } = entry;
        if (!isSpecSlug(slug) || (change !== undefined && slug !== change)) continue;
        if (isDone && command === "new") lives.set(slug, { mark: part.id, keys: new Set() });
        const life = lives.get(slug) ?? { mark: "observed", keys: new Set<string>() };
        const key = [message.parentID ?? message.id, slug, life.mark].join(":");
        const archived =
          isDone && command === "archive" ? archivedChangePathOf(output["archivedTo"], directory) : undefined;
        const earlier = cards.get(key);
        cards.set(key, {
          ...earlier,
          key,
          messageID: earlier?.messageID ?? message.id,
          slug,
          changePath: archived ?? earlier?.changePath ?? `specs/changes/${slug}`,
          ...specCardFields(entry),
          ...(isDone && command === "new" && { phase: "propose" }),
          ...(archived && { phase: "archived" }),
          failed: !isDone,
        });
        life.keys.add(key);
        lives.set(slug, life);
        if (!archived) continue;
        for (const known of life.keys) {
          const card = cards.get(known);
          if (card) cards.set(known, { ...card, changePath: archived });
        }
        lives.delete(slug);
      }
    }
  }
  return [...cards.values()];
}

/** Remembers its last result, so that views keep it while nothing about the changes is new. */
export function createSpecTranscriptSelector(): (input: SpecTranscriptInput) => readonly SpecTranscriptCard[] {
  let known: readonly unknown[] | undefined;
  let cards: readonly SpecTranscriptCard[] = [];
  return (input) => {
    const fingerprint: unknown[] = [input.directory, input.sessionID];
    for (const message of input.messages) {
      for (const part of specCallsOf(message, input)) {
        const { status, command, change, rawOutput } = readCall(part);
        fingerprint.push(message.id, message.parentID, part.id, status, command, change, rawOutput);
      }
    }
    const isSame =
      known?.length === fingerprint.length && fingerprint.every((value, index) => Object.is(value, known?.[index]));
    if (!isSame) {
      known = fingerprint;
      cards = buildSpecTranscriptCards(input);
    }
    return cards;
  };
}
