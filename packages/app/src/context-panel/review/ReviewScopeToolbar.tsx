import { ChevronDown, GitBranch } from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { type FileChangeEntry, sumFileChanges } from "../../thread/models/fileChanges";
import { Button } from "../../ui/Button";
import { ChangeCounts } from "../../ui/ChangeCounts";
import { Menu, MenuItem } from "../../ui/Menu";
import "./ChangesReview.css";

export interface ReviewScopeToolbarProps {
  readonly scope: "uncommitted" | "lastTurn";
  /** All files, not only the filtered ones. */
  readonly files: readonly FileChangeEntry[];
  readonly branch?: string | undefined;
  readonly action?: ReactNode;
  readonly showUncommitted: () => void;
  readonly showLatestTurn: () => void;
}

export function ReviewScopeToolbar(props: ReviewScopeToolbarProps) {
  const { scope, files, branch, action, showUncommitted, showLatestTurn } = props;
  const { changeCount, additions, deletions, countsUnavailable } = sumFileChanges(files);
  return (
    <div className="review-bar">
      <ScopePicker scope={scope} showUncommitted={showUncommitted} showLatestTurn={showLatestTurn} />
      {action}
      <p>
        <span role="img" aria-label={translate("wb.review.changedCount", { count: changeCount })}>
          {translate("wb.review.fileCount", { count: changeCount })}
        </span>
        {/* Git can't count some files: a sum of 0 would be wrong then. */}
        <ChangeCounts
          additions={additions}
          deletions={deletions}
          unavailable={countsUnavailable && additions + deletions === 0}
        />
        {branch && (
          <span className="branch" title={branch}>
            <GitBranch className="i i-s" aria-hidden="true" />
            <span className="cut">{branch}</span>
          </span>
        )}
      </p>
    </div>
  );
}

type ScopePickerProps = Pick<ReviewScopeToolbarProps, "scope" | "showUncommitted" | "showLatestTurn">;

function ScopePicker({ scope, showUncommitted, showLatestTurn }: ScopePickerProps) {
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button
        ref={trigger}
        tone="quiet"
        className="scope"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        data-testid="review-scope"
        onClick={() => setOpen((open) => !open)}
        onKeyDown={(event) => {
          if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
          event.preventDefault();
          setOpen(true);
        }}
      >
        <span className="cut">
          {translate(scope === "uncommitted" ? "wb.review.uncommitted" : "wb.review.lastTurn")}
        </span>
        <ChevronDown className="i i-s" aria-hidden="true" />
      </Button>
      {isOpen && (
        <Menu
          label={translate("wb.review.scope")}
          triggerRef={trigger}
          onClose={() => setOpen(false)}
          data-ostrel-menu="review"
        >
          <MenuItem
            checked={scope === "uncommitted"}
            hint={translate("wb.review.workingTree")}
            onSelect={showUncommitted}
          >
            {translate("diff.uncommitted")}
          </MenuItem>
          <MenuItem checked={scope === "lastTurn"} hint={translate("wb.review.previousTask")} onSelect={showLatestTurn}>
            {translate("diff.lastTurn")}
          </MenuItem>
        </Menu>
      )}
    </>
  );
}
