import { ChevronDown, ChevronUp, X } from "lucide-react";
import { type KeyboardEvent, type ReactNode, type RefObject, useEffect, useRef } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { SearchField } from "../../ui/Field";
import { useLatest } from "../../ui/hooks";
import { isComposingKey } from "../../ui/layers";
import { isTextEntryElement, keyCharacter } from "../../ui/shortcuts";
import "./ConversationFindBar.css";
import { type ConversationFindInput, useConversationFind } from "./useConversationFind";

export interface ConversationFindBarProps extends Omit<ConversationFindInput, "loading" | "error"> {
  loading?: boolean | undefined;
  error?: string | undefined;
  onClose: () => void;
}

/** Finds words in the open conversation. Key it by the session. */
export function ConversationFindBar(props: ConversationFindBarProps) {
  const { loading = false, error, onClose } = props;
  const inputRef = useRef<HTMLInputElement>(null);
  const { query, setQuery, count, current, step } = useConversationFind({ ...props, loading, error });
  useEscape(inputRef, onClose);

  const handleKey = (event: KeyboardEvent<HTMLInputElement>) => {
    if (isComposingKey(event.nativeEvent)) return;
    if (event.key === "Escape") onClose();
    else if (event.key === "Enter") step(event.shiftKey ? -1 : 1);
    else if (keyCharacter(event).toLowerCase() === "f" && (event.ctrlKey || event.metaKey)) {
      event.preventDefault();
      event.currentTarget.select();
      return;
    } else return;
    event.preventDefault();
    event.stopPropagation();
  };

  const status = error ?? (loading ? translate("shell.findPreparing") : `${count > 0 ? current + 1 : 0}/${count}`);
  return (
    <section
      role="search"
      className="conversation-find"
      data-testid="conversation-find"
      aria-label={translate("find.title")}
      aria-busy={loading}
    >
      <SearchField
        autoFocus
        ref={inputRef}
        type="search"
        data-testid="conversation-find-input"
        label={translate("find.inputLabel")}
        placeholder={translate("find.placeholder")}
        value={query}
        onChange={(event) => setQuery(event.currentTarget.value)}
        onKeyDown={handleKey}
      />
      <output className="conversation-find-count" data-testid="conversation-find-count" aria-live="polite">
        {status}
      </output>
      <StepButton
        testId="conversation-find-previous"
        label={translate("find.previous")}
        onClick={() => step(-1)}
        disabled={count === 0}
      >
        <ChevronUp className="i" />
      </StepButton>
      <StepButton
        testId="conversation-find-next"
        label={translate("find.next")}
        onClick={() => step(1)}
        disabled={count === 0}
      >
        <ChevronDown className="i" />
      </StepButton>
      <StepButton testId="conversation-find-close" label={translate("find.close")} onClick={onClose}>
        <X className="i" />
      </StepButton>
    </section>
  );
}

interface StepButtonProps {
  testId: string;
  label: string;
  disabled?: boolean;
  onClick: () => void;
  children: ReactNode;
}

function StepButton({ testId, label, disabled, onClick, children }: StepButtonProps) {
  return (
    <Button tone="quiet" icon data-testid={testId} aria-label={label} tip={label} disabled={disabled} onClick={onClick}>
      {children}
    </Button>
  );
}

/** Escape closes the bar from anywhere, except where it means something else. */
function useEscape(inputRef: RefObject<HTMLInputElement | null>, onClose: () => void): void {
  const close = useLatest(onClose);
  useEffect(() => {
    const handleKey = (event: globalThis.KeyboardEvent) => {
      const { target } = event;
      const isElsewhere =
        target !== inputRef.current &&
        target instanceof HTMLElement &&
        isTextEntryElement(target.tagName, target.isContentEditable);
      if (event.key !== "Escape" || event.defaultPrevented || isComposingKey(event) || isElsewhere) return;
      close.current();
    };
    window.addEventListener("keydown", handleKey);
    return () => window.removeEventListener("keydown", handleKey);
  }, [inputRef, close]);
}
