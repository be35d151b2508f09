import type { EngineEvent } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { requireRevisionTracker } from "../../runtime/revision/revisionTracker";
import { eventTouches } from "../../runtime/store/eventEffects";
import { COMMAND_TOOLS, normalizeToolName } from "../../thread/models/toolFamilies";

/** Counts the events after which an answer about files may be another one. */

const WRITING_TOOLS = new Set(["bash", "write", "edit", "apply_patch", "patch", "multiedit"]);
const CONTENT_PARTS = new Set<unknown>(["tool", "file", "patch"]);

function eventPart(event: EngineEvent): Record<string, unknown> | undefined {
  return event.payload.type === "message.part.updated" ? asPlainRecord(event.payload.properties?.["part"]) : undefined;
}

/** The tool whose call has just ended. */
function endedTool(event: EngineEvent): string | undefined {
  const part = eventPart(event);
  const status = asPlainRecord(part?.["state"])?.["status"];
  const hasEnded = part?.["type"] === "tool" && (status === "completed" || status === "error");
  return hasEnded ? normalizeToolName(part["tool"]) : undefined;
}

/**
 * A command may have written any file, and not every engine tells which. The calls of a conversation that isn't open,
 * such as a subagent's, don't arrive here: its turn must have ended.
 */
export function isCommandEnd(event: EngineEvent | undefined, directory: string): boolean {
  if (event?.directory !== directory) return false;
  const { type, properties } = event.payload;
  if (type === "session.status") return asPlainRecord(properties?.["status"])?.["type"] === "idle";
  return type === "shell.exited" || COMMAND_TOOLS.has(endedTool(event) ?? "");
}

export function isWorkspaceFileChangeEvent(
  event: EngineEvent | undefined,
  directory: string,
  historyReadInProgress: boolean,
): boolean {
  if (!event) return !historyReadInProgress;
  if (event.directory !== directory) return false;
  return eventTouches(event, "files") || WRITING_TOOLS.has(endedTool(event) ?? "");
}

export interface ReferenceInvalidation {
  getSnapshot(): number;
  subscribe(listener: () => void): () => void;
}

export function createReferenceInvalidation(
  runtime: EngineRuntime,
  directory: string,
  forgetFiles: () => void,
): ReferenceInvalidation {
  const revisions = requireRevisionTracker(runtime);
  let version = 0;
  return {
    getSnapshot: () => version,
    subscribe: (listener) =>
      runtime.store.subscribe(() => {
        const event = revisions.currentEvent();
        const isFileChange = isWorkspaceFileChangeEvent(event, directory, revisions.historyReadInProgress());
        if (isFileChange) forgetFiles();
        if (event && event.directory !== directory) return;
        const isContentChange =
          event !== undefined && (eventTouches(event, "references") || CONTENT_PARTS.has(eventPart(event)?.["type"]));
        if (!isFileChange && !isContentChange) return;
        version += 1;
        listener();
      }),
  };
}
