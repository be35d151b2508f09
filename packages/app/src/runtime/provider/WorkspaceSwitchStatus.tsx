import { LogIn, RotateCw, X } from "lucide-react";
import { useEffect, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Spinner, StateMark } from "../../ui/StateMark";
import { pathBaseName } from "../../util/paths";
import type { SignedOutStatus } from "../account/signInStatuses";
import { currentWorkspaceDirectory } from "../workspace/currentWorkspace";
import type { WorkspaceFailure } from "../workspace/switchController";
import { useWorkspaceSwitch } from "./hooks";
import { NoticeAction, WorkspaceNotice } from "./WorkspaceNotice";

/** A switch that is over sooner shows nothing. */
const SHOW_AFTER_MS = 180;

/** The folder's name. */
function workspaceSwitchTargetLabel(directory: string | undefined): string {
  return directory ? pathBaseName(directory) : translate("ws.switch.target");
}

function workspaceSwitchFailureText(
  failure: WorkspaceFailure | undefined,
  authentication: SignedOutStatus | undefined,
): string {
  switch (failure) {
    case "auth":
      return translate(authentication ? "ws.switch.auth" : "ws.switch.authUnknown");
    case "models":
      return translate("ws.switch.models");
    case "timeout":
      return translate("ws.switch.timeout");
    case "superseded":
      return translate("ws.switch.superseded");
    default:
      return translate("ws.switch.failed");
  }
}

export interface WorkspaceNoticeProps {
  /** Opens the sign-in for a workspace. */
  readonly onLogin: (directory: string) => void;
}

/** Follows a switch that takes a while, and says why one has failed. */
export function WorkspaceSwitchStatus({ onLogin }: WorkspaceNoticeProps) {
  useLocale();
  const { controller, snapshot } = useWorkspaceSwitch();
  const { phase, directory, committing, failure, authentication } = snapshot;
  const isBusy = phase === "preparing" || phase === "committing";
  const [shown, setShown] = useState<string>();
  useEffect(() => {
    setShown(undefined);
    if (!isBusy) return;
    const timer = setTimeout(() => setShown(directory), SHOW_AFTER_MS);
    return () => clearTimeout(timer);
  }, [isBusy, directory]);

  if (phase === "idle" || (isBusy && shown !== directory)) return null;
  const hasFailed = phase === "failed";
  const isLocked = committing || !controller;
  return (
    <WorkspaceNotice data-testid="workspace-switch-status" data-target-directory={directory} data-phase={phase}>
      {hasFailed ? <StateMark state="error" /> : <Spinner />}
      <p className="grow">
        {!hasFailed && `${translate(phase === "committing" ? "ws.switch.committing" : "ws.switch.preparing")} `}
        <b data-tip={directory}>{workspaceSwitchTargetLabel(directory)}</b>
        {hasFailed && `：${workspaceSwitchFailureText(failure, authentication)}`}
      </p>
      {hasFailed && directory && (authentication || failure === "models") && (
        <NoticeAction
          label={translate("ws.switch.login")}
          testID="workspace-switch-login"
          disabled={isLocked}
          onClick={() => onLogin(directory)}
        >
          <LogIn className="i" />
        </NoticeAction>
      )}
      {hasFailed && (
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

/** Says why the current workspace can't take work. */
export function WorkspaceReadinessError({ onLogin }: WorkspaceNoticeProps) {
  useLocale();
  const { controller, snapshot } = useWorkspaceSwitch();
  const { phase, readiness } = snapshot;
  if (phase !== "idle" || readiness?.phase !== "failed" || readiness.directory !== currentWorkspaceDirectory) {
    return null;
  }
  const { directory, failure, authentication } = readiness;
  return (
    <WorkspaceNotice data-testid="workspace-readiness-error">
      <StateMark state="error" />
      <p className="grow">{workspaceSwitchFailureText(failure, authentication)}</p>
      {(authentication || failure === "models") && (
        <NoticeAction
          label={translate("workspace.readinessLogin")}
          testID="workspace-readiness-login"
          onClick={() => onLogin(directory)}
        >
          <LogIn className="i" />
        </NoticeAction>
      )}
      <NoticeAction
        label={translate("workspace.readinessRetry")}
        testID="workspace-readiness-retry"
        onClick={() => void controller?.retry()}
      >
        <RotateCw className="i" />
      </NoticeAction>
    </WorkspaceNotice>
  );
}
