import { makeMessageDescriptor } from "../../i18n/translate";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import { limitLocalAttachments, mergeLocalAttachments } from "../../thread/models/attachments";
import { captureComposerSnapshot, joinDrafts } from "./composerDraft";
import { buildHistoricalDraft } from "./historicalDraft";
import { returnDraft } from "./returnedDraft";

/** The text and files that a waiting prompt was made of. */
function readPrompt({ id, directory, sessionID, text, request }: SendQueueEntry) {
  const parts = request.parts.map((part, index) => ({ ...part, id: `${id}:${index}`, messageID: id, sessionID }));
  return { text, attachments: buildHistoricalDraft(directory, sessionID, id, parts).attachments };
}

/**
 * Gives back the prompts that waited in a conversation which was deleted elsewhere. If that conversation is on show,
 * they go into its composer, whose draft is moved to a new conversation next. Else they go into the draft of a new
 * conversation, unless the user is writing there and would send them along. They can also be recalled, like every
 * prompt.
 */
export function returnLostPrompts(entries: readonly SendQueueEntry[]): void {
  const [first] = entries;
  if (!first) return;
  const { directory, sessionID } = first;
  const isShown = captureComposerSnapshot(directory, sessionID).revision !== undefined;
  const start = captureComposerSnapshot(directory, "");
  if (!isShown && start.revision !== undefined && start.text !== "") return;
  const prompts = entries.map(readPrompt);
  returnDraft({
    directory,
    sessionID: isShown ? sessionID : "",
    draft: prompts.reduce((draft, { text }) => joinDrafts(draft, text), ""),
    attachments: limitLocalAttachments(
      mergeLocalAttachments(
        [],
        prompts.flatMap(({ attachments }) => attachments),
      ),
    ),
    filePaths: [],
    error: makeMessageDescriptor("composer.conversationGone"),
  });
}
