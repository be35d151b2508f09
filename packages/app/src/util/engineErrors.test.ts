import { expect, test } from "vitest";
import { findErrorMessage, isRecoveryContinuing, normalizeModelErrorMetadata, toErrorMessage } from "./engineErrors";

test("error texts: each reader has its own order", () => {
  const error = { data: { message: "precise" }, message: "general", name: "E" };
  expect([toErrorMessage(error), findErrorMessage(error)]).toEqual(["precise", "general"]);
  const holdsItself: Record<string, unknown> = {};
  holdsItself["self"] = holdsItself;
  expect(["", { a: 1 }, 1n, holdsItself].map(toErrorMessage)).toEqual([
    "Unknown error",
    '{"a":1}',
    "1",
    "Unknown error",
  ]);
  expect([findErrorMessage({ error: { message: "inner" }, name: "E" }), findErrorMessage(5)]).toEqual([
    "inner",
    undefined,
  ]);
});

test.each([
  [{ reason: "new_reason", action: "retry" }, { action: "stop" }],
  [
    { reason: "model_busy", action: "retry", recovery: "continuing" },
    { reason: "model_busy", action: "retry", recovery: "continuing" },
  ],
  [
    { reason: "content_policy_rejected", action: "retry", recovery: "continuing" },
    { reason: "content_policy_rejected", action: "retry" },
  ],
  [
    { action: "retry", recoveryAction: "fix_input", recovery: "continuing" },
    { action: "retry", recoveryAction: "fix_input" },
  ],
  [{ requestID: "a b" }, undefined],
  ["text", undefined],
])("public metadata %j is read as %j", (metadata, expected) => {
  expect(normalizeModelErrorMetadata(metadata)).toEqual(expected);
});

test("only errors of the model's API have public metadata", () => {
  const data = { metadata: { recovery: "continuing" } };
  expect(isRecoveryContinuing({ name: "APIError", data })).toBe(true);
  expect(isRecoveryContinuing({ name: "OtherError", data })).toBe(false);
});
