import { Plus } from "lucide-react";
import type { ReactNode } from "react";
import { translate } from "../../../i18n/translate";
import { BrandMark } from "../../../ui/brand/BrandMark";
import { Wordmark } from "../../../ui/brand/Wordmark";
import type { GalaxyHub, GalaxyLayout, GalaxyNode, Point } from "../engine/model";
import type { GalaxyViewState } from "../placement/dragging";
import { type GalaxyCameraControl, useMovingView } from "./useGalaxyCamera";

/** Where a layout point is seen. On whole pixels of the screen: between them text would be blurred. */
function placeOnScreen({ offsetX, offsetY, scale }: GalaxyViewState, { x, y }: Point, from = { left: 0, top: 0 }) {
  const snap = (length: number) => Math.round(length * devicePixelRatio) / devicePixelRatio;
  return `${snap(from.left + offsetX + x * scale)}px ${snap(from.top + offsetY + y * scale)}px`;
}

interface MovingProps {
  readonly camera: GalaxyCameraControl;
  /** The page wasn't measured yet. */
  readonly isHidden: boolean;
}

interface MovingWorldProps extends MovingProps {
  readonly layout: GalaxyLayout;
  readonly children: ReactNode;
}

/** All that is drawn in layout units. */
export function MovingWorld({ camera, isHidden, layout, children }: MovingWorldProps) {
  const translate = useMovingView(camera, (view) => placeOnScreen(view, { x: 0, y: 0 }));
  const scale = useMovingView(camera, (view) => view.scale);
  const { width, height } = layout;
  return (
    <div
      className="galaxy-world"
      data-testid="galaxy-world"
      style={{ width, height, translate, scale, visibility: isHidden ? "hidden" : undefined }}
    >
      {children}
    </div>
  );
}

interface HubProps extends MovingProps {
  readonly hub: GalaxyHub;
  /** The viewport's corner in the view. */
  readonly offset: { readonly left: number; readonly top: number };
  readonly isEmpty: boolean;
  readonly isBusy: boolean;
  readonly isPaused: boolean;
  readonly onOpen: () => void;
}

/** The brand in the middle of everything. It keeps its size. */
export function Hub({ camera, hub, offset, isEmpty, isHidden, isBusy, isPaused, onOpen }: HubProps) {
  const place = useMovingView(camera, (view) => placeOnScreen(view, hub, offset));
  const label = translate(isEmpty ? "home.galaxy.start" : "home.navRecent");
  return (
    <button
      type="button"
      className="hub"
      data-testid="hub-scratch-open"
      aria-label={label}
      data-home-scene-role="focus"
      style={{ translate: place, visibility: isHidden ? "hidden" : undefined }}
      onClick={onOpen}
      onFocus={({ target }) => target.matches(":focus-visible") && camera.reveal(hub.x, hub.y, 230, 300)}
    >
      <BrandMark size={96} busy={isBusy} paused={isPaused} />
      <span data-home-scene-role="primary" data-home-scene-surface="label">
        <Wordmark />
      </span>
      <span className="muted" data-home-scene-role="secondary" data-home-scene-surface="label">
        {translate("home.galaxy.hubSubtitle")}
      </span>
      <small data-home-scene-role="interactive" data-home-scene-surface="label">
        {isEmpty && <Plus className="i i-s" />}
        {label}
      </small>
    </button>
  );
}

interface StarterHintProps extends Pick<HubProps, "camera" | "hub" | "offset"> {
  readonly starter: GalaxyNode;
}

/** Says beside the starter planet what it is for. */
export function StarterHint({ camera, hub, offset, starter }: StarterHintProps) {
  const left = useMovingView(camera, ({ offsetX, scale }) => offset.left + offsetX + starter.x * scale);
  const top = useMovingView(camera, ({ offsetY, scale }) => offset.top + offsetY + starter.y * scale);
  return (
    <div
      className="galaxy-empty-hint"
      data-below={Math.abs(starter.x - hub.x) > Math.abs(starter.y - hub.y) || undefined}
      style={{ left: `max(150px, ${left}px)`, top }}
    >
      <strong data-home-scene-role="primary" data-home-scene-surface="label">
        {translate("home.galaxy.empty")}
      </strong>
      <p data-home-scene-role="secondary" data-home-scene-surface="label">
        {translate("home.galaxy.starterHint")}
      </p>
    </div>
  );
}
