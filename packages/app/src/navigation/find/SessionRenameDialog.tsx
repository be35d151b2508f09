import { type FormEvent, useEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { capabilityErrorMessage } from "../../session/actions/capabilityClient";
import type { ListedSession } from "../../session/titles/autoTitle";
import { useRowTitle } from "../../session/titles/useListedTitle";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { TextField } from "../../ui/Field";
import "./find.css";

/** The new title, or nothing when it wouldn't change anything. */
function sessionRenameValue(current: string, input: string): string | undefined {
  const value = input.trim();
  return value !== "" && value !== current.trim() ? value : undefined;
}

export interface SessionRenameDialogProps {
  readonly directory: string;
  readonly session: ListedSession;
  readonly returnFocus: HTMLElement | null;
  readonly onCancel: () => void;
  /** The caller closes the dialog when it is done. */
  readonly onRename: (directory: string, sessionID: string, title: string) => Promise<void>;
}

export function SessionRenameDialog({ directory, session, returnFocus, onCancel, onRename }: SessionRenameDialogProps) {
  useLocale();
  const input = useRef<HTMLInputElement>(null);
  const returnFocusRef = useRef(returnFocus);
  const isSaving = useRef(false);
  const start = useRowTitle(session, "");
  const [text, setText] = useState(start);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const value = sessionRenameValue(start, text);

  useEffect(() => {
    const frame = requestAnimationFrame(() => input.current?.select());
    return () => cancelAnimationFrame(frame);
  }, []);

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!value || isSaving.current) return;
    isSaving.current = true;
    // The field gets the focus back if the title is refused.
    input.current?.focus();
    setBusy(true);
    setError(undefined);
    try {
      await onRename(directory, session.id, value);
    } catch (cause) {
      setError(capabilityErrorMessage(cause, translate("session.renameFailed")));
      isSaving.current = false;
      setBusy(false);
    }
  };

  return (
    <Dialog
      title={translate("session.renameTitle")}
      description={translate("session.renameSubtitle")}
      closeLabel={translate("session.renameClose")}
      data-testid="session-rename-dialog"
      width={440}
      busy={busy}
      initialFocusRef={input}
      returnFocusRef={returnFocusRef}
      onClose={onCancel}
      actions={
        <>
          <Button disabled={busy} onClick={onCancel}>
            {translate("session.renameCancel")}
          </Button>
          <Button tone="primary" type="submit" form="session-rename-form" busy={busy} disabled={!value}>
            {translate(busy ? "session.renaming" : "session.renameSave")}
          </Button>
        </>
      }
    >
      <form id="session-rename-form" onSubmit={submit}>
        <p className="rename-current cut muted" dir="auto">
          {start || session.id}
        </p>
        <TextField
          ref={input}
          dir="auto"
          label={translate("session.renameInput")}
          disabled={busy}
          error={error}
          value={text}
          onChange={(event) => {
            setText(event.currentTarget.value);
            setError(undefined);
          }}
        />
      </form>
    </Dialog>
  );
}
