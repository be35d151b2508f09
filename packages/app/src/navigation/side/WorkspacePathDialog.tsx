import { FolderOpen } from "lucide-react";
import { type FormEvent, useRef, useState } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { TextField } from "../../ui/Field";
import { trimTrailingSeparators } from "../../util/paths";

const ABSOLUTE_PATH = /^(?:\/|[A-Za-z]:[\\/]|\\\\[^\\]+\\[^\\]+)/;

/**
 * The path without blanks or quotes around it, as Windows copies them, and as engines write it, without a separator at its
 * end; nothing when it can't be a workspace.
 */
function workspaceDirectoryInput(text: string): string | undefined {
  const path = text.trim().replace(/^"(.*)"$/, "$1");
  return ABSOLUTE_PATH.test(path) && !/[\u0000-\u001f]/.test(path) ? trimTrailingSeparators(path) : undefined;
}

export interface WorkspacePathDialogProps {
  readonly returnFocus: HTMLElement | null;
  readonly onClose: () => void;
  /** True when the workspace is open. */
  readonly onOpen: (path: string) => Promise<boolean>;
}

/** Takes the path of a workspace where the host has no dialog for folders. */
export function WorkspacePathDialog({ returnFocus, onClose, onOpen }: WorkspacePathDialogProps) {
  useLocale();
  const input = useRef<HTMLInputElement>(null);
  const returnFocusRef = useRef(returnFocus);
  const [text, setText] = useState("");
  const [isOpening, setOpening] = useState(false);
  const [error, setError] = useState<MessageKey>();

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (isOpening) return;
    const path = workspaceDirectoryInput(text);
    if (!path) {
      setError("workspace.pathInvalid");
      input.current?.focus();
      return;
    }
    // The field gets the focus back if the path can't be opened.
    input.current?.focus();
    setOpening(true);
    setError(undefined);
    const isOpen = await onOpen(path).catch(() => false);
    setOpening(false);
    if (isOpen) onClose();
    else setError("workspace.pathFailed");
  };

  return (
    <Dialog
      title={translate("workspace.pathTitle")}
      description={translate("workspace.pathHint")}
      data-testid="workspace-path-dialog"
      width={520}
      busy={isOpening}
      initialFocusRef={input}
      returnFocusRef={returnFocusRef}
      onClose={onClose}
      actions={
        <>
          <Button disabled={isOpening} onClick={onClose}>
            {translate("session.renameCancel")}
          </Button>
          <Button tone="primary" type="submit" form="workspace-path-form" busy={isOpening} disabled={!text.trim()}>
            <FolderOpen className="i" />
            {translate(isOpening ? "workspace.pathOpening" : "workspace.pathOpen")}
          </Button>
        </>
      }
    >
      <form id="workspace-path-form" onSubmit={submit}>
        <TextField
          ref={input}
          showLabel
          label={translate("workspace.prompt")}
          placeholder={translate("ws.pathPlaceholder")}
          autoComplete="off"
          spellCheck={false}
          disabled={isOpening}
          error={error && translate(error)}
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
