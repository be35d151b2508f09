import { singleFlight, type Timers, withTimeout } from "@ostrel/protocol/async";
import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { type AgeStep, relativeAge } from "../i18n/format";
import { getLocale, translate } from "../i18n/translate";
import type { SunTimes } from "../util/autoTheme";
import { type KeyValueStorage, localPageStorage } from "../util/storage";
import { readStoredJson, writeStoredJson } from "./storedJson";
import { TIMEZONE_CITIES, toSimplifiedChinese, type WeatherCity } from "./weatherCities";

/**
 * The weather at the user's place, for the home view and the automatic theme. Nothing here runs by itself and nothing
 * fails: without network or storage there is just older weather, or none.
 */

/**
 * Public services without account or key. The texts of the settings name their hosts. A build can set others; an empty
 * address is never asked.
 */
export const WEATHER_SERVICES: { readonly location: string; readonly forecast: string } = {
  location: import.meta.env["VITE_LOCATION_URL"] ?? "https://ipwho.is/",
  forecast: import.meta.env["VITE_FORECAST_URL"] ?? "https://api.open-meteo.com/v1/forecast",
};

export const WEATHER_PREFS_STORAGE_KEY = "ostrel.weather.prefs.v1";
const PLACE_KEY = "ostrel.weather.place.v1";
const FORECAST_KEY = "ostrel.weather.v1";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
const FORECAST_FRESH_MS = 30 * MINUTE_MS;
const PLACE_FRESH_MS = DAY_MS;
const PLACE_RETRY_MS = HOUR_MS;
const LOCATION_TIMEOUT_MS = 6_000;
const FORECAST_TIMEOUT_MS = 10_000;

/** Special values of `cityOverride`: by the machine's address, or by its time zone. */
export const WEATHER_CITY_AUTO = "";
export const WEATHER_CITY_TIMEZONE = "@timezone";

export interface WeatherPrefs {
  /** Weather beside the home view's clock. */
  readonly info: boolean;
  /** The animated backdrop. */
  readonly fx: boolean;
  /** A built-in city, or one of the special values. */
  readonly cityOverride: string;
}

export type WeatherCode = "clear" | "partly-cloudy" | "overcast" | "fog" | "rain" | "snow" | "thunder";

interface Forecast {
  readonly code: WeatherCode;
  readonly tempC: number;
  readonly sunrise: string;
  readonly sunset: string;
  readonly timeZone?: string;
}

interface StoredForecast extends Forecast {
  readonly fetchedAt: number;
  readonly place: WeatherCity;
}

interface StoredPlace {
  readonly place: WeatherCity | null;
  /** Of the last success; 0 when there was none. */
  readonly fetchedAt: number;
  /** Of the last attempt. */
  readonly triedAt: number;
}

export interface WeatherView extends Forecast {
  readonly city: string;
  /** Age of the forecast, in the page's current language. */
  readonly updated: string;
}

export interface WeatherOptions {
  readonly storage?: KeyValueStorage | undefined;
  readonly now?: number;
  readonly signal?: AbortSignal;
  readonly fetch?: typeof fetch;
  readonly timers?: Timers;
}

// Storage

export function loadWeatherPrefs(storage = localPageStorage()): WeatherPrefs {
  const { info, enabled, fx, cityOverride } = asPlainRecord(readStoredJson(WEATHER_PREFS_STORAGE_KEY, storage)) ?? {};
  const isKnownPlace = cityOverride === WEATHER_CITY_TIMEZONE || findWeatherCity(cityOverride) !== undefined;
  return {
    // `enabled` is the older name of `info`.
    info: [info, enabled].find((value) => typeof value === "boolean") !== false,
    fx: fx === true,
    cityOverride: typeof cityOverride === "string" && isKnownPlace ? cityOverride : WEATHER_CITY_AUTO,
  };
}

export function saveWeatherPrefs(prefs: WeatherPrefs, storage = localPageStorage()): void {
  writeStoredJson(WEATHER_PREFS_STORAGE_KEY, prefs, storage);
  if (prefs.cityOverride === WEATHER_CITY_AUTO) return;
  try {
    // The user has chosen a city: the located place isn't kept.
    storage?.removeItem(PLACE_KEY);
  } catch {
    // The stored place is used until it is too old.
  }
}

function readPlace(value: unknown): WeatherCity | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { city, lat, lon } = value;
  return typeof city === "string" && typeof lat === "number" && typeof lon === "number"
    ? { city, lat, lon }
    : undefined;
}

function readStoredPlace(storage: KeyValueStorage | undefined): StoredPlace | undefined {
  const stored = asPlainRecord(readStoredJson(PLACE_KEY, storage));
  if (!stored) return undefined;
  const { fetchedAt, triedAt } = stored;
  const place = readPlace(stored["place"]) ?? null;
  const isPlaceInvalid = place === null && stored["place"] !== null && stored["place"] !== undefined;
  if (typeof fetchedAt !== "number" || typeof triedAt !== "number" || isPlaceInvalid) return undefined;
  return { place, fetchedAt, triedAt };
}

function readStoredForecast(storage: KeyValueStorage | undefined): StoredForecast | undefined {
  const stored = asPlainRecord(readStoredJson(FORECAST_KEY, storage));
  if (!stored) return undefined;
  const { fetchedAt, code, tempC, sunrise, sunset, timeZone } = stored;
  const place = readPlace(stored["place"]);
  if (!place || typeof fetchedAt !== "number" || typeof tempC !== "number") return undefined;
  if (!isWeatherCode(code) || typeof sunrise !== "string" || typeof sunset !== "string") return undefined;
  return { fetchedAt, place, code, tempC, sunrise, sunset, ...(typeof timeZone === "string" && { timeZone }) };
}

/** Sunrise and sunset of the last forecast, whatever its age and place. */
export function cachedSunTimes(storage = localPageStorage()): SunTimes {
  const forecast = readStoredForecast(storage);
  return forecast ? { sunrise: forecast.sunrise, sunset: forecast.sunset, timeZone: forecast.timeZone } : {};
}

// Places

/** One row for each city. A view that offers them sorts them in the page's language. */
export const WEATHER_CITY_LIST: readonly WeatherCity[] = [
  ...new Map([...TIMEZONE_CITIES.values()].reverse().map((place) => [place.city, place])).values(),
];

export function findWeatherCity(name: unknown): WeatherCity | undefined {
  return typeof name === "string" ? WEATHER_CITY_LIST.find(({ city }) => city === name.trim()) : undefined;
}

/** The name in the language of the page: in English that of the city's time zone. */
export function localizedWeatherCityName(name: string): string {
  if (getLocale() !== "en") return name;
  const [zone] = [...TIMEZONE_CITIES].find(([, { city }]) => city === name) ?? [];
  return zone ? zone.slice(zone.lastIndexOf("/") + 1).replaceAll("_", " ") : name;
}

function systemTimeZone(): string | undefined {
  try {
    return new Intl.DateTimeFormat().resolvedOptions().timeZone || undefined;
  } catch {
    return undefined;
  }
}

function timeZoneCity(timeZone: string | undefined): WeatherCity | undefined {
  return timeZone === undefined ? undefined : TIMEZONE_CITIES.get(timeZone);
}

/** What is known of the place without asking; `ask` when a look-up is due. */
function knownPlace(
  storage: KeyValueStorage | undefined,
  now: number,
): { place?: WeatherCity | undefined; ask: boolean } {
  const { cityOverride } = loadWeatherPrefs(storage);
  if (cityOverride === WEATHER_CITY_TIMEZONE) return { place: timeZoneCity(systemTimeZone()), ask: false };
  if (cityOverride !== WEATHER_CITY_AUTO) return { place: findWeatherCity(cityOverride), ask: false };
  const stored = readStoredPlace(storage);
  if (!stored) return { ask: true };
  if (stored.place && now - stored.fetchedAt < PLACE_FRESH_MS) return { place: stored.place, ask: false };
  if (now - stored.triedAt >= (stored.place ? PLACE_FRESH_MS : PLACE_RETRY_MS)) return { ask: true };
  return { place: stored.place ?? timeZoneCity(systemTimeZone()), ask: false };
}

// Requests

async function requestJson(
  address: string,
  query: Record<string, string>,
  signal: AbortSignal | undefined,
  request: typeof fetch,
): Promise<Record<string, unknown> | undefined> {
  if (address === "") return undefined;
  const response = await request(`${address}?${new URLSearchParams(query)}`, {
    referrerPolicy: "no-referrer",
    ...(signal && { signal }),
  });
  const body: unknown = response.ok ? await response.json() : undefined;
  return isPlainRecord(body) ? body : undefined;
}

function readCoordinate(value: unknown, max: number): number | undefined {
  const degrees = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
  const isValid = typeof degrees === "number" && Number.isFinite(degrees) && Math.abs(degrees) <= max;
  return isValid ? Math.round(degrees * 100) / 100 : undefined;
}

const shareLookUp = singleFlight<AbortSignal | undefined, WeatherCity | undefined>();

/** The city of the machine's public address. Only the name and rough coordinates are kept. */
function locateByAddress({ signal, fetch: request = fetch, timers }: WeatherOptions): Promise<WeatherCity | undefined> {
  return shareLookUp(signal, async () => {
    try {
      const query = { lang: "zh-CN", fields: "success,city,latitude,longitude" };
      const reply = await withTimeout((limit) => requestJson(WEATHER_SERVICES.location, query, limit, request), {
        timeoutMs: LOCATION_TIMEOUT_MS,
        signal,
        ...(timers && { timers }),
      });
      const city = typeof reply?.["city"] === "string" ? reply["city"].trim() : "";
      const lat = readCoordinate(reply?.["latitude"], 90);
      const lon = readCoordinate(reply?.["longitude"], 180);
      if (reply?.["success"] !== true || city === "" || city.length > 64) return undefined;
      return lat === undefined || lon === undefined ? undefined : { city: toSimplifiedChinese(city), lat, lon };
    } catch {
      // No answer: the attempt is remembered by the caller.
      return undefined;
    }
  });
}

/** Codes of the World Meteorological Organization, from and to. */
const WEATHER_CODES: readonly (readonly [from: number, to: number, code: WeatherCode])[] = [
  [0, 0, "clear"],
  [1, 2, "partly-cloudy"],
  [3, 3, "overcast"],
  [45, 45, "fog"],
  [48, 48, "fog"],
  [51, 57, "rain"],
  [61, 67, "rain"],
  [71, 77, "snow"],
  [80, 82, "rain"],
  [85, 86, "snow"],
  [95, 99, "thunder"],
];

function isWeatherCode(value: unknown): value is WeatherCode {
  return WEATHER_CODES.some(([, , code]) => code === value);
}

function readWeatherCode(value: unknown): WeatherCode | undefined {
  if (typeof value !== "number" || !Number.isInteger(value)) return undefined;
  return WEATHER_CODES.find(([from, to]) => value >= from && value <= to)?.[2];
}

function readClock(values: unknown): string | undefined {
  const [first]: unknown[] = Array.isArray(values) ? values : [];
  return typeof first === "string" ? /T(\d{2}:\d{2})/.exec(first)?.[1] : undefined;
}

async function requestForecast(
  { lat, lon }: WeatherCity,
  { signal, fetch: request = fetch, timers }: WeatherOptions,
): Promise<Forecast | undefined> {
  const query = {
    latitude: String(lat),
    longitude: String(lon),
    current: "temperature_2m,weather_code",
    daily: "sunrise,sunset",
    timezone: "auto",
    forecast_days: "1",
  };
  const reply = await withTimeout((limit) => requestJson(WEATHER_SERVICES.forecast, query, limit, request), {
    timeoutMs: FORECAST_TIMEOUT_MS,
    ...(signal && { signal }),
    ...(timers && { timers }),
  });
  const current = isPlainRecord(reply?.["current"]) ? reply["current"] : {};
  const daily = isPlainRecord(reply?.["daily"]) ? reply["daily"] : {};
  const temperature = current["temperature_2m"];
  const code = readWeatherCode(current["weather_code"]);
  const sunrise = readClock(daily["sunrise"]);
  const sunset = readClock(daily["sunset"]);
  const timeZone = reply?.["timezone"];
  if (typeof temperature !== "number" || !Number.isFinite(temperature) || !code || !sunrise || !sunset)
    return undefined;
  return { code, tempC: Math.round(temperature), sunrise, sunset, ...(typeof timeZone === "string" && { timeZone }) };
}

// Weather

const AGE_STEPS: readonly AgeStep[] = [
  { below: 90_000, key: "palette.justNow" },
  { below: HOUR_MS, key: "palette.minutesAgo", unit: MINUTE_MS },
  { below: DAY_MS, key: "palette.hoursAgo", unit: HOUR_MS },
  { below: Number.POSITIVE_INFINITY, key: "palette.daysAgo", unit: DAY_MS },
];

function weatherView({ fetchedAt, place, ...forecast }: StoredForecast, now: number): WeatherView {
  return {
    ...forecast,
    city: toSimplifiedChinese(place.city),
    get updated() {
      return relativeAge(now - fetchedAt, AGE_STEPS) ?? "";
    },
  };
}

function isWeatherWanted(storage: KeyValueStorage | undefined): boolean {
  const { info, fx } = loadWeatherPrefs(storage);
  return info || fx;
}

function storedForecastOf(storage: KeyValueStorage | undefined, place: WeatherCity): StoredForecast | undefined {
  const stored = readStoredForecast(storage);
  return stored?.place.lat === place.lat && stored.place.lon === place.lon ? stored : undefined;
}

/** What may be shown at once, without network. */
export function readCachedWeather({
  storage = localPageStorage(),
  now = Date.now(),
}: Pick<WeatherOptions, "storage" | "now"> = {}): WeatherView | undefined {
  const { place } = isWeatherWanted(storage) ? knownPlace(storage, now) : {};
  const forecast = place && storedForecastOf(storage, place);
  return forecast && now - forecast.fetchedAt < FORECAST_FRESH_MS ? weatherView(forecast, now) : undefined;
}

async function resolveWeatherPlace(options: WeatherOptions, now: number): Promise<WeatherCity | undefined> {
  const { storage, signal } = options;
  const known = knownPlace(storage, now);
  if (!known.ask) return known.place;
  const located = await locateByAddress(options);
  if (signal?.aborted) return undefined;
  const before = readStoredPlace(storage);
  const next: StoredPlace = located
    ? { place: located, fetchedAt: now, triedAt: now }
    : { place: before?.place ?? null, fetchedAt: before?.fetchedAt ?? 0, triedAt: now };
  writeStoredJson(PLACE_KEY, next, storage);
  return next.place ?? timeZoneCity(systemTimeZone());
}

/** The weather now, or the last known one. Asks the services only when what is stored has become old. */
export async function refreshWeather(given: WeatherOptions = {}): Promise<WeatherView | undefined> {
  const options = { storage: localPageStorage(), ...given };
  const { storage, signal, now = Date.now() } = options;
  if (signal?.aborted || !isWeatherWanted(storage)) return undefined;
  const place = await resolveWeatherPlace(options, now);
  if (signal?.aborted || !place) return undefined;
  const stored = storedForecastOf(storage, place);
  const last = stored && weatherView(stored, now);
  if (stored && now - stored.fetchedAt < FORECAST_FRESH_MS) return last;
  try {
    const forecast = await requestForecast(place, options);
    if (signal?.aborted) return undefined;
    if (!forecast) return last;
    const next: StoredForecast = { fetchedAt: now, place, ...forecast };
    writeStoredJson(FORECAST_KEY, next, storage);
    return weatherView(next, now);
  } catch {
    return signal?.aborted ? undefined : last;
  }
}

// The home view's clock

const GREETINGS = [
  [5, "ws.greet.late"],
  [11, "ws.greet.morning"],
  [13, "ws.greet.noon"],
  [18, "ws.greet.afternoon"],
  [23, "ws.greet.evening"],
  [24, "ws.greet.late"],
] as const;

export function homeGreeting(time: Date): string {
  const [, key] = GREETINGS.find(([before]) => time.getHours() < before) ?? GREETINGS[0];
  return translate(key);
}

export function homeDateLabel(time: Date): string {
  if (getLocale() === "en") {
    return new Intl.DateTimeFormat("en", { month: "short", day: "numeric", weekday: "short" }).format(time);
  }
  return `${time.getMonth() + 1}月${time.getDate()}日 周${"日一二三四五六"[time.getDay()]}`;
}
