import { ArrowUp, Maximize2, Minimize2, X } from "lucide-react";
import { useEffect, useId, useLayoutEffect, useRef } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { moveCaretToEnd } from "../../prompts/focus";
import { useRuntime, useRuntimeBoot } from "../../runtime/provider/hooks";
import { useWorkObstacle } from "../../runtime/workspace/workObstacle";
import { Button } from "../../ui/Button";
import { TextArea } from "../../ui/Field";
import { isComposingKey } from "../../ui/layers";
import { isText, useCover } from "../../ui/writers";
import "./BtwWindow.css";
import { useFloatingWindow } from "./floatingWindow";
import { MAX_QUESTION_CHARS, type SideCommand, useQuestionField } from "./questionField";
import { SideAnswers } from "./SideAnswers";
import { SideTools } from "./SideTools";
import { useSideQuestions } from "./sideQuestions";

export interface BtwWindowProps {
  readonly sessionID: string;
  readonly sessionTitle?: string | undefined;
  /** A hidden window keeps its place, its text and the question that is being answered. */
  readonly visible: boolean;
  readonly command: SideCommand;
  readonly onClose: () => void;
}

/** Questions beside the conversation: answered without tools, and not written into it. */
export function BtwWindow({ sessionID, sessionTitle, visible, command, onClose }: BtwWindowProps) {
  const { directory } = useRuntimeBoot();
  useLocale();
  const titleId = useId();
  const windowRef = useRef<HTMLElement>(null);
  const inputRef = useRef<HTMLTextAreaElement>(null);
  const frame = useFloatingWindow();
  const questions = useSideQuestions(directory, sessionID);
  const isReady = useWorkObstacle(useRuntime(), directory) === undefined;
  const field = useQuestionField(directory, questions, command, isReady);
  const focusField = () => inputRef.current?.focus();
  useLayoutEffect(() => moveCaretToEnd(inputRef.current), []);
  useEffect(() => {
    if (!visible) return;
    const opener = document.activeElement;
    const own = windowRef.current;
    inputRef.current?.focus({ preventScroll: true });
    return () => {
      const isFree = document.activeElement === document.body || own?.contains(document.activeElement);
      if (isFree && opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    };
  }, [visible]);
  useCover(visible && frame.isMaximized, windowRef);
  const { x, y, width, height } = frame.rect;
  return (
    <section
      ref={windowRef}
      role="dialog"
      // After a click into an answer, what is typed goes into this window's field, not into the composer.
      tabIndex={-1}
      onKeyDown={({ target, nativeEvent }) => {
        // A code block has the focus after a click on it.
        if (target instanceof Element && target.matches(".btw-window, pre") && isText(nativeEvent)) focusField();
      }}
      aria-labelledby={titleId}
      className="btw-window"
      data-testid="btw-window"
      hidden={!visible}
      style={{ left: x, top: `max(${y}px, 12px + var(--titlebar-h, 0px))`, width, height }}
    >
      <header {...frame.titleHandlers}>
        <h2 id={titleId}>{translate("btw.title")}</h2>
        <span className="cut grow muted" dir="auto" data-tip={sessionTitle}>
          {sessionTitle}
        </span>
        <Button
          icon
          tone="quiet"
          size="s"
          aria-label={translate(frame.isMaximized ? "btw.restore" : "btw.maximize")}
          onClick={frame.toggleMaximized}
        >
          {frame.isMaximized ? <Minimize2 className="i i-s" /> : <Maximize2 className="i i-s" />}
        </Button>
        <Button icon tone="quiet" size="s" aria-label={translate("btw.close")} onClick={onClose}>
          <X className="i" />
        </Button>
      </header>
      <p className="btw-notice">{translate("btw.notice")}</p>
      <SideTools questions={questions} onAnswered={focusField} />
      <SideAnswers
        questions={questions}
        directory={directory}
        visible={visible}
        onAskAgain={(question) => {
          field.type(question);
          focusField();
        }}
      />
      {field.problem && (
        <p role="alert" className="btw-error">
          {field.problem}
        </p>
      )}
      <div className="btw-field">
        <TextArea
          ref={inputRef}
          dir="auto"
          label={translate("btw.inputLabel")}
          placeholder={translate("btw.placeholder")}
          rows={2}
          maxLength={MAX_QUESTION_CHARS}
          value={field.text}
          onChange={(event) => field.type(event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== "Enter" || event.shiftKey || isComposingKey(event.nativeEvent)) return;
            event.preventDefault();
            field.send();
          }}
        />
        <Button icon tone="primary" aria-label={translate("btw.send")} disabled={!field.canSend} onClick={field.send}>
          <ArrowUp className="i" />
        </Button>
      </div>
      {!frame.isMaximized && (
        <div
          role="separator"
          className="btw-corner"
          aria-label={translate("btw.resize")}
          aria-valuenow={Math.round(width)}
          tabIndex={0}
          {...frame.cornerHandlers}
        />
      )}
    </section>
  );
}
