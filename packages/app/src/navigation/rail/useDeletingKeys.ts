import { useMemo } from "react";
import { useStableRuntimeSelector } from "../../runtime/provider/hooks";
import type { EngineState } from "../../runtime/store/engineStore";
import { storedSessionKey } from "../../util/ids";

const listDeleting = ({ instances }: EngineState) =>
  Object.entries(instances).flatMap(([directory, instance]) =>
    Object.keys(instance?.deleting ?? {}).map((id) => storedSessionKey(directory, id)),
  );

/** Keys (`storedSessionKey`) of the conversations that are being deleted just now. */
export function useDeletingKeys(): ReadonlySet<string> {
  const keys = useStableRuntimeSelector(listDeleting);
  return useMemo(() => new Set(keys), [keys]);
}
