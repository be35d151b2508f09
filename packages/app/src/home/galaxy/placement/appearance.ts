import { isPlainRecord } from "@ostrel/protocol/records";
import { useCallback, useEffect, useState } from "react";
import { onPageEvent, sendPageEvent } from "../../../util/pageEvents";
import { onStorageChange, pageStorage } from "../../../util/storage";
import { compareText } from "../../../util/text";
import { clamp } from "../engine/model";

/** What the user chose for the layout, and the colours that projects and groups keep. */

const APPEARANCE_KEY = "ostrel.galaxy-appearance.v1";
export const PLANET_PALETTE_KEY = "ostrel.galaxy-planet-palette.v1";
export const HALO_PALETTE_KEY = "ostrel.galaxy-halo-palette.v1";
export const PLANET_FAMILY_COUNT = 4;
export const HALO_FAMILY_COUNT = 6;

export interface GalaxyAppearance {
  /** 0.8 to 1.4 */
  readonly spacing: number;
  readonly sizeByOpened: boolean;
  readonly centerByOpened: boolean;
}

const DEFAULTS: GalaxyAppearance = Object.freeze({ spacing: 1, sizeByOpened: true, centerByOpened: true });

const spacingOf = (value: unknown) =>
  typeof value === "number" && Number.isFinite(value) ? clamp(value, 0.8, 1.4) : DEFAULTS.spacing;

function readStored(key: string): Readonly<Record<string, unknown>> | undefined {
  try {
    const value: unknown = JSON.parse(pageStorage.read(key) ?? "null");
    return isPlainRecord(value) && value["version"] === 1 ? value : undefined;
  } catch {
    // As if nothing were stored.
    return undefined;
  }
}

function loadGalaxyAppearance(): GalaxyAppearance {
  const stored = readStored(APPEARANCE_KEY);
  if (!stored) return DEFAULTS;
  return {
    spacing: spacingOf(stored["spacing"]),
    sizeByOpened: stored["sizeByOpened"] !== false,
    centerByOpened: stored["centerByOpened"] !== false,
  };
}

export interface GalaxyAppearanceControl {
  readonly options: GalaxyAppearance;
  /** False when it couldn't be stored; then nothing changes. */
  readonly update: (patch: Partial<GalaxyAppearance>) => boolean;
}

export function useGalaxyAppearance(): GalaxyAppearanceControl {
  const [options, setOptions] = useState(loadGalaxyAppearance);
  useEffect(() => {
    const reload = () => setOptions(loadGalaxyAppearance());
    const stops = [
      onPageEvent("ostrel:galaxy-appearance-changed", reload),
      onStorageChange((key) => {
        if (key === null || key === APPEARANCE_KEY) reload();
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  const update = useCallback(
    (patch: Partial<GalaxyAppearance>) => {
      const merged = { ...options, ...patch };
      const next = { ...merged, spacing: spacingOf(merged.spacing) };
      if (!pageStorage.write(APPEARANCE_KEY, JSON.stringify({ version: 1, ...next }))) return false;
      setOptions(next);
      sendPageEvent("ostrel:galaxy-appearance-changed");
      return true;
    },
    [options],
  );
  return { options, update };
}

// Colours

export interface PaletteLedger {
  /** From id to colour family. */
  readonly indices: ReadonlyMap<string, number>;
  readonly lastAssigned?: number | undefined;
}

const EMPTY_LEDGER: PaletteLedger = Object.freeze({ indices: new Map<string, number>() });

function loadPaletteLedger(key: string, familyCount: number): PaletteLedger {
  const stored = readStored(key);
  const entries = stored?.["entries"];
  if (stored?.["familyCount"] !== familyCount || !Array.isArray(entries)) return EMPTY_LEDGER;
  const isFamily = (value: unknown): value is number =>
    Number.isInteger(value) && Number(value) >= 0 && Number(value) < familyCount;
  const isEntry = (entry: unknown): entry is [string, number] =>
    Array.isArray(entry) && entry.length === 2 && typeof entry[0] === "string" && isFamily(entry[1]);
  const last = stored["lastAssigned"];
  return { indices: new Map(entries.filter(isEntry)), lastAssigned: isFamily(last) ? last : undefined };
}

/** Gives each id a family. Old ones keep theirs, as long as no family has more than one id more than another. */
export function balancePaletteLedger(
  ids: Iterable<string>,
  familyCount: number,
  ledger: PaletteLedger = EMPTY_LEDGER,
): PaletteLedger {
  if (!Number.isInteger(familyCount) || familyCount < 1) throw new RangeError("familyCount must be a positive integer");
  const wanted = [...new Set(ids)].sort(compareText);
  const counts = Array.from({ length: familyCount }, () => 0);
  const count = (family: number) => counts[family] ?? 0;
  const indices = new Map<string, number>();
  for (const id of wanted) {
    const family = ledger.indices.get(id);
    if (family === undefined || !(family >= 0 && family < familyCount)) continue;
    indices.set(id, family);
    counts[family] = count(family) + 1;
  }
  const kept = new Set(indices.keys());
  let last = ledger.lastAssigned;
  const pick = () => {
    const fewest = Math.min(...counts);
    const rare = [...counts.keys()].filter((family) => count(family) === fewest);
    return rare.find((family) => family !== last) ?? rare[0] ?? 0;
  };
  let newest: string | undefined;
  for (const id of wanted) {
    if (kept.has(id)) continue;
    const family = pick();
    indices.set(id, family);
    counts[family] = count(family) + 1;
    last = family;
    newest = id;
  }
  const order = [...wanted.filter((id) => !kept.has(id)).reverse(), ...wanted.filter((id) => kept.has(id)).reverse()];
  while (Math.max(...counts) - Math.min(...counts) > 1) {
    const fullest = counts.indexOf(Math.max(...counts));
    const moved = order.find((id) => indices.get(id) === fullest);
    if (moved === undefined) break;
    const family = pick();
    indices.set(moved, family);
    counts[fullest] = count(fullest) - 1;
    counts[family] = count(family) + 1;
  }
  if (newest !== undefined) last = indices.get(newest);
  const isSame =
    indices.size === ledger.indices.size &&
    last === ledger.lastAssigned &&
    wanted.every((id) => indices.get(id) === ledger.indices.get(id));
  return isSame ? ledger : { indices, lastAssigned: last };
}

/** The colour families of these ids; keep the list the same while its content is. */
export function usePaletteLedger(
  ids: readonly string[],
  familyCount: number,
  key: string,
): ReadonlyMap<string, number> {
  const [ledger, setLedger] = useState(() => loadPaletteLedger(key, familyCount));
  const balanced = balancePaletteLedger(ids, familyCount, ledger);
  if (balanced !== ledger) setLedger(balanced);
  useEffect(() => {
    const { indices, lastAssigned } = balanced;
    const document = { version: 1, familyCount, entries: [...indices], lastAssigned };
    // If the colours can't be stored, they last as long as the page.
    pageStorage.write(key, JSON.stringify(document));
  }, [balanced, familyCount, key]);
  return balanced.indices;
}
