import type { MessageInfo } from "@ostrel/protocol/engine";
import { useEffect, useState } from "react";
import type { TurnOwnership } from "../../session/turns/messageTurns";
import { type ErrorPlacement, type ErrorPlacementInput, placeSessionErrors } from "../../session/turns/placement";
import { isUserCancellationError, type SessionErrorEntry } from "../../thread/models/records";
import { normalizeModelErrorMetadata } from "../../util/engineErrors";
import type { TranscriptRow } from "./rows";

/** Finds for each error of the session the row under which it stands. Turns that were continued count as one. */
export function placeTimelineErrors(
  input: Omit<ErrorPlacementInput, "rows"> & {
    readonly rows: readonly TranscriptRow[];
    readonly ownership: TurnOwnership;
  },
): ErrorPlacement {
  const { rows, ownership, messages, history, liveError, activeDiagnostic, activeTurnID, ...rest } = input;
  const ownerOf = (id: string): string => ownership.turnIDByUserID.get(id) ?? id;
  const withOwner = (message: MessageInfo): MessageInfo => {
    if (message.role !== "assistant" || message.parentID === undefined) return message;
    const parentID = ownerOf(message.parentID);
    return parentID === message.parentID ? message : { ...message, parentID };
  };
  const withTurn = (error: SessionErrorEntry): SessionErrorEntry =>
    error.turnID === undefined ? error : { ...error, turnID: ownerOf(error.turnID) };
  // Of a turn's rows the last one in this order gets the error: the message that it cut off, else the turn's work.
  const rankOf = (row: TranscriptRow) => (row.kind === "activity-turn" ? 1 : row.message.error ? 2 : 0);
  const ordered = rows.toSorted((a, b) => rankOf(a) - rankOf(b));
  return placeSessionErrors({
    ...rest,
    continuationUserIDs: ownership.continuationUserIDs,
    messages: messages.map(withOwner),
    rows: ordered.map((row) =>
      row.kind === "message"
        ? { id: row.id, message: withOwner(row.message), sourceMessageIDs: row.sourceMessageIDs }
        : { id: row.id, turnID: ownerOf(row.turnID), sourceMessageIDs: row.sourceMessageIDs },
    ),
    history: history.map(withTurn),
    liveError: liveError && withTurn(liveError),
    activeTurnID: activeTurnID && ownerOf(activeTurnID),
    activeDiagnostic: activeDiagnostic && { ...activeDiagnostic, turnID: ownerOf(activeDiagnostic.turnID) },
  });
}

/** The engine may clear an error and report it again at once. */
const ERROR_CLEAR_DELAY_MS = 250;

interface StickyError {
  readonly owner: string;
  readonly error?: SessionErrorEntry | undefined;
}

/** The session's error, which stays for a moment after it is gone, so that it doesn't flicker. */
export function useStickyTurnError(
  ownerKey: string,
  entry: SessionErrorEntry | undefined,
): SessionErrorEntry | undefined {
  const isShown = entry !== undefined && entry.message !== "" && !isUserCancellationError(entry.message);
  const fingerprint = isShown ? JSON.stringify([entry.message, entry.time, entry.publicError]) : "";
  const [held, setHeld] = useState<StickyError>({ owner: ownerKey });
  const [given, setGiven] = useState("");
  if (isShown && (given !== fingerprint || held.owner !== ownerKey)) {
    const publicError = normalizeModelErrorMetadata(entry.publicError);
    setGiven(fingerprint);
    setHeld({
      owner: ownerKey,
      error: { message: entry.message, time: entry.time, ...(publicError && { publicError }) },
    });
  }
  useEffect(() => {
    if (fingerprint !== "") return;
    const timer = setTimeout(() => {
      setGiven("");
      setHeld((current) => (current.error ? { owner: ownerKey } : current));
    }, ERROR_CLEAR_DELAY_MS);
    return () => clearTimeout(timer);
  }, [fingerprint, ownerKey]);
  return held.owner === ownerKey ? held.error : undefined;
}
