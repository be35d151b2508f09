import { FolderTree, X } from "lucide-react";
import { useEffect, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime, useWorkspaceSwitch } from "../provider/hooks";
import { NoticeAction, WorkspaceNotice } from "../provider/WorkspaceNotice";
import type { EngineTransport } from "../wire/transport";
import { isWindowAt } from "../workspace/currentWorkspace";
import { workspaceScopeChecker } from "./workspaceScope";

/** Says once that a folder is too broad for a workspace. */
export function WorkspaceScopeNotice({ directory }: { readonly directory: string }) {
  useLocale();
  const { transport } = useRuntime();
  const { controller, snapshot } = useWorkspaceSwitch();
  const isIdle = snapshot.phase === "idle";
  const [shown, setShown] = useState<{ readonly transport: EngineTransport; readonly directory: string }>();

  useEffect(() => {
    if (!isIdle) return;
    const abort = new AbortController();
    const isCurrent = () =>
      !abort.signal.aborted && isWindowAt(directory) && (!controller || controller.getSnapshot().phase === "idle");
    const timer = setTimeout(async () => {
      const isNeeded = await workspaceScopeChecker.check(transport, directory, abort.signal, isCurrent);
      if (isNeeded && isCurrent()) setShown({ transport, directory });
    });
    return () => {
      clearTimeout(timer);
      abort.abort();
    };
  }, [transport, directory, isIdle, controller]);

  const isShown = shown?.transport === transport && shown.directory === directory;
  if (!isIdle || !isShown || !isWindowAt(directory)) return null;
  return (
    <WorkspaceNotice data-testid="workspace-scope-notice" data-target-directory={directory}>
      <FolderTree className="i" />
      <p className="grow">{translate("ws.scope.oversized")}</p>
      <NoticeAction
        label={translate("ws.scope.dismiss")}
        testID="workspace-scope-dismiss"
        onClick={() => setShown(undefined)}
      >
        <X className="i" />
      </NoticeAction>
    </WorkspaceNotice>
  );
}
