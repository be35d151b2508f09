import { Suspense, useCallback, useState } from "react";
import { SendQueueDispatcher } from "../composer/queue/SendQueueDispatcher";
import { RuntimeProvider } from "../connection/RuntimeProvider";
import { useRuntimeBoot } from "../runtime/provider/hooks";
import { AppAttemptHistoryLoader, AttemptHistoryLoaderContext } from "../session/attempts/AttemptHistory";
import { AttemptModelViewContext, LoadingAttemptModelMetadata } from "../session/attempts/AttemptModelMetadata";
import { unmarkWorkspaceClosed } from "../state/viewMemory";
import { EngineNotice } from "./EngineNotice";
import { LoginGate, preloadFirstViews } from "./lazyViews";
import { createShellPage, type ShellPage } from "./navigation/shellPage";
import { StartupPlaceholder } from "./start/StartupOverlay";
import { WorkspaceShell } from "./WorkspaceShell";

async function loadConnectionCode() {
  const [runtime] = await Promise.all([import("../connection/createOstrelRuntime"), LoginGate.preload()]);
  return runtime;
}

/** Every committed change of the workspace starts the shell anew. */
function BootKeyedWorkspaceShell({ page }: { readonly page: ShellPage }) {
  const { bootId } = useRuntimeBoot();
  return <WorkspaceShell key={bootId} page={page} />;
}

export function AppRoot() {
  const [page] = useState(createShellPage);
  const [hasViews, setHasViews] = useState(false);
  const [failure, setFailure] = useState<unknown>();
  // The views' code loads while the engine is asked who is signed in: the views aren't needed earlier.
  const loadStartCode = useCallback(() => {
    void preloadFirstViews(location.hash).then(() => setHasViews(true));
    LoginGate.preload().catch(setFailure);
    return loadConnectionCode();
  }, []);
  // No new connection brings the sign-in's code, only a reload: the card around the application offers that.
  if (failure !== undefined) throw failure;
  return (
    <>
      <EngineNotice page={page} />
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
                {hasViews ? <BootKeyedWorkspaceShell page={page} /> : <StartupPlaceholder initialOnly />}
              </LoginGate>
            </Suspense>
          </AttemptHistoryLoaderContext>
        </AttemptModelViewContext>
      </RuntimeProvider>
    </>
  );
}
