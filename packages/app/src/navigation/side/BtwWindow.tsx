import { ArrowUp, Maximize2, Minimize2, RefreshCw, RotateCcw, X } from "lucide-react";
import { type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Markdown } from "../../markdown/Markdown";
import { useRuntime, useRuntimeBoot } from "../../runtime/provider/hooks";
import { useWorkObstacle } from "../../runtime/workspace/workObstacle";
import { capabilityErrorMessage } from "../../session/actions/capabilityClient";
import { Button } from "../../ui/Button";
import { BrandMark } from "../../ui/brand/BrandMark";
import { CopyButton } from "../../ui/CopyButton";
import { TextArea } from "../../ui/Field";
import { useKeptFocus } from "../../ui/keptFocus";
import { isComposingKey, useLatest } from "../../ui/layers";
import "./BtwWindow.css";
import { useFloatingWindow } from "./floatingWindow";
import { useSideQuestions } from "./sideQuestions";

const MAX_CHARS = 20_000;
const KEY_STEP = 24;
const RESIZE_KEYS: Readonly<Record<string, readonly [dx: number, dy: number]>> = {
  ArrowLeft: [-KEY_STEP, 0],
  ArrowRight: [KEY_STEP, 0],
  ArrowUp: [0, -KEY_STEP],
  ArrowDown: [0, KEY_STEP],
};

const takeFocus = (element: HTMLElement | null) => element?.focus();

export interface BtwWindowProps {
  readonly sessionID: string;
  readonly sessionTitle?: string | undefined;
  /** A hidden window keeps its place, its text and the question that is being answered. */
  readonly visible: boolean;
  /** Each command has a higher id than the last one; without a question it refreshes the window. */
  readonly command: { readonly id: number; readonly question: string };
  readonly onClose: () => void;
}

/** Questions beside the conversation: answered without tools, and not written into it. */
export function BtwWindow({ sessionID, sessionTitle, visible, command, onClose }: BtwWindowProps) {
  const { directory } = useRuntimeBoot();
  useLocale();
  const titleId = useId();
  const windowRef = useRef<HTMLElement>(null);
  const inputRef = useRef<HTMLTextAreaElement>(null);
  useKeptFocus(windowRef);
  const frame = useFloatingWindow();
  const { entries, work, pending, error, load, ask, clear } = useSideQuestions(directory, sessionID);
  const [text, setText] = useState("");
  const [refusal, setRefusal] = useState<"btw.questionTooLong" | "workspace.taskNotReady">();
  const [isClearing, setClearing] = useState(false);
  const isReady = useWorkObstacle(useRuntime(), directory) === undefined;

  const send = async (question: string) => {
    const trimmed = question.trim();
    if (question.length > MAX_CHARS) {
      setText(question.slice(0, MAX_CHARS));
      setRefusal("btw.questionTooLong");
    } else if (trimmed !== "" && work !== "asking") {
      setText(isReady ? "" : trimmed);
      setRefusal(isReady ? undefined : "workspace.taskNotReady");
      // What couldn't be asked isn't lost, unless something else was typed meanwhile.
      if (isReady && !(await ask(trimmed))) setText((typed) => typed || trimmed);
    }
  };
  const latestSend = useLatest(send);
  const latestLoad = useLatest(load);
  const handled = useRef(0);
  useEffect(() => {
    if (command.id <= handled.current) return;
    // The session's own effects come first.
    const timer = setTimeout(() => {
      handled.current = command.id;
      if (command.question.trim() === "") void latestLoad.current();
      else void latestSend.current(command.question);
    });
    return () => clearTimeout(timer);
  }, [command, latestLoad, latestSend]);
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
  const endClearing = () => {
    setClearing(false);
    inputRef.current?.focus();
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.shiftKey || isComposingKey(event.nativeEvent)) return;
    event.preventDefault();
    void send(text);
  };
  const { x, y, width, height } = frame.rect;
  const problem = refusal
    ? translate(refusal)
    : error !== undefined && capabilityErrorMessage(error, translate("btw.error.generic"));
  return (
    <section
      ref={windowRef}
      role="dialog"
      aria-labelledby={titleId}
      className="btw-window"
      data-testid="btw-window"
      hidden={!visible}
      style={{ left: x, top: y, width, height }}
    >
      <header {...frame.titleHandlers}>
        <h2 id={titleId}>{translate("btw.title")}</h2>
        <span className="cut grow muted" data-tip={sessionTitle}>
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
      <div className="btw-tools">
        <Button size="s" tone="quiet" disabled={work !== undefined} onClick={() => void load()}>
          <RefreshCw className="i i-s" aria-hidden="true" />
          {translate("btw.refresh")}
        </Button>
        {isClearing ? (
          <>
            <span>{translate("btw.clearConfirm")}</span>
            <Button
              ref={takeFocus}
              size="s"
              tone="danger"
              disabled={work === "asking"}
              onClick={() => void clear().then(endClearing)}
            >
              {translate("btw.confirm")}
            </Button>
            <Button size="s" onClick={endClearing}>
              {translate("btw.cancel")}
            </Button>
          </>
        ) : (
          <Button
            size="s"
            tone="quiet"
            disabled={entries.length === 0 || work === "asking" || work === "clearing"}
            onClick={() => setClearing(true)}
          >
            {translate("btw.clear")}
          </Button>
        )}
        <span role="status" className="btw-state">
          {translate(work ? `btw.${work}` : "btw.ready")}
        </span>
      </div>
      <div className="btw-history">
        {entries.length === 0 && pending === undefined && work !== "loading" && (
          <p className="muted">{translate("btw.empty")}</p>
        )}
        {entries.map(({ id, question, answer }) => (
          <article key={id}>
            <p className="btw-question">{question}</p>
            <Markdown text={answer} workspaceDirectory={directory} />
            <div className="btw-actions">
              <CopyButton
                text={answer}
                label={translate("btw.copy")}
                copiedLabel={translate("btw.copied")}
                failedLabel={translate("btw.copyFailed")}
              />
              <Button
                icon
                size="s"
                tone="quiet"
                aria-label={translate("btw.retry")}
                tip={translate("btw.retry")}
                disabled={work === "asking"}
                onClick={() => {
                  setText(question);
                  inputRef.current?.focus();
                }}
              >
                <RotateCcw className="i i-s" />
              </Button>
            </div>
          </article>
        ))}
        {pending !== undefined && (
          <article>
            <p className="btw-question">{pending}</p>
            <p className="btw-pending muted">
              <BrandMark size={16} busy paused={!visible} />
              {translate("btw.asking")}
            </p>
          </article>
        )}
      </div>
      {problem && (
        <p role="alert" className="btw-error">
          {problem}
        </p>
      )}
      <div className="btw-field">
        <TextArea
          ref={inputRef}
          label={translate("btw.inputLabel")}
          placeholder={translate("btw.placeholder")}
          rows={2}
          maxLength={MAX_CHARS}
          value={text}
          onChange={(event) => {
            setText(event.target.value);
            setRefusal(undefined);
          }}
          onKeyDown={onKeyDown}
        />
        <Button
          icon
          tone="primary"
          aria-label={translate("btw.send")}
          disabled={work === "asking" || text.trim() === "" || !isReady}
          onClick={() => void send(text)}
        >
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
          onKeyDown={(event) => {
            const step = RESIZE_KEYS[event.key];
            if (!step) return;
            event.preventDefault();
            frame.resizeBy(...step);
          }}
        />
      )}
    </section>
  );
}
