import { type ReactNode, useCallback, useState } from "react";
import type { WeatherView } from "../../state/weather";
import { isNightAt, partOfDay, zonedNow } from "../../util/day";
import { WeatherBackdrop } from "../../weather/page/WeatherBackdrop";
import { homeSceneInteractiveStyle } from "../../weather/scene/foreground";
import type { WeatherPresentation } from "../../weather/scene/types";
import "./HomeStage.css";

const lookOf = (presentation: WeatherPresentation | null) =>
  presentation &&
  [
    presentation.enabled,
    presentation.tone,
    presentation.skyTop,
    presentation.skyBottom,
    presentation.foreground.id,
  ].join();

export interface HomeStageProps {
  readonly now: Date;
  readonly weather: WeatherView | undefined;
  /** The user wants the weather drawn. */
  readonly fx: boolean;
  readonly isScratchOpen: boolean;
  readonly children: ReactNode;
}

/** The weather outside, and what stands before it. */
export function HomeStage({ now, weather, fx, isScratchOpen, children }: HomeStageProps) {
  const [presentation, setPresentation] = useState<WeatherPresentation | null>(null);
  const present = useCallback((next: WeatherPresentation | null) => {
    setPresentation((last) => (lookOf(last) === lookOf(next) ? last : next));
  }, []);
  const outside = zonedNow(now, weather?.timeZone);
  const applied = fx && weather && presentation?.enabled ? presentation : undefined;
  return (
    <div
      className="home-stage"
      data-scratch={isScratchOpen}
      data-weather-active={applied ? "true" : undefined}
      data-weather-tone={applied?.tone}
      data-weather-foreground={applied?.foreground.id}
      style={applied && homeSceneInteractiveStyle(applied.foreground)}
    >
      <WeatherBackdrop
        code={weather?.code ?? null}
        part={partOfDay(outside, weather?.sunrise, weather?.sunset)}
        night={isNightAt(outside, weather?.sunrise, weather?.sunset)}
        fx={fx}
        onPresentationChange={present}
      />
      {children}
    </div>
  );
}
