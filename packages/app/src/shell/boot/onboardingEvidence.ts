/**
 * Runs first in the document: the application writes some of these keys as soon as it starts, so this is the last
 * moment that shows whether the profile was in use before.
 */
import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { isPlainRecord } from "@ostrel/protocol/records";

const MARKER_KEY = "ostrel.onboarding.v1";

const LEGACY_KEYS: ReadonlySet<string> = new Set([
  "ostrel.settings",
  "ostrel.layout.v1",
  "ostrel.layout.v2",
  "ostrel.workspaces",
  "ostrel.workspaces.code.v1",
  "ostrel.workspaces.doc.v1",
  "ostrel.activeWorkspace.v1",
  "ostrel.prefs.global",
  "ostrel.projectTabs.v1",
  "ostrel.projectTabs.doc.v1",
  "ostrel.session.active.v1",
]);

export interface OnboardingMarker {
  readonly version: 1;
  readonly status: "pending" | "completed";
}

export interface OnboardingEvidence {
  /** The profile was in use before anybody asked for its onboarding state. */
  readonly legacyProfile: boolean;
  readonly state: OnboardingMarker | undefined;
}

declare global {
  var __ORVANE_ONBOARDING_BOOT__: OnboardingEvidence | undefined;
}

function isLegacyKey(key: string): boolean {
  return LEGACY_KEYS.has(key) || key.startsWith("ostrel.lastSession.") || key.startsWith("ostrel.prefs.");
}

function readMarker(text: string | null): OnboardingMarker | undefined {
  try {
    const value: unknown = JSON.parse(text ?? "null");
    if (!isPlainRecord(value) || value["version"] !== 1) return undefined;
    const { status } = value;
    return status === "pending" || status === "completed" ? { version: 1, status } : undefined;
  } catch {
    return undefined; // a broken marker is decided afresh
  }
}

export function collectOnboardingEvidence(
  storage: Pick<Storage, "getItem" | "setItem" | "key" | "length">,
  bridge: OstrelBridge | undefined,
): OnboardingEvidence {
  let legacyProfile = false;
  let state: OnboardingMarker | undefined;
  try {
    state = readMarker(storage.getItem(MARKER_KEY));
    for (let index = 0; index < storage.length && !legacyProfile; index += 1) {
      legacyProfile = isLegacyKey(storage.key(index) ?? "");
    }
    // Once found new, a profile doesn't become an old one by a restart.
    if (state) legacyProfile = state.status === "completed";
    if (!bridge?.getOnboardingState) {
      state ??= { version: 1, status: legacyProfile ? "completed" : "pending" };
      storage.setItem(MARKER_KEY, JSON.stringify(state));
    } else if (!legacyProfile) {
      // The host decides; this keeps a new profile new if the host can't write.
      storage.setItem(MARKER_KEY, JSON.stringify({ version: 1, status: "pending" }));
    }
  } catch {
    // No storage: what was found so far stands.
  }
  return Object.freeze({ legacyProfile, state });
}
