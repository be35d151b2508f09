import path from "node:path";
import { singleFlight } from "@ostrel/protocol/async";
import { validSessionID } from "@ostrel/protocol/bridge-input";
import { asPlainRecord } from "@ostrel/protocol/records";
import { type EngineAddress, engineFetch, readLimited } from "../util/http";
import { attachmentPathsOfPart } from "./doc-file-access";

const MESSAGE_LIMIT = 100;
export const ENGINE_CHECK_TIMEOUT_MS = 8_000;
/** Large, since messages carry pictures inline. */
const MAX_ENGINE_REPLY_BYTES = 67_108_864;

/** The local paths that a user attached in one session. */
export interface SessionAttachmentIndex {
  readonly paths: ReadonlySet<string>;
  /** The engine couldn't be asked, or older messages may exist. */
  readonly inspectionIncomplete: boolean;
}

export interface SessionAttachments {
  /** Never fails: what can't be read counts as empty and incomplete. */
  loadSessionAttachmentPaths(directory: string, sessionID: unknown): Promise<SessionAttachmentIndex>;
  verifySessionAttachmentPath(file: unknown, directory: string, sessionID: unknown): Promise<boolean>;
}

const NOTHING_KNOWN: SessionAttachmentIndex = { paths: new Set(), inspectionIncomplete: true };

export function createSessionAttachments(engine: () => EngineAddress | null): SessionAttachments {
  const shareLoad = singleFlight<string, SessionAttachmentIndex>();

  async function load(address: EngineAddress, directory: string, sessionID: string): Promise<SessionAttachmentIndex> {
    const route = `/session/${encodeURIComponent(sessionID)}/message?limit=${MESSAGE_LIMIT}`;
    try {
      const response = await engineFetch(address, route, { directory, timeoutMs: ENGINE_CHECK_TIMEOUT_MS });
      if (!response.ok) {
        await response.body?.cancel();
        return NOTHING_KNOWN;
      }
      const messages = await readBoundedAttachmentJSON(response);
      if (!Array.isArray(messages)) return NOTHING_KNOWN;
      return {
        paths: collectSessionAttachmentPaths(messages),
        inspectionIncomplete: messages.length >= MESSAGE_LIMIT,
      };
    } catch {
      return NOTHING_KNOWN; // no answer in time, or none that can be read
    }
  }

  function loadSessionAttachmentPaths(directory: string, sessionID: unknown): Promise<SessionAttachmentIndex> {
    const address = engine();
    if (!address || !validSessionID(sessionID)) return Promise.resolve(NOTHING_KNOWN);
    return shareLoad(`${directory}\0${sessionID}`, () => load(address, directory, sessionID));
  }

  return {
    loadSessionAttachmentPaths,
    async verifySessionAttachmentPath(file, directory, sessionID) {
      if (typeof file !== "string" || file === "") return false;
      return (await loadSessionAttachmentPaths(directory, sessionID)).paths.has(path.normalize(file));
    },
  };
}

/** What the user attached; the agent's own messages never count. */
function collectSessionAttachmentPaths(messages: unknown): Set<string> {
  const paths = new Set<string>();
  if (!Array.isArray(messages)) return paths;
  for (const message of messages) {
    const record = asPlainRecord(message);
    const parts = record?.["parts"];
    if (asPlainRecord(record?.["info"])?.["role"] !== "user" || !Array.isArray(parts)) continue;
    for (const file of parts.flatMap(attachmentPathsOfPart)) paths.add(file);
  }
  return paths;
}

export async function readBoundedAttachmentJSON(response: Response): Promise<unknown> {
  return JSON.parse((await readLimited(response, MAX_ENGINE_REPLY_BYTES)).toString("utf8"));
}
