import { X } from "lucide-react";
import type { MouseEvent } from "react";
import { translate } from "../../i18n/translate";
import { projectName } from "../../state/workspaces";
import { Initial } from "../../ui/Badge";
import { Button } from "../../ui/Button";
import { isComposingKey } from "../../ui/layers";
import { type MarkState, StateMark } from "../../ui/StateMark";
import "../../ui/Tabs.css";
import { hueForLabel } from "../../util/hash";
import { pathBaseName } from "../../util/paths";

/** What the conversations of a workspace are doing, the most urgent first. */
export type ProjectTabState = "none" | "working" | "attention" | "error" | "done";

const STATE_MARKS: Readonly<Record<Exclude<ProjectTabState, "none">, MarkState>> = {
  working: "running",
  attention: "waiting",
  error: "error",
  done: "done",
};

export function ProjectTabStateDot({ state }: { readonly state: ProjectTabState }) {
  if (state === "none") return null;
  const label = translate(`ptab.state.${state}`);
  return <StateMark state={STATE_MARKS[state]} label={label} title={label} />;
}

export interface ProjectTabProps {
  readonly dir: string;
  readonly active: boolean;
  readonly state: ProjectTabState;
  readonly onSelect: () => void;
  readonly onClose: () => void;
  readonly onDragReorder: (from: string, to: string) => void;
  readonly onContextMenu: (event: MouseEvent<HTMLElement>) => void;
}

export function ProjectTab({ dir, active, state, onSelect, onClose, onDragReorder, onContextMenu }: ProjectTabProps) {
  const folder = pathBaseName(dir);
  return (
    <div
      role="tab"
      className="ptab"
      data-testid="project-tab"
      data-dir={dir}
      aria-selected={active}
      aria-label={dir}
      title={dir}
      tabIndex={0}
      draggable
      // The second half of a double click may be meant for a tab that was closed from under the pointer.
      onClick={({ detail }) => detail <= 1 && onSelect()}
      // The middle button closes; its press would start the page's own scrolling.
      onMouseDown={(event) => event.button === 1 && event.preventDefault()}
      onAuxClick={(event) => event.button === 1 && onClose()}
      onContextMenu={onContextMenu}
      onKeyDown={(event) => {
        if (event.target !== event.currentTarget || isComposingKey(event.nativeEvent)) return;
        if (event.key !== "Enter" && event.key !== " ") return;
        event.preventDefault();
        onSelect();
      }}
      onDragStart={(event) => {
        event.dataTransfer.setData("text/plain", dir);
        event.dataTransfer.effectAllowed = "move";
      }}
      onDragOver={(event) => {
        if (event.dataTransfer.types.includes("text/plain")) event.preventDefault();
      }}
      onDrop={(event) => {
        event.preventDefault();
        const from = event.dataTransfer.getData("text/plain");
        if (from && from !== dir) onDragReorder(from, dir);
      }}
    >
      <Initial name={folder} hue={hueForLabel(folder)} />
      <span className="cut">{projectName(dir)}</span>
      <ProjectTabStateDot state={state} />
      <Button
        tone="quiet"
        icon
        data-testid="project-tab-close"
        aria-label={translate("ptab.close", { name: dir })}
        tip={translate("ptab.closeTitle")}
        onClick={(event) => {
          event.stopPropagation();
          if (event.detail <= 1) onClose();
        }}
      >
        <X className="i i-s" />
      </Button>
    </div>
  );
}
