import { ArrowUp, Cloud } from "lucide-react";
import { type FormEvent, type KeyboardEvent, useEffect, useRef } from "react";
import { useRuntime } from "../../runtime/provider/hooks";
import { Button } from "../../ui/Button";
import { TextArea } from "../../ui/Field";
import { isComposingKey } from "../../ui/layers";
import { createTaskDrafts, useTaskDraft } from "../model/drafts";
import { CLOUD_ACTIVE_STATUSES, type CloudTaskRecord } from "../model/records";
import { useCloudServices } from "../model/services";
import { isPaused, isTerminal } from "../model/status";
import { type TaskActions, togglePause } from "./useTaskActions";

export interface SteerDockProps {
  readonly task: CloudTaskRecord;
  readonly actions: TaskActions;
  /** Left out while a dialog shows it. */
  readonly error?: string | undefined;
  readonly onStop: () => void;
}

const steerDrafts = createTaskDrafts<string>();

/** Where the user goes on talking to the cloud agent. */
export function SteerDock({ task, actions, error, onStop }: SteerDockProps) {
  const { transport } = useRuntime();
  const { api } = useCloudServices();
  const [draft, setDraft] = useTaskDraft(steerDrafts, task.id, "");
  const { directory, isBusy } = actions;
  const isEnded = isTerminal(task);
  const hint = isPaused(task) ? "补充要求将在恢复后处理" : isEnded ? "发送后开始新一轮" : "给云端补充要求";

  // A field that is disabled while it sends loses the focus.
  const fieldRef = useRef<HTMLTextAreaElement>(null);
  const isSteering = actions.running === "steer";
  useEffect(() => {
    if (!isSteering) return;
    return () => {
      if (document.activeElement === document.body) fieldRef.current?.focus();
    };
  }, [isSteering]);

  const submit = (event: FormEvent) => {
    event.preventDefault();
    const text = draft.trim();
    if (text === "" || isBusy) return;
    void actions.run("steer", async () => {
      const reply = await api.steer(transport, directory, task.id, text);
      actions.accept(reply.task);
      setDraft("");
    });
  };
  const sendByEnter = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    const hasModifier = event.shiftKey || event.altKey || event.ctrlKey || event.metaKey;
    if (event.key !== "Enter" || hasModifier || isComposingKey(event.nativeEvent)) return;
    event.preventDefault();
    event.currentTarget.form?.requestSubmit();
  };

  return (
    <form className="cloud-dock" data-testid="cloud-task-dock" onSubmit={submit}>
      {error && <p role="alert">{error}</p>}
      <TextArea
        ref={fieldRef}
        rows={2}
        label="继续给云端发消息"
        placeholder={isEnded ? "接着说，Agent 会在原来的基础上继续（新一轮）…" : "补充一句话，Agent 下一步就会看到…"}
        data-testid="cloud-task-steer"
        disabled={isBusy}
        value={draft}
        onChange={(event) => setDraft(event.currentTarget.value)}
        onKeyDown={sendByEnter}
      />
      <div className="cloud-dock-bar">
        <span className="cloud-dock-target">
          <Cloud className="i i-s" /> 云端
        </span>
        <span className="grow muted">{hint}</span>
        {CLOUD_ACTIVE_STATUSES.has(task.status) && (
          <>
            <Button
              size="s"
              data-testid="cloud-dock-pause"
              disabled={isBusy}
              // The second half of a double click would take the first one back.
              onClick={({ detail }) => {
                if (detail <= 1) void togglePause(task, actions);
              }}
            >
              {task.paused ? "继续目标" : "暂停"}
            </Button>
            <Button size="s" aria-label="停止云端任务" disabled={isBusy} onClick={onStop}>
              停止
            </Button>
          </>
        )}
        <Button
          type="submit"
          tone="primary"
          size="s"
          icon
          aria-label="发送到云端"
          disabled={isBusy || draft.trim() === ""}
        >
          <ArrowUp className="i i-s" />
        </Button>
      </div>
    </form>
  );
}
