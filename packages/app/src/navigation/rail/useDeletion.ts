import type { SessionInfo } from "@ostrel/protocol/engine";
import { useCallback, useMemo, useState } from "react";
import { translate } from "../../i18n/translate";
import { useStableRuntimeSelector } from "../../runtime/provider/hooks";
import type { EngineState } from "../../runtime/store/engineStore";
import { listedTitle } from "../../session/titles/autoTitle";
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

/** What couldn't be done with a conversation of the list; the next attempt takes it back. */
export function useListFailure() {
  const [failure, setFailure] = useState<"navigation" | { readonly undeleted: SessionInfo }>();
  const open = useCallback(async (openSession: () => Promise<boolean> | undefined) => {
    setFailure(undefined);
    const isOpen = await openSession()?.catch(() => false);
    if (!isOpen) setFailure("navigation");
  }, []);
  const remove = useCallback(async (session: SessionInfo, deleteSession: () => Promise<void>) => {
    setFailure(undefined);
    await deleteSession().catch(() => setFailure({ undeleted: session }));
  }, []);
  const text =
    failure === "navigation"
      ? translate("notifications.navigationFailed")
      : failure && translate("session.deleteFailed", { title: listedTitle(failure.undeleted) });
  return { text, open, remove };
}
