import type { SessionInfo } from "@ostrel/protocol/engine";
import { useCallback, useState } from "react";
import { translate } from "../../i18n/translate";
import { listedTitle } from "../../session/titles/autoTitle";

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
      ? translate("session.openFailed")
      : failure && translate("session.deleteFailed", { title: listedTitle(failure.undeleted) });
  return { text, open, remove };
}
