import type { KnowledgeWorkspaceCode } from "@ostrel/protocol/knowledge";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { Notice } from "../../ui/Notice";
import type { WorkspaceSendFailure } from "../knowledge/bridge";

const FAILURE_KEYS = {
  workspace_missing: "composer.workspace.missing",
  workspace_not_directory: "composer.workspace.notDirectory",
  workspace_denied: "composer.workspace.denied",
  workspace_unavailable: "composer.workspace.unavailable",
  workspace_changed: "composer.workspace.changed",
} as const satisfies Record<KnowledgeWorkspaceCode, MessageKey>;

export interface WorkspaceSendErrorNoticeProps {
  readonly failure: WorkspaceSendFailure;
  readonly pending: boolean;
  readonly onRetry: () => void;
  readonly onSelectFolder: () => void;
}

/** Nothing was sent because of the workspace's folder; the draft is still there. */
export function WorkspaceSendErrorNotice(props: WorkspaceSendErrorNoticeProps) {
  const { failure, pending, onRetry, onSelectFolder } = props;
  return (
    <Notice
      tone="error"
      role="alert"
      data-testid="workspace-send-error"
      data-workspace-error={failure.code}
      title={translate(FAILURE_KEYS[failure.code])}
      action={
        <>
          <Button data-testid="workspace-send-retry" disabled={pending} onClick={onRetry}>
            {translate("composer.workspace.retry")}
          </Button>
          <Button data-testid="workspace-send-select" disabled={pending} onClick={onSelectFolder}>
            {translate("composer.workspace.select")}
          </Button>
        </>
      }
    >
      {translate("composer.workspace.directory")}{" "}
      <bdi className="workspace-send-directory" data-testid="workspace-send-directory">
        {failure.directory}
      </bdi>
      <br />
      {translate("composer.workspace.kept")}
    </Notice>
  );
}
