import { ArrowUp, X } from "lucide-react";
import { type KeyboardEvent, useCallback, useEffect, useRef, useState } from "react";
import { requestFailureText } from "../../i18n/requestFailures";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { BrandMark } from "../../ui/brand/BrandMark";
import { TextArea } from "../../ui/Field";
import { isComposingKey } from "../../ui/layers";
import { Notice } from "../../ui/Notice";
import "./ScratchComposer.css";

export interface ScratchOptions {
  readonly workspaceAvailable: boolean;
  /** Each change asks for the composer. */
  readonly request: number;
  readonly onSend: (text: string) => Promise<void>;
  readonly onAddWorkspace: () => void;
}

/** The text of a quick question. It outlives closing, and is gone only when it was sent. */
export function useScratch({ workspaceAvailable, request, onSend, onAddWorkspace }: ScratchOptions) {
  const [text, setText] = useState("");
  const [isOpen, setOpen] = useState(false);
  const [isSending, setSending] = useState(false);
  const [error, setError] = useState<string>();
  const seenRequest = useRef(request);
  const isBusy = useRef(false);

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
    const question = text.trim();
    if (!workspaceAvailable || question === "" || isBusy.current) return;
    isBusy.current = true;
    setSending(true);
    setError(undefined);
    try {
      await onSend(question);
      setText("");
      setOpen(false);
    } catch (failure) {
      setError(requestFailureText(failure));
    } finally {
      isBusy.current = false;
      setSending(false);
    }
  };
  const close = useCallback(() => setOpen(false), []);
  return { text, setText, isOpen: isOpen && workspaceAvailable, isSending, error, send, close };
}

export type Scratch = ReturnType<typeof useScratch>;

/** A question that isn't worth opening a project for. */
export function ScratchComposer({ scratch }: { readonly scratch: Scratch }) {
  const { text, setText, isSending, error, send, close } = scratch;
  const inputRef = useRef<HTMLTextAreaElement>(null);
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
    <section className="scratch" data-testid="home-scratch" aria-label={translate("scratch.title")}>
      <header>
        <BrandMark size={24} />
        <h2 className="grow">{translate("scratch.title")}</h2>
        <Button icon tone="quiet" size="s" aria-label={translate("scratch.close")} disabled={isSending} onClick={close}>
          <X className="i" aria-hidden="true" />
        </Button>
      </header>
      <p className="muted">{translate("scratch.hint")}</p>
      {error !== undefined && <Notice tone="error">{error}</Notice>}
      <div className="scratch-field">
        <TextArea
          ref={inputRef}
          label={translate("scratch.title")}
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
