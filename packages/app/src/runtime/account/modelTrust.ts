/**
 * Whether the models in the store belong to the account that is signed in now. The marks belong to the page and outlive
 * its runtimes.
 */
const records = new Map<string, { generation: number; trusted: boolean }>();

/** Nothing is sent from a workspace while its models aren't trusted. */
export function isModelInventoryTrusted(directory: string): boolean {
  return records.get(directory)?.trusted ?? true;
}

/** Rises with each change of the account. */
export function getModelInventoryGeneration(directory: string): number {
  return records.get(directory)?.generation ?? 0;
}

function distrust(directory: string, generation: number): number {
  records.set(directory, { generation, trusted: false });
  return generation;
}

export function markModelInventoryUntrusted(directory: string): number {
  return distrust(directory, getModelInventoryGeneration(directory));
}

/** A load that began before can't make the models trusted any more. */
export function advanceModelInventoryGeneration(directory: string): number {
  return distrust(directory, getModelInventoryGeneration(directory) + 1);
}

/** False when the account has changed since that generation. */
export function settleModelInventoryTrust(directory: string, generation: number, trusted: boolean): boolean {
  if (getModelInventoryGeneration(directory) !== generation) return false;
  records.set(directory, { generation, trusted });
  return true;
}

/** For tests. */
export function resetModelInventoryTrust(): void {
  records.clear();
}
