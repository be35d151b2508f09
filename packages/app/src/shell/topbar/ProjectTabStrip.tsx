import { Check, ChevronDown, ChevronLeft, ChevronRight, Folder, X } from "lucide-react";
import { type MouseEvent, useEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { projectName } from "../../state/workspaces";
import { Button } from "../../ui/Button";
import { Menu, MenuHead, MenuItem } from "../../ui/Menu";
import { scrollSideways } from "../../ui/Tabs";
import { ProjectTab, type ProjectTabState, ProjectTabStateDot } from "./ProjectTab";
import { useHoldScroll, useTabOverflow } from "./useTabOverflow";
import "./topbar.css";

export interface ProjectTabStripProps {
  readonly directory: string;
  readonly openProjects: readonly string[];
  readonly tabStates: Readonly<Record<string, ProjectTabState>>;
  readonly onSelectProject: (directory: string) => void;
  readonly onCloseProject: (directory: string) => void;
  readonly onReorderProjects: (from: string, to: string) => void;
  readonly onWorkspaceContextMenu: (directory: string, event: MouseEvent<HTMLElement>) => void;
}

/** One tab for each open project. */
export function ProjectTabStrip(props: ProjectTabStripProps) {
  const { directory, openProjects, tabStates, onSelectProject, onCloseProject } = props;
  const strip = useRef<HTMLDivElement>(null);
  const scroller = useRef<HTMLDivElement>(null);
  const track = useRef<HTMLDivElement>(null);
  const listButton = useRef<HTMLButtonElement>(null);
  const [isListOpen, setListOpen] = useState(false);
  const stateOf = (dir: string) => (Object.hasOwn(tabStates, dir) ? tabStates[dir] : undefined) ?? "none";
  // With the state of the chosen tab, too: its mark moves the tab's × button.
  const tabs = JSON.stringify([directory, openProjects, stateOf(directory)]);
  const { overflowing, atStart, atEnd } = useTabOverflow({ strip, scroller, track }, tabs);
  const scrollLeft = useHoldScroll(scroller, -1);
  const scrollRight = useHoldScroll(scroller, 1);

  const hadFocus = useRef(false);
  useEffect(() => {
    if (overflowing) return;
    setListOpen(false);
    // The button that had the focus is gone.
    if (hadFocus.current) {
      scroller.current?.querySelector<HTMLElement>('[aria-selected="true"]')?.focus({ preventScroll: true });
    }
    hadFocus.current = false;
  }, [overflowing]);

  return (
    <div ref={strip} className="ptab-strip">
      <div
        ref={scroller}
        className="ptab-scroll fades-x"
        role="tablist"
        aria-label={translate("vt.projectTabs")}
        data-fade-left={(overflowing && !atStart) || undefined}
        data-fade-right={(overflowing && !atEnd) || undefined}
        onWheel={scrollSideways}
      >
        <div ref={track} className="ptabs">
          {openProjects.map((dir) => (
            <ProjectTab
              key={dir}
              dir={dir}
              active={dir === directory}
              state={stateOf(dir)}
              onSelect={() => onSelectProject(dir)}
              onClose={() => onCloseProject(dir)}
              onDragReorder={props.onReorderProjects}
              onContextMenu={(event) => {
                event.preventDefault();
                props.onWorkspaceContextMenu(dir, event);
              }}
            />
          ))}
        </div>
      </div>
      {overflowing && (
        <div
          className="ptab-overflow"
          role="group"
          aria-label={translate("ptab.all")}
          data-testid="project-tabs-overflow"
          onFocus={() => {
            hadFocus.current = true;
          }}
          onBlur={(event) => {
            hadFocus.current = event.relatedTarget === null && hadFocus.current;
          }}
        >
          <Button
            tone="quiet"
            icon
            data-testid="project-tabs-scroll-left"
            aria-label={translate("ptab.scrollLeft")}
            disabled={atStart}
            {...scrollLeft}
          >
            <ChevronLeft className="i" />
          </Button>
          <Button
            tone="quiet"
            icon
            data-testid="project-tabs-scroll-right"
            aria-label={translate("ptab.scrollRight")}
            disabled={atEnd}
            {...scrollRight}
          >
            <ChevronRight className="i" />
          </Button>
          <Button
            ref={listButton}
            tone="quiet"
            icon
            data-testid="project-tabs-list"
            aria-label={translate("ptab.all")}
            aria-haspopup="menu"
            aria-expanded={isListOpen}
            tip={translate("ptab.all")}
            onClick={() => setListOpen(!isListOpen)}
          >
            <ChevronDown className="i" />
          </Button>
          {isListOpen && (
            <Menu
              className="ptab-list"
              label={translate("ptab.all")}
              triggerRef={listButton}
              align="end"
              onClose={() => setListOpen(false)}
            >
              <MenuHead>
                {translate("ptab.opened")} <span>{translate("ptab.count", { n: openProjects.length })}</span>
              </MenuHead>
              {openProjects.map((dir) => (
                <div key={dir} className="ptab-list-row">
                  <MenuItem
                    data-testid="project-tabs-list-select"
                    title={dir}
                    aria-label={dir}
                    aria-current={dir === directory || undefined}
                    icon={<Folder className="i" />}
                    onSelect={() => onSelectProject(dir)}
                  >
                    <span className="cut">{projectName(dir)}</span>
                    <ProjectTabStateDot state={stateOf(dir)} />
                    {dir === directory && <Check className="i i-s" />}
                  </MenuItem>
                  <MenuItem
                    data-testid="project-tabs-list-close"
                    aria-label={translate("ptab.close", { name: dir })}
                    onSelect={() => onCloseProject(dir)}
                  >
                    <X className="i i-s" />
                  </MenuItem>
                </div>
              ))}
            </Menu>
          )}
        </div>
      )}
      <div className="desktop-drag" data-testid="project-tabs-drag-space" />
    </div>
  );
}
