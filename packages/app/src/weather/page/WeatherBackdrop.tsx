import { lazy, Suspense } from "react";
import type { DrawnWeatherProps } from "./DrawnWeather";
import "./WeatherBackdrop.css";

export interface WeatherBackdropProps extends DrawnWeatherProps {
  /** The user wants the weather drawn. */
  readonly fx: boolean;
}

/** Off by default, and larger than the rest of the home view: loaded for those who turn it on. */
const DrawnWeather = lazy(() =>
  import("./DrawnWeather").then(
    (module) => ({ default: module.DrawnWeather }),
    // The home view does without its weather.
    () => ({ default: NoWeather }),
  ),
);

/** The weather behind the home view. */
export function WeatherBackdrop({ fx, ...weather }: WeatherBackdropProps) {
  const empty = <NoWeather {...weather} />;
  if (!fx) return empty;
  return (
    <Suspense fallback={empty}>
      <DrawnWeather {...weather} />
    </Suspense>
  );
}

function NoWeather({ part, night }: DrawnWeatherProps) {
  return (
    <div className="weather-scene" data-testid="weather-scene" aria-hidden="true" data-part={part} data-night={night} />
  );
}
