import { Circle, CircleCheck, CircleDot } from "lucide-react";
import { Progress } from "../../ui/Progress";
import type { CloudTaskRecord } from "../model/records";
import { cloudPlanProgress } from "../model/status";
import "./CloudTaskStory.css";

function noteOf(status: string, isPaused: boolean | undefined): string | undefined {
  if (status === "cancelled") return "已取消";
  if (status !== "in_progress") return undefined;
  return isPaused ? "已暂停" : "进行中";
}

export function CloudTaskPlan({ task }: { readonly task: CloudTaskRecord }) {
  const { todos = [], paused } = task;
  const progress = cloudPlanProgress(task);
  if (todos.length === 0 || !progress) return null;
  return (
    <section aria-label="任务计划" className="cloud-plan" data-testid="cloud-task-plan">
      <header>
        <h2>计划</h2>
        <Progress label="已完成计划" percent={progress.value * 100} />
        <span className="muted num">{progress.label}</span>
      </header>
      <ol>
        {todos.map(({ content, status }, index) => {
          const Icon = status === "completed" ? CircleCheck : status === "in_progress" ? CircleDot : Circle;
          const note = noteOf(status, paused);
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: steps have no identity but their place
            <li key={index} data-status={status}>
              <Icon className="i i-s" />
              <span className="grow">{content}</span>
              {note && <small className="muted">{note}</small>}
            </li>
          );
        })}
      </ol>
    </section>
  );
}
