import { loginMaterialPayload } from "@ostrel/protocol/bridge-input";
import type { Chrome } from "@ostrel/shell/port";
import { expect, it } from "vitest";
import { type FakeWindow, fakeEvents, fakeShell, senderOf } from "../../test/fake-shell";
import { createTrustedSenders } from "../ipc/trusted-senders";
import { createLoginMaterialController } from "./login-material";
import { inactiveWindowControlsCSS } from "./macos-window-controls";
import { windowsTitleBarOverlay } from "./window-chrome";

function setUp(platform: string, options: { release?: string; materials?: Chrome["materials"]; fails?: boolean } = {}) {
  const events = fakeEvents<{ change: undefined }>();
  const theme = {
    ...events,
    dark: false,
    highContrast: false,
    forcedColors: false,
    reducedTransparency: false,
    setSource() {},
  };
  const shell = fakeShell({ theme });
  const window = shell.windows.create({ width: 1, height: 1, title: "" }) as FakeWindow;
  window.page.url = "file:///assets/index.html";
  const look = { material: "none", background: "#f8f8f8", overlay: "" };
  const chrome = {
    materials: options.materials ?? [],
    get background() {
      return look.background;
    },
    set background(value: string) {
      look.background = value;
    },
    setMaterial(material: string) {
      if (options.fails && material !== "none") throw new Error("not now");
      look.material = material;
    },
    setOverlay: ({ symbolColor }: { symbolColor: string }) => {
      look.overlay = symbolColor;
    },
  };
  if (options.materials) Object.assign(window, { chrome });
  const controller = createLoginMaterialController({
    theme,
    platform,
    release: () => options.release ?? "",
    trust: createTrustedSenders({ windows: shell.windows, assetDirectory: () => "/assets" }),
    overlay: windowsTitleBarOverlay,
  });
  controller.attach(window);
  const { get, set } = controller.handlers;
  const ask = (generation: number, active = true, documentEpoch = get(senderOf(window)).documentEpoch) =>
    loginMaterialPayload(set(senderOf(window), { version: 1, documentEpoch, generation, active }), "snapshot");
  return { theme, window, look, controller, ask, get: () => get(senderOf(window)) };
}

it.each<[string, string, Parameters<typeof setUp>[1], string, string]>([
  ["Linux", "linux", {}, "opaque", "unsupported"],
  ["a Mac", "darwin", { materials: ["vibrancy"] }, "vibrancy", "native"],
  ["Windows 10", "win32", { materials: ["acrylic"], release: "10.0.19045" }, "opaque", "unsupported"],
  ["Windows 11", "win32", { materials: ["acrylic"], release: "10.0.22621" }, "acrylic", "native"],
  ["a system that refuses", "darwin", { materials: ["vibrancy"], fails: true }, "opaque", "error"],
])("%s", (_name, platform, options, material, reason) => {
  expect(setUp(platform, options).ask(1)).toMatchObject({ active: true, material, reason, revision: 1 });
});

it("follows the system's settings and keeps the caption readable", () => {
  const { theme, window, look, controller, ask } = setUp("win32", { materials: ["acrylic"], release: "10.0.22621" });
  theme.highContrast = true;
  expect(ask(1)).toMatchObject({ material: "opaque", reason: "high-contrast" });
  theme.highContrast = false;
  theme.emit("change", undefined);
  expect(window.page.sent.at(-1)).toMatchObject([
    "ostrel:login-material:changed",
    { material: "acrylic", revision: 2 },
  ]);
  controller.titlebar(window, "dark");
  expect(look).toEqual({ material: "acrylic", background: "#00000000", overlay: "#202124" });
  ask(2, false);
  expect(look).toEqual({ material: "none", background: "#f8f8f8", overlay: "#f2f2f2" });
});

it("obeys only the latest request of the current document", () => {
  const { window, ask, get } = setUp("linux");
  const { documentEpoch } = ask(2);
  const events = window.page.sent.length;
  expect(ask(2, false)).toMatchObject({ active: true, generation: 2 });
  expect(window.page.sent).toHaveLength(events);
  window.page.emit("navigating", { url: "", mainFrame: true, sameDocument: false });
  expect(get).toThrow("Untrusted login material owner");
  window.page.emit("navigated", { url: "" });
  expect(() => ask(3, true, documentEpoch)).toThrow("Invalid login material epoch");
  expect(get()).toMatchObject({ active: false, generation: 0 });
});

it("draws three discs where the buttons are, and none for impossible frames", () => {
  const frames = [16, 36, 56].map((x) => ({ x, y: 10, width: 12, height: 12 }));
  const css = inactiveWindowControlsCSS(frames);
  expect(css).toContain("left:16px;top:10px;width:12px;height:12px");
  expect(css).toMatch(/box-shadow:20px 0px 0 0 .*,40px 0px 0 0 /);
  expect(inactiveWindowControlsCSS(frames, 2)).toContain("left:8px;top:5px;width:6px;height:6px");
  expect(inactiveWindowControlsCSS(frames.slice(1))).toBe("");
  expect(inactiveWindowControlsCSS(frames.map((frame) => ({ ...frame, x: 400 })))).toBe("");
});
