import type { FileContent } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { EngineClient } from "../../runtime/wire/engineClient";
import { callEngine, EngineError, type RequestTransport, ResponseTooLargeError } from "../../util/engineHttp";
import { perOwner } from "../../util/store";
import { PreviewLoadError } from "./loadError";

/** What the views of files ask the engine for. */
export interface EngineFiles {
  readonly listFiles: EngineClient["listFiles"];
  /** Reads no further than `maxBytes` of the answer: what no view could show would only hold up the window. */
  readonly fileContent: (directory: string, path: string, maxBytes: number) => Promise<FileContent>;
}

const CONTENT_TOO_LARGE = 413;
/** For a link that leads out of the workspace, for example. */
const FORBIDDEN = 403;

/** The engine has refused the file for its size, or the page has stopped reading it. */
const isTooLarge = (error: unknown) =>
  error instanceof EngineError && (error.status === CONTENT_TOO_LARGE || error.cause instanceof ResponseTooLargeError);

function isFileContent(value: unknown): value is FileContent {
  return isPlainRecord(value) && typeof value["content"] === "string";
}

async function fileContent(transport: RequestTransport, directory: string, path: string, maxBytes: number) {
  const query = new URLSearchParams({ path });
  const file = await callEngine(transport, `/file/content?${query}`, { directory, maxBytes }).catch(
    (error: unknown) => {
      if (isTooLarge(error)) throw new PreviewLoadError("preview.tooLarge");
      const isOutside = error instanceof EngineError && error.status === FORBIDDEN;
      throw isOutside ? new PreviewLoadError("preview.outsideWorkspace") : error;
    },
  );
  if (!isFileContent(file)) throw new PreviewLoadError("preview.loadFailed");
  return file;
}

interface EngineAccess {
  readonly api: Pick<EngineClient, "listFiles">;
  readonly transport: RequestTransport;
}

export function createEngineFiles({ api, transport }: EngineAccess): EngineFiles {
  return { listFiles: api.listFiles, fileContent: (...request) => fileContent(transport, ...request) };
}

export const getEngineFiles = perOwner<EngineRuntime, EngineFiles>(createEngineFiles);
