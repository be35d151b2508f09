import { LimitedMap } from "@ostrel/protocol/collections";
import { X } from "lucide-react";
import { useEffect, useState } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import type { EngineInstance, ShellNotice } from "../../runtime/store/engineStore";
import type { WorkspaceMode } from "../../state/activeSession";
import { openTasksPane } from "../../state/paneRequests";
import { redactCommandSecrets } from "../../thread/models/commandSecrets";
import { Button } from "../../ui/Button";
import { Notice } from "../../ui/Notice";

/** Each end of a background command is told once, in its conversation. */
const seenNotices = new LimitedMap<string, true>(512);

const STOP_TEXTS: Readonly<Record<string, MessageKey>> = {
  timeout: "shell.notice.timeout",
  runtime: "shell.notice.interrupted",
  user: "shell.notice.stoppedUser",
  session: "shell.notice.stoppedSession",
  task: "shell.notice.stoppedTask",
};

/** A background command that has failed or was stopped. */
export function useTaskNotice(directory: string, sessionID: string, instance: EngineInstance | undefined) {
  const [shown, setShown] = useState<ShellNotice>();
  const notice = instance?.shellNotices[sessionID];
  useEffect(() => {
    if (!notice) return;
    const { shellID, status, exitCode, termination } = notice;
    const key = JSON.stringify([directory, sessionID, shellID, status, exitCode, termination]);
    if (seenNotices.has(key)) return;
    seenNotices.set(key, true);
    setShown(notice);
  }, [directory, sessionID, notice]);
  return { notice: shown, dismiss: () => setShown(undefined) };
}

export function TaskNotice(props: {
  readonly notice: ShellNotice;
  readonly mode: WorkspaceMode;
  readonly onDismiss: () => void;
}) {
  const { notice, mode, onDismiss } = props;
  const { termination, status, exitCode } = notice;
  const description = redactCommandSecrets(notice.description);
  const isStopped = termination !== undefined || status === "killed";
  const text = isStopped
    ? translate(STOP_TEXTS[termination ?? ""] ?? "shell.notice.stoppedUnknown")
    : mode === "doc"
      ? translate("conversation.backgroundIncomplete")
      : translate("tasks.failed", { code: exitCode ?? "?", desc: description });
  return (
    <Notice
      tone="error"
      className="task-notice fail"
      data-testid="task-notice"
      title={<span title={mode === "code" ? description : undefined}>{text}</span>}
      action={
        <>
          {mode === "code" && (
            <Button
              size="s"
              data-testid="task-notice-view"
              onClick={() => {
                onDismiss();
                openTasksPane();
              }}
            >
              {translate("tasks.view")}
            </Button>
          )}
          <Button
            tone="quiet"
            size="s"
            icon
            data-testid="task-notice-close"
            aria-label={translate("tasks.dismiss")}
            onClick={onDismiss}
          >
            <X className="i i-s" />
          </Button>
        </>
      }
    />
  );
}
