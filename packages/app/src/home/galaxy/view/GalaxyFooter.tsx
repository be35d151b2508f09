import { Minus, Plus, Scan, Settings2, Sparkle, Waypoints } from "lucide-react";
import { type ReactNode, type Ref, useRef, useState } from "react";
import { translate } from "../../../i18n/translate";
import { Button } from "../../../ui/Button";
import { Menu, MenuCheck, MenuItem, MenuLine } from "../../../ui/Menu";
import type { GalaxyAppearance } from "../placement/appearance";
import type { GalaxyInteraction } from "../placement/useGalaxyInteraction";
import { type GalaxyCameraControl, MIN_GALAXY_ZOOM, useMovingView } from "./useGalaxyCamera";

export interface GalaxyFooterProps {
  readonly camera: GalaxyCameraControl;
  readonly interaction: GalaxyInteraction;
  readonly isFocused: boolean;
  readonly isEmpty: boolean;
  readonly isManaging: boolean;
  readonly knowledgeShown: boolean;
  readonly appearance: GalaxyAppearance;
  readonly radialHint: boolean;
  readonly activityActions?: ReactNode;
  readonly settingsRef: Ref<HTMLButtonElement>;
  readonly knowledgeRef: Ref<HTMLButtonElement>;
  readonly onCenter: () => void;
  readonly onArrange: () => void;
  readonly onToggleAppearance: (option: "sizeByOpened" | "centerByOpened") => void;
  readonly onManage: () => void;
  readonly onToggleConcepts?: (() => void) | undefined;
}

const control = {
  "data-home-scene-role": "interactive",
  "data-home-scene-surface": "control",
  tone: "quiet",
} as const;

/** Zoom, layout and shared knowledge. */
export function GalaxyFooter(props: GalaxyFooterProps) {
  const { camera, interaction, isManaging } = props;
  return (
    <footer className="galaxy-footer">
      <fieldset
        className="galaxy-controls"
        aria-label={translate("home.galaxy.eyebrow")}
        data-home-scene-surface="control"
      >
        <ZoomControls camera={camera} />
        <Button
          {...control}
          icon
          data-testid="graph-fit"
          aria-label={translate("ws.galaxy.center")}
          tip={translate("ws.galaxy.center")}
          onClick={props.onCenter}
        >
          <Scan className="i" />
        </Button>
        <hr />
        {props.activityActions}
        <Button
          {...control}
          data-testid="galaxy-arrange"
          aria-label={translate("ws.galaxy.arrange")}
          tip={translate("ws.galaxy.arrangeHint")}
          disabled={props.isEmpty || isManaging || interaction.dragging}
          onClick={props.onArrange}
        >
          <Sparkle className="i" />
          <span className="galaxy-control-text">{translate("ws.galaxy.arrange")}</span>
        </Button>
        <LayoutSettings {...props} />
        {props.onToggleConcepts && (
          <>
            <hr />
            <Button
              {...control}
              ref={props.knowledgeRef}
              data-testid="home-nav-concepts"
              aria-label={translate("home.galaxy.knowledge")}
              tip={translate("home.conceptsHint")}
              pressed={props.knowledgeShown}
              onClick={props.onToggleConcepts}
            >
              <Waypoints className="i" />
              <span className="galaxy-control-text">{translate("home.galaxy.knowledge")}</span>
            </Button>
          </>
        )}
      </fieldset>
      <span className="galaxy-hint muted" data-home-scene-role="secondary" data-home-scene-surface="label">
        {translate(props.isFocused ? "home.galaxy.focusHint" : "home.galaxy.panHint")}
      </span>
    </footer>
  );
}

function ZoomControls({ camera }: Pick<GalaxyFooterProps, "camera">) {
  const zoom = useMovingView(camera, (view) => view.camera.zoom);
  return (
    <>
      <Button
        {...control}
        icon
        data-testid="graph-zoom-out"
        aria-label={translate("home.galaxy.zoomOut")}
        tip={translate("home.galaxy.zoomOut")}
        disabled={zoom <= MIN_GALAXY_ZOOM}
        onClick={() => camera.zoomBy(1 / 1.2)}
      >
        <Minus className="i" />
      </Button>
      <output
        aria-label={translate("home.galaxy.zoomLevel")}
        data-home-scene-role="secondary"
        data-home-scene-surface="label"
      >
        {Math.round(zoom * 100)}%
      </output>
      <Button
        {...control}
        icon
        data-testid="graph-zoom-in"
        aria-label={translate("home.galaxy.zoomIn")}
        tip={translate("home.galaxy.zoomIn")}
        disabled={zoom >= camera.maxZoom}
        onClick={() => camera.zoomBy(1.2)}
      >
        <Plus className="i" />
      </Button>
    </>
  );
}

function LayoutSettings(props: GalaxyFooterProps) {
  const { interaction, appearance, isManaging } = props;
  const triggerRef = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const label = translate("ws.galaxy.layout");
  const setTrigger = (element: HTMLButtonElement | null) => {
    triggerRef.current = element;
    if (typeof props.settingsRef === "function") props.settingsRef(element);
    else if (props.settingsRef) props.settingsRef.current = element;
  };
  const toggle = (option: "sizeByOpened" | "centerByOpened", text: string, title?: string) => (
    <MenuCheck checked={appearance[option]} title={title} onChange={() => props.onToggleAppearance(option)}>
      {text}
    </MenuCheck>
  );
  return (
    <>
      <Button
        ref={setTrigger}
        icon
        tone="quiet"
        data-testid="galaxy-layout-settings"
        data-home-scene-role="interactive"
        data-home-scene-surface="control"
        aria-label={label}
        tip={label}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        disabled={isManaging || interaction.dragging}
        onClick={() => setOpen(!isOpen)}
      >
        <Settings2 className="i" />
      </Button>
      {isOpen && (
        <Menu label={label} triggerRef={triggerRef} side="above" align="end" onClose={() => setOpen(false)}>
          {toggle("sizeByOpened", translate("ws.galaxy.sizeOpened"))}
          {toggle(
            "centerByOpened",
            translate("ws.galaxy.positionOpened"),
            props.radialHint ? translate("ws.galaxy.radialHint") : undefined,
          )}
          <MenuLine />
          <MenuItem data-testid="galaxy-placement-undo" disabled={!interaction.canUndo} onSelect={interaction.undo}>
            {interaction.undoLabel}
          </MenuItem>
          <MenuItem data-testid="galaxy-manage" onSelect={props.onManage}>
            {translate("home.galaxy.manage")}
          </MenuItem>
        </Menu>
      )}
    </>
  );
}
