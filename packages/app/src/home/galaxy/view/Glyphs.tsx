import { useEffect, useId, useRef, useState } from "react";
import { translate } from "../../../i18n/translate";
import { useLocale } from "../../../i18n/useLocale";
import { clusterBoundary, hashToUnit, planetFamilyFor } from "../engine/geometry";
import { type GalaxyCluster, type GalaxyLayout, isGroupCluster } from "../engine/model";
import { HALO_FAMILY_COUNT } from "../placement/appearance";
import { useGlyphEnvironment } from "./glyphEnvironment";
import "./Glyphs.css";

export type PlanetState = "idle" | "running" | "waiting" | "error";

const PLANET_FAMILIES = [
  { name: "coral", hue: 10, saturation: 77, light: 70 },
  { name: "periwinkle", hue: 243, saturation: 66, light: 77 },
  { name: "jade", hue: 153, saturation: 39, light: 65 },
  { name: "teal", hue: 192, saturation: 38, light: 58 },
] as const;

const HALO_PALETTE = [
  { name: "blue", colour: "#5B8DCC" },
  { name: "iris", colour: "#8A79BD" },
  { name: "teal", colour: "#4A9F98" },
  { name: "coral", colour: "#C98375" },
  { name: "amber", colour: "#AF9760" },
  { name: "sage", colour: "#729875" },
] as const;

const SIGNALS: Readonly<Record<Exclude<PlanetState, "idle">, string>> = {
  running: "#60a5fa",
  waiting: "#ffd447",
  error: "#ff4d4f",
};

// An ellipse of 50 by 14, turned by 28 degrees. Drawn turned, and without `opacity`: each transform and each group opacity
// is a surface of its own to the browser, and with some hundred planets it sorts those for longer than a frame lasts.
const FRONT_RING = "M 5.853 73.474 A 50 14 -28 0 0 94.147 26.526";
const WHOLE_RING = `${FRONT_RING} A 50 14 -28 0 0 5.853 73.474`;
const RING_BOX = "rotate(-28 50 50) translate(0 50) scale(100 14)";
const ORBIT_ARC = "M 60.094 12.329 A 39 39 0 0 1 89 50";

export interface PlanetGlyphProps {
  readonly projectID: string;
  readonly busy: boolean;
  readonly paused?: boolean | undefined;
  readonly state?: PlanetState | undefined;
  readonly familyIndex?: number | undefined;
}

/** Whether the picture can be seen inside the galaxy's window. */
function useOnCanvas() {
  const ref = useRef<HTMLSpanElement>(null);
  const [isVisible, setVisible] = useState(false);
  useEffect(() => {
    const element = ref.current;
    if (!element) return;
    const root = element.closest('[data-testid="graph-canvas"]');
    const sights = new IntersectionObserver((entries) => setVisible(entries.at(-1)?.isIntersecting === true), { root });
    sights.observe(element);
    return () => sights.disconnect();
  }, []);
  return { ref, isVisible };
}

/** A small planet with a ring. While its project works or waits, a comet circles it. */
export function PlanetGlyph({ projectID, busy, paused = false, state: given, familyIndex }: PlanetGlyphProps) {
  useLocale();
  const { luminance, hidden, focused, reduced } = useGlyphEnvironment();
  const { ref, isVisible } = useOnCanvas();
  const id = `galaxy-glyph-${useId().replace(/[^\w-]/g, "")}`;
  const state = given ?? (busy ? "running" : "idle");
  const family =
    PLANET_FAMILIES[familyIndex ?? -1] ?? PLANET_FAMILIES[planetFamilyFor(projectID)] ?? PLANET_FAMILIES[0];
  const isPaused = paused || hidden || !focused || reduced || !isVisible;
  const status = translate(`ws.planet.${state}`);
  const label = state !== "idle" && isPaused ? translate("ws.planet.paused", { status }) : status;
  const dark = 1 - Math.sqrt(luminance);
  const { hue, saturation, light } = family;
  const colour = (lightness: number, strength: number = saturation) => `hsl(${hue} ${strength}% ${lightness}%)`;
  return (
    <span
      ref={ref}
      role="img"
      className="galaxy-planet galaxy-glyph"
      aria-label={label}
      title={label}
      data-family={family.name}
      data-state={state}
      data-paused={isPaused}
      data-background-luminance={luminance.toFixed(4)}
      style={{ "--galaxy-signal-edge-opacity": 0.2 + 0.7 * Math.sqrt(luminance) }}
    >
      <svg viewBox="0 0 100 100" aria-hidden="true">
        <defs>
          <radialGradient id={`${id}-body`} cx="29%" cy="24%" r="95%">
            <stop stopColor={colour(light + 4 + 2 * dark)} />
            <stop offset=".48" stopColor={colour(light + 2 * dark)} />
            <stop offset="1" stopColor={colour(light - 16 + 4 * dark, saturation - 6)} />
          </radialGradient>
          <linearGradient
            id={`${id}-ring`}
            gradientUnits="userSpaceOnUse"
            gradientTransform={RING_BOX}
            x1="0"
            y1="0"
            x2="1"
            y2="1"
          >
            <stop stopColor={colour(84 - 8 * dark, saturation - 10)} />
            <stop offset=".5" stopColor={colour(94 - 9 * dark, saturation - 15)} />
            <stop offset="1" stopColor={colour(48 + 18 * dark)} />
          </linearGradient>
        </defs>
        <path d={WHOLE_RING} fill="none" stroke={colour(72 - 5 * dark)} strokeWidth="1.5" strokeOpacity=".75" />
        <circle className="galaxy-planet-core" cx="50" cy="50" r="32" fill={`url(#${id}-body)`} />
        <path d={FRONT_RING} fill="none" stroke={`url(#${id}-ring)`} strokeWidth="1.65" />
      </svg>
      {state !== "idle" && <Comet id={`${id}-signal`} colour={SIGNALS[state]} />}
    </span>
  );
}

function Comet({ id, colour }: { readonly id: string; readonly colour: string }) {
  return (
    <svg
      className="galaxy-glyph-orbit"
      data-testid="galaxy-glyph-orbit"
      data-orbit-radius="39"
      viewBox="0 0 100 100"
      aria-hidden="true"
    >
      <defs>
        <linearGradient id={id} gradientUnits="userSpaceOnUse" x1="60.094" y1="12.329" x2="89" y2="50">
          <stop stopColor={colour} stopOpacity="0" />
          <stop offset=".3" stopColor={colour} stopOpacity=".16" />
          <stop offset=".7" stopColor={colour} stopOpacity=".65" />
          <stop offset="1" stopColor={colour} />
        </linearGradient>
      </defs>
      <path className="galaxy-glyph-comet-glow" d={ORBIT_ARC} stroke={`url(#${id})`} />
      <path className="galaxy-glyph-orbit-trail" d={ORBIT_ARC} stroke={`url(#${id})`} />
      <circle cx="89" cy="50" r="4.8" fill={colour} fillOpacity=".35" />
      <circle className="galaxy-comet" data-testid="galaxy-comet" cx="89" cy="50" r="3" fill={colour} />
    </svg>
  );
}

export function ClassicPlanetGlyph({ busy }: Pick<PlanetGlyphProps, "busy">) {
  return (
    <span className="galaxy-planet galaxy-classic-glyph" aria-hidden="true">
      <span className="galaxy-planet-core" />
      <span className="galaxy-planet-ring" />
      {busy && <span className="galaxy-satellite" />}
    </span>
  );
}

const placeOf = (cluster: GalaxyCluster) => {
  const { cx, cy, tilt } = clusterBoundary(cluster);
  return `translate(${cluster.x + cx} ${cluster.y + cy}) rotate(${tilt})`;
};

export interface GroupHaloBandsProps {
  readonly layout: GalaxyLayout;
  readonly paletteIndices?: ReadonlyMap<string, number>;
}

/** The soft light and the rings behind each group. */
export function GroupHaloBands({ layout, paletteIndices }: GroupHaloBandsProps) {
  const id = useId().replace(/[^\w-]/g, "");
  return layout.clusters.filter(isGroupCluster).map((cluster, index) => {
    const family = paletteIndices?.get(cluster.id) ?? Math.floor(hashToUnit(`halo:${cluster.id}`) * HALO_FAMILY_COUNT);
    const { name, colour } = HALO_PALETTE[family % HALO_PALETTE.length] ?? HALO_PALETTE[0];
    const { rx, ry } = clusterBoundary(cluster);
    const rings = cluster.projectIds.length >= 12 ? 4 : 3;
    const gradient = `galaxy-halo-${id}-${index}`;
    return (
      <g
        key={cluster.id}
        className="galaxy-group-orbit"
        data-testid="galaxy-group-orbit"
        data-group-id={cluster.id}
        data-halo-palette={name}
        style={{ "--galaxy-group-color": colour }}
      >
        <title>{cluster.label}</title>
        <defs>
          <radialGradient id={gradient}>
            <stop stopColor={colour} stopOpacity=".15" />
            <stop offset=".55" stopColor={colour} stopOpacity=".10" />
            <stop offset=".78" stopColor={colour} stopOpacity=".055" />
            <stop offset="1" stopColor={colour} stopOpacity="0" />
          </radialGradient>
        </defs>
        <g transform={placeOf(cluster)}>
          <ellipse data-testid="galaxy-group-halo" rx={rx + 8} ry={ry + 8} fill={`url(#${gradient})`} />
          {Array.from({ length: rings }, (_, ring) => {
            const isDashed = (rings - 1 - ring) % 2 === 0;
            return (
              <ellipse
                // biome-ignore lint/suspicious/noArrayIndexKey: rings are told apart by their place alone
                key={ring}
                className="galaxy-background-ellipse"
                data-testid="galaxy-background-ellipse"
                data-dashed={isDashed}
                strokeDasharray={isDashed ? "3 7" : undefined}
                rx={(rx * (ring + 1)) / rings}
                ry={(ry * (ring + 1)) / rings}
              />
            );
          })}
        </g>
      </g>
    );
  });
}

/** Rims by which groups can be taken hold of. */
export function GroupHitRegions({ layout }: Pick<GroupHaloBandsProps, "layout">) {
  return (
    <g className="galaxy-group-hit-regions">
      {layout.clusters.filter(isGroupCluster).map((cluster) => {
        const { rx, ry } = clusterBoundary(cluster);
        return (
          <ellipse
            key={cluster.id}
            data-free-group={cluster.id}
            data-group-id={cluster.id}
            rx={rx}
            ry={ry}
            transform={placeOf(cluster)}
          />
        );
      })}
    </g>
  );
}
