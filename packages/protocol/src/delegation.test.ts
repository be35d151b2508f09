import { expect, test } from "vitest";
import {
  cloneDelegationMetadata,
  cloneDelegationPreferences,
  type DelegationMetadata,
  type DelegationPreferences,
  hasDelegationOverrides,
  isValidDelegationMetadata,
  isValidDelegationPreferences,
  resolveDelegationSelection,
} from "./delegation";

const model = { providerID: "p", modelID: "m" };
const fixed = { mode: "fixed", model } as const;
const agents = (names: string[]) => ({
  version: 1,
  task: { agents: Object.fromEntries(names.map((name) => [name, {}])) },
});

test.each([
  [true, { version: 1 }],
  [true, { version: 1, task: { defaults: { model: fixed }, agents: { explore: { reasoning: { mode: "parent" } } } } }],
  [true, agents(Array.from({ length: 128 }, (_, index) => `a${index}`))],
  [false, agents(Array.from({ length: 129 }, (_, index) => `a${index}`))],
  [false, agents([" explore"])],
  [false, agents(["constructor"])],
  [false, agents(["x".repeat(257)])],
  [false, { version: 2 }],
  [false, { version: 1, other: 1 }],
  [false, { version: 1, task: { defaults: { model: { mode: "fixed" } } } }],
  [false, { version: 1, task: { defaults: { model: { mode: "legacy", model } } } }],
  [false, { version: 1, workflow: { profiles: { deploy: {} } } }],
  [false, { version: 1, task: 1n }],
])("preferences valid: %s", (valid, value) => {
  expect(isValidDelegationPreferences(value)).toBe(valid);
});

test("the size limit counts bytes", () => {
  const names = Array.from({ length: 128 }, (_, index) => `${"代".repeat(180)}${index}`);
  expect(JSON.stringify(agents(names)).length).toBeLessThan(65_536);
  expect(isValidDelegationPreferences(agents(names))).toBe(false);
});

const preferences: DelegationPreferences = {
  version: 1,
  task: { defaults: { reasoning: { mode: "parent" } }, agents: { explore: { model: fixed } } },
};

test("model and effort come from the row or the group, each by itself", () => {
  expect(resolveDelegationSelection(preferences, { kind: "task", agent: "explore" })).toEqual({
    model: fixed,
    reasoning: { mode: "parent" },
    source: { model: "row", reasoning: "group" },
  });
  expect(resolveDelegationSelection(preferences, { kind: "task", agent: "constructor" }).source.model).toBe("legacy");
  expect(resolveDelegationSelection(undefined, { kind: "workflow", profile: "build" })).toEqual({
    model: { mode: "legacy" },
    reasoning: { mode: "legacy" },
    source: { model: "legacy", reasoning: "legacy" },
  });
});

test("the parent's effort overrides only where the parent may have one", () => {
  const parentEffort: DelegationPreferences = { version: 1, task: { defaults: { reasoning: { mode: "parent" } } } };
  expect(hasDelegationOverrides(undefined)).toBe(false);
  expect(hasDelegationOverrides({ version: 1 })).toBe(false);
  expect(hasDelegationOverrides(parentEffort)).toBe(true);
  expect(hasDelegationOverrides(parentEffort, undefined, { model })).toBe(false);
  expect(hasDelegationOverrides(parentEffort, undefined, { model, variant: "high" })).toBe(true);
  expect(hasDelegationOverrides(preferences, { kind: "workflow", profile: "build" })).toBe(false);
});

const metadata: DelegationMetadata = {
  version: 1,
  requested: {
    target: { kind: "task", agent: "explore" },
    selection: { model: fixed, reasoning: { mode: "legacy" }, source: { model: "row", reasoning: "legacy" } },
    parent: { model },
    model,
    reasoningSource: "legacy",
  },
  effective: { model, status: "resolved" },
};

test("metadata is checked at every level", () => {
  const withReason = (fallbackReason: string) => ({
    ...metadata,
    effective: { ...metadata.effective, fallbackReason },
  });
  const target = { kind: "task", agent: "explore", profile: "build" };
  expect(isValidDelegationMetadata(metadata)).toBe(true);
  expect(isValidDelegationMetadata(withReason("x".repeat(512)))).toBe(true);
  expect(isValidDelegationMetadata(withReason("x".repeat(513)))).toBe(false);
  expect(isValidDelegationMetadata(withReason(""))).toBe(false);
  expect(isValidDelegationMetadata({ ...metadata, requested: { ...metadata.requested, target } })).toBe(false);
});

test("copies share nothing with the original, and invalid documents aren't copied", () => {
  const copy = cloneDelegationMetadata(metadata);
  expect(copy).toEqual(metadata);
  expect(copy.effective.model).not.toBe(metadata.effective.model);
  expect(() => cloneDelegationPreferences({ version: 3 })).toThrow("Invalid delegation preferences v1");
});
