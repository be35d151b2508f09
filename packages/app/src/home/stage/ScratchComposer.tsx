import { ArrowUp, X } from "lucide-react";
import { type KeyboardEvent, useCallback, useEffect, useRef, useState } from "react";
import { requestFailureText } from "../../i18n/requestFailures";
import { translate } from "../../i18n/translate";
import { moveCaretToEnd } from "../../prompts/focus";
import { Button } from "../../ui/Button";
import { BrandMark } from "../../ui/brand/BrandMark";
import { TextArea } from "../../ui/Field";
import { useStoreValue } from "../../ui/hooks";
import { isComposingKey } from "../../ui/layers";
import { Notice } from "../../ui/Notice";
import { createStore, withFields } from "../../util/store";
import "./ScratchComposer.css";

export interface ScratchOptions {
  readonly workspaceAvailable: boolean;
  /** Each change asks for the composer. */
  readonly request: number;
  readonly onSend: (text: string) => Promise<void>;
  readonly onAddWorkspace: () => void;
}

interface QuickQuestion {
  readonly text: string;
  readonly isSending: boolean;
  /** Why it couldn't be sent. */
  readonly error?: string | undefined;
}

const NO_QUESTION: QuickQuestion = { text: "", isSending: false };

/** Outlives the home view: the user may look something up in a project before sending the question. */
const question = createStore(NO_QUESTION);

export function useScratch({ workspaceAvailable, request, onSend, onAddWorkspace }: ScratchOptions) {
  const { text, isSending, error } = useStoreValue(question);
  const [isOpen, setOpen] = useState(false);
  const seenRequest = useRef(request);

  useEffect(() => {
    if (seenRequest.current === request) return;
    seenRequest.current = request;
    if (workspaceAvailable) setOpen(true);
    else onAddWorkspace();
  }, [request, workspaceAvailable, onAddWorkspace]);
  useEffect(() => {
    if (!workspaceAvailable) setOpen(false);
  }, [workspaceAvailable]);

  const send = async () => {
    const asked = question.getSnapshot();
    if (!workspaceAvailable || asked.text.trim() === "" || asked.isSending) return;
    question.set({ text: asked.text, isSending: true });
    try {
      await onSend(asked.text.trim());
      question.set(NO_QUESTION);
      setOpen(false);
    } catch (failure) {
      const error = requestFailureText(failure, translate("conversation.sendFailed"));
      question.set({ text: asked.text, isSending: false, error });
    }
  };
  const setText = useCallback((next: string) => question.update(withFields<QuickQuestion>({ text: next })), []);
  const close = useCallback(() => setOpen(false), []);
  return { text, setText, isOpen: isOpen && workspaceAvailable, isSending, error, send, close };
}

export type Scratch = ReturnType<typeof useScratch>;

/** A quick question that can be asked without opening a project. Its conversation begins in the one that is named. */
export function ScratchComposer({ scratch, project }: { readonly scratch: Scratch; readonly project: string }) {
  const { text, setText, isSending, error, send, close } = scratch;
  const title = `${translate("scratch.title")} · ${project}`;
  const inputRef = useRef<HTMLTextAreaElement>(null);
  // When it closes, the focus goes back to where it was.
  useEffect(() => {
    const opener = document.activeElement;
    moveCaretToEnd(inputRef.current);
    return () => {
      // Once the question is sent, its conversation may have taken the focus.
      const isFree = document.activeElement === document.body;
      if (isFree && opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    };
  }, []);
  // Disabled while it is sent, the field loses the focus; after a failure the user goes on there.
  useEffect(() => {
    if (!isSending) inputRef.current?.focus({ preventScroll: true });
  }, [isSending]);
  const onKeyDown = (event: KeyboardEvent) => {
    if (isComposingKey(event.nativeEvent)) return;
    if (event.key === "Escape" && !isSending) {
      event.stopPropagation();
      close();
    } else if (event.key === "Enter" && !event.shiftKey) {
      event.preventDefault();
      void send();
    }
  };
  return (
    <section className="scratch" data-testid="home-scratch" aria-label={title}>
      <header>
        <BrandMark size={24} />
        <h2 className="grow">{title}</h2>
        <Button icon tone="quiet" size="s" aria-label={translate("scratch.close")} disabled={isSending} onClick={close}>
          <X className="i" aria-hidden="true" />
        </Button>
      </header>
      <p className="muted">{translate("scratch.hint")}</p>
      {error !== undefined && <Notice tone="error">{error}</Notice>}
      <div className="scratch-field">
        <TextArea
          ref={inputRef}
          label={title}
          data-testid="home-scratch-input"
          rows={2}
          placeholder={translate("scratch.placeholder")}
          value={text}
          disabled={isSending}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={onKeyDown}
        />
        <Button
          icon
          tone="primary"
          aria-label={translate("scratch.send")}
          disabled={isSending || text.trim() === ""}
          onClick={() => void send()}
        >
          <ArrowUp className="i" aria-hidden="true" />
        </Button>
      </div>
    </section>
  );
}
