import { type ReactNode, type RefObject, useId, useState } from "react";
import { useRuntime } from "../../runtime/provider/hooks";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import type { CloudTaskRecord } from "../model/records";
import { useCloudServices } from "../model/services";
import { continueCloudTaskLocally } from "./continueLocally";
import { EMPTY_SETTINGS_DRAFT, type SettingsDraft, TaskSettings } from "./TaskSettings";
import { type TaskActions, useLocalSessions } from "./useTaskActions";

export type PanelDialog = "stop" | "retrieve" | "settings";

interface PanelDialogProps {
  readonly task: CloudTaskRecord;
  readonly actions: TaskActions;
  readonly onClose: () => void;
}

export interface TaskDialogsProps extends PanelDialogProps {
  readonly open: PanelDialog | undefined;
  readonly menuRef: RefObject<HTMLButtonElement | null>;
  readonly metadata?: ReactNode;
}

export function TaskDialogs({ open, menuRef, metadata, ...props }: TaskDialogsProps) {
  // Kept outside the dialog: a click beside it closes it, maybe by mistake.
  const [draft, setDraft] = useState(EMPTY_SETTINGS_DRAFT);
  const changeDraft = (change: Partial<SettingsDraft>) => setDraft((current) => ({ ...current, ...change }));
  if (open === "stop") return <StopDialog {...props} />;
  if (open === "retrieve") return <RetrieveDialog {...props} />;
  if (open === "settings")
    return <TaskSettings {...props} menuRef={menuRef} metadata={metadata} draft={draft} onDraft={changeDraft} />;
  return null;
}

function StopDialog({ task, actions, onClose }: PanelDialogProps) {
  const { transport } = useRuntime();
  const { api } = useCloudServices();
  const stop = () =>
    actions.run("cancel", async () => {
      actions.accept(await api.cancel(transport, actions.directory, task.id));
      onClose();
    });
  return (
    <Dialog
      title="停止云端任务？"
      description="停止后保留已产生的结果。"
      className="cloud-dialog"
      aria-label="停止云端任务确认"
      aria-labelledby={undefined}
      hideClose
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>继续运行</Button>
          <Button
            tone="danger"
            data-testid="cloud-task-confirm-stop"
            disabled={actions.isBusy}
            onClick={() => void stop()}
          >
            停止云端
          </Button>
        </>
      }
    >
      {actions.error && <p role="alert">{actions.error}</p>}
    </Dialog>
  );
}

function RetrieveDialog({ task, actions, onClose }: PanelDialogProps) {
  const runtime = useRuntime();
  const sessions = useLocalSessions();
  const listID = useId();
  const [chosen, setChosen] = useState("");
  const { directory, isBusy, error } = actions;
  const continueIn = (sessionID?: string) =>
    void actions.run("local", async () => {
      await continueCloudTaskLocally(runtime, directory, task, sessionID);
      onClose();
    });
  return (
    <Dialog
      title="取回后在哪里接着做？"
      description="Agent 会取回成果，保留当前本地改动。"
      className="cloud-dialog"
      aria-label="取回云端结果"
      aria-labelledby={undefined}
      data-testid="cloud-retrieve-dialog"
      hideClose
      busy={isBusy}
      onClose={onClose}
      actions={
        <Button disabled={isBusy} onClick={onClose}>
          取消
        </Button>
      }
    >
      <div className="cloud-retrieve">
        <Button tone="primary" data-testid="cloud-retrieve-new" disabled={isBusy} onClick={() => continueIn()}>
          新建本地对话
        </Button>
        <div className="field-group">
          <label htmlFor={listID}>继续已有对话</label>
          {/* Not controlled: React would show the first row as chosen while none is. */}
          <select id={listID} className="field" size={6} onChange={(event) => setChosen(event.currentTarget.value)}>
            {sessions.map(({ id, title }) => (
              <option key={id} value={id}>
                {title}
              </option>
            ))}
          </select>
        </div>
        <Button
          data-testid="cloud-retrieve-existing"
          disabled={isBusy || !sessions.some(({ id }) => id === chosen)}
          onClick={() => continueIn(chosen)}
        >
          继续这段对话
        </Button>
        {error && <p role="alert">{error}</p>}
      </div>
    </Dialog>
  );
}
