import { expect, it, vi } from "vitest";
import {
  activateSubagentTab,
  isSubagentPanelOpen,
  openSubagentTab,
  registerOpenSubagentPanel,
  retitleSubagentTab,
  type SubagentTab,
  subscribeOpenSubagentPanels,
} from "./subagentTabs";

function open(tabs: readonly SubagentTab[], partID: string, sessionId?: string) {
  const target = {
    kind: "subagent",
    requestID: 1,
    partID,
    agent: "@explore",
    ...(sessionId && { sessionId }),
  } as const;
  return openSubagentTab(tabs, target);
}

it("gives up the tab that was used longest ago, not the oldest", () => {
  let tabs: readonly SubagentTab[] = [];
  for (const part of ["a", "b", "c", "d"]) tabs = open(tabs, part).tabs;
  tabs = activateSubagentTab(tabs, "subagent:a");
  expect(open(tabs, "c").evicted).toBeUndefined();
  const { tabs: next, evicted } = open(tabs, "e");
  expect([evicted?.id, next.map((tab) => tab.target.partID)]).toEqual(["subagent:b", ["a", "c", "d", "e"]]);
});

it("shows one tab for each child session, and changes the list only when a title changes", () => {
  const { tabs } = open(open([], "a", "ses_2").tabs, "b", "ses_2");
  expect(tabs.map((tab) => [tab.id, tab.target.partID])).toEqual([["subagent-session:ses_2", "b"]]);
  expect(retitleSubagentTab(tabs, "subagent-session:ses_2", "@explore")).toBe(tabs);
  expect(retitleSubagentTab(tabs, "subagent-session:ses_2", "Look")[0]?.title).toBe("Look");
});

it("tells which panels are open", () => {
  const heard = vi.fn();
  const stop = subscribeOpenSubagentPanels(heard);
  const close = registerOpenSubagentPanel("key");
  registerOpenSubagentPanel("key");
  expect([isSubagentPanelOpen("key"), heard.mock.calls.length]).toEqual([true, 1]);
  close();
  close();
  expect([isSubagentPanelOpen("key"), heard.mock.calls.length]).toEqual([false, 2]);
  stop();
});
