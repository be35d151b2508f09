import path from "node:path";
import type { ReadPreviewCapabilityInput } from "@ostrel/protocol/bridge";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { HostEvents } from "../ipc/host-events";
import { windowRecords } from "../ipc/window-binding";
import type { FileAccessResult, FileIdentity } from "./doc-file-access";

/** A window may preview one file because the agent has read it for one session. */
interface ReadPreviewCapability extends FileIdentity {
  readonly ownerID: number;
  readonly generation: number;
  readonly sessionID: string;
  readonly directory: string;
  readonly messageID: string;
  readonly callID: string;
  readonly partID: string;
}

interface CapabilityQuery {
  readonly ownerID: number;
  readonly generation: number;
  readonly sessionID: unknown;
  readonly directory: string;
  readonly path: unknown;
}

export interface ReadPreviewCapabilityStore {
  /** Grows when the window's workspace or conversation changes; what was granted before stops to match. */
  generation(pageId: number): number;
  grant(capability: ReadPreviewCapability): void;
  lookup(query: CapabilityQuery): ReadPreviewCapability | null;
  revoke(query: { readonly ownerID: number; readonly path: string }): void;
}

export function createReadPreviewCapabilityStore(events: HostEvents): ReadPreviewCapabilityStore {
  const records = windowRecords(events, () => ({
    generation: 0,
    capabilities: new Map<string, ReadPreviewCapability>(),
  }));
  events.on("workspaceChanged", ({ pageId, ends }) => {
    if (!ends.includes("read-previews")) return;
    const record = records.get(pageId);
    record.generation += 1;
    record.capabilities.clear();
  });

  return {
    generation: (pageId) => records.peek(pageId)?.generation ?? 0,
    grant(capability) {
      const record = records.get(capability.ownerID);
      if (record.generation === capability.generation) record.capabilities.set(capability.path, capability);
    },
    lookup({ ownerID, generation, sessionID, directory, path: file }) {
      if (typeof file !== "string") return null;
      const capability = records.peek(ownerID)?.capabilities.get(path.normalize(file));
      const matches =
        capability?.generation === generation &&
        capability.sessionID === sessionID &&
        capability.directory === directory;
      return matches ? capability : null;
    },
    revoke({ ownerID, path: file }) {
      records.peek(ownerID)?.capabilities.delete(path.normalize(file));
    },
  };
}

/** Accepts a path only if the engine's record has it in this very message part, as that of a completed read call. */
export function verifyCompletedReadPreviewSource(request: {
  readonly messages: readonly unknown[];
  readonly input: ReadPreviewCapabilityInput;
  /** The session's workspace: the agent may have named the file from there. */
  readonly directory: string;
}): FileAccessResult {
  const { messages, input, directory } = request;
  const wanted = path.normalize(input.path);
  for (const message of messages) {
    const record = asPlainRecord(message);
    const info = asPlainRecord(record?.["info"]);
    const parts = record?.["parts"];
    if (info?.["id"] !== input.messageID || info["role"] !== "assistant" || !Array.isArray(parts)) continue;
    if (info["sessionID"] !== undefined && info["sessionID"] !== input.sessionID) continue;
    for (const value of parts) {
      const part = asPlainRecord(value);
      if (part?.["id"] !== input.partID || part["callID"] !== input.callID) continue;
      const state = asPlainRecord(part["state"]);
      const file = asPlainRecord(state?.["input"])?.["filePath"];
      if (part["type"] !== "tool" || part["tool"] !== "read") return { ok: false, reason: "not-a-read" };
      if (state?.["status"] !== "completed") return { ok: false, reason: "not-completed" };
      const matches = typeof file === "string" && file !== "" && path.resolve(directory, file) === path.resolve(wanted);
      return matches ? { ok: true, path: wanted } : { ok: false, reason: "invalid-source" };
    }
  }
  return { ok: false, reason: "invalid-source" };
}
