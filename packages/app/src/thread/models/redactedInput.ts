import { emptyRecord } from "@ostrel/protocol/records";
import {
  isSensitiveKeyName,
  MAX_STRING_CHARACTERS,
  REDACTED,
  redactKeyValueSecrets,
  TRUNCATION_MARKER,
} from "./redaction";

/** Any value as text that is bounded and without secrets. */

/** What all values of one digest may use up together. */
export interface RedactionBudget {
  nodes: number;
  characters: number;
}

const MAX_DEPTH = 8;
const MAX_ENTRIES = 40;
const MAX_NODES = 160;
const MAX_CHARACTERS = 16_384;
const MAX_KEY_CHARACTERS = 128;

export function createRedactionBudget(): RedactionBudget {
  return { nodes: 0, characters: 0 };
}

/** A bounded copy that JSON can write. `path` holds the objects around the value. */
export function redactStructuredValue(value: unknown, path: Set<object>, budget: RedactionBudget, depth = 0): unknown {
  budget.nodes += 1;
  if (budget.nodes > MAX_NODES) return "[Node budget exceeded]";
  if (value === undefined || value === null) return null;
  if (typeof value === "boolean" || typeof value === "number") return value;
  if (typeof value === "string") return redactBudgetedString(value, budget);
  if (typeof value !== "object") return String(value);
  if (depth >= MAX_DEPTH) return "[Depth limited]";
  if (path.has(value)) return "[Circular]";
  path.add(value);
  const copy = Array.isArray(value) ? copyList(value, path, budget, depth) : copyRecord(value, path, budget, depth);
  path.delete(value);
  return copy;
}

function copyList(list: readonly unknown[], path: Set<object>, budget: RedactionBudget, depth: number): unknown[] {
  const copy = list.slice(0, MAX_ENTRIES).map((each) => redactStructuredValue(each, path, budget, depth + 1));
  if (list.length > MAX_ENTRIES) copy.push(`[${list.length - MAX_ENTRIES} more items]`);
  return copy;
}

function copyRecord(record: object, path: Set<object>, budget: RedactionBudget, depth: number): object {
  const copy = emptyRecord<unknown>();
  const keys = Object.keys(record);
  for (const key of keys.slice(0, MAX_ENTRIES)) {
    budget.characters += Math.min(key.length, MAX_KEY_CHARACTERS);
    if (budget.characters > MAX_CHARACTERS) {
      copy["…"] = "[Character budget exceeded]";
      break;
    }
    const name = key.length > MAX_KEY_CHARACTERS ? `${key.slice(0, MAX_KEY_CHARACTERS)}…` : key;
    copy[name] = isSensitiveKeyName(key) ? REDACTED : copyField(record, key, path, budget, depth);
  }
  if (keys.length > MAX_ENTRIES) copy["…"] = "[more fields omitted]";
  return copy;
}

function copyField(record: object, key: string, path: Set<object>, budget: RedactionBudget, depth: number): unknown {
  const property = Object.getOwnPropertyDescriptor(record, key);
  // A getter could do anything, so it isn't called.
  const value = property && "value" in property ? property.value : "[Accessor omitted]";
  return redactStructuredValue(value, path, budget, depth + 1);
}

function redactBudgetedString(text: string, budget: RedactionBudget): string {
  const remaining = MAX_CHARACTERS - budget.characters;
  if (remaining <= 0) return "[Character budget exceeded]";
  const head = text.slice(0, Math.min(MAX_STRING_CHARACTERS, remaining));
  budget.characters += head.length;
  return redactKeyValueSecrets(head) + (head.length < text.length ? TRUNCATION_MARKER : "");
}

export function formatRedactedInput(value: unknown, budget: RedactionBudget): string {
  try {
    return JSON.stringify(redactStructuredValue(value, new Set(), budget), null, 2) ?? "null";
  } catch {
    return "[Unserializable input]";
  }
}
