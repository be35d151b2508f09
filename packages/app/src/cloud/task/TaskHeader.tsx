import { ArrowLeft } from "lucide-react";
import { useRuntimeSelector } from "../../runtime/provider/hooks";
import { Button } from "../../ui/Button";
import { DiffCounts } from "../../ui/DiffCounts";
import { useSecondClock } from "../../ui/hooks";
import {
  cloudElapsedMs,
  formatClock,
  formatCloudCost,
  formatSpan,
  formatTokenCount,
  usageTokens,
} from "../model/formats";
import type { CloudTaskRecord } from "../model/records";
import { cloudActivityGlyph, cloudPhaseLabel, cloudPlanProgress, isTerminal } from "../model/status";
import { type CloudTraceEntry, lastActivityEntry } from "../model/story";
import { openLocalSession } from "./openSession";
import { StatusChip } from "./StatusChip";

const RING_RADIUS = 17;
const RING_LENGTH = 106.81;

interface TaskHeaderProps {
  readonly directory: string;
  readonly task?: CloudTaskRecord | undefined;
  readonly trace?: readonly CloudTraceEntry[];
  readonly onBack: () => void;
}

/** The head of the page: the way back, and with a task its progress and facts. */
export function TaskHeader({ directory, task, trace = [], onBack }: TaskHeaderProps) {
  const title = task?.title || "云端任务";
  return (
    <>
      <Button tone="quiet" icon aria-label="返回对话" tip="返回对话" onClick={onBack}>
        <ArrowLeft className="i" />
      </Button>
      {task && <ProgressRing task={task} last={lastActivityEntry(trace)} />}
      <div className="grow">
        <h1 className="cut" title={title}>
          {title}
        </h1>
        {task && <TaskChips directory={directory} task={task} />}
      </div>
    </>
  );
}

function ProgressRing({ task, last }: { readonly task: CloudTaskRecord; readonly last: CloudTraceEntry | undefined }) {
  const progress = cloudPlanProgress(task);
  const { glyph, label } = cloudActivityGlyph(task, last);
  const drawn = (progress?.value ?? 0) * RING_LENGTH;
  return (
    <svg className="cloud-ring" viewBox="0 0 40 40" role="img" aria-label={progress ? `计划 ${progress.label}` : label}>
      <circle cx={20} cy={20} r={RING_RADIUS} />
      <circle
        className="cloud-ring-value"
        cx={20}
        cy={20}
        r={RING_RADIUS}
        strokeDasharray={`${drawn} ${RING_LENGTH}`}
      />
      <text x={20} y={25} textAnchor="middle">
        {glyph}
      </text>
    </svg>
  );
}

function TaskChips({ directory, task }: { readonly directory: string; readonly task: CloudTaskRecord }) {
  const { model, goal, usage, time, diffstat } = task;
  const sourceID = task.sourceSessionID ?? task.sessionID;
  const sourceTitle = useRuntimeSelector(
    ({ instances }) => instances[directory]?.sessions.find(({ id }) => id === sourceID)?.title,
    [directory, sourceID],
  );
  const cost = formatCloudCost(task.estimatedCost);
  return (
    <div className="cloud-chips num">
      <StatusChip task={task} data-testid="cloud-phase-label">
        {cloudPhaseLabel(task)}
      </StatusChip>
      {model && <span>{model.modelID}</span>}
      {goal?.turns ? <span>{`第 ${goal.turns}/${goal.maxTurns ?? 0} 轮`}</span> : null}
      {usage && usage.requests > 0 && (
        <span>{`${usage.requests} 次请求 · ${formatTokenCount(usageTokens(usage))} tokens${cost && ` · ≈ ${cost}`}`}</span>
      )}
      {time?.started !== undefined && <CloudTaskElapsed task={task} />}
      {diffstat && diffstat.files > 0 && <DiffCounts additions={diffstat.additions} deletions={diffstat.deletions} />}
      {sourceID !== undefined && sourceTitle !== undefined && (
        <button type="button" className="cloud-source cut" onClick={() => openLocalSession(directory, sourceID)}>
          来自 {sourceTitle}
        </button>
      )}
    </div>
  );
}

function CloudTaskElapsed({ task }: { readonly task: CloudTaskRecord }) {
  const isEnded = isTerminal(task);
  const now = useSecondClock(!isEnded, task.time?.started);
  return <span>{isEnded ? `用时 ${formatSpan(cloudElapsedMs(task))}` : formatClock(cloudElapsedMs(task, now))}</span>;
}
