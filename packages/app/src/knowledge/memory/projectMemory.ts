import { isPlainRecord } from "@ostrel/protocol/records";
import { callEngine, EngineError, type RequestTransport } from "../../util/engineHttp";

const CATEGORIES = ["architecture", "convention", "solution", "preference"] as const;

/** Something that the agent has learned about a project. */
export interface ProjectMemoryEntry {
  readonly id: string;
  /** The concept; entries of several projects can share it. */
  readonly key: string;
  readonly content: string;
  readonly category: (typeof CATEGORIES)[number];
  readonly files: readonly string[];
  /** 0 to 1 */
  readonly confidence: number;
  readonly source: { readonly sessionID: string; readonly timestamp: number; readonly chunkID?: string };
}

export interface ProjectMemory {
  readonly version: number;
  readonly updated: number;
  readonly entries: readonly ProjectMemoryEntry[];
}

const isText = (value: unknown): value is string => typeof value === "string";

function isEntry(value: unknown): value is ProjectMemoryEntry {
  if (!isPlainRecord(value) || !isPlainRecord(value["source"])) return false;
  const { id, key, content, category, files, confidence, source } = value;
  const { sessionID, timestamp, chunkID } = value["source"];
  return (
    [id, key, content, sessionID].every(isText) &&
    CATEGORIES.some((each) => each === category) &&
    Array.isArray(files) &&
    files.every(isText) &&
    typeof confidence === "number" &&
    confidence >= 0 &&
    confidence <= 1 &&
    isPlainRecord(source) &&
    Number.isFinite(timestamp) &&
    (chunkID === undefined || isText(chunkID))
  );
}

function isProjectMemory(value: unknown): value is ProjectMemory {
  if (!isPlainRecord(value) || !Array.isArray(value["entries"])) return false;
  return Number.isFinite(value["version"]) && Number.isFinite(value["updated"]) && value["entries"].every(isEntry);
}

export async function fetchProjectMemory(transport: RequestTransport, directory: string): Promise<ProjectMemory> {
  const memory = await callEngine(transport, "/project/memory", { directory });
  if (!isProjectMemory(memory)) throw new EngineError("unreadable", "Invalid project memory response");
  return memory;
}
