import type { EngineEvent } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";

const STREAMING_TYPES: ReadonlySet<string> = new Set([
  "message.part.delta",
  "shell.output",
  "session.progress",
  "session.stalled",
]);

/** The event only lets a text grow: lists, states and notices have nothing to do with it. */
export function isStreamingDeltaEvent(event: EngineEvent | undefined): boolean {
  if (!event) return false;
  const { type, properties } = event.payload;
  if (STREAMING_TYPES.has(type)) return true;
  if (type !== "message.part.updated" || typeof properties?.["delta"] !== "string") return false;
  const part = asPlainRecord(properties["part"]);
  return (part?.["type"] === "text" || part?.["type"] === "reasoning") && part["synthetic"] !== true;
}
