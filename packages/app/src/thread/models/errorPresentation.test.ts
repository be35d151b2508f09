import { expect, test, vi } from "vitest";
import { speakEnglish } from "../../../test/language";
import { translate } from "../../i18n/translate";
import { classifyDocumentError } from "./documentErrors";
import {
  buildErrorPresentation,
  copyTraceId,
  MISSING_ERROR_DETAIL,
  publicErrorGuidance,
  recoveryStatusText,
} from "./errorPresentation";

test("an error is told in a line and in full", () => {
  speakEnglish();
  expect(buildErrorPresentation("ProviderModelNotFound: x (token=abc)")).toEqual({
    summary: "This model is unavailable. Switch models and retry.",
    detail: "ProviderModelNotFound: x (token=[REDACTED]",
  });
  expect(buildErrorPresentation("")).toEqual({ summary: "This reply did not complete. Please retry." });
  expect(buildErrorPresentation("gone\n away")).toEqual({ summary: "gone away", detail: "gone\n away" });
  const long = buildErrorPresentation("word ".repeat(80));
  expect(long.summary).toHaveLength(300);
  expect(long.summary).toMatch(/\.\.\.$/);
  expect(buildErrorPresentation(MISSING_ERROR_DETAIL)).not.toHaveProperty("detail");
});

test.each([
  [{ action: "stop" }, "running", "background tasks are still running"],
  [{ action: "stop" }, undefined, "This task has stopped"],
  [{ action: "fix_input", reason: "context_window_exceeded" }, undefined, "Compact or reduce the input"],
  [{ action: "fix_input", reason: "malformed_json" }, undefined, "Adjust the input"],
  [{ recovery: "continuing", recoveryAction: "check_result" }, undefined, "checking existing execution records"],
  [{ action: "new_action" }, undefined, "This task has stopped"],
  [{ requestID: "req_1" }, undefined, undefined],
] as const)("guidance for %j", (error, background, text) => {
  speakEnglish();
  const guidance = publicErrorGuidance(error, background);
  if (text === undefined) expect(guidance).toBeUndefined();
  else expect(guidance).toContain(text);
});

test("a recovery without a known action is still told", () => {
  speakEnglish();
  expect(recoveryStatusText("fix_input")).toBe(`Automatic recovery · ${translate("conversation.recovery.fix_input")}`);
  expect(recoveryStatusText("unknown")).toBe("Waiting for a recovery status update");
});

test("only a real trace id is copied", async () => {
  const writeText = vi.fn(async () => {});
  const id = "a".repeat(32);
  expect(await copyTraceId(id, { writeText })).toBe(true);
  expect(await copyTraceId("0".repeat(32), { writeText })).toBe(false);
  expect(await copyTraceId(id.toUpperCase(), { writeText })).toBe(false);
  expect(await copyTraceId(id, undefined)).toBe(false);
  expect(await copyTraceId(id, { writeText: () => Promise.reject(new Error("denied")) })).toBe(false);
  expect(writeText).toHaveBeenCalledTimes(1);
});

test.each([
  ["fetch failed: missing glyphs", "provider"],
  ["Unsupported PDF image type", "image-format"],
  ["the PDF writer supports PNG only", "image-format"],
  ["font Foo could not be loaded", "font"],
  ["font Foo\nnot found", "unknown"],
  ["preview evidence is out of date", "preview-required"],
  ["预览记录已过期", "preview-required"],
  ["Unexpected token '}' in expression", "shell-syntax"],
  ["", "unknown"],
])("document error %j is of kind %s", (text, kind) => {
  expect(classifyDocumentError(text)).toMatchObject({ kind, truncated: false });
});

test("a document error of any length is cut, and its secrets go first", () => {
  const { detail, truncated } = classifyDocumentError(`password=hunter2 ${"provider x ".repeat(4e5)}`);
  expect(detail).toHaveLength(2000);
  expect(detail).toContain("password=[REDACTED]");
  expect(truncated).toBe(true);
});
