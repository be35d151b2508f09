import { LogIn, RotateCw, X } from "lucide-react";
import { useEffect, useState } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { projectName } from "../../state/workspaces";
import { Spinner, StateMark } from "../../ui/StateMark";
import { getModelInventoryCoordinator } from "../account/modelInventory";
import { useWorkObstacle, type WorkObstacle } from "../workspace/workObstacle";
import { useRuntime, useRuntimeBoot, useWorkspaceSwitch } from "./hooks";
import { NoticeAction, WorkspaceNotice } from "./WorkspaceNotice";

/** A switch that is over sooner shows nothing. */
const SHOW_AFTER_MS = 180;

/** Follows a switch that takes a while, and says that one has failed. */
export function WorkspaceSwitchStatus() {
  useLocale();
  const { controller, snapshot } = useWorkspaceSwitch();
  const { phase, directory, committing } = snapshot;
  const isBusy = phase === "committing";
  const [shown, setShown] = useState<string>();
  useEffect(() => {
    setShown(undefined);
    if (!isBusy) return;
    const timer = setTimeout(() => setShown(directory), SHOW_AFTER_MS);
    return () => clearTimeout(timer);
  }, [isBusy, directory]);
  const hasFailed = phase === "failed";
  /** When it is tried again, the notice stays, and with it the button that has the focus. */
  const [failed, setFailed] = useState<string>();
  useEffect(() => {
    if (!isBusy) setFailed(hasFailed ? directory : undefined);
  }, [isBusy, hasFailed, directory]);
  const isRetried = isBusy && failed === directory;

  if (phase === "idle" || (isBusy && !isRetried && shown !== directory)) return null;
  const isLocked = committing || !controller;
  return (
    <WorkspaceNotice data-testid="workspace-switch-status" data-target-directory={directory} data-phase={phase}>
      {hasFailed ? <StateMark state="error" /> : <Spinner />}
      <p className="grow">
        {!hasFailed && `${translate("ws.switch.committing")} `}
        <b data-tip={directory}>{directory ? projectName(directory) : translate("ws.switch.target")}</b>
        {hasFailed && translate("request.failure.reason", { reason: translate("ws.switch.failed") })}
      </p>
      {(hasFailed || isRetried) && (
        <NoticeAction
          label={translate("ws.switch.retry")}
          testID="workspace-switch-retry"
          disabled={isLocked}
          onClick={() => void controller?.retry()}
        >
          <RotateCw className="i" />
        </NoticeAction>
      )}
      <NoticeAction
        label={translate("ws.switch.cancel")}
        testID="workspace-switch-cancel"
        disabled={isLocked}
        onClick={() => controller?.cancel()}
      >
        <X className="i" />
      </NoticeAction>
    </WorkspaceNotice>
  );
}

/** What the user must know. The other obstacles end by themselves within seconds. */
const OBSTACLE_TEXTS: { readonly [K in WorkObstacle]?: MessageKey } = {
  "signed-out": "ws.switch.auth",
  "sign-in-unknown": "ws.switch.authUnknown",
  "no-models": "ws.switch.models",
  "models-timeout": "ws.switch.timeout",
};

export interface WorkspaceReadinessErrorProps {
  /** Opens the sign-in for a workspace. */
  readonly onLogin: (directory: string) => void;
}

/** Says why the current workspace can't take work. */
export function WorkspaceReadinessError({ onLogin }: WorkspaceReadinessErrorProps) {
  useLocale();
  const runtime = useRuntime();
  const { directory } = useRuntimeBoot();
  const obstacle = useWorkObstacle(runtime, directory);
  const { phase } = useWorkspaceSwitch().snapshot;
  const text = obstacle && OBSTACLE_TEXTS[obstacle];
  if (phase !== "idle" || !text) return null;
  // A failure shows here again.
  const retry = () => {
    getModelInventoryCoordinator(runtime)
      .refreshProviders(directory, { anew: true, auth: true })
      .catch(() => {});
  };
  return (
    <WorkspaceNotice data-testid="workspace-readiness-error">
      <StateMark state="error" />
      <p className="grow">{translate(text)}</p>
      {(obstacle === "signed-out" || obstacle === "no-models") && (
        <NoticeAction
          label={translate("workspace.readinessLogin")}
          testID="workspace-readiness-login"
          onClick={() => onLogin(directory)}
        >
          <LogIn className="i" />
        </NoticeAction>
      )}
      <NoticeAction label={translate("workspace.readinessRetry")} testID="workspace-readiness-retry" onClick={retry}>
        <RotateCw className="i" />
      </NoticeAction>
    </WorkspaceNotice>
  );
}
