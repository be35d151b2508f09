import { Bot, Folder, Globe, Plus, SquareTerminal } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { translate } from "../../i18n/translate";
import type { WorkspaceMode } from "../../state/activeSession";
import { subagentPanelElementId, subagentTabElementId } from "../../state/subagentTabs";
import { Button } from "../../ui/Button";
import { DocumentFileIcon } from "../../ui/DocumentFileIcon";
import { useElementSize } from "../../ui/hooks";
import { Menu, MenuItem } from "../../ui/Menu";
import { Tab, TabList } from "../../ui/Tabs";
import { nameAmong } from "../../util/paths";
import { LAUNCHER_ATTRIBUTE, type PanelController, type PanelState } from "./panelController";
import { openPanelTool, panelToolIcon, rightPanelTools } from "./panelTools";
import { findPanelTool, type PanelTabs, shownTerminals, tabOrder } from "./tabs";
import "./panel.css";

/** What is going on in the tools that have a tab. */
interface RunningTools {
  readonly todos: boolean;
  readonly tasks: boolean;
  readonly activity: boolean;
  readonly workflows: number;
}

export interface TabStripProps {
  readonly panel: PanelController;
  readonly state: PanelState;
  readonly mode: WorkspaceMode;
  readonly running: RunningTools;
  /** Ids of the terminals that have ended. */
  readonly exitedPtyIDs: ReadonlySet<string>;
  /** Stands at the end of the strip. */
  readonly children?: ReactNode;
}

/** The tab's own name hides its badge from screen readers. */
const WORKFLOWS_BADGE_ID = "workflows-running";

interface TabView {
  readonly name: string;
  readonly label?: string;
  readonly tip?: string;
  readonly icon?: ReactNode;
  readonly marks?: Readonly<Record<`data-${string}`, string | boolean | undefined>> & {
    readonly id?: string;
    readonly "aria-busy"?: boolean;
    readonly "aria-describedby"?: string | undefined;
  };
  readonly controls?: string;
  readonly canClose?: boolean;
  readonly trailing?: ReactNode;
}

function nameOf({
  title,
  titleKey,
}: {
  readonly title: string;
  readonly titleKey?: Parameters<typeof translate>[0] | undefined;
}): string {
  return titleKey ? translate(titleKey) : title;
}

/** How a tab looks and what it is called. */
function describeTab(tabs: PanelTabs, id: string, { running, exitedPtyIDs }: TabStripProps): TabView | undefined {
  const tool = findPanelTool(id);
  if (tool) {
    const name = translate(tool.labelKey);
    const Icon = panelToolIcon(tool.id);
    const icon = <Icon className="i i-s" aria-hidden="true" />;
    if (tool.id === "workflow") {
      const { workflows } = running;
      return {
        name,
        icon,
        label: name,
        canClose: tabs.openedTools.includes("workflow"),
        marks: {
          "data-pinned": true,
          "aria-busy": workflows > 0,
          "aria-describedby": workflows > 0 ? WORKFLOWS_BADGE_ID : undefined,
        },
        trailing: workflows > 0 && (
          <span id={WORKFLOWS_BADGE_ID} className="tab-badge">{`${translate("trace.running")} ${workflows}`}</span>
        ),
      };
    }
    const isRunning = (tool.id === "todos" || tool.id === "tasks" || tool.id === "activity") && running[tool.id];
    return { name, icon, marks: { "aria-busy": isRunning }, trailing: isRunning && <span className="tab-pulse" /> };
  }
  const browser = tabs.browserTabs.find((tab) => tab.id === id);
  if (browser) {
    const name = nameOf(browser);
    return {
      name,
      label: translate("conversation.panel.view", { name }),
      icon: <Globe className="i i-s" aria-hidden="true" />,
    };
  }
  const terminal = shownTerminals(tabs).find((tab) => tab.id === id);
  if (terminal) {
    const name = nameOf(terminal) + (exitedPtyIDs.has(terminal.ptyID) ? " ⏹" : "");
    return {
      name,
      tip: name,
      icon: <SquareTerminal className="i i-s" aria-hidden="true" />,
      marks: { "data-pty-id": terminal.ptyID },
    };
  }
  const file = tabs.fileTabs.find((tab) => tab.id === id);
  if (file) {
    const path = file.selection?.request.absolutePath;
    const paths = tabs.fileTabs.flatMap(({ selection }) => selection?.request.absolutePath ?? []);
    const name = path ? nameAmong(paths, path) : nameOf(file);
    return {
      name,
      label: translate("conversation.panel.view", { name }),
      tip: file.selection?.request.relativePath ?? name,
      icon: file.externalDirectory ? (
        <Folder className="i i-s" aria-hidden="true" />
      ) : (
        <DocumentFileIcon name={file.title} variant="tree" />
      ),
    };
  }
  const child = tabs.workflowChildTabs.find((tab) => tab.id === id);
  if (child) {
    const { runID, nodeID, attemptID } = child.target;
    return {
      name: child.title,
      label: translate("conversation.panel.viewChild", { name: child.title }),
      icon: <Bot className="i i-s" aria-hidden="true" />,
      marks: { "data-run-id": runID, "data-node-id": nodeID, "data-attempt-id": attemptID },
    };
  }
  const subagent = tabs.subagentTabs.find((tab) => tab.id === id);
  if (!subagent) return undefined;
  const { partID } = subagent.target;
  return {
    name: subagent.title,
    label: translate("conversation.panel.viewAgent", { name: subagent.title }),
    icon: <Bot className="i i-s" aria-hidden="true" />,
    controls: subagentPanelElementId(partID),
    marks: { id: subagentTabElementId(partID), "data-subagent-part-id": partID, "data-testid": "dock-tab-subagent" },
  };
}

/** The tabs of the panel, and the menu that opens more. */
export function TabStrip(props: TabStripProps) {
  const { panel, state, mode, children } = props;
  const { tabs, isMenuOpen } = state;
  const launcher = useRef<HTMLButtonElement>(null);
  const choose = (id: string) => {
    const tool = findPanelTool(id);
    if (tool) panel.openTool(tool.id);
    else panel.activate(id);
  };
  const order = tabOrder(tabs);
  const strip = useRef<HTMLDivElement>(null);
  // The buttons of a file take room from the tabs once they are known.
  const width = useElementSize(strip)?.width;
  const { activeTab } = tabs;
  // In a narrower strip the tab may be out of view again.
  useEffect(() => {
    const tab = activeTab !== null && strip.current?.querySelector(`[data-right-tab-id="${CSS.escape(activeTab)}"]`);
    if (tab) tab.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [activeTab, width]);
  const isNoneActive = tabs.activeTab === null || !order.includes(tabs.activeTab);
  return (
    <div className="dock-tabs">
      <TabList
        ref={strip}
        className="fades-x"
        label={translate("conversation.panel.region")}
        value={tabs.activeTab ?? undefined}
        onChange={choose}
      >
        {order.map((id) => {
          const view = describeTab(tabs, id, props);
          if (!view) return null;
          const { name, label, tip, icon, marks, controls, canClose = true, trailing } = view;
          const closeLabel = translate("conversation.panel.close", { name });
          return (
            <Tab
              key={id}
              value={id}
              data-right-tab-id={id}
              {...marks}
              icon={icon}
              controls={controls}
              aria-label={label}
              title={tip}
              tabIndex={isNoneActive && id === order.at(-1) ? 0 : undefined}
              closeLabel={closeLabel}
              onClose={canClose ? () => panel.close(id) : undefined}
            >
              <span className="cut">{name}</span>
              {trailing}
            </Tab>
          );
        })}
      </TabList>
      <Button
        ref={launcher}
        tone="quiet"
        icon
        aria-label={translate("conversation.panel.newTab")}
        aria-haspopup="menu"
        aria-expanded={isMenuOpen}
        {...{ [LAUNCHER_ATTRIBUTE]: "" }}
        onClick={() => panel.setMenuOpen(!isMenuOpen)}
      >
        <Plus className="i" aria-hidden="true" />
      </Button>
      {isMenuOpen && (
        <Menu
          label={translate("conversation.panel.tools")}
          className="panel-tool-menu"
          triggerRef={launcher}
          onClose={() => panel.setMenuOpen(false)}
        >
          {rightPanelTools(mode).map(({ id, labelKey, icon: Icon }) => (
            <MenuItem
              key={id}
              icon={<Icon className="i" aria-hidden="true" />}
              onSelect={() => openPanelTool(panel, id)}
            >
              {translate(labelKey)}
            </MenuItem>
          ))}
        </Menu>
      )}
      <span className="grow" />
      {children}
    </div>
  );
}

/** What the panel shows while it has no tab on show. */
export function RightPanelHome({ panel, mode }: Pick<TabStripProps, "panel" | "mode">) {
  return (
    <ul className="panel-home" aria-label={translate("conversation.panel.home")}>
      {rightPanelTools(mode).map(({ id, labelKey, hintKey, icon: Icon }) => (
        <li key={id}>
          <button type="button" className="nav-row" onClick={() => openPanelTool(panel, id)}>
            <Icon className="i" aria-hidden="true" />
            <span className="grow">
              <b>{translate(labelKey)}</b>
              <small>{translate(hintKey)}</small>
            </span>
          </button>
        </li>
      ))}
    </ul>
  );
}
