import {
  Activity,
  FileDiff,
  FolderTree,
  Globe,
  ListChecks,
  ListTodo,
  type LucideIcon,
  NotebookPen,
  SquareTerminal,
  Workflow,
} from "lucide-react";
import type { MessageKey } from "../../i18n/catalogue";
import type { WorkspaceMode } from "../../state/activeSession";
import type { PanelController } from "./panelController";
import type { PanelToolID } from "./tabs";

export interface RightPanelTool {
  readonly id: PanelToolID | "browser" | "terminal";
  readonly labelKey: MessageKey;
  readonly hintKey: MessageKey;
  readonly icon: LucideIcon;
}

const TOOLS = {
  files: { labelKey: "conversation.panel.files", hintKey: "conversation.panel.filesHint", icon: FolderTree },
  documents: { labelKey: "conversation.panel.files", hintKey: "conversation.panel.documentsHint", icon: FolderTree },
  activity: { labelKey: "activity.tab", hintKey: "conversation.panel.activityHint", icon: Activity },
  tasks: { labelKey: "conversation.panel.sideTasks", hintKey: "conversation.panel.tasksHint", icon: ListChecks },
  todos: { labelKey: "conversation.panel.plan", hintKey: "conversation.panel.planHint", icon: ListTodo },
  workflow: { labelKey: "workflow.title", hintKey: "conversation.panel.workflowHint", icon: Workflow },
  spec: { labelKey: "conversation.panel.spec", hintKey: "conversation.panel.specHint", icon: NotebookPen },
  browser: { labelKey: "conversation.panel.browser", hintKey: "conversation.panel.browserHint", icon: Globe },
  terminal: {
    labelKey: "conversation.panel.terminal",
    hintKey: "conversation.panel.terminalHint",
    icon: SquareTerminal,
  },
} as const satisfies Record<string, Omit<RightPanelTool, "id">>;

export function panelToolIcon(id: PanelToolID): LucideIcon {
  return id === "diff" ? FileDiff : TOOLS[id].icon;
}

/**
 * The tools that the panel's menu and home view offer. The review isn't among them: it opens from where changes are
 * named.
 */
export function rightPanelTools(mode: WorkspaceMode): readonly RightPanelTool[] {
  const isDocument = mode === "doc";
  return [
    { id: "files", ...(isDocument ? TOOLS.documents : TOOLS.files) },
    { id: "activity", ...TOOLS.activity },
    isDocument ? { id: "todos", ...TOOLS.todos } : { id: "tasks", ...TOOLS.tasks },
    { id: "workflow", ...TOOLS.workflow },
    { id: "spec", ...TOOLS.spec },
    { id: "browser", ...TOOLS.browser },
    { id: "terminal", ...TOOLS.terminal },
  ];
}

export function openPanelTool(panel: PanelController, id: RightPanelTool["id"]): void {
  if (id === "terminal") void panel.createTerminal();
  else if (id === "browser") panel.openBrowser();
  else panel.openTool(id);
}
