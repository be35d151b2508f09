/** Oldest development engine that the host adopts in place of its own. */
export const MIN_ADOPTABLE_ENGINE_VERSION = "3.3.22-beta.3";

interface EngineVersion {
  readonly triple: readonly [number, number, number];
  readonly channel: "beta" | "rc" | null;
  readonly prerelease: number | null;
}

export type AdoptionVerdict =
  | { readonly adopt: true }
  | { readonly adopt: false; readonly reason: "unreachable" | "unversioned" }
  | { readonly adopt: false; readonly reason: "outdated"; readonly version: string; readonly floor: string };

/** At most nine digits a number: a longer one would overflow and pass as newer than anything. */
function parseEngineVersion(text: unknown): EngineVersion | null {
  if (typeof text !== "string") return null;
  const match = /^(\d{1,9})\.(\d{1,9})\.(\d{1,9})(?:-(beta|rc)\.(\d{1,9}))?$/i.exec(text.trim());
  if (!match) return null;
  const channel = match[4]?.toLowerCase();
  return {
    triple: [Number(match[1]), Number(match[2]), Number(match[3])],
    channel: channel === "beta" || channel === "rc" ? channel : null,
    prerelease: match[5] === undefined ? null : Number(match[5]),
  };
}

/**
 * Within one triple a version without prerelease is the oldest: it was cut from an earlier baseline and may lack what
 * the prereleases have. Null when either version can't be read.
 */
export function compareEngineVersions(a: unknown, b: unknown): -1 | 0 | 1 | null {
  const left = parseEngineVersion(a);
  const right = parseEngineVersion(b);
  if (!left || !right) return null;
  const rank = ({ triple, channel, prerelease }: EngineVersion) => [
    ...triple,
    channel === null ? 0 : channel === "beta" ? 1 : 2,
    prerelease ?? 0,
  ];
  const other = rank(right);
  for (const [index, value] of rank(left).entries()) {
    const difference = value - (other[index] ?? 0);
    if (difference !== 0) return difference < 0 ? -1 : 1;
  }
  return 0;
}

export function evaluateAdoption(candidate: {
  readonly healthy: boolean;
  readonly version?: string | undefined;
  readonly floor?: string;
}): AdoptionVerdict {
  const { healthy, version, floor = MIN_ADOPTABLE_ENGINE_VERSION } = candidate;
  if (!healthy) return { adopt: false, reason: "unreachable" };
  const order = compareEngineVersions(version, floor);
  if (order === null || version === undefined) return { adopt: false, reason: "unversioned" };
  return order < 0 ? { adopt: false, reason: "outdated", version, floor } : { adopt: true };
}
