import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { markdownText } from "../../thread/models/markdownText";
import { isOwnPart, isVisibleTextPart, type PartsByMessage, partsOf } from "../../thread/models/records";
import { redactKeyValueSecrets } from "../../thread/models/redaction";

/** What the agent said last while a turn still waits for work in the background. */

export interface BackgroundProgressMessage {
  readonly sessionID: string;
  readonly messageID: string;
  readonly turnID: string;
  /** The texts that the user may read. */
  readonly partIDs: readonly string[];
  readonly createdAt: number;
}

export interface BackgroundProgressExcerpt extends Omit<BackgroundProgressMessage, "partIDs"> {
  readonly text: string;
}

/** The rows of a conversation as far as they matter here. */
interface ProgressTimeline {
  readonly rows: readonly (
    | {
        readonly kind: "message";
        readonly id: string;
        readonly message: MessageInfo;
        readonly parts: readonly MessagePart[];
      }
    | {
        readonly kind: "activity-turn";
        readonly id: string;
        readonly turnID: string;
        readonly messages: readonly MessageInfo[];
        readonly nodes: readonly { readonly sourceMessageID: string; readonly part: MessagePart }[];
      }
  )[];
  readonly finalMessageIDs: Pick<ReadonlySet<string>, "has">;
  readonly ownerTurnIDByRowID: ReadonlyMap<string, string>;
}

export interface ProgressSearch {
  readonly timeline: ProgressTimeline;
  readonly sessionID: string;
  readonly pendingTurnIDs: ReadonlySet<string>;
  readonly activeTurnID: string | undefined;
}

/** The newest answer that isn't finished, of a turn that goes on. */
export function findBackgroundProgressMessage(search: ProgressSearch): BackgroundProgressMessage | undefined {
  const { timeline, sessionID, pendingTurnIDs, activeTurnID } = search;
  const { rows, finalMessageIDs, ownerTurnIDByRowID } = timeline;
  const isFinal = ({ id }: MessageInfo) => finalMessageIDs.has(id);
  const finishedTurns = new Set(
    rows.flatMap((row) => (row.kind === "message" && isFinal(row.message) ? [ownerTurnIDByRowID.get(row.id)] : [])),
  );
  let latest: BackgroundProgressMessage | undefined;
  for (const row of rows) {
    const turnID = ownerTurnIDByRowID.get(row.id) ?? (row.kind === "activity-turn" ? row.turnID : undefined);
    const isGoingOn = turnID !== undefined && (pendingTurnIDs.has(turnID) || turnID === activeTurnID);
    if (!isGoingOn || finishedTurns.has(turnID)) continue;
    const messages = row.kind === "message" ? [row.message] : row.messages;
    const parts = row.kind === "message" ? row.parts : row.nodes.map(({ part }) => part);
    for (const message of messages) {
      const { id, time, role, error } = message;
      if (role !== "assistant" || message.sessionID !== sessionID || error || isFinal(message)) continue;
      const partIDs = parts
        .filter((part) => isOwnPart(part, message) && isVisibleTextPart(part))
        .map((part) => part.id);
      const isNewest = Number.isFinite(time.created) && !(latest && time.created < latest.createdAt);
      if (partIDs.length > 0 && isNewest)
        latest = { sessionID, messageID: id, turnID, partIDs, createdAt: time.created };
    }
  }
  return latest;
}

const BACKGROUND_PROGRESS_SOURCE_LIMIT = 8000;
const BACKGROUND_PROGRESS_EXCERPT_LIMIT = 1800;

export function buildBackgroundProgressExcerpt(
  found: BackgroundProgressMessage | undefined,
  parts: PartsByMessage,
): BackgroundProgressExcerpt | undefined {
  if (!found) return undefined;
  const { partIDs, ...place } = found;
  const message = { id: found.messageID, sessionID: found.sessionID };
  const texts = partsOf(parts, found.messageID).flatMap((part) =>
    isVisibleTextPart(part) && partIDs.includes(part.id) && isOwnPart(part, message) ? [part.text] : [],
  );
  const source = texts.join("\n").slice(0, BACKGROUND_PROGRESS_SOURCE_LIMIT);
  const text = redactKeyValueSecrets(markdownText(source)).trim();
  if (text === "") return undefined;
  const isLong = text.length > BACKGROUND_PROGRESS_EXCERPT_LIMIT;
  return { ...place, text: isLong ? `${text.slice(0, BACKGROUND_PROGRESS_EXCERPT_LIMIT)}…` : text };
}
