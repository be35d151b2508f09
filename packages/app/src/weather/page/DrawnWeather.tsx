import { type CSSProperties, useEffect, useRef, useState } from "react";
import { useLatest, useStoreValue } from "../../ui/hooks";
import { watchMediaQuery } from "../../util/visibility";
import type { DayPart, WeatherPresentation, WeatherSceneLayer } from "../scene/types";
import { createWeatherBackdrop } from "./backdrop";
import { candidateIdentity, cropImageBox, type WeatherCandidate } from "./candidate";
import { weatherImageSource } from "./images";

export interface DrawnWeatherProps {
  readonly code: string | null;
  readonly part: DayPart;
  readonly night: boolean;
  readonly onPresentationChange: (presentation: WeatherPresentation | null) => void;
}

const moreContrast = watchMediaQuery("(prefers-contrast: more)");
const forcedColors = watchMediaQuery("(forced-colors: active)");

const percent = (share: number) => `${share * 100}%`;

/** The weather as still pictures, and over them the live picture where the machine can draw it. */
export function DrawnWeather({ code, part, night, onPresentationChange }: DrawnWeatherProps) {
  const rootRef = useRef<HTMLDivElement>(null);
  const surfaceRef = useRef<HTMLDivElement>(null);
  const report = useLatest(onPresentationChange);
  const [backdrop] = useState(() =>
    createWeatherBackdrop({ onPresentationChange: (presentation) => report.current(presentation) }),
  );
  const { shown, pending } = useStoreValue(backdrop);
  const wantsContrast = useStoreValue(moreContrast);
  const hasForcedColors = useStoreValue(forcedColors);
  const isActive = !wantsContrast && !hasForcedColors && code !== null;

  useEffect(() => {
    backdrop.update({ input: { code, part, night }, isActive });
  }, [backdrop, code, part, night, isActive]);
  useEffect(() => {
    if (!rootRef.current || !surfaceRef.current) return;
    return backdrop.attach(rootRef.current, surfaceRef.current);
  }, [backdrop]);
  useEffect(() => {
    if (!pending) return;
    const images = rootRef.current?.querySelectorAll<HTMLImageElement>('[data-weather-candidate="true"] img');
    void backdrop.reveal(pending, [...(images ?? [])]);
  }, [backdrop, pending]);

  const isReplacement = shown && pending && candidateIdentity(shown) === candidateIdentity(pending);
  const candidates = [isReplacement ? undefined : shown, pending].filter((candidate) => candidate !== undefined);
  const { input = { code, part, night }, presentation } = shown ?? {};
  const sky = { "--weather-sky-top": presentation?.skyTop, "--weather-sky-bottom": presentation?.skyBottom };
  return (
    <div
      ref={rootRef}
      className="weather-scene"
      data-testid="weather-scene"
      aria-hidden="true"
      data-part={input.part}
      data-night={input.night}
      data-code={input.code ?? undefined}
      data-weather-enabled={presentation?.enabled ? "true" : undefined}
      style={sky as CSSProperties}
    >
      {isActive &&
        candidates.map((candidate) => (
          <StillScene
            key={candidateIdentity(candidate)}
            candidate={candidate}
            isShown={candidate === shown || isReplacement === true}
            isPending={candidate === pending}
            onImageError={backdrop.imageFailed}
          />
        ))}
      <div ref={surfaceRef} className="weather-scene__surface" data-testid="weather-scene-surface" />
    </div>
  );
}

interface StillSceneProps {
  readonly candidate: WeatherCandidate;
  readonly isShown: boolean;
  readonly isPending: boolean;
  readonly onImageError: (candidate: WeatherCandidate, url: string) => void;
}

function StillScene({ candidate, isShown, isPending, onImageError }: StillSceneProps) {
  const { presentation, viewport } = candidate;
  const { skyTop, skyBottom, glow } = presentation;
  const glowSize = glow ? viewport.height * glow.radius * 2 : 0;
  return (
    <div
      className={isShown ? "weather-scene__static" : "weather-scene__static weather-scene__prepare"}
      data-weather-candidate={isPending ? "true" : undefined}
      style={{
        visibility: isShown ? undefined : "hidden",
        background: `linear-gradient(to bottom in srgb, ${skyTop}, ${skyBottom})`,
      }}
    >
      {glow && (
        <div
          className="weather-scene__glow"
          style={{
            left: percent(glow.center[0]),
            top: percent(glow.center[1]),
            width: glowSize,
            height: glowSize,
            opacity: glow.strength,
            background: `radial-gradient(circle closest-side in srgb, ${glow.color}, transparent 100%)`,
          }}
        />
      )}
      {presentation.enabled &&
        presentation.fallbackLayers.map((layer) => (
          <StillLayer
            key={layer.id}
            layer={layer}
            viewport={viewport}
            onError={() => onImageError(candidate, layer.url)}
          />
        ))}
    </div>
  );
}

interface StillLayerProps {
  readonly layer: WeatherSceneLayer;
  readonly viewport: WeatherCandidate["viewport"];
  readonly onError: () => void;
}

function StillLayer({ layer, viewport, onError }: StillLayerProps) {
  const { id, url, opacity, height, rect, blend, sourceCrop, motion } = layer;
  const image = { alt: "", draggable: false, decoding: "async", src: weatherImageSource(url), onError } as const;
  // Not the property itself: the styles hide what the live picture animates.
  const look = { "--layer-opacity": opacity } as CSSProperties;
  if (sourceCrop) {
    const box = cropImageBox(viewport.width, viewport.height * height, sourceCrop, motion?.sourceAspect);
    return (
      <div
        className="weather-scene__layer weather-scene__crop"
        data-layer-id={id}
        style={{ height: percent(height), ...look }}
      >
        <img {...image} alt="" className="weather-scene__crop-image" style={box} />
      </div>
    );
  }
  const place = rect
    ? { left: percent(rect[0]), top: percent(rect[1]), width: percent(rect[2]), height: percent(rect[3]) }
    : { height: percent(height) };
  return (
    <img
      {...image}
      alt=""
      className="weather-scene__layer"
      data-layer-id={id}
      style={{ ...place, ...look, mixBlendMode: blend }}
    />
  );
}
