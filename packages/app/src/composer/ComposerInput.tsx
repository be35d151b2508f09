import { type ClipboardEvent, type FocusEvent, type KeyboardEvent, useId, useRef } from "react";
import type { MessageKey } from "../i18n/catalogue";
import { translate } from "../i18n/translate";
import { useStopRequestPending } from "../state/stopRequests";
import { moveFocus } from "../ui/keptFocus";
import { isComposingKey, isLayerOpen } from "../ui/layers";
import { isApplePlatform } from "../ui/shortcuts";
import { isRepeatedEscape } from "../ui/typing";
import { endSelection } from "../ui/writers";
import { placeholderKey } from "./composerModel";
import { SendControls } from "./controls/SendControls";
import { useWindowForeground } from "./controls/useWindowForeground";
import { UnsendButton } from "./drafts/UnsendButton";
import { CompletionMenu, completionRowID } from "./field/CompletionMenu";
import { ComposerEditor } from "./field/ComposerField";
import type { ComposerEditorHandle } from "./field/editorHandle";
import { type ComposerKeyAction, composerKeyAction } from "./field/keys";
import { useCompletion } from "./field/useCompletion";
import { AttachmentStrip } from "./files/AttachmentStrip";
import { addFiles, readPastedFiles } from "./files/intake";
import { useDropTarget } from "./files/useDropTarget";
import { IDLE_HISTORY_NAVIGATION, navigateComposerHistory, shouldRecallHistory } from "./rules/history";
import type { ComposerBinding } from "./useComposer";

const LOST_FOCUS_MS = 100;

export interface ComposerInputProps {
  readonly binding: ComposerBinding;
  readonly hint: MessageKey;
}

/** The box: words, attachments and sending. */
export function ComposerInput({ binding, hint }: ComposerInputProps) {
  const { core, ultra, state, facts, permissionView, submit, stop } = binding;
  const { directory, sessionID } = core;
  const isForeground = useWindowForeground(ultra.enabled);
  const shellRef = useRef<HTMLDivElement>(null);
  const listID = useId();
  const completion = useCompletion(core, state, binding.props.mode);
  const drop = useDropTarget(core, !facts.readOnly);
  const isStopping = useStopRequestPending(directory, sessionID);
  const isListing = state.completion !== undefined && completion.entries.length > 0;
  const activeID = completion.index < 0 ? undefined : completionRowID(listID, completion.index);
  const placeholder = facts.isCloud ? "描述任务，发送到云端执行…" : translate(placeholderKey(facts, hint));

  /** False when there is nothing to recall: then the key moves the caret. */
  const recall = (direction: "previous" | "next", event: KeyboardEvent, editor: ComposerEditorHandle): boolean => {
    const { text, selection, composing, isOnFirstLine } = editor.getSnapshot();
    const active = core.historyNavigation.index !== undefined;
    const isWanted = shouldRecallHistory({
      isOnFirstLine: isOnFirstLine(),
      isSelecting: selection.start !== selection.end,
      direction,
      active,
      menuOpen: isListing,
      composing,
      modified: event.altKey || event.ctrlKey || event.metaKey || event.shiftKey,
    });
    if (!isWanted) return false;
    const entries = active ? core.history.merge([]) : core.history.read();
    const step = navigateComposerHistory(entries, text, core.historyNavigation, direction);
    if (!step.handled) return false;
    core.update({ starter: undefined, completion: undefined });
    // Any other change of the text ends the recall.
    core.historyNavigation = IDLE_HISTORY_NAVIGATION;
    core.setText(step.value);
    core.historyNavigation = step.navigation;
    core.focusField();
    return true;
  };

  const act = (action: ComposerKeyAction, event: KeyboardEvent, editor: ComposerEditorHandle): boolean => {
    switch (action) {
      case "submit":
        submit();
        return true;
      case "stop":
        // Escape closes an open menu first. Only a later press stops the work.
        if (isLayerOpen() || isRepeatedEscape()) return false;
        if (!isStopping && !facts.readOnly) void stop();
        return true;
      case "insert-line-break": {
        const { start, end } = editor.getSnapshot().selection;
        editor.replaceRange(start, end, "\n");
        return true;
      }
      case "close-completion":
        completion.close();
        return true;
      case "next-completion":
        completion.move(1);
        return true;
      case "previous-completion":
        completion.move(-1);
        return true;
      case "insert-completion":
        completion.take(event.key === "Enter" ? submit : undefined);
        return true;
      case "recall-previous":
        return recall("previous", event, editor);
      case "recall-next":
        return recall("next", event, editor);
      case "restore-draft": {
        const { draft } = core.historyNavigation;
        core.historyNavigation = IDLE_HISTORY_NAVIGATION;
        core.setText(draft);
        core.focusField();
        return true;
      }
      case "ignore":
        return true;
      case "end-recall":
        core.endRecall();
        return false;
    }
  };

  const sendByButton = () => {
    // Leaving the field makes the input method finish its word, which is then part of the text.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    submit();
    core.focusField();
  };

  /** The field gets the focus at once, not only when the engine has confirmed the stop. */
  const stopByButton = () => {
    void stop();
    const field = shellRef.current?.querySelector<HTMLElement>("[data-testid='composer-input']");
    if (field) moveFocus(field);
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const editor = core.editor();
    if (!editor || event.defaultPrevented) return;
    const { key, shiftKey, altKey, ctrlKey, metaKey, repeat } = event;
    const isComposing = editor.getSnapshot().composing || isComposingKey(event.nativeEvent);
    const action = composerKeyAction(
      { key, shiftKey, altKey, ctrlKey, metaKey, repeat, isComposing, apple: isApplePlatform() },
      {
        isCompleting: state.completion !== undefined,
        canComplete:
          completion.isPending || (completion.entries.length > 0 && (key !== "Enter" || completion.index >= 0)),
        isBusy: facts.busy,
        isBareSpecSwitch: facts.kind.isBareSpecSwitch,
        isRecalling: core.historyNavigation.index !== undefined,
      },
    );
    if (action && act(action, event, editor)) event.preventDefault();
  };

  const onPaste = (event: ClipboardEvent) => {
    const files = readPastedFiles(event.clipboardData);
    if (files.length === 0) return;
    event.preventDefault();
    if (!facts.readOnly) addFiles(core, files, true);
  };

  const onBlur = ({ relatedTarget: target }: FocusEvent) => {
    if (target instanceof Element && target.closest(".completion-menu")) return;
    // In Electron each click of the agent in its browser takes the focus for a moment: the list stays open then.
    core.timers.after(LOST_FOCUS_MS, () => {
      if (!core.editor()?.isFocused()) completion.close();
    });
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the edge around the field looks like a part of it
    <div
      ref={shellRef}
      className="composer-shell"
      data-testid="composer-shell"
      data-mode={permissionView.runLevel}
      data-ultra-enabled={ultra.enabled}
      data-window-foreground={isForeground}
      data-drop-state={drop.isOver ? "accept" : "idle"}
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return;
        event.preventDefault();
        core.editor()?.focus();
        if (event.button === 0) endSelection();
      }}
      {...drop.handlers}
    >
      {isListing && (
        <CompletionMenu
          id={listID}
          completion={completion}
          label={translate("composer.hint.slash")}
          anchorRef={shellRef}
        />
      )}
      {drop.isOver && (
        <div className="composer-drop-overlay" role="status" data-testid="composer-drop-overlay">
          {translate("composer.dropFiles")}
        </div>
      )}
      <AttachmentStrip
        attachments={state.attachments}
        sessionID={sessionID}
        onRemove={(id) =>
          core.setAttachments(core.getSnapshot().attachments.filter((attachment) => attachment.id !== id))
        }
      />
      <div className="composer-input-row" data-testid="composer-input-row">
        <ComposerEditor
          ref={core.setEditor}
          value={state.text}
          revision={state.revision}
          placeholder={placeholder}
          disabled={facts.readOnly}
          list={isListing ? { id: listID, activeID } : undefined}
          onChange={core.typeText}
          onKeyDown={onKeyDown}
          onPaste={onPaste}
          onMouseDown={core.endRecall}
          onBlur={onBlur}
        />
        <SendControls facts={facts} isStopping={isStopping} onStop={stopByButton} onSend={sendByButton}>
          {facts.hasSession && (
            <UnsendButton
              directory={directory}
              sessionID={sessionID}
              busy={facts.busy}
              blocked={facts.readOnly || isStopping || facts.isSubmitting || core.isGoalActive()}
              onNotice={core.showLocalNotice}
            />
          )}
        </SendControls>
      </div>
    </div>
  );
}
