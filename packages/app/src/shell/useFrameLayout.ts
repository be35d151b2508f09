import { useCallback, useEffect, useState } from "react";
import { useStoreValue } from "../ui/hooks";
import { isTextField } from "../ui/writers";
import { localPageStorage } from "../util/storage";
import type { ShellPage } from "./navigation/shellPage";
import { railWidthFor, useSidebarWidth } from "./rails/sidebarWidth";
import { readHomeNavigationOpen, readPlatform, writeHomeNavigationOpen } from "./rails/windowChrome";

/** The gaps beside the conversation. */
const FRAME_RESERVE = 4;
const RESIZE_SETTLED_MS = 250;
const UNKNOWN_VIEWPORT = 1440;

/** The window's width, at most once for each frame, and whether it is being changed now. */
function useViewport(): { readonly width: number; readonly resizing: boolean } {
  const [width, setWidth] = useState(() => window.innerWidth || UNKNOWN_VIEWPORT);
  const [resizing, setResizing] = useState(false);
  useEffect(() => {
    let frame = 0;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const onResize = () => {
      setResizing(true);
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => setWidth(window.innerWidth));
      clearTimeout(timer);
      timer = setTimeout(() => setResizing(false), RESIZE_SETTLED_MS);
    };
    window.addEventListener("resize", onResize);
    return () => {
      window.removeEventListener("resize", onResize);
      cancelAnimationFrame(frame);
      clearTimeout(timer);
    };
  }, []);
  return { width, resizing };
}

/** The columns on the left, and the room that they leave. */
export function useFrameLayout(page: ShellPage, isHome: boolean) {
  const { leftOpen } = useStoreValue(page.frame);
  const [isHomeNavOpen, setHomeNavOpen] = useState(() => readHomeNavigationOpen(localPageStorage()));
  const [isRightResizing, setRightResizing] = useState(false);
  const viewport = useViewport();
  const platform = readPlatform();
  const place = { viewportWidth: viewport.width, platform };
  const sidebar = useSidebarWidth({ ...place, scope: "project", open: !isHome && leftOpen });
  const homeNav = useSidebarWidth({ ...place, scope: "home", open: isHome && isHomeNavOpen });
  const column = isHome ? homeNav : sidebar;
  const railWidth = railWidthFor(platform);
  const leftWidth = isHome ? homeNav.width || railWidth : railWidth + sidebar.width;

  const toggleLeft = useCallback(() => {
    const { activeElement } = document;
    // The focus would be lost with the column that closes.
    if (isHome ? !isTextField(activeElement) : activeElement?.closest('#ostrel-sidebar,[data-testid="session-new"]')) {
      document
        .querySelector<HTMLElement>('[data-testid="session-navigation-collapse"]')
        ?.focus({ preventScroll: true });
    }
    if (!isHome) return page.patchFrame({ leftOpen: !page.frame.getSnapshot().leftOpen });
    setHomeNavOpen((open) => !open);
  }, [isHome, page]);

  const [isStoredOpen] = useState({ current: isHomeNavOpen });
  useEffect(() => {
    if (isStoredOpen.current !== isHomeNavOpen) writeHomeNavigationOpen(localPageStorage(), isHomeNavOpen);
    isStoredOpen.current = isHomeNavOpen;
  }, [isStoredOpen, isHomeNavOpen]);

  const resizing = column.resizing ? "left" : isRightResizing ? "right" : viewport.resizing ? "viewport" : undefined;
  return {
    platform,
    column,
    /** The sidebar, or on the home view its navigation. */
    isLeftOpen: isHome ? isHomeNavOpen : leftOpen,
    toggleLeft,
    railWidth,
    leftWidth,
    viewportWidth: viewport.width,
    available: Math.max(0, viewport.width - FRAME_RESERVE - leftWidth),
    resizing,
    setRightResizing,
  };
}

export type FrameLayout = ReturnType<typeof useFrameLayout>;
