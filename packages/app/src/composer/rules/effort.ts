import type { ModelRef, ProviderInventory } from "@ostrel/protocol/engine";

/** Providers name their effort levels as they like; the slider shows the levels that all of them mean. */

const EFFORT_LEVELS = ["none", "low", "medium", "high", "xhigh", "max", "ultra"] as const;
type EffortLevel = (typeof EFFORT_LEVELS)[number];

const ALIASES: ReadonlyMap<string, EffortLevel> = new Map([
  ["none", "none"],
  ["minimal", "low"],
  ["low", "low"],
  ["medium", "medium"],
  ["moderate", "medium"],
  ["high", "high"],
  ["extended", "xhigh"],
  ["xhigh", "xhigh"],
  ["veryhigh", "xhigh"],
  ["max", "max"],
  ["ultra", "ultra"],
]);

function plainName(variant: string): string {
  return variant
    .trim()
    .toLowerCase()
    .replace(/[\s_-]/g, "");
}

function effortLevelOf(variant: string | undefined): EffortLevel | undefined {
  return variant === undefined ? undefined : ALIASES.get(plainName(variant));
}

export function displayedEffort(variant: string | undefined): string {
  if (!variant) return "default";
  return effortLevelOf(variant) ?? variant.trim().toLowerCase();
}

export interface EffortOption {
  readonly label: string;
  /** The provider's own name. */
  readonly value: string;
}

export interface EffortOptions {
  /** In the order of the levels, each level once. */
  readonly canonical: readonly EffortOption[];
  readonly custom: readonly EffortOption[];
}

export function effortOptionsOf(providers: ProviderInventory | undefined, model: ModelRef | undefined): EffortOptions {
  const provider = providers?.all.find(({ id }) => id === model?.providerID);
  const record = Object.entries(provider?.models ?? {}).find(
    ([key, { id }]) => key === model?.modelID || id === model?.modelID,
  )?.[1];
  const names = Object.keys(record?.variants ?? {}).filter((name) => name.trim() !== "");
  const byLevel = new Map<EffortLevel, string>();
  for (const name of names) {
    const level = effortLevelOf(name);
    // The level's own name wins over an alias.
    if (level && (!byLevel.has(level) || plainName(name) === level)) byLevel.set(level, name);
  }
  return {
    canonical: EFFORT_LEVELS.flatMap((level) => {
      const value = byLevel.get(level);
      return value === undefined ? [] : [{ label: level, value }];
    }),
    custom: names.filter((name) => !effortLevelOf(name)).map((name) => ({ label: name, value: name })),
  };
}

export function selectedEffortIndex(options: readonly EffortOption[], variant: string | undefined): number {
  if (!variant) return -1;
  const exact = options.findIndex(({ value }) => value === variant);
  return exact >= 0 ? exact : options.findIndex(({ label }) => label === effortLevelOf(variant));
}
