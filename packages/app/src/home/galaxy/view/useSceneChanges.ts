import { type RefObject, useEffect, useRef } from "react";
import { type MessageDescriptor, makeMessageDescriptor, translate } from "../../../i18n/translate";
import { loadSettings, onSettingsChange } from "../../../state/settings";
import { useLatest } from "../../../ui/hooks";
import { sendPageEvent } from "../../../util/pageEvents";
import type { GalaxyCamera, GalaxyStyle } from "../engine/model";
import { restoreGalaxyStyle } from "../placement/store";
import type { GalaxyScene } from "./useGalaxyScene";

export const readGalaxyStyle = (): GalaxyStyle => loadSettings().galaxyStyle ?? "custom";

export interface SceneChangeOptions {
  readonly rootRef: RefObject<HTMLElement | null>;
  readonly viewportRef: RefObject<HTMLElement | null>;
  readonly shown: GalaxyScene;
  readonly style: GalaxyStyle;
  readonly setStyle: (style: GalaxyStyle) => void;
  readonly focusClusterId: string | undefined;
  readonly setFocusClusterId: (id: string | undefined) => void;
  readonly isManaging: boolean;
  readonly setMessage: (message: string | MessageDescriptor) => void;
  readonly clearHover: () => void;
  /** Ends whatever is going on in the scene. */
  readonly stopAll: () => void;
}

/** The ways from one scene to another: a cluster alone and back, and another style. Each scene's view is saved first. */
export function useSceneChanges(options: SceneChangeOptions) {
  const { rootRef, viewportRef, shown, style, focusClusterId, setFocusClusterId, setMessage, clearHover } = options;
  const { camera, displayed, saveView } = shown;
  /** How the overview was left. */
  const overview = useRef<{ readonly camera?: GalaxyCamera | undefined; readonly sent?: GalaxyCamera | undefined }>({});

  const focusSoon = (find: () => HTMLElement | null | undefined) => {
    camera.suppressReveal.current = true;
    requestAnimationFrame(() => {
      find()?.focus({ preventScroll: true });
      camera.suppressReveal.current = false;
    });
  };
  const go = (to: string | undefined): boolean => {
    const saved = saveView();
    if (!saved.ok) {
      setMessage(saved.reason || "视角未能保存");
      return false;
    }
    setFocusClusterId(to);
    clearHover();
    return true;
  };
  const openCluster = (id: string) => {
    if (!go(id)) return;
    overview.current = { camera: camera.override(), sent: camera.sentTo.camera };
    camera.setCamera(undefined);
    focusSoon(() => rootRef.current?.querySelector<HTMLElement>('[data-testid="galaxy-overview"]'));
  };
  const returnToOverview = () => {
    if (!go(undefined)) return;
    camera.returnTo(overview.current.camera, overview.current.sent);
    if (options.isManaging || focusClusterId === undefined) return;
    const selector = `[data-testid="galaxy-cluster-open"][data-cluster="${CSS.escape(focusClusterId)}"]`;
    focusSoon(() => rootRef.current?.querySelector<HTMLElement>(selector) ?? viewportRef.current);
  };

  const focused = focusClusterId === undefined ? undefined : displayed.clusters.find(({ id }) => id === focusClusterId);
  const latestReturn = useLatest(returnToOverview);
  const isFocusLost = focusClusterId !== undefined && !focused;
  useEffect(() => {
    if (isFocusLost) latestReturn.current();
  }, [isFocusLost, latestReturn]);

  const switchStyle = useLatest(() => {
    const next = readGalaxyStyle();
    if (next === style) return;
    options.stopAll();
    const saved = saveView();
    if (saved.ok) {
      setMessage("");
    } else {
      const reason = saved.reason || translate("shell.viewSaveFailed");
      const isRestored = restoreGalaxyStyle(next, style).ok;
      setMessage(makeMessageDescriptor(isRestored ? "shell.viewNotSwitched" : "shell.viewRestoreFailed", { reason }));
      if (isRestored) return sendPageEvent("ostrel:settings-changed");
    }
    overview.current = {};
    camera.setCamera(undefined);
    clearHover();
    options.setStyle(readGalaxyStyle());
  });
  useEffect(() => {
    switchStyle.current();
    return onSettingsChange(() => switchStyle.current());
  }, [switchStyle]);

  return { focused, openCluster, returnToOverview };
}
