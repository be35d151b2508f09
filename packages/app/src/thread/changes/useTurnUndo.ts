import type { MessageInfo } from "@ostrel/protocol/engine";
import { createContext, useContext, useState } from "react";
import { requestFailureText } from "../../i18n/requestFailures";
import { translatePhrase } from "../../i18n/translate";
import { useRuntime, useRuntimeBoot, useRuntimeSelector } from "../../runtime/provider/hooks";
import type { EngineState } from "../../runtime/store/engineStore";
import { isInternalSyntheticTextPart } from "../models/attachments";
import { parsePeerMessage } from "../models/peerMessages";
import { type PartsByMessage, partsOf } from "../models/records";
import { findLaterChanges } from "./laterChanges";
import type { TurnUndo } from "./TurnChangeCard";

/** The turn whose card has the conversation's latest changes. */
export const LastChangesContext = createContext<string | undefined>(undefined);

/**
 * Taking a turn back also drops everything after it. So only a session's latest turn can be taken back from its card;
 * for an earlier one the user goes to its message, where that is said. Where somebody has written into its files since,
 * it asks first.
 */
export function useTurnUndo(sessionID: string, turnID: string): TurnUndo | undefined {
  const runtime = useRuntime();
  const { directory } = useRuntimeBoot();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const [laterChanges, setLaterChanges] = useState<readonly string[]>([]);
  // Where the system lets the work go on by itself, more cards may follow.
  const hasLastChanges = (useContext(LastChangesContext) ?? turnID) === turnID;
  const readIsLatest = ({ instances }: EngineState) => {
    const { messages, parts = {} } = instances[directory] ?? {};
    return hasLastChanges && isLatestTurn(messages?.[sessionID] ?? [], parts, turnID);
  };
  const isLatest = useRuntimeSelector(readIsLatest, [directory, sessionID, turnID, hasLastChanges]);
  if (!isLatest) return undefined;
  const run = async (isConfirmed: boolean) => {
    if (busy) return;
    setBusy(true);
    setError(undefined);
    setLaterChanges([]);
    try {
      const changed = isConfirmed ? [] : await findLaterChanges(runtime, directory, sessionID, turnID);
      if (changed.length > 0) setLaterChanges(changed);
      // Taking this turn back would also drop a turn that has begun meanwhile.
      else if (readIsLatest(runtime.store.get())) await runtime.actions.revertToMessage(directory, sessionID, turnID);
    } catch (reason) {
      setError(requestFailureText(reason, translatePhrase("撤销改动失败")));
    } finally {
      setBusy(false);
    }
  };
  const question = { files: laterChanges, onConfirm: () => void run(true), onCancel: () => setLaterChanges([]) };
  return { busy, error, run: () => void run(false), ...(laterChanges.length > 0 && { question }) };
}

/** From the end, since a later turn is found at once. */
export function isLatestTurn(messages: readonly MessageInfo[], parts: PartsByMessage, turnID: string): boolean {
  const latest = messages.findLast((message) => message.id === turnID || beginsTurn(message, parts));
  return latest?.id === turnID;
}

/**
 * Compactions and what the system adds go on with the work under way; a letter from another conversation asks for work
 * of its own.
 */
function beginsTurn({ id, role, turn }: MessageInfo, parts: PartsByMessage): boolean {
  if (role !== "user") return false;
  const ownParts = partsOf(parts, id);
  if (ownParts.some(({ type }) => type === "compaction")) return false;
  if (parsePeerMessage(ownParts)?.kind === "message") return true;
  if (turn !== undefined) return turn !== "continuation";
  return ownParts.length === 0 || !ownParts.every(isInternalSyntheticTextPart);
}
