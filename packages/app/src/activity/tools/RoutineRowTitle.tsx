import { ExternalLink } from "lucide-react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import type { RoutineRowPresentation, WorkspacePreviewRequest } from "../model/actionWords";

export type PreviewCallback = (request: WorkspacePreviewRequest) => void;

export interface RoutineRowTitleProps {
  readonly presentation: RoutineRowPresentation;
  readonly onWorkspacePreview?: PreviewCallback | undefined;
}

/** The verb stands muted, so that the eye finds what was read or run. */
export function RoutineRowTitle({ presentation, onWorkspacePreview }: RoutineRowTitleProps) {
  const { lead, prefix, target, previewTarget, suffix } = presentation;
  return (
    <>
      {lead && <span className="sr">{lead}</span>}
      {prefix && <span className="activity-verb">{prefix}</span>}
      {prefix && target && " "}
      {target && previewTarget && onWorkspacePreview ? (
        <button
          type="button"
          className="file-link"
          data-testid="routine-activity-file-link"
          data-agent-activity-file-link=""
          data-workspace-target={previewTarget.rawTarget}
          aria-label={translate("conversation.openFile", { path: target })}
          title={target}
          onClick={() => onWorkspacePreview(previewTarget)}
        >
          {target}
        </button>
      ) : (
        target
      )}
      {suffix && <span className="muted">{suffix}</span>}
    </>
  );
}

/** A file link inside a line that opens itself would be a button in a button: it stands beside the line then. */
export function OpenFileButton(props: {
  readonly presentation: RoutineRowPresentation;
  readonly onOpen: PreviewCallback;
}) {
  const { previewTarget, target } = props.presentation;
  if (!previewTarget) return null;
  const label = translate("conversation.openFile", { path: target ?? previewTarget.rawTarget });
  return (
    <Button
      size="s"
      tone="quiet"
      icon
      className="activity-open-file"
      aria-label={label}
      tip={label}
      data-testid="routine-activity-file-link"
      data-agent-activity-file-link=""
      data-workspace-target={previewTarget.rawTarget}
      onClick={() => props.onOpen(previewTarget)}
    >
      <ExternalLink className="i i-s" />
    </Button>
  );
}
