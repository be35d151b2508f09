import { isPlainRecord } from "@ostrel/protocol/records";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import { parseSpecAction, type SpecAction } from "../../thread/models/specAction";
import { directorySessionKey, storedSessionKey } from "../../util/ids";
import { pageStorage } from "../../util/storage";
import { specActionPrompts } from "./specTexts";

/** A draft that begins with the line of a refine action; the action goes along when it is sent. */
export interface Refinement {
  readonly owner: string;
  readonly prompt: string;
  readonly detail: SpecAction;
}

function refinementKey(directory: string, sessionID: string): string {
  return `ostrel.specRefinementDraft.v1.${encodeURIComponent(storedSessionKey(directory, sessionID))}`;
}

function matchRefinementDraft(
  directory: string,
  sessionID: string,
  text: string,
  value: unknown,
): Refinement | undefined {
  const detail = parseSpecAction(value);
  if (detail?.action !== "refine" || detail.directory !== directory || detail.sessionID !== sessionID) {
    return undefined;
  }
  const prompt = specActionPrompts(detail).find((line) => text.startsWith(line));
  return prompt === undefined ? undefined : { owner: directorySessionKey(directory, sessionID), prompt, detail };
}

/** Remembers the action for as long as the draft begins with its line. */
export function storeRefinementDraft(
  directory: string,
  sessionID: string,
  text: string,
  detail: SpecAction | undefined,
): Refinement | undefined {
  const key = refinementKey(directory, sessionID);
  const match = matchRefinementDraft(directory, sessionID, text, detail);
  if (match) writeStoredJson(key, { version: 1, draft: text, detail: match.detail });
  // Without `detail` a stored action stays: it may belong to the draft of another window.
  else if (detail) pageStorage.remove(key);
  return match;
}

export function restoreRefinementDraft(directory: string, sessionID: string, text: string): Refinement | undefined {
  const stored = readStoredJson(refinementKey(directory, sessionID));
  const isSameDraft = isPlainRecord(stored) && stored["version"] === 1 && stored["draft"] === text;
  return isSameDraft ? matchRefinementDraft(directory, sessionID, text, stored["detail"]) : undefined;
}
