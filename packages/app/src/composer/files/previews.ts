import type { FileEntry, MessagePart } from "@ostrel/protocol/engine";
import { normalizeRelativeReference, readToolTargetPath } from "../../thread/models/references";
import { pathBaseName, pathCompareKey, workspaceRelativePath } from "../../util/paths";

/** The tool call through which the agent read the previewed file. */
interface ReadSource {
  readonly sessionID: string;
  readonly messageID: string;
  readonly callID: string;
  readonly partID: string;
}

export interface PreviewTarget {
  /** As it was written. */
  readonly rawTarget: string;
  readonly sourceMessageID?: string | undefined;
  readonly readSource?: ReadSource | undefined;
}

function previewTargetOfReadPart(part: MessagePart): PreviewTarget | undefined {
  if (part.type !== "tool" || part.tool.trim().toLowerCase() !== "read") return undefined;
  const rawTarget = readToolTargetPath(part);
  if (!rawTarget) return undefined;
  const { sessionID, messageID, callID, id: partID } = part;
  return sessionID && messageID && callID && partID
    ? { rawTarget, readSource: { sessionID, messageID, callID, partID } }
    : { rawTarget };
}

/** Drops a source message or tool call that isn't in the conversation on show. */
export function scopePreviewProvenance<T extends PreviewTarget>(options: {
  readonly visibleMessageIDs: ReadonlySet<string>;
  readonly target: T;
  readonly currentSessionID: string;
  readonly visibleParts: readonly MessagePart[];
}): PreviewTarget {
  const { visibleMessageIDs, target, currentSessionID, visibleParts } = options;
  const { rawTarget, sourceMessageID, readSource } = target;
  const isSourceVisible = sourceMessageID !== undefined && visibleMessageIDs.has(sourceMessageID);
  const base: PreviewTarget = { rawTarget, ...(isSourceVisible && { sourceMessageID }) };
  if (readSource?.sessionID !== currentSessionID || !visibleMessageIDs.has(readSource.messageID)) return base;
  const isVouchedFor = visibleParts.some((part) => {
    const own = previewTargetOfReadPart(part);
    return (
      own?.rawTarget === rawTarget &&
      own.readSource?.sessionID === currentSessionID &&
      own.readSource.messageID === readSource.messageID &&
      own.readSource.callID === readSource.callID &&
      own.readSource.partID === readSource.partID
    );
  });
  if (!isVouchedFor) return base;
  const { sourceMessageID: _, ...rest } = target;
  return { ...rest, ...base };
}

/** An empty preview is either that of an empty file or that of one that is gone. */
export async function classifyPreviewEmptiness(options: {
  readonly content: unknown;
  readonly relativePath: string;
  readonly directory?: string | undefined;
  readonly absolutePath: string;
  readonly listFiles: (path: string) => Promise<readonly FileEntry[]>;
}): Promise<"content" | "empty" | "missing"> {
  const { content, relativePath, directory, absolutePath, listFiles } = options;
  if (typeof content !== "string") throw new TypeError("invalid workspace preview content");
  if (content !== "") return "content";
  if (normalizeRelativeReference(relativePath) !== relativePath) return "missing";
  const slash = relativePath.lastIndexOf("/");
  const entries = await listFiles(relativePath.slice(0, Math.max(0, slash)));
  const workspace = directory ?? absolutePath;
  const isSame = (a: string | undefined, b: string) =>
    a !== undefined && pathCompareKey(workspace, a) === pathCompareKey(workspace, b);
  const isThere = entries.some(
    ({ type, name, path, absolute }) =>
      type === "file" &&
      isSame(name, pathBaseName(relativePath)) &&
      isSame(path, relativePath) &&
      (absolute === absolutePath ||
        (directory !== undefined && isSame(workspaceRelativePath(directory, absolute), relativePath))),
  );
  return isThere ? "empty" : "missing";
}
