import { useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import "../../../ui/tokens.css";
import "../../../ui/base.css";
import { setLocale } from "../../../i18n/translate";
import { watchKeys } from "../../../prompts/cardKeys";
import { useProjectGroups } from "../../../state/projectGroupStore";
import { recordProjectActivation } from "../../../state/projectUsage";
import { loadSettings } from "../../../state/settings";
import { galaxyPlacements } from "../placement/store";
import { GalaxyView } from "./GalaxyView";
import type { GalaxyProject } from "./projects";

let host: HTMLElement;
let root: Root;

beforeEach(async () => {
  await page.viewport(1100, 800);
  setLocale("en");
  host = document.createElement("div");
  host.style.cssText = "position: fixed; inset: 0";
  document.body.append(host);
  root = createRoot(host);
});
afterEach(() => {
  root.unmount();
  host.remove();
  localStorage.clear();
  galaxyPlacements.reset();
});

const PROJECTS = ["tidewatch", "harbor-map", "field-notes"].map(
  (label): GalaxyProject => ({
    id: `/w/${label}`,
    label,
    sessions: 1,
    sessionState: "ready",
    busy: 0,
    hue: 200,
    sub: `/w/${label}`,
  }),
);
const onOpenProject = vi.fn();
const onAddWorkspace = vi.fn();

function Galaxy({ projects }: { readonly projects: readonly GalaxyProject[] }) {
  const groups = useProjectGroups();
  const [conceptsOn, setConceptsOn] = useState(false);
  const ignore = () => {};
  return (
    <GalaxyView
      projects={projects}
      concepts={[]}
      conceptsOn={conceptsOn}
      onToggleConcepts={() => setConceptsOn(!conceptsOn)}
      groups={groups}
      onOpenProject={onOpenProject}
      onAddWorkspace={onAddWorkspace}
      onHubAction={ignore}
      onProjectContextMenu={ignore}
    />
  );
}

const find = (selector: string) => {
  const element = host.querySelector<HTMLElement>(selector);
  if (!element) throw new Error(`No ${selector}`);
  return element;
};
const planet = (name: string) => find(`[data-node="/w/${name}"] [data-testid="graph-project-open"]`);
const middleOf = (element: Element) => {
  const { x, y, width } = element.getBoundingClientRect();
  return { clientX: Math.round(x + width / 2), clientY: Math.round(y + 16) };
};

/** Shows the projects and waits until the galaxy has arranged itself. */
async function show(projects: readonly GalaxyProject[]): Promise<void> {
  root.render(<Galaxy projects={projects} />);
  await expect.poll(() => host.querySelectorAll(".galaxy-project").length).toBe(Math.max(1, projects.length));
  let last = "";
  const isStill = () => {
    const places = [...host.querySelectorAll(".galaxy-project")].map((planet) => planet.getBoundingClientRect().x);
    const before = last;
    last = places.join();
    return last === before;
  };
  await expect.poll(isStill, { interval: 200 }).toBe(true);
}

test("a dragged planet stays where it was dropped, and wasn't opened by that", async () => {
  await show(PROJECTS);
  const start = middleOf(planet("harbor-map"));
  const hub = middleOf(find(".hub"));
  const others = () => ["tidewatch", "field-notes"].map((name) => middleOf(planet(name)).clientX);
  const before = others();
  // Outwards, where no other planet has to make room.
  const canvas = find('[data-testid="graph-canvas"]');
  const frame = canvas.getBoundingClientRect();
  const target = {
    x: start.clientX + 40 * Math.sign(start.clientX - hub.clientX),
    y: start.clientY + 20 * Math.sign(start.clientY - hub.clientY),
  };
  const box = planet("harbor-map").getBoundingClientRect();
  await userEvent.dragAndDrop(planet("harbor-map"), canvas, {
    sourcePosition: { x: start.clientX - box.x, y: start.clientY - box.y },
    targetPosition: { x: target.x - frame.x, y: target.y - frame.y },
  });
  await expect.poll(() => Math.abs(middleOf(planet("harbor-map")).clientX - target.x)).toBeLessThan(4);
  // The other planets may make a little room for its label.
  others().forEach((x, index) => {
    expect(Math.abs(x - (before[index] ?? 0))).toBeLessThan(8);
  });
  expect(onOpenProject).not.toHaveBeenCalled();
  planet("harbor-map").click();
  expect(onOpenProject).toHaveBeenCalledWith("/w/harbor-map");
});

test("a group made by dragging can be undone: both planets are free again, where they stood", async () => {
  await show(PROJECTS);
  const places = () => PROJECTS.map(({ label }) => middleOf(planet(label)));
  const groups = () => [...host.querySelectorAll(".galaxy-cluster-name")].map(({ textContent }) => textContent);
  const before = places();
  const [from, to] = [planet("harbor-map"), planet("field-notes")];
  await userEvent.dragAndDrop(from, to, { sourcePosition: { x: 30, y: 16 }, targetPosition: { x: 32, y: 18 } });
  await expect.poll(groups).toEqual(["新星群02"]);
  expect(Object.keys(loadSettings().projectGalaxy?.assignments ?? {}).sort()).toEqual([
    "/w/field-notes",
    "/w/harbor-map",
  ]);

  find('[data-testid="galaxy-layout-settings"]').click();
  await userEvent.click(page.getByTestId("galaxy-placement-undo"));
  await expect.poll(groups).toEqual([]);
  expect(loadSettings().projectGalaxy?.groups).toEqual([]);
  await expect.poll(places).toEqual(before);
});

test("opening a project moves no planet, though the last opened ones are laid out first", async () => {
  const hourAgo = Date.now() - 3_600_000;
  for (const label of ["harbor-map", "tidewatch"]) recordProjectActivation(localStorage, `/w/${label}`, hourAgo);
  await show(PROJECTS);
  const places = () => PROJECTS.map(({ label }) => middleOf(planet(label)).clientX);
  const before = places();
  root.render(null);
  await expect.poll(() => host.childElementCount).toBe(0);
  recordProjectActivation(localStorage, "/w/field-notes");
  await show(PROJECTS);
  places().forEach((x, index) => {
    expect(Math.abs(x - (before[index] ?? 0))).toBeLessThan(30);
  });
});

test("planets stay when the side rail leaves the page more room, and when an option of the layout is ticked", async () => {
  const many = Array.from({ length: 24 }, (_, index): GalaxyProject => {
    const label = `p${index}`;
    return { id: `/w/${label}`, label, sessions: 1, sessionState: "ready", busy: 0, hue: 200, sub: "" };
  });
  for (const label of ["p3", "p17"]) recordProjectActivation(localStorage, `/w/${label}`);
  await page.viewport(1200, 800); // a size that no other test has: the page is measured anew
  host.style.left = "172px";
  await show(many);
  const places = () =>
    [...host.querySelectorAll<HTMLElement>(".galaxy-project")].map(({ style }) => `${style.left} ${style.top}`);
  const before = places();
  const world = () => find(".galaxy-world").style.translate;
  const seen = world();
  host.style.left = "0";
  await expect.poll(world).not.toBe(seen);
  expect(places()).toEqual(before);

  // What was shown once keeps its place.
  root.render(null);
  await expect.poll(() => host.childElementCount).toBe(0);
  await show(many);
  find('[data-testid="galaxy-layout-settings"]').click();
  const option = page.getByRole("menuitemcheckbox", { name: "Position by recent opens" });
  await expect.element(option).toBeChecked();
  await userEvent.click(option);
  await expect.element(option).not.toBeChecked();
  expect(places()).toEqual(before);
});

test("the panel of shared knowledge covers no planet, and leaves each in its place", async () => {
  await show(PROJECTS);
  const canvas = find('[data-testid="graph-canvas"]');
  await userEvent.dragAndDrop(planet("harbor-map"), canvas, {
    sourcePosition: { x: 30, y: 16 },
    targetPosition: { x: 120, y: 300 },
  });
  const places = () => PROJECTS.map(({ label }) => middleOf(planet(label)));
  await expect.poll(() => Math.min(...places().map(({ clientX }) => clientX))).toBeLessThan(200);
  const before = places();
  const stored = localStorage.getItem("ostrel.galaxy-layout.v1");

  find('[data-testid="home-nav-concepts"]').click();
  await expect.element(page.getByTestId("graph-knowledge")).toBeVisible();
  const edge = () => find('[data-testid="graph-knowledge"]').getBoundingClientRect().right;
  await expect.poll(() => Math.min(...places().map(({ clientX }) => clientX)) - edge()).toBeGreaterThan(0);
  find('[data-testid="galaxy-knowledge-close"]').click();
  await expect.poll(places).toEqual(before);
  expect(localStorage.getItem("ostrel.galaxy-layout.v1")).toBe(stored);
});

test("the view moves and zooms with the keys alone, and goes back to all", async () => {
  // As in a window that has shown a conversation.
  watchKeys();
  await show(PROJECTS);
  const world = () => find(".galaxy-world").style.cssText;
  const before = world();
  find('[data-testid="graph-canvas"]').focus();
  await userEvent.keyboard("+{ArrowLeft}");
  await expect.poll(world).not.toBe(before);
  expect(find(".galaxy-controls output").textContent).toBe("120%");
  await userEvent.keyboard("0");
  await expect.poll(world).toBe(before);
});

test("a planet that is zoomed by the wheel dodges the toolbar where that lies, now and when one comes back", async () => {
  await show(PROJECTS);
  const lowest = planet("harbor-map");
  const zoom = { ...middleOf(lowest), deltaY: -400, bubbles: true, cancelable: true };
  lowest.dispatchEvent(new WheelEvent("wheel", zoom));
  await show(PROJECTS);
  const bottom = () => planet("harbor-map").getBoundingClientRect().bottom;
  const before = bottom();
  expect(before).toBeLessThan(find(".galaxy-footer").getBoundingClientRect().top);
  root.render(null);
  await expect.poll(() => host.childElementCount).toBe(0);
  await show(PROJECTS);
  expect(bottom()).toBe(before);
});

test("without a project the galaxy asks for the first one", async () => {
  await show([]);
  find('[data-testid="workspace-empty-add"]').click();
  expect(onAddWorkspace).toHaveBeenCalledOnce();
});
