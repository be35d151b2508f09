import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { useStoreValue } from "../../ui/hooks";
import { Notice } from "../../ui/Notice";
import type { Shell } from "../createShell";

interface ShellAlert {
  readonly testID: string;
  readonly text: string | undefined;
  readonly closeLabel: MessageKey;
  readonly close: () => void;
}

/**
 * What the shell couldn't do. Each line stays until the user closes it or tries again, so it stands above what is on
 * show, and covers none of it.
 */
export function ShellAlerts({ shell }: { readonly shell: Shell }) {
  const { overlays, workbench } = shell;
  const { navigationError, forkError, knowledgeError, deleteError } = useStoreValue(overlays);
  const { previewError } = useStoreValue(workbench.state);
  const alerts: readonly ShellAlert[] = [
    {
      testID: "workspace-preview-error",
      text: previewError,
      closeLabel: "preview.dismissError",
      close: () => workbench.patch({ previewError: undefined }),
    },
    {
      testID: "navigation-error",
      text: navigationError && translate(navigationError),
      closeLabel: "common.close",
      close: () => overlays.patch({ navigationError: undefined }),
    },
    {
      testID: "session-fork-error",
      text: forkError,
      closeLabel: "timeline.close",
      close: () => overlays.patch({ forkError: undefined }),
    },
    {
      testID: "session-delete-error",
      text: deleteError && translate("session.deleteFailed", { title: deleteError }),
      closeLabel: "common.close",
      close: () => overlays.patch({ deleteError: undefined }),
    },
    {
      testID: "knowledge-draft-error",
      text: knowledgeError,
      closeLabel: "shell.knowledgeDismiss",
      close: () => overlays.patch({ knowledgeError: undefined }),
    },
  ];
  const shown = alerts.filter(({ text }) => text);
  if (shown.length === 0) return null;
  return (
    <div className="shell-alerts">
      {shown.map(({ testID, text, closeLabel, close }) => (
        <Notice
          key={testID}
          tone="error"
          data-testid={testID}
          action={
            <Button tone="quiet" size="s" aria-label={translate(closeLabel)} onClick={close}>
              {translate("common.close")}
            </Button>
          }
        >
          {text}
        </Notice>
      ))}
    </div>
  );
}
