import type { SessionInfo } from "@ostrel/protocol/engine";
import { useMemo, useState } from "react";
import { translate } from "../../i18n/translate";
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

/** Deletes conversations and keeps the name of the one that couldn't be deleted. */
export function useDeletion() {
  const [failed, setFailed] = useState<string>();
  const clear = () => setFailed(undefined);
  return {
    failure: failed && translate("session.deleteFailed", { title: failed }),
    clear,
    async run(session: SessionInfo, remove: () => Promise<void>): Promise<void> {
      clear();
      try {
        await remove();
      } catch {
        setFailed(session.title || session.id);
      }
    },
  };
}
