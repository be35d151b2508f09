import { describe, expect, it } from "vitest";
import {
  attachmentInspectionInput,
  browserAnnotationInput,
  browserGuestRegistration,
  browserUseInput,
  browserZoomInput,
  externalPathInput,
  loginMaterialPayload,
  parseTerminalContextMenu,
  readPreviewCapabilityInput,
  taskCompletionInput,
} from "./bridge-input";

const long = (length: number) => "/".padEnd(length, "a");

describe("what two checks of a path take", () => {
  const ids = { sessionID: "ses 1", messageID: "m", callID: "c", partID: "p" };
  it.each([
    ["/a", true, true],
    ["C:\\a", true, true],
    ["c:/a", true, true],
    ["C:a", false, false],
    ["a/b", false, false],
    ["\\\\server\\share", true, true],
    ["\\\\server", true, false], // no share
    [long(32_768), true, true],
    [long(32_769), false, false],
    ["/a\0", false, false],
  ])("(case %$)", (path, external, readPreview) => {
    const passes = (check: (input: unknown) => unknown, input: unknown) => {
      try {
        check(input);
        return true;
      } catch {
        return false;
      }
    };
    expect([passes(externalPathInput, { path }), passes(readPreviewCapabilityInput, { path, ...ids })]).toEqual([
      external,
      readPreview,
    ]);
  });
});

const tab = "browser:1";
it.each<[(input: unknown) => unknown, unknown, unknown]>([
  [
    browserUseInput,
    { browserID: tab, action: "navigate", url: "a".repeat(4_096) },
    { browserID: tab, action: "navigate", url: "a".repeat(4_096) },
  ],
  [browserUseInput, { browserID: tab, action: "navigate", url: "a".repeat(4_097) }, "invalid browser URL"],
  [
    browserUseInput,
    { browserID: tab, action: "click", x: 1, y: 2, button: "left", extra: 1 },
    { browserID: tab, action: "click", x: 1, y: 2, button: "left" },
  ],
  [browserUseInput, { browserID: tab, action: "click", x: Number.NaN, y: 2 }, "invalid browser click"],
  [browserUseInput, { browserID: tab, action: "key", key: "a", modifiers: [1, 2, 3, 4, 5] }, "invalid browser key"],
  [browserUseInput, { browserID: tab, action: "scroll", deltaY: "1" }, "invalid browser scroll"],
  [browserUseInput, { browserID: tab, action: "evaluate" }, "invalid browser action"],
  [browserZoomInput, { browserID: tab, url: "" }, { browserID: tab, url: "" }],
  [browserZoomInput, { browserID: tab, url: "", factor: 3.01 }, "invalid browser zoom"],
  [browserAnnotationInput, { browserID: tab, url: "", x: 1, y: 0 }, { browserID: tab, url: "", x: 1, y: 0 }],
  [browserAnnotationInput, { browserID: tab, url: "", x: -0.1, y: 0 }, "invalid browser annotation"],
  [
    browserGuestRegistration,
    { browserID: tab, guestID: 2 ** 31 - 1, sessionID: "s" },
    { browserID: tab, guestID: 2 ** 31 - 1, sessionID: "s" },
  ],
  [
    browserGuestRegistration,
    { browserID: tab, guestID: 2 ** 31, sessionID: "s" },
    "invalid browser guest registration",
  ],
  [parseTerminalContextMenu, { selectionText: "a".repeat(2_097_153), canPaste: true }, "invalid terminal context menu"],
  [
    parseTerminalContextMenu,
    { selectionText: "", canPaste: true, [Symbol("more")]: 1 },
    "invalid terminal context menu",
  ],
  [attachmentInspectionInput, { paths: ["/a"], sources: [] }, "invalid local attachment sources"],
  [
    attachmentInspectionInput,
    { paths: ["/a"], sessionID: "s", sources: [{ path: "/b", messageID: "m", partID: "p" }] },
    "invalid local attachment sources",
  ],
  [
    taskCompletionInput,
    { completionID: "", directory: "", sessionID: "", title: "", foreground: false },
    { completionID: "", directory: "", sessionID: "", title: "" },
  ],
])("takes or refuses (case %$)", (check, input, expected) => {
  if (typeof expected === "string") expect(() => check(input)).toThrow(new TypeError(expected));
  else expect(check(input)).toEqual(expected);
});

describe("the login window's material", () => {
  const request = { version: 1, documentEpoch: "7", generation: 1, active: true };
  const state = {
    ...request,
    revision: 0,
    material: "opaque",
    reason: "unsupported",
    dark: false,
    highContrast: false,
    reducedTransparency: false,
  };
  it.each([
    ["request", request, true],
    ["request", { ...request, generation: 0 }, false],
    ["request", { ...request, documentEpoch: "x" }, false],
    ["request", Object.defineProperty({ ...request }, "active", { get: () => true, enumerable: true }), false],
    ["snapshot", state, true],
    ["snapshot", { ...state, reason: "inactive" }, false],
    ["snapshot", { ...state, material: "vibrancy" }, false],
    ["snapshot", { ...state, material: "vibrancy", reason: "native" }, true],
    ["snapshot", { ...state, material: "vibrancy", reason: "native", highContrast: true }, false],
    ["snapshot", { ...state, reason: "high-contrast" }, false],
  ] as const)("%s (case %$)", (form, value, valid) => {
    const check = () => (form === "request" ? loginMaterialPayload(value, form) : loginMaterialPayload(value, form));
    if (valid) expect(check()).toEqual(value);
    else expect(check).toThrow(TypeError);
  });
});
