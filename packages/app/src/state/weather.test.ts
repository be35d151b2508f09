import { expect, it, vi } from "vitest";
import { testClock } from "../../test/clock";
import { testStorage } from "../../test/storage";
import { recordManualThemeChoice, resolveAutoTheme } from "./theme";
import {
  findWeatherCity,
  loadWeatherPrefs,
  readCachedWeather,
  refreshWeather,
  saveWeatherPrefs,
  WEATHER_CITY_LIST,
  WEATHER_SERVICES,
} from "./weather";

const HOUR = 3_600_000;
const place = { success: true, city: " 臺中 ", latitude: "24.147", longitude: 120.674 };
const forecast = {
  current: { temperature_2m: 21.6, weather_code: 2 },
  daily: { sunrise: ["2026-03-01T06:21"], sunset: ["2026-03-01T18:02"] },
  timezone: "Asia/Taipei",
};

/** Answers by service; what is missing fails like a lost network. */
function services(replies: { location?: object; forecast?: object }) {
  return vi.fn(async (input: string | URL | Request) => {
    const reply = String(input).startsWith(WEATHER_SERVICES.location) ? replies.location : replies.forecast;
    if (!reply) throw new TypeError("Failed to fetch");
    return new Response(JSON.stringify(reply));
  });
}

it("locates the place once a day and asks for a forecast every half hour", async () => {
  const storage = testStorage();
  const fetch = services({ location: place, forecast });
  expect(await refreshWeather({ storage, fetch, now: 10 * HOUR })).toMatchObject({
    city: "台中",
    code: "partly-cloudy",
    tempC: 22,
    sunrise: "06:21",
    timeZone: "Asia/Taipei",
    updated: "刚刚",
  });
  const [, query] = fetch.mock.calls.map(([input]) => new URL(String(input)).searchParams);
  expect(Object.fromEntries(query ?? [])).toEqual({
    latitude: "24.15",
    longitude: "120.67",
    current: "temperature_2m,weather_code",
    daily: "sunrise,sunset",
    timezone: "auto",
    forecast_days: "1",
  });
  await refreshWeather({ storage, fetch, now: 10.4 * HOUR });
  expect(fetch).toHaveBeenCalledTimes(2);
  expect(readCachedWeather({ storage, now: 10.4 * HOUR })?.updated).toBe("24 分钟前");
  await refreshWeather({ storage, fetch, now: 10.5 * HOUR });
  expect(fetch).toHaveBeenCalledTimes(3);
});

it("does with what it has while there is no network", async () => {
  const storage = testStorage();
  const fetch = services({});
  expect(await refreshWeather({ storage, fetch, now: 10 * HOUR })).toBeUndefined();
  const locations = () =>
    fetch.mock.calls.filter(([input]) => String(input).startsWith(WEATHER_SERVICES.location)).length;
  await refreshWeather({ storage, fetch, now: 10.9 * HOUR });
  expect(locations()).toBe(1);
  await refreshWeather({ storage, fetch, now: 11 * HOUR });
  expect(locations()).toBe(2);

  saveWeatherPrefs({ info: true, fx: false, cityOverride: "上海" }, storage);
  expect(storage.content["ostrel.weather.place.v1"]).toBeUndefined();
  await refreshWeather({ storage, fetch: services({ forecast }), now: 12 * HOUR });
  const unknownCode = services({ forecast: { ...forecast, current: { temperature_2m: 1, weather_code: 4 } } });
  for (const request of [fetch, unknownCode]) {
    expect(await refreshWeather({ storage, fetch: request, now: 15 * HOUR })).toMatchObject({
      tempC: 22,
      updated: "3 小时前",
    });
  }
});

it("gives up a slow look-up, and stores nothing once it is aborted", async () => {
  const storage = testStorage();
  const timers = testClock();
  const signals: (AbortSignal | null | undefined)[] = [];
  const fetch = vi.fn((_: unknown, options?: RequestInit) => {
    signals.push(options?.signal);
    return new Promise<Response>(() => {});
  });
  const abort = new AbortController();
  const weather = refreshWeather({ storage, fetch, timers, now: HOUR, signal: abort.signal });
  await timers.advance(0);
  abort.abort();
  expect([await weather, signals[0]?.aborted, storage.content]).toEqual([undefined, true, {}]);
  void refreshWeather({ storage, fetch, timers, now: HOUR });
  await timers.advance(6000);
  expect(signals[1]?.aborted).toBe(true);
  expect(storage.content["ostrel.weather.place.v1"]).toContain('"triedAt":3600000');
});

it("knows sixty cities and repairs invalid preferences", () => {
  expect(WEATHER_CITY_LIST).toHaveLength(60);
  expect(findWeatherCity(" 上海 ")?.lat).toBe(31.23);
  const stored = { enabled: false, fx: "yes", cityOverride: "Atlantis" };
  expect(loadWeatherPrefs(testStorage({ "ostrel.weather.prefs.v1": stored }))).toEqual({
    info: false,
    fx: false,
    cityOverride: "",
  });
});

it("switches the theme by day and night until one is picked by hand", () => {
  const settings = { version: 1, theme: "cream", fontSize: "medium", autoScroll: true, notifications: true };
  const prefs = { enabled: true, lastLight: "cream", lastDark: "mono" };
  const storage = testStorage({ "ostrel.settings": settings, "ostrel.theme.auto.v1": prefs });
  const at = (hour: number, minute = 0, day = 1) => resolveAutoTheme(new Date(2026, 2, day, hour, minute), storage);
  expect([at(5, 59), at(6), at(18, 29), at(18, 30)]).toEqual(["mono", "cream", "cream", "mono"]);
  recordManualThemeChoice("dark", new Date(2026, 2, 1, 10), storage);
  expect([at(20), at(20, 0, 2)]).toEqual([undefined, "dark"]);
  recordManualThemeChoice("system", new Date(2026, 2, 1, 10), storage);
  expect(at(20, 0, 2)).toBeUndefined();
});
