import { expect, test } from "vitest";
import { testStorage } from "../../../test/storage";
import { readPanelLayout, workbenchBounds, writePanelLayout } from "./panelLayout";

test("stored widths are taken if they are valid, older records too", () => {
  const cases: readonly (readonly [Record<string, unknown>, number])[] = [
    [{}, 380],
    [{ "ostrel.layout.v2": { version: 2, utilityWidth: 420, previewWidth: null } }, 420],
    [{ "ostrel.layout.v1": { version: 1, rightPanelWidth: 420 } }, 420],
    [
      {
        "ostrel.layout.v2": { version: 2, utilityWidth: 299, previewWidth: null },
        "ostrel.layout.v1": { version: 1, rightPanelWidth: 400 },
      },
      400,
    ],
    [{ "ostrel.layout.v2": "{" }, 380],
  ];
  for (const [stored, width] of cases) expect(readPanelLayout(testStorage(stored)).utilityWidth).toBe(width);

  const storage = testStorage();
  writePanelLayout({ version: 2, utilityWidth: 400, previewWidth: 2000, browserWidth: null }, storage);
  expect(storage.content).toEqual({});
});

test("the default fits into the bounds, and the bounds into the room, in every window", () => {
  for (let available = 0; available <= 2600; available += 100) {
    for (const mode of ["utility", "browser", "preview"] as const) {
      const { min, max, defaultWidth } = workbenchBounds(available, mode);
      expect(min).toBeLessThanOrEqual(defaultWidth);
      expect(defaultWidth).toBeLessThanOrEqual(max);
      expect(max).toBeLessThanOrEqual(available);
    }
  }
});
