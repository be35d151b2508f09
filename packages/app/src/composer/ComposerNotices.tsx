import type { ReactNode } from "react";
import { createPortal } from "react-dom";
import { resolveMessage, translate } from "../i18n/translate";
import { getModelInventoryCoordinator } from "../runtime/account/modelInventory";
import { TranscriptErrorBanner } from "../thread/errors/TranscriptErrorBanner";
import { sendPageEvent } from "../util/pageEvents";
import { type ComposerNotice, isGoalBusy } from "./composerModel";
import { WorkspaceSendErrorNotice } from "./controls/WorkspaceSendErrorNotice";
import { translateTrustError } from "./rules/trustErrors";
import type { ComposerBinding } from "./useComposer";

/** A notice from the catalogue follows a change of language. Others are finished Chinese texts, translated here. */
function noticeText(notice: ComposerNotice): string {
  return typeof notice === "string" ? translateTrustError(notice) : resolveMessage(notice);
}

function SetupNotice({ binding }: { binding: ComposerBinding }) {
  const { core, ultra, state, facts, permission, permissionView, submit } = binding;
  const { workspaceFailure, error } = state;
  if (workspaceFailure) {
    const { directory } = core;
    return (
      <WorkspaceSendErrorNotice
        failure={workspaceFailure}
        pending={facts.isSubmitting}
        onRetry={() => core.isShown() && submit()}
        onSelectFolder={() => core.isShown() && sendPageEvent("ostrel:workspace-send-picker", { directory })}
      />
    );
  }
  if (facts.workObstacle === "no-models" || facts.workObstacle === "models-timeout") {
    const { runtime, directory } = core;
    const retry = () => {
      // A failure needs no message: this notice stays until there are models.
      getModelInventoryCoordinator(runtime)
        .refreshProviders(directory, { auth: true })
        .catch(() => {});
    };
    return (
      <TranscriptErrorBanner
        variant="inline"
        testId="models-error"
        message={translate(core.instance()?.providers ? "composer.modelsEmpty" : "composer.modelsUnavailable")}
        action={{ label: translate("composer.modelsRetry"), onClick: retry, testId: "models-retry" }}
      />
    );
  }
  const message = facts.kind.isAccountCommand
    ? translate("composer.accountMenuOnly")
    : permissionView.error || (error && noticeText(error));
  if (message) {
    const isRetryable = permissionView.syncFailed && facts.hasSession;
    const retryKey = permissionView.isUnknown ? "composer.permission.retryRead" : "composer.permission.retrySync";
    return (
      <TranscriptErrorBanner
        variant="inline"
        testId="send-error"
        message={message}
        action={
          isRetryable
            ? {
                label: translate(retryKey),
                onClick: permission.retry,
                disabled: permissionView.applying,
                testId: "permission-retry",
              }
            : undefined
        }
      />
    );
  }
  if (!ultra.error) return null;
  const action = { label: translate("workflow.refresh"), onClick: ultra.refresh, testId: "ultra-retry" };
  return <TranscriptErrorBanner variant="inline" testId="ultra-error" message={ultra.error} action={action} />;
}

/** What the composer has to say, above the input. */
export function ComposerNotices({ binding }: { binding: ComposerBinding }) {
  const { props, state, facts } = binding;
  const { noticeTarget } = props;
  const setup: ReactNode = <SetupNotice binding={binding} />;
  return (
    <>
      {state.localNotice && (
        <p className="composer-local-notice" role="status" data-testid="composer-local-notice">
          {noticeText(state.localNotice)}
        </p>
      )}
      {isGoalBusy(facts) && !state.error && (
        <p className="composer-local-notice" role="status" data-testid="composer-workflow-status">
          {translate("composer.workflow.goalBusy")}
        </p>
      )}
      {noticeTarget ? createPortal(setup, noticeTarget) : setup}
    </>
  );
}
