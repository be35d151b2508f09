/*
 * Asks which child repository should go with a cloud task, or whether the task goes without code.
 * The choice lives in local state and starts at the recommended directory; the confirm button
 * hands it to `onConfirm`, while cancelling or closing calls `onClose` and reports no choice. The
 * filter text narrows the listed rows, but the row for no code stands outside the filtered list
 * and stays on offer.
 */
import type { ChildRepository } from "@ostrel/protocol/bridge";
import { Folder, FolderX } from "lucide-react";
import { useRef, useState } from "react";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { SearchField } from "../../ui/Field";
import "./CloudDispatch.css";

/**
 * With five repositories the list stands alone; from the sixth on, a search field appears above
 * it.
 */
const FILTER_FROM = 6;
const NO_CODE = "";

export interface CloudRepoPickerProps {
  readonly repositories: readonly ChildRepository[];
  readonly recommendedDirectory?: string | undefined;
  /** Empty: the task starts without code. */
  readonly onConfirm: (directory: string) => void;
  readonly onClose: () => void;
}

/** Which repository of a folder with several goes with the task. */
export function CloudRepoPicker({ repositories, recommendedDirectory, onConfirm, onClose }: CloudRepoPickerProps) {
  // `useState` reads this start value on the first render alone, so a recommendation that changes
  // while the picker is mounted doesn't move the user's choice. Without a recommendation the first
  // repository is taken, and with an empty list the row for no code.
  const [chosen, setChosen] = useState(recommendedDirectory ?? repositories[0]?.directory ?? NO_CODE);
  const [filter, setFilter] = useState("");
  // Follows the checked radio, whichever row that is, so that the dialog can put its first focus
  // on the current choice.
  const checkedRef = useRef<HTMLInputElement>(null);
  const wanted = filter.trim().toLowerCase();
  // Matches anywhere in the path, without regard to case or outer spaces: " Web " finds
  // "apps/web".
  const shown = repositories.filter(({ relativePath }) => relativePath.toLowerCase().includes(wanted));
  return (
    <Dialog
      title="选择云端任务仓库"
      description="当前目录含多个项目，请选择要打包上云的仓库（无需切换窗口）："
      closeLabel="关闭"
      data-testid="cloud-repo-picker"
      initialFocusRef={checkedRef}
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button tone="primary" data-testid="cloud-repo-submit" onClick={() => onConfirm(chosen)}>
            {chosen === NO_CODE ? "空白发送" : "打包并发送"}
          </Button>
        </>
      }
    >
      {repositories.length >= FILTER_FROM && (
        <SearchField
          label="筛选子仓库"
          placeholder="输入项目名筛选…"
          data-testid="cloud-repo-filter"
          value={filter}
          onChange={(event) => setFilter(event.currentTarget.value)}
        />
      )}
      <fieldset className="cloud-repos">
        <legend className="sr">子仓库列表</legend>
        {shown.map(({ directory, relativePath }) => (
          <label key={directory} data-testid="cloud-repo-option" data-repo-path={relativePath}>
            <input
              ref={chosen === directory ? checkedRef : undefined}
              type="radio"
              name="repository"
              checked={chosen === directory}
              onChange={() => setChosen(directory)}
            />
            <Folder className="i" />
            <span className="grow">{relativePath}</span>
            {directory === recommendedDirectory && <small>推荐</small>}
          </label>
        ))}
        <label data-testid="cloud-repo-standalone">
          <input
            ref={chosen === NO_CODE ? checkedRef : undefined}
            type="radio"
            name="repository"
            checked={chosen === NO_CODE}
            onChange={() => setChosen(NO_CODE)}
          />
          <FolderX className="i" />
          <span className="grow">不携带代码（空白环境）</span>
        </label>
      </fieldset>
    </Dialog>
  );
}
