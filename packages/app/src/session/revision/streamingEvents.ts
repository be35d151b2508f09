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

/** The session that an event is about. Nothing for one that is gone: whose child it was can't be told any more. */
export function sessionOfEvent(
  event: EngineEvent | undefined,
): { readonly directory: string; readonly sessionID: string } | undefined {
  if (!event?.directory || event.payload.type === "session.deleted") return undefined;
  const { type, properties = {} } = event.payload;
  const info = asPlainRecord(properties["info"]);
  const sessionID = [
    properties["sessionID"],
    info?.["sessionID"],
    asPlainRecord(properties["part"])?.["sessionID"],
    type.startsWith("session.") ? info?.["id"] : undefined,
  ].find((each) => typeof each === "string");
  return typeof sessionID === "string" ? { directory: event.directory, sessionID } : undefined;
}
