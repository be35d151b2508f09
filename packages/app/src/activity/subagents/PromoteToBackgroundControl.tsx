import { useRef, useState } from "react";
import { translate, translateDynamic } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useConfirmBackgroundTaskPromotion, useRuntime } from "../../runtime/provider/hooks";
import type { BackgroundTaskRecord } from "../../thread/models/tasks/taskRecord";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import {
  backgroundPromotionEligibility,
  classifyPromotionFailure,
  type PromotionFailure,
  promoteBackgroundTaskOnce,
  promoteButtonLabel,
} from "./promotion";

export interface PromoteToBackgroundControlProps {
  readonly task: BackgroundTaskRecord | undefined;
  readonly directory: string;
  readonly parentSessionID: string;
  readonly pendingPermissions: number;
  readonly pendingQuestions: number;
}

/** The key gives another task a state of its own. */
export function PromoteToBackgroundControl(props: PromoteToBackgroundControlProps) {
  const { task, directory, parentSessionID } = props;
  return task ? (
    <PromotionControl key={JSON.stringify([directory, parentSessionID, task.taskId])} {...props} task={task} />
  ) : null;
}

function PromotionControl(props: PromoteToBackgroundControlProps & { readonly task: BackgroundTaskRecord }) {
  const { task, directory, parentSessionID, pendingPermissions, pendingQuestions } = props;
  useLocale();
  const { transport } = useRuntime();
  const confirmPromotion = useConfirmBackgroundTaskPromotion();
  const [isOpen, setIsOpen] = useState(false);
  const [submitting, setSubmitting] = useState(false);
  const [isMoved, setIsMoved] = useState(false);
  const [failure, setFailure] = useState<PromotionFailure>();
  const cancel = useRef<HTMLButtonElement>(null);
  const { visible, disabled, block } = backgroundPromotionEligibility({
    task,
    parentSessionID,
    pendingPermissions,
    pendingQuestions,
    submitting,
  });
  if (isMoved || (!visible && !isOpen)) return null;

  async function confirm(): Promise<void> {
    if (disabled || submitting) return;
    setSubmitting(true);
    setFailure(undefined);
    try {
      await promoteBackgroundTaskOnce(transport, directory, task.taskId, parentSessionID);
      confirmPromotion(task.taskId, directory, parentSessionID);
      setIsMoved(true);
    } catch (error) {
      setFailure(classifyPromotionFailure(error));
    } finally {
      setSubmitting(false);
    }
  }

  const label = promoteButtonLabel(block);
  return (
    <>
      <Button
        size="s"
        tone="quiet"
        data-testid="subagent-promote-trigger"
        title={label}
        disabled={disabled}
        onClick={(event) => {
          event.stopPropagation();
          setFailure(undefined);
          setIsOpen(true);
        }}
      >
        {label}
      </Button>
      {isOpen && (
        <Dialog
          title={translate("subagent.promote.title")}
          description={task.description || task.agent || translate("subagent.panel.title")}
          closeLabel={translate("subagent.promote.cancel")}
          busy={submitting}
          initialFocusRef={cancel}
          onClose={() => setIsOpen(false)}
          data-testid="subagent-promote-dialog"
          backdrop={{ "data-testid": "subagent-promote-overlay" }}
          actions={
            <>
              <Button
                ref={cancel}
                data-testid="subagent-promote-cancel"
                disabled={submitting}
                onClick={() => setIsOpen(false)}
              >
                {translate("subagent.promote.cancel")}
              </Button>
              <Button
                tone="primary"
                data-testid="subagent-promote-confirm"
                busy={submitting}
                disabled={disabled && !submitting}
                onClick={() => void confirm()}
              >
                {translate(submitting ? "subagent.promote.applying" : "subagent.promote.confirm")}
              </Button>
            </>
          }
        >
          <p>{translate("subagent.promote.body")}</p>
          {(block === "permission" || block === "question") && (
            <p role="status" data-testid="subagent-promote-blocked">
              {translate(
                block === "permission" ? "subagent.promote.blockedPermission" : "subagent.promote.blockedQuestion",
              )}
            </p>
          )}
          {failure && (
            <p className="subagent-error" role="alert" data-testid="subagent-promote-error">
              {translateDynamic(`subagent.promote.failure.${failure}`)}
            </p>
          )}
        </Dialog>
      )}
    </>
  );
}
