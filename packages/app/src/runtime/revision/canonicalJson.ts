import { isPlainRecord } from "@ostrel/protocol/records";
import { compareText } from "../../util/text";

/** JSON in which the order of keys doesn't count: equal values give equal texts. */
export function canonicalJson(value: unknown): string {
  return JSON.stringify(sortKeys(value));
}

function sortKeys(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sortKeys);
  if (!isPlainRecord(value)) return value;
  const sorted = Object.entries(value).sort(([a], [b]) => compareText(a, b));
  return Object.fromEntries(sorted.map(([key, each]) => [key, sortKeys(each)]));
}
