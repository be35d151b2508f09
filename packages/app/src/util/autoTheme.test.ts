import { expect, test } from "vitest";
import { autoThemeAt, conversationFontSizePx, readAutoThemePrefs, resolveThemeName, uiFontSizePx } from "./autoTheme";
import { hasSettingsCore } from "./settingsCore";

test("a system theme follows the preferred themes, when they are of the right kind", () => {
  expect(resolveThemeName("system", true, { preferredDarkTheme: "mono" })).toBe("mono");
  expect(resolveThemeName("system", true, { preferredDarkTheme: "cream" })).toBe("dark");
  expect(resolveThemeName("system", false)).toBe("white");
  expect(resolveThemeName("green", true)).toBe("green");
});

test.each([
  ["05:59", "dark"],
  ["06:00", "cream"],
  ["18:29", "cream"],
  ["18:30", "dark"],
])("without a forecast, %s has the theme %s", (time, theme) => {
  const prefs = readAutoThemePrefs({ enabled: true, lastLight: "cream", lastDark: "pink" });
  expect(autoThemeAt(new Date(`2026-06-01T${time}`), "white", {}, prefs)).toBe(theme);
});

test("the automatic theme rests on the day of a choice by hand, and under the system's theme", () => {
  const noon = new Date("2026-06-01T12:00");
  const prefs = readAutoThemePrefs({ enabled: true, overrideDay: "2026-06-01" });
  expect(autoThemeAt(noon, "white", {}, prefs)).toBeUndefined();
  expect(autoThemeAt(noon, "system", {}, { ...prefs, overrideDay: null })).toBeUndefined();
  expect(autoThemeAt(noon, "white", { preferredLightTheme: "green" }, { ...prefs, overrideDay: null })).toBe("green");
});

test("text sizes", () => {
  expect([uiFontSizePx({ customFontSize: 25 }), uiFontSizePx({ customFontSize: 11.4 })]).toEqual([20, 12]);
  expect([uiFontSizePx({ fontSize: "large" }), uiFontSizePx({ fontSize: "toString" })]).toEqual([16, 14]);
  expect(conversationFontSizePx({ customFontSize: 18, conversationFontSize: "15" })).toBe(18);
});

test("one wrong core field voids the settings", () => {
  const core = { version: 1, theme: "white", fontSize: "medium", autoScroll: true, notifications: true };
  expect(hasSettingsCore({ ...core, extra: 1 })).toBe(true);
  for (const wrong of [{ version: 2 }, { theme: "pink" }, { fontSize: "constructor" }, { composerModel: null }]) {
    expect(hasSettingsCore({ ...core, ...wrong })).toBe(false);
  }
});
