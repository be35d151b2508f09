import { ChevronDown } from "lucide-react";
import { useRef, useState } from "react";
import { joinLabel, joinList } from "../../i18n/format";
import { inLanguage } from "../../i18n/translate";
import type { FileChangeEntry } from "../../thread/models/fileChanges";
import { Button } from "../../ui/Button";
import { Menu, MenuCheck, MenuHead } from "../../ui/Menu";
import { pathBaseName } from "../../util/paths";
import "./ChangesReview.css";

export interface UntickedFilesProps {
  readonly files: readonly FileChangeEntry[];
  readonly checked: ReadonlySet<string>;
  readonly onToggle: (path: string) => void;
}

/** Says which files a commit leaves out, since the list with the ticks is mostly closed. Its menu ticks them. */
export function UntickedFiles({ files, checked, onToggle }: UntickedFilesProps) {
  const trigger = useRef<HTMLButtonElement>(null);
  /** The rows of the open menu. What is ticked there stays in it, to be unticked again. */
  const [offered, setOffered] = useState<readonly string[]>();
  const unticked = files.map(({ path }) => path).filter((path) => !checked.has(path));
  if (unticked.length === 0 && !offered) return null;
  const count = unticked.length;
  const label = inLanguage(`${count} 个文件未勾选`, `${count} not ticked`);
  return (
    <div className="unticked-files">
      <Button
        ref={trigger}
        tone="quiet"
        size="s"
        aria-haspopup="menu"
        aria-expanded={offered !== undefined}
        data-testid="unticked-files"
        onClick={() => setOffered(offered ? undefined : unticked)}
      >
        <span className="cut">{count > 0 ? joinLabel(label, joinList(unticked.map(pathBaseName))) : label}</span>
        <ChevronDown className="i i-s" aria-hidden="true" />
      </Button>
      {offered && (
        <Menu label={label} triggerRef={trigger} side="above" onClose={() => setOffered(undefined)}>
          <MenuHead>{inLanguage("勾选要一起提交的文件", "Tick files to commit them too")}</MenuHead>
          {offered.map((path) => (
            <MenuCheck key={path} checked={checked.has(path)} onChange={() => onToggle(path)}>
              {path}
            </MenuCheck>
          ))}
        </Menu>
      )}
    </div>
  );
}
