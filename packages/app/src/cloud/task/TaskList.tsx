import { ChevronRight, Cloud } from "lucide-react";
import { useState } from "react";
import { requestOpenCloudTask } from "../../composer/queue/continuations";
import { getLocale, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { Empty } from "../../ui/Progress";
import { sendPageEvent } from "../../util/pageEvents";
import { type CloudTaskRecord, cloudQueueText, partitionCloudTasks } from "../model/records";
import { useAttachedCloudTasks } from "../model/services";
import { cloudStatusKey, isPaused } from "../model/status";
import { StatusChip } from "./StatusChip";
import { TaskHeader } from "./TaskHeader";

const PAGE_ROWS = 20;

const compose = () => sendPageEvent("ostrel:cloud-compose");

/** All tasks of the account, the most urgent first. */
export function TaskList({ directory, onBack }: { readonly directory: string; readonly onBack: () => void }) {
  useLocale();
  const { tasks, loaded, error } = useAttachedCloudTasks(directory);
  const [rows, setRows] = useState(PAGE_ROWS);
  const { shown, folded } = partitionCloudTasks(tasks);
  return (
    <section aria-label="全部云端任务" className="cloud-page" data-testid="cloud-task-list-page">
      <header className="cloud-page-header">
        <TaskHeader directory={directory} onBack={onBack} />
        <Button data-testid="cloud-list-new" onClick={compose}>
          新建任务
        </Button>
      </header>
      <div className="cloud-scroll">
        <div className="cloud-list">
          <div className="cloud-list-head">
            <span className="grow">{tasks.length} 个任务</span>
            <span>状态</span>
          </div>
          {[...shown, ...folded].slice(0, rows).map((task) => (
            <TaskRow key={task.id} directory={directory} task={task} />
          ))}
          {tasks.length > rows && <Button onClick={() => setRows(rows + PAGE_ROWS)}>显示更多任务</Button>}
          {tasks.length === 0 && (
            <Empty
              title={
                <>
                  <Cloud className="i i-l" /> {loaded ? "还没有云端任务" : "正在加载云端任务…"}
                </>
              }
              action={loaded && <Button onClick={compose}>开始一个任务</Button>}
            />
          )}
          {error && <p role="alert">{error}</p>}
        </div>
      </div>
    </section>
  );
}

function TaskRow({ directory, task }: { readonly directory: string; readonly task: CloudTaskRecord }) {
  const created = task.time?.created;
  return (
    <button type="button" className="cloud-list-row" onClick={() => requestOpenCloudTask(directory, task.id)}>
      <Cloud className="i" />
      <b className="cut">{task.title}</b>
      <time className="grow">{created !== undefined && new Date(created).toLocaleDateString(getLocale())}</time>
      <StatusChip task={task}>
        {cloudQueueText(task) ?? (isPaused(task) ? "已暂停" : translate(cloudStatusKey(task)))}
      </StatusChip>
      <ChevronRight className="i i-s" />
    </button>
  );
}
