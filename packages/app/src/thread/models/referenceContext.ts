import type { MessageInfo } from "@ostrel/protocol/engine";
import { absolutePathFlavor, workspaceRelativePath } from "../../util/paths";
import { isOwnPart, type PartsByMessage, partsOf } from "./records";
import { normalizeRelativeReference, parseFileReference, readToolTargetPath, toolWorkdir } from "./references";

/** The files that a turn has touched: they tell which one of several a bare name means. */
interface ReferenceContext {
  readonly turnID: string;
  /** Relative to the workspace. */
  readonly paths: readonly string[];
}

interface ToolReferenceEntry {
  readonly readTarget: string | undefined;
  readonly workdir: string | undefined;
}

function contextPathsForReference(directory: string, entries: readonly ToolReferenceEntry[], text?: string): string[] {
  const path = text === undefined ? undefined : parseFileReference(text, directory)?.path;
  const target = path !== undefined && !absolutePathFlavor(path) ? normalizeRelativeReference(path) : undefined;
  const paths = new Set<string>();
  for (const { readTarget, workdir } of entries) {
    const read = readTarget === undefined ? undefined : workspaceRelativePath(directory, readTarget);
    if (read !== undefined) paths.add(read);
    const folder =
      target !== undefined && workdir !== undefined ? workspaceRelativePath(directory, workdir) : undefined;
    const inFolder = folder === undefined ? undefined : workspaceRelativePath(directory, `${folder}/${target}`);
    if (inFolder !== undefined) paths.add(inFolder);
  }
  return [...paths];
}

export type ReferenceContextLookup = (messageID: string, text?: string) => ReferenceContext | undefined;

/** Make a new one when messages or parts of the session change. */
export function createReferenceContextResolver(input: {
  readonly directory: string;
  readonly sessionID: string;
  readonly messages: readonly MessageInfo[];
  readonly partsByMessageID: PartsByMessage;
}): ReferenceContextLookup {
  const turnByMessage = new Map<string, string>();
  const entriesByTurn = new Map<string, ToolReferenceEntry[]>();
  const contexts = new Map<string, ReferenceContext>();
  for (const message of input.messages) {
    const turnID = message.role === "assistant" ? message.parentID : message.id;
    if (message.sessionID !== input.sessionID || !turnID) continue;
    turnByMessage.set(message.id, turnID);
    const entries = entriesByTurn.get(turnID) ?? [];
    entriesByTurn.set(turnID, entries);
    for (const part of partsOf(input.partsByMessageID, message.id)) {
      const entry = { readTarget: readToolTargetPath(part), workdir: toolWorkdir(part) };
      if (isOwnPart(part, message) && (entry.readTarget || entry.workdir)) entries.push(entry);
    }
  }
  return (messageID, text) => {
    const turnID = turnByMessage.get(messageID);
    if (turnID === undefined) return undefined;
    const key = JSON.stringify([turnID, text]);
    let context = contexts.get(key);
    if (!context) {
      context = { turnID, paths: contextPathsForReference(input.directory, entriesByTurn.get(turnID) ?? [], text) };
      contexts.set(key, context);
    }
    return context;
  };
}
