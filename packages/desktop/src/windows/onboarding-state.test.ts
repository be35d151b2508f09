import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { freshFolder } from "../../test/fake-shell";
import { createOnboardingStateStore, type OnboardingStorage, onboardingFile } from "./onboarding-state";

function storeOf(io: OnboardingStorage) {
  const published: unknown[] = [];
  const stages: string[] = [];
  const store = createOnboardingStateStore({
    io,
    publish: (state) => published.push(state),
    diagnose: (stage) => stages.push(stage),
  });
  return { store, published, stages };
}

const COMPLETED = { version: 1, status: "completed" };
const PENDING = { version: 1, status: "pending" };

it.each([
  ["an old profile without a record", undefined, true, COMPLETED, [COMPLETED], []],
  ["a new profile", undefined, false, PENDING, [], []],
  ["a record counts more than the evidence", JSON.stringify(PENDING), true, PENDING, [], []],
  ["a list is no record", "[]", true, PENDING, [], ["read"]],
  ["another version is none either", '{"version":2,"status":"completed"}', true, PENDING, [], ["read"]],
])("%s", async (_name, stored, legacyProfile, state, published, stages) => {
  using folder = freshFolder();
  const file = path.join(folder.path, "state.json");
  if (stored !== undefined) writeFileSync(file, stored);
  const made = storeOf(onboardingFile(file));
  expect(await made.store.get({ legacyProfile })).toEqual(state);
  expect({ published: made.published, stages: made.stages }).toEqual({ published, stages });
  expect(JSON.parse(readFileSync(file, "utf8"))).toEqual(state);
});

it("completes once, and writes again after a failure", async () => {
  let full = true;
  const written: string[] = [];
  const made = storeOf({
    read: async () => undefined,
    async write({ status }) {
      if (full && status === "completed") throw new Error("disk full");
      written.push(status);
    },
  });
  const failed = { ...COMPLETED, persistenceError: true };
  expect(await Promise.all([made.store.complete(), made.store.get({ legacyProfile: true })])).toEqual([failed, failed]);
  full = false;
  expect(await made.store.complete()).toEqual(COMPLETED);
  await made.store.complete();
  expect({ written, published: made.published }).toEqual({
    written: ["pending", "completed"],
    published: [failed, COMPLETED],
  });
  await expect(made.store.get({ legacyProfile: "yes" })).rejects.toThrow("invalid onboarding initialization");
});
