import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { expect, it } from "vitest";
import { collectOnboardingEvidence } from "./onboardingEvidence";

const MARKER = "ostrel.onboarding.v1";
const HOST: OstrelBridge = { getOnboardingState: async () => ({ version: 1, status: "pending" }) };
const marker = (status: string) => JSON.stringify({ version: 1, status });

it.each<[string, Record<string, string>, OstrelBridge | undefined, boolean, string | undefined]>([
  ["old profile, no host", { "ostrel.prefs.global": "{}" }, undefined, true, marker("completed")],
  ["new profile", {}, HOST, false, marker("pending")],
  ["old profile: the host decides", { "ostrel.lastSession.x": "1" }, HOST, true, undefined],
  [
    "once found new, it stays new",
    { "ostrel.settings": "{}", [MARKER]: marker("pending") },
    HOST,
    false,
    marker("pending"),
  ],
  [
    "a broken marker is decided afresh",
    { "ostrel.settings": "{}", [MARKER]: "{" },
    undefined,
    true,
    marker("completed"),
  ],
])("%s", (_name, stored, bridge, legacyProfile, written) => {
  const items = new Map(Object.entries(stored));
  const storage = {
    length: items.size,
    key: (index: number) => [...items.keys()][index] ?? null,
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
  };
  expect(collectOnboardingEvidence(storage, bridge).legacyProfile).toBe(legacyProfile);
  expect(items.get(MARKER)).toBe(written);
});
