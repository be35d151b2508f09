import { Suspense, useState } from "react";
import { SendQueueDispatcher } from "../composer/queue/SendQueueDispatcher";
import { RuntimeProvider } from "../connection/RuntimeProvider";
import { useRuntimeBoot } from "../runtime/provider/hooks";
import { AppAttemptHistoryLoader, AttemptHistoryLoaderContext } from "../session/attempts/AttemptHistory";
import { AttemptModelViewContext, LoadingAttemptModelMetadata } from "../session/attempts/AttemptModelMetadata";
import { unmarkWorkspaceClosed } from "../state/viewMemory";
import { LoginGate, preloadFirstViews } from "./lazyViews";
import { createShellPage, type ShellPage } from "./navigation/shellPage";
import { StartupPlaceholder } from "./start/StartupOverlay";
import { WorkspaceShell } from "./WorkspaceShell";

async function loadStartCode() {
  const [runtime] = await Promise.all([import("../connection/createOstrelRuntime"), preloadFirstViews(location.hash)]);
  return runtime;
}

/** Every committed change of the workspace starts the shell anew. */
function BootKeyedWorkspaceShell({ page }: { readonly page: ShellPage }) {
  const { bootId } = useRuntimeBoot();
  return <WorkspaceShell key={bootId} page={page} />;
}

export function AppRoot() {
  const [page] = useState(createShellPage);
  return (
    <RuntimeProvider
      StartupScreen={StartupPlaceholder}
      loadFactory={loadStartCode}
      onDirectoryActivated={unmarkWorkspaceClosed}
    >
      <AttemptModelViewContext value={LoadingAttemptModelMetadata}>
        <AttemptHistoryLoaderContext value={AppAttemptHistoryLoader}>
          <Suspense fallback={<StartupPlaceholder />}>
            <LoginGate>
              <SendQueueDispatcher />
              <BootKeyedWorkspaceShell page={page} />
            </LoginGate>
          </Suspense>
        </AttemptHistoryLoaderContext>
      </AttemptModelViewContext>
    </RuntimeProvider>
  );
}
