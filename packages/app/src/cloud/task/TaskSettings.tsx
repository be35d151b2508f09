import type { ReactNode, RefObject } from "react";
import { getLocale } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { TextArea, TextField } from "../../ui/Field";
import { usageTokens } from "../model/formats";
import { type CloudTaskRecord, isCloudResultPulledCurrent } from "../model/records";
import type { TaskActions } from "./useTaskActions";

const DEFAULT_INTERVAL = "720";
const MIN_INTERVAL = 5;
const MAX_INTERVAL = 43_200;
const MAX_VALUE_CHARS = 8192;
const VARIABLE_NAME = /^[A-Za-z_][A-Za-z0-9_]{0,127}$/;

export interface SettingsDraft {
  /** Nothing while the fields follow the task's own schedule. */
  readonly schedule: { readonly interval: string; readonly prompt: string } | undefined;
  readonly name: string;
  readonly value: string;
}

export const EMPTY_SETTINGS_DRAFT: SettingsDraft = { schedule: undefined, name: "", value: "" };

export interface TaskSettingsProps {
  readonly draft: SettingsDraft;
  readonly onDraft: (change: Partial<SettingsDraft>) => void;
  readonly task: CloudTaskRecord;
  readonly actions: TaskActions;
  readonly onClose: () => void;
  readonly menuRef: RefObject<HTMLButtonElement | null>;
  readonly metadata?: ReactNode;
}

/** When a task wakes up again, and what its sandbox knows. */
export function TaskSettings({ onClose, menuRef, metadata, ...form }: TaskSettingsProps) {
  const { task, actions } = form;
  return (
    <Dialog
      title="任务设置"
      closeLabel="关闭任务设置"
      className="cloud-dialog"
      width={520}
      data-testid="cloud-task-settings"
      returnFocusRef={menuRef}
      onClose={onClose}
    >
      <div className="cloud-settings">
        <Properties task={task} />
        <ScheduleForm {...form} />
        <EnvironmentForm {...form} />
        {metadata}
        {actions.error && <p role="alert">{actions.error}</p>}
      </div>
    </Dialog>
  );
}

function Properties({ task }: { readonly task: CloudTaskRecord }) {
  const { title, model, usage, branch, id, pulled } = task;
  return (
    <section aria-label="任务信息">
      <h3>{title}</h3>
      <dl className="cloud-facts">
        {model && <Fact term="模型">{model.modelID}</Fact>}
        {usage && <Fact term="模型请求">{usage.requests} 次</Fact>}
        {usage && <Fact term="用量">{usageTokens(usage).toLocaleString(getLocale())} tokens</Fact>}
        {branch && <Fact term="分支">{branch}</Fact>}
        <Fact term="任务 ID">{id}</Fact>
        {isCloudResultPulledCurrent(task) && <Fact term="本地结果">{pulled?.branch}</Fact>}
      </dl>
    </section>
  );
}

export function Fact({ term, children }: { readonly term: string; readonly children: ReactNode }) {
  return (
    <div>
      <dt>{term}</dt>
      <dd>{children}</dd>
    </div>
  );
}

type FormProps = Pick<TaskSettingsProps, "task" | "actions" | "draft" | "onDraft">;

/** Follows the task's schedule until the user changes a field. */
function ScheduleForm({ task: { schedule }, actions, draft, onDraft }: FormProps) {
  const { interval, prompt } = draft.schedule ?? {
    interval: schedule?.intervalMinutes === undefined ? DEFAULT_INTERVAL : String(schedule.intervalMinutes),
    prompt: schedule?.prompt ?? "",
  };
  const minutes = Number(interval);
  const isValid =
    interval.trim() !== "" && Number.isInteger(minutes) && minutes >= MIN_INTERVAL && minutes <= MAX_INTERVAL;
  const send = async (body: Readonly<Record<string, unknown>>) => {
    if (await actions.operate("schedule", body)) onDraft({ schedule: undefined });
  };
  return (
    <section aria-label="定时执行">
      <h3>
        定时执行 <small className="muted">{schedule?.enabled ? `每 ${schedule.intervalMinutes} 分钟` : "未启用"}</small>
      </h3>
      <TextField
        type="number"
        label="间隔（分钟）"
        showLabel
        min={MIN_INTERVAL}
        max={MAX_INTERVAL}
        value={interval}
        onChange={(event) => onDraft({ schedule: { interval: event.currentTarget.value, prompt } })}
      />
      <TextArea
        label="定时指令"
        showLabel
        value={prompt}
        onChange={(event) => onDraft({ schedule: { interval, prompt: event.currentTarget.value } })}
      />
      <div className="cloud-settings-actions">
        <Button
          data-testid="cloud-schedule-save"
          disabled={actions.isBusy || !isValid}
          onClick={() => void send({ enabled: true, intervalMinutes: minutes, prompt: prompt.trim() || null })}
        >
          保存并启用
        </Button>
        {schedule?.enabled && (
          <Button
            tone="quiet"
            data-testid="cloud-schedule-disable"
            disabled={actions.isBusy}
            onClick={() => void send({ enabled: false })}
          >
            关闭定时
          </Button>
        )}
      </div>
    </section>
  );
}

/** Values go to the cloud once and never come back. */
function EnvironmentForm({ task: { envKeys = [] }, actions, draft: { name, value }, onDraft }: FormProps) {
  const isValid = VARIABLE_NAME.test(name) && value !== "" && value.length <= MAX_VALUE_CHARS;
  const send = async (body: Readonly<Record<string, unknown>>) => {
    if (await actions.operate("env", body)) onDraft({ name: "", value: "" });
  };
  return (
    <section aria-label="云端环境变量">
      <h3>
        环境变量 <small className="muted">{envKeys.length} 项</small>
      </h3>
      {envKeys.length > 0 && (
        <ul className="cloud-variables">
          {envKeys.map((key) => (
            <li key={key}>
              <code className="grow cut">{key}</code>
              <Button
                tone="quiet"
                size="s"
                aria-label={`移除变量 ${key}`}
                disabled={actions.isBusy}
                onClick={() => void send({ unset: [key] })}
              >
                移除
              </Button>
            </li>
          ))}
        </ul>
      )}
      <TextField
        label="变量名"
        showLabel
        autoComplete="off"
        spellCheck={false}
        value={name}
        onChange={(event) => onDraft({ name: event.currentTarget.value })}
      />
      <TextField
        type="password"
        label="变量值"
        showLabel
        autoComplete="new-password"
        value={value}
        onChange={(event) => onDraft({ value: event.currentTarget.value })}
      />
      <div className="cloud-settings-actions">
        <Button
          data-testid="cloud-env-save"
          disabled={actions.isBusy || !isValid}
          onClick={() => void send({ set: { [name]: value } })}
        >
          保存到云端
        </Button>
      </div>
    </section>
  );
}
