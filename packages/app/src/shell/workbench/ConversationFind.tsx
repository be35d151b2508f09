import { useMemo } from "react";
import { useRetractedMessageID } from "../../composer/drafts/retractRecord";
import { useRecords, useThreadContentRevision } from "../../runtime/provider/hooks";
import { ConversationFindBar } from "../../thread/find/ConversationFindBar";
import {
  conversationFindRows,
  type FindRow,
  findRowsFingerprint,
  useFindMarkdownRenderer,
} from "../../thread/find/findRows";
import type { FindMessage } from "../../thread/find/findText";
import { getRevertMessageID, visibleMessagesAtRevert } from "../../thread/models/revertPoint";
import { parseUserTextLinks } from "../../transcript/timeline/userTextLinks";
import { useLatest } from "../../ui/hooks";

const loadRenderer = async () => (await import("../../markdown/html/render")).renderSearchableMarkdown;
const NO_ROWS: readonly FindRow[] = [];

const toRow = ({ id, role, text }: FindMessage): FindRow => ({
  id,
  role: role === "user" ? "user" : "assistant",
  text,
});

const showPrompt = (text: string) =>
  parseUserTextLinks(text)
    .map((segment) => (segment.kind === "text" ? segment.text : segment.label))
    .join("");

export interface ConversationFindProps {
  readonly directory: string;
  readonly sessionID: string;
  /** Rows of the conversation that aren't messages, as it shows them. */
  readonly compactionRows: readonly FindMessage[];
  readonly reveal: (messageID: string) => Promise<boolean>;
  readonly onClose: () => void;
}

/** Searches the whole conversation on show, also what hasn't been loaded or drawn yet. */
export function ConversationFind({ directory, sessionID, compactionRows, reveal, onClose }: ConversationFindProps) {
  const retracted = useRetractedMessageID(directory, sessionID);
  const { renderer, error } = useFindMarkdownRenderer(loadRenderer, true, `${directory}\0${sessionID}`);
  const rows = useRecords(
    useThreadContentRevision(directory, sessionID),
    ({ instances }) => {
      const instance = instances[directory];
      if (!instance || !renderer) return NO_ROWS;
      const session = instance.sessions.find(({ id }) => id === sessionID);
      const messages = visibleMessagesAtRevert(
        instance.messages[sessionID] ?? [],
        getRevertMessageID(session),
        retracted,
      );
      return conversationFindRows(messages, instance.parts, compactionRows.map(toRow), renderer, showPrompt);
    },
    [directory, sessionID, retracted, compactionRows, renderer],
  );
  const fingerprint = useMemo(() => findRowsFingerprint(rows), [rows]);
  const latestReveal = useLatest(reveal);
  const revealMessage = useMemo(() => (messageID: string) => latestReveal.current(messageID), [latestReveal]);
  return (
    <div className="conversation-find-place">
      <ConversationFindBar
        messages={rows}
        messageFingerprint={fingerprint}
        loading={!renderer && !error}
        error={error}
        onClose={onClose}
        revealMessage={revealMessage}
      />
    </div>
  );
}
