import { memo, useId, useLayoutEffect, useRef } from "react";
import "./brand.css";
import markGlyph from "./mark-glyph.svg";
import markStar from "./mark-star.svg";
import { createOrbitAnimationController, type OrbitAnimationController } from "./orbitController";
import { ORBIT_PERIOD_MS, SHEEN_GRADIENT_STOPS, SHEEN_TIMING } from "./orbitMotion";
import ringMaterial from "./ring-material.svg";
import { BRAND_MARK_VIEW_BOX, type GradientStop, IDENTITY_POSE } from "./ringGeometry";
import { RING_PICTURE } from "./ringPicture";
import { planeMatrixForPose } from "./ringPose";

export interface BrandMarkProps {
  size: number;
  /** Turns the ring around the star: the busy sign of a whole view. */
  busy?: boolean | undefined;
  /** Freezes the frame that is shown. */
  paused?: boolean | undefined;
  /** Plays the arrival once. */
  intro?: boolean | undefined;
  className?: string | undefined;
  /** Its accessible name; without it the mark is hidden from screen readers. */
  title?: string | undefined;
}

type Side = "far" | "near";

const { center, basis, palette, paths, starTexture } = RING_PICTURE;
const [viewX = 0, viewY = 0, viewWidth = 0, viewHeight = 0] = BRAND_MARK_VIEW_BOX.split(" ").map(Number);
const VIEW_RECT = { x: viewX, y: viewY, width: viewWidth, height: viewHeight };
const SQUARE = { x: 0, y: 0, width: 1024, height: 1024 };
const REST_MATRIX = `matrix(${planeMatrixForPose(IDENTITY_POSE).join(" ")})`;
const WIDTH_PROBES = JSON.stringify(paths.widthProbes);

function GradientStops({ stops }: { stops: readonly GradientStop[] }) {
  return stops.map(({ offset, color, opacity }) => (
    <stop key={offset} offset={offset} stopColor={color} stopOpacity={opacity} />
  ));
}

function DepthMask({ id, side }: { id: string; side: Side }) {
  const [ground, clip] = side === "far" ? ["#fff", "#000"] : ["#000", "#fff"];
  return (
    <mask id={id} {...SQUARE} maskUnits="userSpaceOnUse" style={{ maskType: "luminance" }} colorInterpolation="sRGB">
      <rect {...SQUARE} fill={ground} />
      <path d={paths.nearClip} fill={clip} data-orbit-depth-clip={side} />
    </mask>
  );
}

function RingLayers({ id, side }: { id: string; side: Side }) {
  return (
    <g clipPath={`url(#${id}-opening)`} data-orbit-moving-ring={side} data-orbit-base="continuous">
      <path d={paths.sidewall} fill={`url(#${id}-sidewall)`} data-orbit-layer={`${side}-sidewall`} />
      <g clipPath={`url(#${id}-face)`} data-orbit-layer={`${side}-face`}>
        <image {...SQUARE} href={ringMaterial} preserveAspectRatio="none" data-orbit-material-image="" />
      </g>
      <path d={paths.edge} fill={`url(#${id}-edge)`} data-orbit-layer={`${side}-edge`} />
      <g opacity="0" style={{ display: "none" }} data-orbit-sheen={side}>
        <path d={paths.face} fill={`url(#${id}-sheen)`} data-orbit-sheen-face="" />
      </g>
    </g>
  );
}

/** Drawn once: from then on the controller moves its parts. */
const Artwork = memo(function Artwork({ id }: { id: string }) {
  return (
    <>
      <defs>
        <linearGradient
          id={`${id}-sheen`}
          gradientUnits="userSpaceOnUse"
          x1={-SHEEN_TIMING.halfWidth}
          y1={0}
          x2={SHEEN_TIMING.halfWidth}
          y2={0}
          gradientTransform="translate(-512 512) rotate(17)"
          data-orbit-sheen-gradient=""
        >
          <GradientStops stops={SHEEN_GRADIENT_STOPS} />
        </linearGradient>
        <linearGradient id={`${id}-sidewall`} gradientUnits="userSpaceOnUse" {...palette.sidewallAttrs}>
          <GradientStops stops={palette.sidewall} />
        </linearGradient>
        <linearGradient id={`${id}-edge`} gradientUnits="userSpaceOnUse" {...palette.edgeAttrs}>
          <GradientStops stops={palette.edge} />
        </linearGradient>
        <clipPath id={`${id}-face`}>
          <path d={paths.face} data-orbit-face-shape="" />
        </clipPath>
        <clipPath id={`${id}-opening`}>
          <path d={paths.opening} transform={REST_MATRIX} data-orbit-plane="opening" data-orbit-opening-path="" />
        </clipPath>
        <DepthMask id={`${id}-far`} side="far" />
        <DepthMask id={`${id}-near`} side="near" />
      </defs>
      <g data-orbit-composition="">
        <image {...VIEW_RECT} href={markGlyph} preserveAspectRatio="xMidYMid meet" data-orbit-master="" />
        <g className="brand-mark-live" style={{ display: "none" }} data-orbit-live="">
          <g style={{ isolation: "isolate" }} data-orbit-depth-composition="premultiplied">
            <g mask={`url(#${id}-far)`} data-orbit-depth-scene="far">
              <RingLayers id={id} side="far" />
              <image {...VIEW_RECT} {...starTexture} href={markStar} data-orbit-star="" />
            </g>
            <g mask={`url(#${id}-near)`} style={{ mixBlendMode: "plus-lighter" }} data-orbit-depth-scene="near">
              <image {...VIEW_RECT} {...starTexture} href={markStar} data-orbit-star-counterpart="" />
              <RingLayers id={id} side="near" />
            </g>
          </g>
        </g>
      </g>
    </>
  );
});

/** The logo: a star in an open ring. While busy, the ring's visible part travels around the star. */
export function BrandMark({ size, busy = false, paused = false, intro = false, className, title }: BrandMarkProps) {
  const rootRef = useRef<HTMLSpanElement>(null);
  const controllerRef = useRef<OrbitAnimationController>(undefined);
  const id = `brand-orbit-${useId().replace(/[^\w-]/g, "")}`;

  useLayoutEffect(() => {
    const root = rootRef.current;
    if (!root) return;
    const controller = createOrbitAnimationController(root);
    controllerRef.current = controller;
    return () => controller.dispose();
  }, []);
  useLayoutEffect(() => {
    controllerRef.current?.setPaused(paused);
    controllerRef.current?.setActive(busy);
  }, [busy, paused]);

  return (
    <span
      ref={rootRef}
      className={["brand-mark", intro && "brand-mark-intro", className].filter(Boolean).join(" ")}
      style={{ width: size, height: size }}
      data-orbit-state="idle"
      data-orbit-busy={busy}
      data-orbit-carrier-center={center.join(" ")}
      data-orbit-carrier-basis={basis.join(" ")}
      data-orbit-carrier-period={ORBIT_PERIOD_MS}
      data-orbit-sheen-period={SHEEN_TIMING.period}
      data-orbit-near-width={paths.nearWidth}
      data-orbit-far-width={paths.farWidth}
      data-orbit-width-probes={WIDTH_PROBES}
    >
      {/* biome-ignore lint/a11y/noSvgWithoutTitle: without a title the mark is an ornament */}
      <svg
        width={size}
        height={size}
        viewBox={BRAND_MARK_VIEW_BOX}
        role={title ? "img" : undefined}
        aria-labelledby={title ? `${id}-title` : undefined}
        aria-hidden={title ? undefined : true}
        focusable="false"
      >
        {title && <title id={`${id}-title`}>{title}</title>}
        <Artwork id={id} />
      </svg>
    </span>
  );
}
