import type { ProjectInfo } from "@ostrel/protocol/engine";
import { pathBaseName } from "../../util/paths";

const EDGE_PX = 12;
const GAP_PX = 6;

/** Where the window works: in the repository itself, or in a worktree of it. */
export type EnvironmentMode = "local" | "worktree";

/** The workspace itself is no repository; one may lie below it. */
export function hasNoRepository(project: ProjectInfo | undefined): boolean {
  return project !== undefined && (project.id === "global" || project.worktree === "/");
}

const comparable = (path: string) => path.trim().replaceAll("\\", "/").replace(/\/+$/, "").toLowerCase();

export function environmentModeOf(project: ProjectInfo | undefined, directory: string): EnvironmentMode {
  if (!project?.worktree || hasNoRepository(project)) return "local";
  const current = comparable(directory);
  const isSandbox = (project.sandboxes ?? []).some((path) => comparable(path) === current);
  return current !== comparable(project.worktree) && isSandbox ? "worktree" : "local";
}

export function localDirectoryOf(project: ProjectInfo | undefined, directory: string): string {
  return hasNoRepository(project) ? directory : project?.worktree || directory;
}

export const worktreeLabel: (path: string) => string = pathBaseName;

export interface Rectangle {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

/** Above the trigger if there is room, with the same right edge, inside the bounds and the window. */
export function positionEnvironmentMenu(
  trigger: Rectangle,
  menu: { readonly width: number; readonly height: number },
  viewport: { readonly width: number; readonly height: number },
  topMargin: number = EDGE_PX,
  bounds?: { readonly left: number; readonly right: number },
): { left: number; top: number; width: number } {
  const leftLimit = Math.max(EDGE_PX, bounds?.left ?? EDGE_PX);
  const rightLimit = Math.min(viewport.width - EDGE_PX, bounds?.right ?? Number.POSITIVE_INFINITY);
  const width = Math.min(menu.width, Math.max(1, rightLimit - leftLimit));
  const aligned = Math.min(trigger.right, rightLimit) - width;
  const left = Math.min(Math.max(aligned, leftLimit), Math.max(leftLimit, rightLimit - width));
  const above = trigger.top - GAP_PX - menu.height;
  const below = trigger.bottom + GAP_PX;
  const lowest = Math.max(topMargin, viewport.height - menu.height - EDGE_PX);
  return { left, top: above >= topMargin ? above : Math.min(below, lowest), width };
}
