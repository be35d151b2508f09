import { Pencil } from "lucide-react";
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import { buildHistoricalDraft } from "../../composer/drafts/historicalDraft";
import { HistoricalDraftError, historicalDraftErrorMessage } from "../../composer/drafts/historicalDraftError";
import { windowDrafts } from "../../composer/drafts/windowDrafts";
import { changedMessageKey } from "../../composer/rules/preferences";
import { requestFailureText } from "../../i18n/requestFailures";
import { translate, translatePhrase } from "../../i18n/translate";
import { focusComposer, moveCaretToEnd } from "../../prompts/focus";
import { LaterChangesQuestion } from "../../thread/changes/LaterChangesQuestion";
import { findLaterChanges } from "../../thread/changes/laterChanges";
import { joinTextParts } from "../../thread/models/displayItems";
import { Button } from "../../ui/Button";
import { isComposingKey, isLayerOpen } from "../../ui/layers";
import "./LastMessageEditor.css";
import type { EditSnapshot } from "./resend";
import { resendPrompt } from "./resendPrompt";
import type { PromptPlace } from "./takeBack";
import { useCanEdit } from "./useEditMode";

export function EditButton({ place, onOpen }: { readonly place: PromptPlace; readonly onOpen: () => void }) {
  const canEdit = useCanEdit(place);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the message comes back on show
  useLayoutEffect(() => {
    if (windowDrafts.open(changedMessageKey(place)).text !== "") onOpen();
  }, []);
  return (
    <Button
      tone="quiet"
      size="s"
      icon
      className="last-message-edit-action"
      data-testid="last-message-edit"
      aria-label={translate("conversation.editMessage")}
      tip={translate(canEdit ? "conversation.editMessage" : "conversation.editWait")}
      disabled={!canEdit}
      onClick={onOpen}
    >
      <Pencil className="i i-s" />
    </Button>
  );
}

const RETAINED = "原消息已撤回，修改后的输入已保留。请从输入框上方恢复后发送。";

export interface LastMessageEditorProps {
  readonly place: PromptPlace;
  /** The message when editing began. */
  readonly snapshot: EditSnapshot;
  readonly onClose: () => void;
  readonly onError: (text: string) => void;
  /** Shows a notice in the conversation: the message itself is gone by then. */
  readonly onNotice: (text: string) => void;
}

/** Stands in the place of the last prompt's text while the user changes it. */
export function LastMessageEditor({ place, snapshot, onClose, onError, onNotice }: LastMessageEditorProps) {
  const { runtime, directory, sessionID, messageID } = place;
  const changedPlace = changedMessageKey(place);
  const [changed] = useState(() => windowDrafts.read(changedPlace).text);
  const [text, setText] = useState(changed || joinTextParts(snapshot.parts));
  const [isSubmitting, setSubmitting] = useState(false);
  const [laterChanges, setLaterChanges] = useState<readonly string[]>([]);
  const runs = useRef(false);
  const field = useRef<HTMLTextAreaElement>(null);
  const canEdit = useCanEdit(place);
  useLayoutEffect(() => {
    moveCaretToEnd(field.current);
    return () => queueMicrotask(focusComposer);
  }, []);
  const canSend = canEdit && !isSubmitting && text.trim() !== "";
  const keep = (text: string) => windowDrafts.write(changedPlace, { text, files: [] });
  const end = () => {
    keep("");
    onClose();
  };
  const close = () => {
    onError("");
    end();
  };
  const resend = async () => {
    const draft = { ...buildHistoricalDraft(directory, sessionID, messageID, snapshot.parts), text };
    const { state, notice } = await resendPrompt(place, snapshot, draft);
    if (notice) onNotice(translate(notice));
    if (state === "retained") onNotice(translatePhrase(RETAINED));
    end();
  };
  const submit = async (isConfirmed = false) => {
    setLaterChanges([]);
    if (runs.current || !canSend) return;
    runs.current = true;
    setSubmitting(true);
    onError("");
    try {
      const files = isConfirmed ? [] : await findLaterChanges(runtime, directory, sessionID, messageID);
      if (files.length > 0) setLaterChanges(files);
      else await resend();
    } catch (error) {
      const isDraftError = error instanceof HistoricalDraftError;
      const sendFailed = translate("conversation.sendFailed");
      onError(isDraftError ? historicalDraftErrorMessage(error) : requestFailureText(error, sendFailed));
    }
    runs.current = false;
    setSubmitting(false);
    // Even a failed attempt may have changed the session.
    runtime.actions.hydrateSession(directory, sessionID).catch(() => {});
  };
  const handleKey = (event: KeyboardEvent) => {
    if (isComposingKey(event.nativeEvent) || isSubmitting) return;
    const isSend = event.key === "Enter" && (event.ctrlKey || event.metaKey);
    if (!isSend && (event.key !== "Escape" || isLayerOpen())) return;
    event.preventDefault();
    event.stopPropagation();
    if (isSend) void submit();
    else close();
  };
  return (
    <div className="last-message-editor" data-testid="last-message-editor">
      <textarea
        // biome-ignore lint/a11y/noAutofocus: the user has just opened the editor
        autoFocus={changed === ""}
        ref={field}
        rows={1}
        data-testid="last-message-edit-input"
        aria-label={translate("conversation.editLast")}
        value={text}
        disabled={isSubmitting}
        onChange={({ target: { value } }) => {
          keep(value);
          setText(value);
        }}
        onKeyDown={handleKey}
      />
      {laterChanges.length > 0 ? (
        <LaterChangesQuestion
          files={laterChanges}
          action={translate("conversation.resend")}
          opener={field}
          onConfirm={() => submit(true)}
          onCancel={() => setLaterChanges([])}
        />
      ) : (
        <div className="last-message-editor-actions">
          <Button size="s" data-testid="last-message-edit-cancel" disabled={isSubmitting} onClick={close}>
            {translate("conversation.cancelEdit")}
          </Button>
          <Button
            size="s"
            tone="primary"
            data-testid="last-message-edit-send"
            disabled={!canSend}
            onClick={() => submit()}
          >
            {translate(isSubmitting ? "conversation.submitting" : "conversation.resend")}
          </Button>
        </div>
      )}
    </div>
  );
}
