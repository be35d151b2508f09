import type { OstrelBridge } from "@ostrel/protocol/bridge";

/** The host answers for so many files at once. */
const FILE_BATCH = 100;

export function inBatches<T>(items: readonly T[]): T[][] {
  return Array.from({ length: Math.ceil(items.length / FILE_BATCH) }, (_, index) =>
    items.slice(index * FILE_BATCH, (index + 1) * FILE_BATCH),
  );
}

/** Those of the workspace's files that exist. A question that fails hides its own files, not the others. */
export async function findExistingFiles(
  find: NonNullable<OstrelBridge["existingWorkspaceFiles"]>,
  paths: readonly string[],
): Promise<readonly string[]> {
  const answers = inBatches(paths).map((batch) => find({ paths: batch }).catch((): readonly string[] => []));
  return (await Promise.all(answers)).flat();
}
