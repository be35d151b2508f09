import { FolderTree, X } from "lucide-react";
import { useEffect, useSyncExternalStore } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { createStore, perOwner, type WritableStore } from "../../util/store";
import { useRuntime, useWorkspaceSwitch } from "../provider/hooks";
import { NoticeAction, WorkspaceNotice } from "../provider/WorkspaceNotice";
import type { EngineTransport } from "../wire/transport";
import { isWindowAt } from "../workspace/currentWorkspace";
import { workspaceScopeChecker } from "./workspaceScope";

/**
 * The folder whose notice is on show. Kept outside the component, which is mounted anew when the window leaves the home
 * view.
 */
const pointedOutIn = perOwner<EngineTransport, WritableStore<string | undefined>>(() =>
  createStore<string | undefined>(undefined),
);

/** Says once that a folder is too broad for a workspace. */
export function WorkspaceScopeNotice({ directory }: { readonly directory: string }) {
  useLocale();
  const { transport } = useRuntime();
  const { controller, snapshot } = useWorkspaceSwitch();
  const isIdle = snapshot.phase === "idle";
  const pointedOut = pointedOutIn(transport);
  const isShown = useSyncExternalStore(pointedOut.subscribe, pointedOut.getSnapshot) === directory;

  useEffect(() => {
    if (!isIdle) return;
    const abort = new AbortController();
    const isCurrent = () =>
      !abort.signal.aborted && isWindowAt(directory) && (!controller || controller.getSnapshot().phase === "idle");
    const timer = setTimeout(async () => {
      const isNeeded = await workspaceScopeChecker.check(transport, directory, abort.signal, isCurrent);
      if (isNeeded && isCurrent()) pointedOut.set(directory);
    });
    return () => {
      clearTimeout(timer);
      abort.abort();
    };
  }, [transport, directory, isIdle, controller, pointedOut]);

  if (!isIdle || !isShown || !isWindowAt(directory)) return null;
  return (
    <WorkspaceNotice data-testid="workspace-scope-notice" data-target-directory={directory}>
      <FolderTree className="i" />
      <p className="grow">{translate("ws.scope.oversized")}</p>
      <NoticeAction
        label={translate("ws.scope.dismiss")}
        testID="workspace-scope-dismiss"
        onClick={() => pointedOut.set(undefined)}
      >
        <X className="i" />
      </NoticeAction>
    </WorkspaceNotice>
  );
}
