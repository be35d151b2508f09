import { expect, it } from "vitest";
import { firstPaint } from "./prePaintTheme";

const SETTINGS = { version: 1, theme: "white", fontSize: "medium", autoScroll: true, notifications: true };
const AUTOMATIC = { enabled: true, lastLight: "cream", lastDark: "mono", overrideDay: null };
const at = (hour: number, minute = 0) => new Date(2026, 2, 2, hour, minute);

function paint(stored: Readonly<Record<string, unknown>>, now = at(12)) {
  return firstPaint({ read: (key) => stored[key], systemPrefersDark: true, now });
}

it.each([
  ["nothing stored", undefined, ["white", 14, 14]],
  ["system, own dark theme", { ...SETTINGS, theme: "system", preferredDarkTheme: "mono" }, ["mono", 14, 14]],
  [
    "system, a light theme as dark one",
    { ...SETTINGS, theme: "system", preferredDarkTheme: "cream" },
    ["dark", 14, 14],
  ],
  ["an invalid document", { ...SETTINGS, theme: "dark", fontSize: "giant", customFontSize: 18 }, ["white", 14, 14]],
  ["sizes out of range", { ...SETTINGS, customFontSize: 25, conversationFontSize: 11.4 }, ["white", 20, 12]],
  ["a size that is no number", { ...SETTINGS, fontSize: "large", conversationFontSize: "12" }, ["white", 16, 16]],
])("paints %s", (_name, settings, expected) => {
  const { theme, uiFontSizePx, conversationFontSizePx } = paint({ "ostrel.settings": settings });
  expect([theme, uiFontSizePx, conversationFontSizePx]).toEqual(expected);
});

const longDay = { "ostrel.weather.v1": { sunrise: "05:00", sunset: "20:00" } };
const berlin = { "ostrel.weather.v1": { sunrise: "11:30", sunset: "12:30", timeZone: "Europe/Berlin" } };

it.each([
  ["one minute before the night", at(18, 29), {}, "cream"],
  ["at night", at(18, 30), {}, "mono"],
  ["one minute before the day", at(5, 59), {}, "mono"],
  ["picked by hand today", at(22), { "ostrel.theme.auto.v1": { ...AUTOMATIC, overrideDay: "2026-03-02" } }, "white"],
  ["by the forecast's sun", at(19), longDay, "cream"],
  ["in the forecast's time zone", new Date("2026-03-02T12:00:00+01:00"), berlin, "cream"],
  ["with the weather off", at(19), { ...longDay, "ostrel.weather.prefs.v1": { info: false, fx: false } }, "mono"],
  ["with an unreadable weather switch", at(19), { ...longDay, "ostrel.weather.prefs.v1": { enabled: null } }, "cream"],
])("follows day and night: %s", (_name, now, stored, theme) => {
  expect(paint({ "ostrel.settings": SETTINGS, "ostrel.theme.auto.v1": AUTOMATIC, ...stored }, now).theme).toBe(theme);
});
