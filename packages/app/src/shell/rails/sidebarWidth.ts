import { asPlainRecord } from "@ostrel/protocol/records";
import { useEffect, useState } from "react";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import { onStorageChange, pageStorage } from "../../util/storage";

const MIN_WIDTH = 200;
const MAX_WIDTH = 360;
const CONVERSATION_WIDTH = 480;
/** The gap between sheets and the window's edge. */
const COLUMN_RESERVE = 4;
const NARROW_VIEWPORT = 1100;
const UNKNOWN_VIEWPORT = NARROW_VIEWPORT + 1;

/** The conversation list of a project, or the navigation of the home view. */
export type SidebarScope = "project" | "home";

const STORAGE_KEYS: Readonly<Record<SidebarScope, string>> = {
  project: "ostrel.rail.width.v1",
  home: "ostrel.home-navigation.width.v1",
};

export interface SidebarOptions {
  readonly scope: SidebarScope;
  readonly open: boolean;
  readonly viewportWidth: number | undefined;
  readonly platform: string | undefined;
}

/** On macOS the rail is as wide as the window's own buttons. */
export const railWidthFor = (platform: string | undefined): number => (platform === "darwin" ? 60 : 52);

const clamp = (width: number, min: number, max: number) => Math.max(min, Math.min(max, width));

export function sidebarWidthBounds(
  viewportWidth = UNKNOWN_VIEWPORT,
  scope: SidebarScope = "project",
  platform?: string,
): { readonly min: number; readonly max: number } {
  const room = Math.max(0, viewportWidth) - COLUMN_RESERVE - CONVERSATION_WIDTH;
  if (scope === "home") return { min: MIN_WIDTH, max: clamp(room, MIN_WIDTH, MAX_WIDTH) };
  const max = clamp(room - railWidthFor(platform), 0, MAX_WIDTH);
  return { min: Math.min(MIN_WIDTH, max), max };
}

export function defaultSidebarWidth(viewportWidth = UNKNOWN_VIEWPORT, scope?: SidebarScope, platform?: string): number {
  const { min, max } = sidebarWidthBounds(viewportWidth, scope, platform);
  return clamp(viewportWidth <= NARROW_VIEWPORT ? 208 : 224, min, max);
}

function readSidebarWidth(key: string): number | undefined {
  const record = asPlainRecord(readStoredJson(key));
  const width = record?.["version"] === 1 ? record["width"] : undefined;
  return typeof width === "number" && width >= MIN_WIDTH && width <= MAX_WIDTH ? width : undefined;
}

/** The width of a column that the user drags. All windows share it; a drag shows in its own window first. */
export function useSidebarWidth({ scope, open, viewportWidth, platform }: SidebarOptions) {
  const key = STORAGE_KEYS[scope];
  const [chosen, setChosen] = useState(() => readSidebarWidth(key));
  const [dragged, setDragged] = useState<number>();
  useEffect(
    () =>
      onStorageChange((changed) => {
        if (changed === null || changed === key) setChosen(readSidebarWidth(key));
      }),
    [key],
  );
  const bounds = sidebarWidthBounds(viewportWidth, scope, platform);
  const wanted = dragged ?? chosen ?? defaultSidebarWidth(viewportWidth, scope, platform);
  const expandedWidth = clamp(wanted, bounds.min, bounds.max);
  return {
    bounds,
    expandedWidth,
    /** 0 while the column is closed. */
    width: open ? expandedWidth : 0,
    resizing: dragged !== undefined,
    onChange(width: number, isDone: boolean) {
      setDragged(isDone ? undefined : width);
      if (!isDone) return;
      const next = clamp(width, MIN_WIDTH, MAX_WIDTH);
      setChosen(next);
      writeStoredJson(key, { version: 1, width: next });
    },
    onCancel: () => setDragged(undefined),
    onReset() {
      setChosen(undefined);
      pageStorage.remove(key);
    },
  };
}

export type SidebarWidth = ReturnType<typeof useSidebarWidth>;
