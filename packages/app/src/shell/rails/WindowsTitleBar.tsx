import { Menu as MenuIcon } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { loadSettings } from "../../state/settings";
import { Button } from "../../ui/Button";
import { isComposingKey, useDismissibleLayer } from "../../ui/layers";
import { leadFocus } from "../../ui/writers";
import { getDesktopBridge } from "../../util/bridge";
import { onPageEvent } from "../../util/pageEvents";
import { SessionNavigationActions, type SessionNavigationActionsProps } from "./SessionNavigationActions";
import "./WindowsTitleBar.css";
import { pageColorScheme } from "../../util/themes";

const MENUS = [
  { id: "file", label: "ws.menu.file" },
  { id: "edit", label: "ws.menu.edit" },
  { id: "view", label: "ws.menu.view" },
  { id: "help", label: "ws.menu.help" },
] as const;

export interface WindowsTitleBarProps {
  readonly navigation?: SessionNavigationActionsProps | undefined;
  readonly home?: boolean;
}

/** Follows the window into and out of full screen. */
function useFullScreen(): boolean {
  const [isFullScreen, setFullScreen] = useState(false);
  useEffect(() => {
    const bridge = getDesktopBridge();
    if (!bridge?.getWindowState) return;
    let isMounted = true;
    const root = document.documentElement;
    const apply = ({ fullscreen }: { readonly fullscreen: boolean }) => {
      if (!isMounted) return;
      setFullScreen(fullscreen);
      if (fullscreen) root.dataset["ostrelFullscreen"] = "true";
      else delete root.dataset["ostrelFullscreen"];
    };
    bridge.getWindowState().then(apply, () => {}); // the window's next change tells its state, too
    const stop = bridge.onWindowState?.(apply);
    return () => {
      isMounted = false;
      stop?.();
      delete root.dataset["ostrelFullscreen"];
    };
  }, []);
  return isFullScreen;
}

/** The host draws the window's buttons in the theme's colours. */
function useTitlebarTheme(): void {
  useEffect(() => {
    const { setTitlebarTheme, setTitlebarThemeSource } = getDesktopBridge() ?? {};
    if (!setTitlebarTheme) return;
    const send = () => {
      const applied = pageColorScheme();
      const source = loadSettings().theme === "system" ? "system" : applied;
      const sending = setTitlebarThemeSource ? setTitlebarThemeSource(source) : setTitlebarTheme(applied);
      sending.catch(() => {}); // the buttons then keep their colours
    };
    send();
    const attribute = new MutationObserver(send);
    attribute.observe(document.documentElement, { attributeFilter: ["data-theme"] });
    const stops = [onPageEvent("ostrel:theme-resolved", send), onPageEvent("ostrel:settings-changed", send)];
    return () => {
      attribute.disconnect();
      for (const stop of stops) stop();
    };
  }, []);
}

/** The window's upper edge on Windows: the application's menus and room to drag the window. */
export function WindowsTitleBar({ navigation, home = false }: WindowsTitleBarProps) {
  useLocale();
  const bridge = getDesktopBridge();
  const button = useRef<HTMLButtonElement>(null);
  const row = useRef<HTMLDivElement>(null);
  const isAsking = useRef(false);
  const [isRowOpen, setRowOpen] = useState(false);
  const [isHostMenuOpen, setHostMenuOpen] = useState(false);
  const isFullScreen = useFullScreen();
  useTitlebarTheme();
  useDismissibleLayer({ open: isRowOpen, layerRef: row, triggerRef: button, onDismiss: () => setRowOpen(false) });

  useEffect(() => {
    if (isRowOpen) leadFocus(row.current?.querySelector("button"));
  }, [isRowOpen]);

  // The open row of menus closes when the user goes between home and work.
  useEffect(() => {
    if (row.current?.contains(document.activeElement)) button.current?.focus();
    setRowOpen(false);
  }, [home]);

  if (!bridge?.showAppMenu) return null;

  const openMenu = async () => {
    const { showAppMenuCascade } = bridge;
    if (!showAppMenuCascade) return setRowOpen(!isRowOpen);
    const box = button.current?.getBoundingClientRect();
    if (isAsking.current || !box) return;
    isAsking.current = true;
    setHostMenuOpen(true);
    try {
      await showAppMenuCascade({ x: Math.round(box.left), y: Math.round(box.bottom) });
    } catch {
      // The menu is closed either way.
    }
    isAsking.current = false;
    setHostMenuOpen(false);
    leadFocus(button.current);
  };

  const onRowKey = (event: KeyboardEvent<HTMLElement>) => {
    if (event.defaultPrevented || isComposingKey(event.nativeEvent)) return;
    const items = [...event.currentTarget.querySelectorAll("button")];
    const current = items.findIndex((item) => item.matches(":focus"));
    const steps: Readonly<Record<string, number>> = {
      ArrowLeft: current - 1,
      ArrowUp: current - 1,
      ArrowRight: current + 1,
      ArrowDown: current + 1,
      Home: 0,
      End: items.length - 1,
    };
    if (event.key === "Escape") {
      event.preventDefault();
      setRowOpen(false);
      button.current?.focus();
    } else if (Object.hasOwn(steps, event.key)) {
      event.preventDefault();
      items.at((steps[event.key] ?? 0) % items.length)?.focus();
    }
  };

  return (
    <div
      className="windows-titlebar"
      role="toolbar"
      aria-label={translate("ws.menu.window")}
      data-testid="windows-titlebar"
      data-fullscreen={isFullScreen}
      data-home-collapsed={(home && navigation?.collapsed) || undefined}
    >
      <Button
        ref={button}
        tone="quiet"
        icon
        aria-label={translate("ws.menu.app")}
        aria-haspopup="menu"
        aria-expanded={isRowOpen || isHostMenuOpen}
        onClick={openMenu}
      >
        <MenuIcon className="i" />
      </Button>
      {navigation && <SessionNavigationActions {...navigation} />}
      <div
        ref={row}
        role="menu"
        tabIndex={-1}
        className="windows-menu-row"
        aria-label={translate("ws.menu.app")}
        hidden={!isRowOpen}
        onKeyDown={onRowKey}
      >
        {MENUS.map(({ id, label }) => (
          <button
            key={id}
            type="button"
            role="menuitem"
            className="btn quiet"
            data-testid={`windows-menu-${id}`}
            onClick={() => {
              setRowOpen(false);
              bridge.showAppMenu?.(id).catch(() => {}); // nothing opens, and the user presses again
            }}
          >
            {translate(label)}
          </button>
        ))}
      </div>
      <div className="desktop-drag" />
    </div>
  );
}
