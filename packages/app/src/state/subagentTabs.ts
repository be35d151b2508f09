import type { SubagentTarget } from "./paneRequests";

const SUBAGENT_TAB_LIMIT = 4;
const SUBAGENT_TAB_TITLE_MAX_LENGTH = 80;

export interface SubagentTab {
  readonly id: string;
  readonly title: string;
  readonly target: SubagentTarget;
  /** Rises with each use; the tab with the smallest one goes first. */
  readonly activation: number;
}

/** One tab per child session; before the session is known, one per tool call. */
export function subagentTabKey(target: SubagentTarget): string {
  return target.sessionId ? `subagent-session:${target.sessionId}` : `subagent:${target.partID}`;
}

export function subagentTabTitle(target: SubagentTarget): string {
  return (target.label?.trim() || target.agent).slice(0, SUBAGENT_TAB_TITLE_MAX_LENGTH);
}

export function subagentTabElementId(key: string): string {
  return `subagent-tab-${encodeURIComponent(key)}`;
}

export function subagentPanelElementId(key: string): string {
  return `subagent-panel-${encodeURIComponent(key)}`;
}

function nextActivation(tabs: readonly SubagentTab[]): number {
  return Math.max(0, ...tabs.map((tab) => tab.activation)) + 1;
}

/** Opens or refreshes the target's tab. Beyond the limit the least recently used tab is given up. */
export function openSubagentTab(
  tabs: readonly SubagentTab[],
  target: SubagentTarget,
): { tabs: SubagentTab[]; evicted?: SubagentTab } {
  const id = subagentTabKey(target);
  const opened: SubagentTab = { id, title: subagentTabTitle(target), target, activation: nextActivation(tabs) };
  if (tabs.some((tab) => tab.id === id)) return { tabs: tabs.map((tab) => (tab.id === id ? opened : tab)) };
  const all = [...tabs, opened];
  if (all.length <= SUBAGENT_TAB_LIMIT) return { tabs: all };
  const evicted = all.reduce((oldest, tab) => (tab.activation < oldest.activation ? tab : oldest));
  return { tabs: all.filter((tab) => tab !== evicted), evicted };
}

export function activateSubagentTab(tabs: readonly SubagentTab[], id: string): SubagentTab[] {
  const activation = nextActivation(tabs);
  return tabs.map((tab) => (tab.id === id ? { ...tab, activation } : tab));
}

/** The same list when nothing changes. */
export function retitleSubagentTab(tabs: readonly SubagentTab[], id: string, title: string): readonly SubagentTab[] {
  if (!tabs.some((tab) => tab.id === id && tab.title !== title)) return tabs;
  return tabs.map((tab) => (tab.id === id ? { ...tab, title } : tab));
}

/** Keys of the subagent panels on show, so that a card in the conversation can mark its own as open. */
const openPanels = new Set<string>();
const panelListeners = new Set<() => void>();

function notifyPanels(): void {
  for (const listener of [...panelListeners]) listener();
}

export function registerOpenSubagentPanel(key: string): () => void {
  if (!openPanels.has(key)) {
    openPanels.add(key);
    notifyPanels();
  }
  return () => {
    if (openPanels.delete(key)) notifyPanels();
  };
}

export function isSubagentPanelOpen(key: string): boolean {
  return openPanels.has(key);
}

export function subscribeOpenSubagentPanels(listener: () => void): () => void {
  panelListeners.add(listener);
  return () => {
    panelListeners.delete(listener);
  };
}

export function clearOpenSubagentPanels(): void {
  if (openPanels.size === 0) return;
  openPanels.clear();
  notifyPanels();
}
