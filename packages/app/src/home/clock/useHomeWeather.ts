import { useEffect, useState } from "react";
import { onSettingsChange } from "../../state/settings";
import { loadWeatherPrefs, readCachedWeather, refreshWeather, type WeatherView } from "../../state/weather";
import { startVisibleInterval } from "../../util/visibility";

const REFRESH_MS = 10 * 60_000;

export interface HomeWeather {
  readonly weather: WeatherView | undefined;
  /** The user wants to read it beside the clock. */
  readonly info: boolean;
  /** The user wants it drawn behind the galaxy. */
  readonly fx: boolean;
}

/** The weather outside, kept fresh while active. */
export function useHomeWeather(active: boolean): HomeWeather {
  const [prefs, setPrefs] = useState(loadWeatherPrefs);
  const [weather, setWeather] = useState(readCachedWeather);
  const { info, fx, cityOverride } = prefs;

  useEffect(
    () =>
      onSettingsChange(() => {
        const next = loadWeatherPrefs();
        if (next.info === info && next.fx === fx && next.cityOverride === cityOverride) return;
        setPrefs(next);
        setWeather(readCachedWeather());
      }),
    [info, fx, cityOverride],
  );

  const isWanted = active && (info || fx);
  // Another city has another weather.
  useEffect(() => {
    if (!isWanted) return;
    let request = new AbortController();
    const refresh = async () => {
      request.abort();
      request = new AbortController();
      const { signal } = request;
      const next = await refreshWeather({ signal });
      if (signal.aborted) return;
      setWeather((last) => (JSON.stringify(last) === JSON.stringify(next) ? last : next));
    };
    const stop = startVisibleInterval(
      () => void refresh(),
      REFRESH_MS,
      () => request.abort(),
    );
    return () => {
      stop();
      request.abort();
    };
  }, [isWanted, cityOverride]);

  return { weather, info, fx };
}
