import type { FileContent } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { EngineClient } from "../../runtime/wire/engineClient";
import {
  engineRequest,
  type RequestTransport,
  ResponseTooLargeError,
  readBoundedJson,
  readEngineJson,
} from "../../util/engineHttp";
import { perOwner } from "../../util/store";
import { PreviewLoadError } from "./loadError";

/** What the views of files ask the engine for. */
export interface EngineFiles {
  readonly listFiles: EngineClient["listFiles"];
  /** Reads no further than `maxBytes` of the answer: what no view could show would only hold up the window. */
  readonly fileContent: (directory: string, path: string, maxBytes: number) => Promise<FileContent>;
}

const CONTENT_TOO_LARGE = 413;

function isFileContent(value: unknown): value is FileContent {
  return isPlainRecord(value) && typeof value["content"] === "string";
}

async function fileContent(transport: RequestTransport, directory: string, path: string, maxBytes: number) {
  const query = new URLSearchParams({ path });
  const response = await engineRequest(transport, `/file/content?${query}`, { directory });
  if (response.status === CONTENT_TOO_LARGE) throw new PreviewLoadError("preview.tooLarge");
  if (!response.ok) return readEngineJson<FileContent>(response);
  try {
    const file = await readBoundedJson(response, maxBytes);
    if (isFileContent(file)) return file;
  } catch (error) {
    throw error instanceof ResponseTooLargeError ? new PreviewLoadError("preview.tooLarge") : error;
  }
  throw new PreviewLoadError("preview.loadFailed");
}

interface EngineAccess {
  readonly api: Pick<EngineClient, "listFiles">;
  readonly transport: RequestTransport;
}

export function createEngineFiles({ api, transport }: EngineAccess): EngineFiles {
  return { listFiles: api.listFiles, fileContent: (...request) => fileContent(transport, ...request) };
}

export const getEngineFiles = perOwner<EngineRuntime, EngineFiles>(createEngineFiles);
