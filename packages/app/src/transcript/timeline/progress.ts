import type { MessageInfo } from "@ostrel/protocol/engine";
import { isCompactionSummaryMessage } from "../../thread/models/records";
import { hasCompactionPart, hasTimelineContent, type TranscriptRow } from "./rows";

/** The row that tells what the agent is doing now: the last one of the turn. */
export function findProgressRowID(
  rows: readonly TranscriptRow[],
  turnID: string | undefined,
  visibleMessageIDs?: readonly string[],
): string | undefined {
  if (turnID === undefined) return undefined;
  const belongs = (row: TranscriptRow): boolean =>
    row.kind === "activity-turn" ? row.turnID === turnID : isReplyRow(row.message, row.parts, turnID);
  if (!visibleMessageIDs) return rows.findLast(belongs)?.id;
  const rowIDByMessage = new Map<string, string>();
  for (const row of rows) if (belongs(row)) for (const id of row.sourceMessageIDs) rowIDByMessage.set(id, row.id);
  const lastID = visibleMessageIDs.findLast((id) => rowIDByMessage.has(id));
  return lastID === undefined ? undefined : rowIDByMessage.get(lastID);
}

function isReplyRow(message: MessageInfo, parts: Parameters<typeof hasTimelineContent>[0], turnID: string): boolean {
  if (message.role !== "assistant" || message.parentID !== turnID) return false;
  return !isCompactionSummaryMessage(message) && !hasCompactionPart(parts) && hasTimelineContent(parts);
}

/** The turn that the agent is at. Prompts behind it may already wait in the engine. */
export function findWorkingTurnID(messages: readonly MessageInfo[]): string | undefined {
  const reply = messages.findLast((message) => message.role === "assistant" && !isCompactionSummaryMessage(message));
  return reply && (reply.time.completed === undefined || reply.finish === "tool-calls") ? reply.parentID : undefined;
}

// Whether a turn is shown as running

/** Between two steps the engine may report idle for a moment. */
export const PRESENTATION_GRACE_MS = 1500;

export interface PresentationState {
  readonly sessionID: string;
  readonly directory?: string | undefined;
  readonly turnID?: string | undefined;
  readonly sawBusy: boolean;
  readonly idleSince?: number | undefined;
}

export interface PresentationInput {
  readonly sessionID: string;
  readonly directory?: string | undefined;
  readonly turnID?: string | undefined;
  readonly busy: boolean;
  readonly hasLivePart: boolean;
  readonly error: boolean;
  readonly pausePresentation: boolean;
  readonly now?: number;
  readonly graceMs?: number;
}

export function resolvePresentationRunning(
  previous: PresentationState | undefined,
  input: PresentationInput,
): { readonly running: boolean; readonly state: PresentationState } {
  const { sessionID, directory, turnID, graceMs = PRESENTATION_GRACE_MS, now = Date.now() } = input;
  const isSame = previous?.sessionID === sessionID && previous.directory === directory && previous.turnID === turnID;
  const { sawBusy, idleSince } = isSame ? previous : { sawBusy: false, idleSince: undefined };
  const result = (running: boolean, since?: number) => ({
    running,
    state: { sessionID, directory, turnID, sawBusy: running, idleSince: since },
  });
  if (input.pausePresentation) return result(false);
  if (input.busy) return result(true);
  if (input.error || !sawBusy) return result(false);
  if (input.hasLivePart) return result(true);
  const since = idleSince ?? now;
  const grace = Number.isFinite(graceMs) && graceMs >= 0 ? graceMs : PRESENTATION_GRACE_MS;
  return now - since < grace ? result(true, since) : result(false);
}
