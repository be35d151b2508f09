import path from "node:path";
import type { AttachmentSource } from "@ostrel/protocol/bridge";
import { validSessionID } from "@ostrel/protocol/bridge-input";
import { asPlainRecord, hasExactKeys, isPlainRecord } from "@ostrel/protocol/records";
import { type EngineAddress, engineFetch } from "../util/http";
import { attachmentPathsOfPart, isAbsolutePathText } from "./doc-file-access";
import { ENGINE_CHECK_TIMEOUT_MS, readBoundedAttachmentJSON } from "./session-attachments";

/** "ready": this part of this session carries the path. "unavailable": the engine can't say so now. */
export type SourceStatus = "ready" | "unavailable" | "not-granted";

export interface SourceCheck {
  readonly directory: string;
  readonly sessionID: string;
  readonly source: AttachmentSource;
  readonly signal: AbortSignal;
  readonly isCurrent: () => boolean;
}

export function normalizeAttachmentSource(value: unknown): AttachmentSource | null {
  if (!isPlainRecord(value) || !hasExactKeys(value, ["path", "messageID", "partID"])) return null;
  const { path: file, messageID, partID } = value;
  if (!isAbsolutePathText(file) || !validSessionID(messageID) || !validSessionID(partID)) return null;
  return { path: path.normalize(file), messageID, partID };
}

/** Has the engine confirm that one message part of the user carries one path. */
export function createSourceAttachmentVerifier(engine: () => EngineAddress | null) {
  return {
    async verify({ directory, sessionID, source, signal, isCurrent }: SourceCheck): Promise<SourceStatus> {
      const address = engine();
      if (!address || !isCurrent()) return "unavailable";
      const route = `/session/${encodeURIComponent(sessionID)}/message/${encodeURIComponent(source.messageID)}`;
      try {
        const response = await engineFetch(address, route, { directory, signal, timeoutMs: ENGINE_CHECK_TIMEOUT_MS });
        if (!response.ok) {
          await response.body?.cancel();
          return response.status === 404 ? "not-granted" : "unavailable";
        }
        const message = await readBoundedAttachmentJSON(response);
        if (!isCurrent()) return "unavailable";
        return carriesPath(message, sessionID, source) ? "ready" : "not-granted";
      } catch {
        return "unavailable"; // no answer in time, or the check was given up
      }
    },
  };
}

function carriesPath(message: unknown, sessionID: string, source: AttachmentSource): boolean {
  const record = asPlainRecord(message);
  const info = asPlainRecord(record?.["info"]);
  const parts = record?.["parts"];
  if (info?.["role"] !== "user" || info["id"] !== source.messageID || !Array.isArray(parts)) return false;
  if (info["sessionID"] !== undefined && info["sessionID"] !== sessionID) return false;
  return parts.some(
    (part) => asPlainRecord(part)?.["id"] === source.partID && attachmentPathsOfPart(part).includes(source.path),
  );
}
