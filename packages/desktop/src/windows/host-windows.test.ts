import { expect, it } from "vitest";
import { aboutWindowHTML, type EngineFacts, engineDetailsHeight } from "./engine-details";
import { pdfZoomInputEvents } from "./pdf-zoom";
import { productAboutHTML } from "./product-about";

const text = (html: string) =>
  html
    .replace(/<style>.*<\/style>/s, "")
    .replace(/<[^>]+>/g, " ")
    .replace(/\s+/g, " ");
const refusal = { url: "http://127.0.0.1:4096", reason: "outdated", version: "2.9.0", floor: "3.0.0" } as const;

it.each<[EngineFacts, number, string[]]>([
  [{ version: "3.4.0", owned: true, adoptionRefusal: null }, 300, ["Engine 3.4.0 · 内置"]],
  [
    { version: null, owned: false, adoptionRefusal: refusal },
    416,
    [
      "Engine unknown · 收养",
      "检测到 http://127.0.0.1:4096 上的旧版引擎(2.9.0,需要 ≥ 3.0.0),已改用内置引擎",
      "改用内置引擎并重启",
    ],
  ],
  [
    { version: null, owned: false, adoptionRefusal: { ...refusal, reason: "unversioned", version: null } },
    416,
    ["上的版本无法识别的引擎(未知版本,需要 ≥ 3.0.0)"],
  ],
])("tells of the engine (case %$)", (engine, height, texts) => {
  const shown = text(aboutWindowHTML("", "mono", "1.2.3", engine));
  expect(engineDetailsHeight(engine)).toBe(height);
  for (const expected of [...texts, "版本 1.2.3"]) expect(shown).toContain(expected);
  expect(shown.includes("改用内置引擎并重启")).toBe(!engine.owned);
});

it("shows the support number only when it is one, and no markup from outside", () => {
  const about = (diagnosticID: string) =>
    productAboutHTML({ version: "<b>", icon: 'x"onerror=', isDark: true, diagnosticID });
  expect(text(about("0123abcd-0123-0123-0123-0123456789ab"))).toContain(
    "支持编号 0123abcd-0123-0123-0123-0123456789ab",
  );
  expect(about("0123")).not.toContain("支持编号");
  expect(about("")).toContain("&lt;b&gt;");
  expect(about("")).not.toContain("onerror");
  expect(about("")).toContain("color-scheme:dark");
});

it.each([
  ["in", "linux", "=", ["control", "shift"]],
  ["out", "darwin", "-", ["meta"]],
  ["reset", "win32", "0", ["control"]],
])("presses the keys that zoom a PDF %s on %s", (direction, platform, keyCode, modifiers) => {
  expect(pdfZoomInputEvents(direction, platform)).toEqual([
    { type: "keyDown", keyCode, modifiers },
    { type: "keyUp", keyCode, modifiers },
  ]);
});
