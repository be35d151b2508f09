import { SquareArrowOutUpRight } from "lucide-react";
import type { ReactNode } from "react";
import { translate } from "../../i18n/translate";
import type { FileChangeEntry } from "../../thread/models/fileChanges";
import { Button } from "../../ui/Button";
import { ChangeCounts } from "../../ui/ChangeCounts";
import { DocumentFileIcon } from "../../ui/DocumentFileIcon";
import { changeLetter, changeStatusLabel } from "./changeStatus";
import "./ReviewWorkspace.css";

export interface ReviewFileHeaderProps {
  readonly path: string;
  readonly testID?: string;
  readonly showFullPath?: boolean;
  readonly trailing?: ReactNode;
}

export function ReviewFileHeader(props: ReviewFileHeaderProps) {
  const { path, testID = "review-active-file", showFullPath = false, trailing } = props;
  const nameAt = path.lastIndexOf("/") + 1;
  const folder = path.slice(0, Math.max(0, nameAt - 1));
  return (
    <header className="review-file-header" data-testid={testID}>
      <DocumentFileIcon name={path} variant="tree" />
      <span className="sr">{path}</span>
      <span className="review-file-path" aria-hidden="true" title={path}>
        <b>{showFullPath ? path : path.slice(nameAt)}</b>
        {!showFullPath && folder && <span className="muted">{folder}</span>}
      </span>
      {trailing}
    </header>
  );
}

/** The letter of a changed file; nothing when the kind of change isn't known. */
export function ReviewStatusBadge({ status, compact }: { readonly status?: string | undefined; compact?: boolean }) {
  if (!status) return null;
  const label = changeStatusLabel(status);
  return (
    <span
      className={`change ${status}`}
      role="img"
      aria-label={label}
      title={label}
      data-compact={compact || undefined}
    >
      {changeLetter(status)}
    </span>
  );
}

export interface ChangedFileHeaderProps {
  readonly file: FileChangeEntry;
  readonly active: boolean;
  readonly onWorkspacePreview?: ((path: string) => void) | undefined;
}

export function ChangedFileHeader({ file, active, onWorkspacePreview }: ChangedFileHeaderProps) {
  const { path, status, additions, deletions, countsUnavailable } = file;
  return (
    <ReviewFileHeader
      path={path}
      testID={active ? "review-active-file" : "review-diff-file-header"}
      trailing={
        <>
          <ReviewStatusBadge status={status} compact />
          <ChangeCounts additions={additions} deletions={deletions} unavailable={countsUnavailable} />
          {onWorkspacePreview && (
            <Button
              tone="quiet"
              size="s"
              icon
              aria-label={translate("wb.review.viewFile", { path })}
              tip={translate("wb.review.openOriginal")}
              onClick={() => onWorkspacePreview(path)}
            >
              <SquareArrowOutUpRight className="i i-s" aria-hidden="true" />
            </Button>
          )}
        </>
      }
    />
  );
}
