import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { hasAccountCredentials } from "../../account/menu/accountStatus";
import { useLogout } from "../../account/menu/useLogout";
import { UpdateCenter } from "../../account/updates/UpdateCenter";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { AccountContext, getConfirmedAuth } from "../../runtime/account/authStatus";
import { useRuntime, useRuntimeBoot } from "../../runtime/provider/hooks";
import { useWorkObstacle } from "../../runtime/workspace/workObstacle";
import { Spinner } from "../../ui/StateMark";
import { parseHashRoute } from "../../util/route";
import { StartupPlaceholder } from "../start/StartupOverlay";
import { LoginPanelView } from "./LoginPanelView";
import type { LoginController } from "./loginController";
import { shouldAutoRecover } from "./loginPolicy";
import { type LoginView, useLoginController } from "./useLoginController";
import "./login.css";

function WorkspaceLoadingView() {
  useLocale();
  return (
    <div className="workspace-loading" data-testid="workspace-loading" role="status" aria-busy="true">
      <Spinner />
      <strong>{translate("ws.workspace.opening")}</strong>
      <p className="muted">{translate("ws.workspace.checking")}</p>
    </div>
  );
}

/** The workspace that the gate looks at: it follows the window once the new one can take work. */
function usePinnedDirectory(): { readonly directory: string; readonly isAdmitted: boolean } {
  const runtime = useRuntime();
  useRuntimeBoot();
  const { directory: current } = useRuntimeBoot();
  const isAdmitted = useWorkObstacle(runtime, current) === undefined;
  const [pinned, setPinned] = useState({ runtime, directory: current });
  const directory = isAdmitted || pinned.runtime !== runtime ? current : pinned.directory;
  if (pinned.runtime !== runtime || pinned.directory !== directory) setPinned({ runtime, directory });
  return { directory, isAdmitted: isAdmitted && directory === current };
}

/** The sign-in that stands in the way. Unlike one that the user has opened, it can also clear the account. */
function RequiredLogin({ login }: { readonly login: LoginView }) {
  const { controller, auth, directory } = login;
  const { dir, session } = parseHashRoute(location.hash);
  const isEnabled = hasAccountCredentials(auth);
  const signOut = useLogout({
    directory,
    sessionID: dir === directory ? session : undefined,
    enabled: isEnabled,
    onDone: () => void controller.check(),
    onFailed: () => {},
  });
  return (
    <>
      <LoginPanelView login={login} signOut={isEnabled || signOut.busy ? signOut : undefined} />
      {/* An update may mend the fault that keeps the user from signing in. */}
      <UpdateCenter showEntry={false} />
    </>
  );
}

/** Lets the application in once somebody is signed in with at least one model. */
export function LoginGate({ children }: { readonly children: ReactNode }) {
  const { directory, isAdmitted } = usePinnedDirectory();
  const login = useLoginController(false, directory);
  const { controller, state, auth } = login;
  // A status that can't be read signs nobody out.
  const account = getConfirmedAuth(directory);
  const [passed, setPassed] = useState<LoginController>();
  const admitted = useRef(new WeakSet<LoginController>());
  const isReady = account?.status === "ready";

  // biome-ignore lint/correctness/useExhaustiveDependencies: an admission that ends later doesn't ask anew
  useLayoutEffect(() => {
    if (isAdmitted || admitted.current.has(controller)) {
      admitted.current.add(controller);
      controller.close();
    } else {
      setPassed(undefined);
      void controller.check();
    }
    return () => controller.close();
  }, [controller, directory]);

  const isThrough = isReady && (state.phase === "done" || isAdmitted);
  const canRecover = !isThrough && passed !== controller && shouldAutoRecover(state, auth);
  useEffect(() => {
    if (canRecover) void controller.recover();
  }, [controller, canRecover]);

  useEffect(() => {
    if (!isReady) setPassed(undefined);
    else if (isThrough) setPassed(controller);
  }, [controller, isReady, isThrough]);

  if (isReady && (passed === controller || isThrough)) {
    return <AccountContext value={account}>{children}</AccountContext>;
  }
  const isChecking = state.phase === "checking" || state.phase === "confirming";
  if ((!auth && !state.failure) || isChecking || (isReady && state.phase === "idle")) {
    return <StartupPlaceholder initialOnly warmFallback={<WorkspaceLoadingView />} />;
  }
  return <RequiredLogin login={login} />;
}
