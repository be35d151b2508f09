import { type ReactNode, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import "../ui/tokens.css";
import "../ui/base.css";
import { watchOverlays } from "./overlays/watchOverlays";
import { SidebarSplitter } from "./rails/SidebarSplitter";
import { defaultSidebarWidth, sidebarWidthBounds, useSidebarWidth } from "./rails/sidebarWidth";
import type { ProjectTabState } from "./topbar/ProjectTab";
import { ProjectTabStrip } from "./topbar/ProjectTabStrip";

const WIDTH_KEY = "ostrel.rail.width.v1";

let host: HTMLElement;
let root: Root;

beforeEach(() => {
  localStorage.removeItem(WIDTH_KEY);
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
});

afterEach(() => {
  root.unmount();
  host.remove();
});

async function show(view: ReactNode): Promise<void> {
  root.render(view);
  await expect.poll(() => host.childElementCount).toBeGreaterThan(0);
}

const get = (id: string): HTMLElement => {
  const element = document.querySelector<HTMLElement>(`[data-testid="${id}"]`);
  if (!element) throw new Error(`nothing with the test id ${id}`);
  return element;
};

function Column() {
  const column = useSidebarWidth({ scope: "project", open: true, viewportWidth: 1440, platform: "linux" });
  return (
    <div data-testid="column" style={{ position: "relative", width: column.width, height: 100 }}>
      <SidebarSplitter column={column} home={false} />
    </div>
  );
}

test("the sidebar fits the window", () => {
  expect(sidebarWidthBounds(1280, "project", "linux")).toEqual({ min: 200, max: 360 });
  expect(defaultSidebarWidth(1280, "project", "linux")).toBe(224);
  expect(defaultSidebarWidth(1000, "project", "linux")).toBe(208);
  expect(sidebarWidthBounds(700, "project", "linux")).toEqual({ min: 164, max: 164 });
  expect(sidebarWidthBounds(600, "home", "linux")).toEqual({ min: 200, max: 200 });
});

test("dragging, keys and other windows change the sidebar's width; Escape and a click don't", async () => {
  await show(<Column />);
  const width = () => get("column").offsetWidth;
  const stored = () => localStorage.getItem(WIDTH_KEY);
  const pointer = (type: string, clientX: number, target: EventTarget = window) =>
    target.dispatchEvent(
      new PointerEvent(type, { clientX, button: 0, isPrimary: true, pointerId: 1, bubbles: true, cancelable: true }),
    );
  const splitter = get("left-panel-splitter");
  expect(width()).toBe(224);

  pointer("pointerdown", 100, splitter);
  pointer("pointermove", 150);
  await expect.poll(width).toBe(274);
  await userEvent.keyboard("{Escape}");
  await expect.poll(width).toBe(224);
  pointer("pointerdown", 100, splitter);
  pointer("pointerup", 100);
  expect(stored()).toBeNull();

  pointer("pointerdown", 100, splitter);
  pointer("pointerup", 400);
  await expect.poll(width).toBe(360);
  splitter.focus();
  await userEvent.keyboard("{Shift>}{ArrowLeft}{/Shift}");
  await expect.poll(width).toBe(336);
  expect(JSON.parse(stored() ?? "")).toEqual({ version: 1, width: 336 });

  localStorage.setItem(WIDTH_KEY, JSON.stringify({ version: 1, width: 300 }));
  window.dispatchEvent(new StorageEvent("storage", { key: WIDTH_KEY, storageArea: localStorage }));
  await expect.poll(width).toBe(300);
  await userEvent.keyboard("{Enter}");
  await expect.poll(width).toBe(224);
  expect(stored()).toBeNull();
});

test("project tabs that don't fit can be scrolled and listed, and the current one stays in view", async () => {
  const onSelectProject = vi.fn();
  const onCloseProject = vi.fn();
  const projects = ["/harbor-map", "/field-notes", "/station-db", "/atlas-documentation", "/tidewatch"];
  const strip = (directory: string, width: number, state: ProjectTabState = "none") => (
    <div style={{ display: "flex", width }}>
      <ProjectTabStrip
        directory={directory}
        openProjects={projects}
        tabStates={{ "/harbor-map": "working", [directory]: state }}
        onSelectProject={onSelectProject}
        onCloseProject={onCloseProject}
        onReorderProjects={() => {}}
        onWorkspaceContextMenu={() => {}}
      />
    </div>
  );
  await show(strip("/tidewatch", 1200));
  const overflow = () => document.querySelector('[data-testid="project-tabs-overflow"]');
  expect(overflow()).toBeNull();

  root.render(strip("/tidewatch", 420));
  await expect.poll(overflow).not.toBeNull();
  const current = document.querySelector('[role="tab"][aria-selected="true"]');
  const scroller = current?.closest('[role="tablist"]');
  const isInView = () => {
    const [tab, area] = [current?.getBoundingClientRect(), scroller?.getBoundingClientRect()];
    return tab !== undefined && area !== undefined && tab.left >= area.left - 1 && tab.right <= area.right + 1;
  };
  await expect.poll(isInView).toBe(true);
  await expect.poll(() => get("project-tabs-scroll-right")).toHaveProperty("disabled", true);

  root.render(strip("/tidewatch", 420, "working"));
  await expect.poll(() => current?.textContent).toContain("正在运行");
  await expect.poll(isInView).toBe(true);
  // One mark makes way for the next one before anything is drawn.
  for (const state of ["none", "done"] as const) {
    flushSync(() => root.render(strip("/tidewatch", 420, state)));
    expect(isInView()).toBe(true);
  }

  const first = document.querySelector('[data-dir="/harbor-map"]');
  first?.dispatchEvent(new MouseEvent("auxclick", { button: 1, bubbles: true }));
  expect(onCloseProject).toHaveBeenCalledWith("/harbor-map");
  expect(onSelectProject).not.toHaveBeenCalled();

  await userEvent.click(get("project-tabs-list"));
  await expect.poll(() => document.activeElement?.getAttribute("aria-label")).toBe("/tidewatch");
  await userEvent.keyboard("{Home}{Enter}");
  expect(onSelectProject).toHaveBeenCalledWith("/harbor-map");
  expect(document.activeElement).toBe(get("project-tabs-list"));
});

function ClosableTabs({ onSelectProject }: { readonly onSelectProject: (directory: string) => void }) {
  const [projects, setProjects] = useState(["/harbor-map", "/field-notes", "/station-db", "/tidewatch"]);
  return (
    <ProjectTabStrip
      directory="/tidewatch"
      openProjects={projects}
      tabStates={{}}
      onSelectProject={onSelectProject}
      onCloseProject={(closed) => setProjects(projects.filter((each) => each !== closed))}
      onReorderProjects={() => {}}
      onWorkspaceContextMenu={() => {}}
    />
  );
}

test("a double click on a project tab's × closes that tab alone, and leads nowhere", async () => {
  const onSelectProject = vi.fn();
  await show(<ClosableTabs onSelectProject={onSelectProject} />);
  const tabs = () => [...document.querySelectorAll<HTMLElement>('[data-testid="project-tab"]')];
  await userEvent.dblClick(tabs()[0]?.querySelector("button") ?? host);
  expect(tabs().map((tab) => tab.dataset["dir"])).toEqual(["/field-notes", "/station-db", "/tidewatch"]);
  expect(onSelectProject).not.toHaveBeenCalled();
});

test("dialogs and cards that come and go are noticed, other changes aren't", async () => {
  const onChange = vi.fn();
  const stop = watchOverlays(host, onChange);
  const seen = async (edit: () => void) => {
    onChange.mockClear();
    edit();
    await new Promise((resolve) => setTimeout(resolve));
    return onChange.mock.calls.length;
  };
  const card = document.createElement("div");
  expect(await seen(() => host.append(card))).toBe(0);
  expect(await seen(() => card.setAttribute("data-testid", "question-card"))).toBe(1);
  expect(await seen(() => card.setAttribute("data-testid", "other"))).toBe(1);
  expect(await seen(() => card.setAttribute("class", "plain"))).toBe(0);
  card.innerHTML = '<p><i aria-modal="true"></i></p>';
  expect(await seen(() => card.remove())).toBe(1);
  stop();
});
