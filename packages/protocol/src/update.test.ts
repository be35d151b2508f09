import { expect, test } from "vitest";
import { sanitizeBetaState, sanitizeUpdateState, updateProgressPercent } from "./update";

test.each([
  [
    { status: "available", version: "1.0" },
    { status: "error", message: "Update metadata is invalid" },
  ],
  [
    { status: "available", version: "1.0.0-beta.1", releaseNotes: " a\r\nb ", url: "secret" },
    { status: "available", version: "1.0.0-beta.1", releaseNotes: "a\nb" },
  ],
  [
    { status: "downloading", percent: 130, transferredBytes: 9, totalBytes: 5, bytesPerSecond: 1 },
    { status: "downloading", percent: 100, transferredBytes: 5, totalBytes: 5, bytesPerSecond: 1 },
  ],
  [{ status: "cancelling", transferredBytes: 1, bytesPerSecond: 1 }, { status: "cancelling" }],
  [
    { status: "error", message: "x".repeat(121), code: "lower" },
    { status: "error", message: "Update operation failed" },
  ],
  [
    { status: "unsupported", reason: "moon" },
    { status: "unsupported", reason: "unavailable" },
  ],
  [null, { status: "unsupported", reason: "unavailable" }],
])("%j reaches a page as %j", (state, expected) => {
  expect(sanitizeUpdateState(state)).toEqual(expected);
});

test("beta states are true only when exactly true", () => {
  expect(sanitizeBetaState({ enabled: "yes", eligible: true, status: "ineligible" })).toEqual({
    enabled: false,
    eligible: false,
    status: "ineligible",
  });
  expect(sanitizeBetaState({ status: "maybe" }).status).toBe("unsupported");
});

test("progress comes from the percent, else from the bytes", () => {
  expect(updateProgressPercent({ percent: -3, transferred: 1, total: 2 })).toBe(0);
  expect(updateProgressPercent({ transferred: 1, total: 2 })).toBe(50);
  expect(updateProgressPercent({ transferred: 1, total: 0 })).toBeUndefined();
});
