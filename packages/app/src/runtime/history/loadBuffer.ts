import type { EngineEvent, MessageEntry } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { utf8Length } from "@ostrel/protocol/wire";
import { sessionOfEvent } from "../store/eventEffects";

const MAX_ENTRIES = 512;
const MAX_BYTES = 1_500_000;

/** Keeps the events of a session whose first page is still being loaded. */
export interface LoadEventBuffer {
  /** Throws when too much has changed; the buffer is closed then. */
  push(event: EngineEvent): void;
  /** The events in their order, as they were when they came. Closes the buffer. */
  drain(): EngineEvent[];
  clear(): void;
}

export function createLoadEventBuffer(
  directory: string,
  sessionID: string,
  maxEntries: number = MAX_ENTRIES,
  maxBytes: number = MAX_BYTES,
): LoadEventBuffer {
  let entries: { readonly wire: string; readonly bytes: number; readonly replaceKey: string | undefined }[] = [];
  let total = 0;
  let isClosed = false;

  function clear(): void {
    entries = [];
    total = 0;
    isClosed = true;
  }

  return {
    push(event) {
      if (isClosed || event.directory !== directory || sessionOfEvent(event, () => sessionID) !== sessionID) return;
      const wire = JSON.stringify(event);
      const bytes = utf8Length(wire);
      const replaceKey = deltaReplaceKey(event);
      const last = entries.at(-1);
      const replaced = replaceKey !== undefined && last?.replaceKey === replaceKey ? last : undefined;
      const nextTotal = total - (replaced?.bytes ?? 0) + bytes;
      if (entries.length + (replaced ? 0 : 1) > maxEntries || nextTotal > maxBytes) {
        clear();
        throw new Error("Transcript changed too much while loading; retry loading the conversation");
      }
      if (replaced) entries.pop();
      entries.push({ wire, bytes, replaceKey });
      total = nextTotal;
    },
    drain() {
      const events: EngineEvent[] = entries.map((entry) => JSON.parse(entry.wire));
      clear();
      return events;
    },
    clear,
  };
}

/** Consecutive updates with the same key replace each other, since each has the whole text so far. */
export function deltaReplaceKey({ directory, payload }: EngineEvent): string | undefined {
  if (payload.type !== "message.part.updated" || typeof payload.properties?.["delta"] !== "string") return undefined;
  const { id, messageID, sessionID } = asPlainRecord(payload.properties["part"]) ?? {};
  if (typeof id !== "string" || typeof messageID !== "string" || typeof sessionID !== "string") return undefined;
  return [directory, sessionID, messageID, id].join("\0");
}

/**
 * The events that are newer than the page, to be applied after it. What the page holds already is left out; what
 * contradicts it fails, since a conversation must not mix two histories.
 */
export function reconcileLoadedHistory(events: readonly EngineEvent[], page: readonly MessageEntry[]): EngineEvent[] {
  const known = new Map<string, unknown>();
  for (const { info, parts } of page) {
    known.set(info.id, info);
    for (const part of parts) known.set(partKey(info.id, part.id), part);
  }

  return events.filter(({ payload }) => {
    const properties = payload.properties ?? {};
    switch (payload.type) {
      case "message.removed": {
        const messageID = String(properties["messageID"]);
        for (const key of known.keys()) {
          if (key === messageID || key.startsWith(partKey(messageID, ""))) known.delete(key);
        }
        return true;
      }
      case "message.part.removed":
        known.delete(partKey(String(properties["messageID"]), String(properties["partID"])));
        return true;
      case "message.updated": {
        const info = asPlainRecord(properties["info"]) ?? {};
        return takeNewer(known, String(info["id"]), info, ageOfMessage);
      }
      case "message.part.updated": {
        const part = asPlainRecord(properties["part"]) ?? {};
        const isDelta = typeof properties["delta"] === "string";
        const key = partKey(String(part["messageID"]), String(part["id"]));
        return takeNewer(known, key, part, (update, stored) => ageOfPart(update, stored, isDelta));
      }
      default:
        return true;
    }
  });
}

const partKey = (messageID: string, partID: string) => `${messageID}\0${partID}`;

/** How an update compares with the known record. */
type Age = "newer" | "older" | "conflicting";

/** True when the update is newer than what is known; false when it adds nothing. */
function takeNewer(
  known: Map<string, unknown>,
  key: string,
  update: PlainRecord,
  ageOf: (update: PlainRecord, stored: unknown) => Age,
): boolean {
  const stored = known.get(key);
  if (containsFields(stored, update)) return false;
  const age = stored === undefined || containsFields(update, stored) ? "newer" : ageOf(update, stored);
  if (age === "conflicting") {
    throw new Error("Conflicting transcript snapshots while loading; retry loading the conversation");
  }
  if (age === "newer") known.set(key, update);
  return age === "newer";
}

/** A reply's cost and tokens are counted anew as it goes on: other figures there don't make another history. */
function ageOfMessage(update: PlainRecord, stored: unknown): Age {
  // Where only the figures differ, the event wins. If the page was the newer one, another event will follow.
  if (containsFields(update, withoutUsage(stored))) return "newer";
  return containsFields(stored, withoutUsage(update)) ? "older" : "conflicting";
}

function withoutUsage(info: unknown): PlainRecord {
  const { cost: _cost, tokens: _tokens, ...rest } = asPlainRecord(info) ?? {};
  return rest;
}

function ageOfPart(update: PlainRecord, stored: unknown, isDelta: boolean): Age {
  const follows = (later: unknown, earlier: unknown) =>
    supersedesToolSnapshot(later, earlier) || (isDelta && continuesText(later, earlier));
  if (follows(stored, update)) return "older";
  // What a call tells of itself while it runs may change in any way: the end of its output, or what a subagent does.
  const isRunning = [update, stored].every((part) => toolStateOf(part)?.["status"] === "running");
  return follows(update, stored) || (isRunning && isSameRun(update, stored)) ? "newer" : "conflicting";
}

/** The later text begins with the earlier one, and no other field contradicts that. */
function continuesText(later: unknown, earlier: unknown): boolean {
  if (!isPlainRecord(later) || !isPlainRecord(earlier)) return false;
  const { text: laterText, ...laterRest } = later;
  const { text: earlierText, ...earlierRest } = earlier;
  if (typeof laterText !== "string" || typeof earlierText !== "string") return false;
  return laterText.startsWith(earlierText) && containsFields(laterRest, earlierRest);
}

/** True when `a` holds everything that `b` holds. */
export function containsFields(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== "object" || typeof b !== "object" || !a || !b) return false;
  if (Array.isArray(a) || Array.isArray(b)) return JSON.stringify(a) === JSON.stringify(b);
  return Object.entries(b).every(([key, value]) => containsFields(Reflect.get(a, key), value));
}

const TOOL_STATUS_RANK: ReadonlyMap<unknown, number> = new Map([
  ["pending", 0],
  ["running", 1],
  ["completed", 2],
  ["error", 2],
]);

const toolStateOf = (part: unknown) => asPlainRecord(asPlainRecord(part)?.["state"]);

function isSameRun(candidate: unknown, other: unknown): boolean {
  if (!isPlainRecord(candidate) || !isPlainRecord(other)) return false;
  if (candidate["type"] !== "tool" || other["type"] !== "tool") return false;
  if (["id", "sessionID", "messageID", "callID", "tool"].some((key) => candidate[key] !== other[key])) return false;
  const startOf = (part: PlainRecord) => asPlainRecord(toolStateOf(part)?.["time"])?.["start"];
  return !startOf(other) || startOf(candidate) === startOf(other);
}

/** True when the candidate is a later snapshot of the same tool call. */
function supersedesToolSnapshot(candidate: unknown, other: unknown): boolean {
  const [state, otherState] = [toolStateOf(candidate), toolStateOf(other)];
  if (!state || !otherState || !isSameRun(candidate, other)) return false;
  const rank = TOOL_STATUS_RANK.get(state["status"]);
  const otherRank = TOOL_STATUS_RANK.get(otherState["status"]);
  if (rank === undefined || otherRank === undefined) return false;
  if (rank !== otherRank) return rank > otherRank;
  return state["status"] === "running" && continuesOutput(state, otherState);
}

/** Two snapshots of a running call: only its output has grown, or its title changed. */
function continuesOutput(state: PlainRecord, otherState: PlainRecord): boolean {
  const [metadata, otherMetadata] = [asPlainRecord(state["metadata"]), asPlainRecord(otherState["metadata"])];
  const [output, otherOutput] = [metadata?.["output"], otherMetadata?.["output"]];
  if (typeof output !== "string" || typeof otherOutput !== "string" || !output.startsWith(otherOutput)) return false;
  const { output: _output, ...rest } = metadata ?? {};
  const { output: _otherOutput, ...otherRest } = otherMetadata ?? {};
  const title = state["title"] && otherState["title"] ? { title: otherState["title"] } : {};
  return containsFields({ ...state, ...title, metadata: rest }, { ...otherState, metadata: otherRest });
}
