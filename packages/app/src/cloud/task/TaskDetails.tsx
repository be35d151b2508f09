import type { ReactNode } from "react";
import { getLocale } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { Disclosure } from "../../ui/Disclosure";
import { cloudScheduleText, formatCloudCost, formatTokenCount } from "../model/formats";
import { type CloudTaskRecord, isCloudResultPulledCurrent } from "../model/records";
import { Fact } from "./TaskSettings";

export interface TaskDetailsProps {
  readonly task: CloudTaskRecord;
  readonly metadata?: ReactNode;
  readonly onOpenSettings: () => void;
}

const dateTime = (time: number) => new Date(time).toLocaleString(getLocale());

export function TaskDetails({ task, metadata, onOpenSettings }: TaskDetailsProps) {
  const { id, model, base, gitState, time, usage, estimatedCost, schedule, envKeys = [], pulled } = task;
  return (
    <Disclosure summary="任务详情" data-testid="cloud-task-dossier">
      <dl className="cloud-facts">
        <Fact term="任务 ID">
          <code>{id}</code>
        </Fact>
        {model && <Fact term="模型">{`${model.providerID}/${model.modelID}`}</Fact>}
        <Fact term="基线">{base && <code>{base.slice(0, 12)}</code>}</Fact>
        {gitState && (
          <Fact term="Git 状态">
            <code>{gitState.branch}</code> @ <code>{gitState.head.slice(0, 10)}</code> · 新增 {gitState.commits} 个提交
          </Fact>
        )}
        {time?.created !== undefined && <Fact term="创建">{dateTime(time.created)}</Fact>}
        {time?.finished !== undefined && <Fact term="结束">{dateTime(time.finished)}</Fact>}
        {usage && <Fact term="用量">{usageText(usage)}</Fact>}
        {usage && (
          <Fact term="费用">{estimatedCost === undefined ? "未计价" : `≈ ${formatCloudCost(estimatedCost)}`}</Fact>
        )}
        <Fact term="定时唤醒">
          {cloudScheduleText(schedule) || "未启用"}
          {schedule?.prompt && (
            <>
              {" · "}
              <code>{schedule.prompt}</code>
            </>
          )}
        </Fact>
        <Fact term="沙箱环境">{envKeys.length > 0 ? `${envKeys.join("、")}（值已加密，不回显）` : "未配置"}</Fact>
        {isCloudResultPulledCurrent(task) && <Fact term="本地结果">{pulled?.branch}</Fact>}
      </dl>
      <div className="cloud-settings-actions">
        <Button size="s" data-testid="cloud-dossier-schedule" onClick={onOpenSettings}>
          修改定时唤醒
        </Button>
        <Button size="s" data-testid="cloud-dossier-env" onClick={onOpenSettings}>
          配置沙箱环境变量
        </Button>
      </div>
      {metadata}
    </Disclosure>
  );
}

function usageText({ requests, input, output, reasoning = 0, cacheRead }: NonNullable<CloudTaskRecord["usage"]>) {
  return [
    `${requests} 次请求`,
    `输入 ${formatTokenCount(input)}`,
    `输出 ${formatTokenCount(output)}`,
    ...(reasoning > 0 ? [`推理 ${formatTokenCount(reasoning)}`] : []),
    `缓存命中 ${formatTokenCount(cacheRead)}`,
  ].join(" · ");
}
