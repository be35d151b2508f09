import { useRuntimeBoot } from "../../runtime/provider/hooks";
import { Button } from "../../ui/Button";
import { Notice } from "../../ui/Notice";
import { CloudTaskActions } from "./CloudTaskActions";
import "./CloudTaskPage.css";
import { CloudTaskPlan } from "./CloudTaskPlan";
import { CloudTaskStatusLine } from "./CloudTaskStatusLine";
import { CloudTaskStory } from "./CloudTaskStory";
import { CloudTaskWebLink } from "./CloudTaskWebLink";
import { TaskHeader } from "./TaskHeader";
import { TaskList } from "./TaskList";
import { useFollowedTask } from "./useFollowedTask";

export interface CloudTaskPageProps {
  /** Without one the page lists all tasks. */
  readonly taskID?: string | undefined;
  readonly onBack: () => void;
}

export function CloudTaskPage({ taskID, onBack }: CloudTaskPageProps) {
  const { directory } = useRuntimeBoot();
  if (!taskID) return <TaskList directory={directory} onBack={onBack} />;
  return <TaskDetail key={JSON.stringify([directory, taskID])} directory={directory} taskID={taskID} onBack={onBack} />;
}

function TaskDetail(props: { readonly directory: string; readonly taskID: string; readonly onBack: () => void }) {
  const { directory, taskID, onBack } = props;
  const { task, trace, refresh, readFull, reload } = useFollowedTask(directory, taskID);
  const { entries, signals, loading, sync, error } = trace;
  const header = <TaskHeader directory={directory} task={task} trace={entries} onBack={onBack} />;
  const failure = error && (
    <Notice
      tone="error"
      title={error}
      action={
        <Button data-testid="cloud-task-refresh" onClick={reload}>
          重新读取
        </Button>
      }
    />
  );
  return (
    <section aria-label="云端任务" className="cloud-page" data-testid="cloud-task-page">
      {task ? (
        <CloudTaskActions
          task={task}
          trace={entries}
          showSummary={false}
          onChanged={refresh}
          header={header}
          toolbar={<CloudTaskWebLink taskID={taskID} directory={directory} />}
          status={<CloudTaskStatusLine task={task} trace={entries} signals={signals} sync={sync} />}
          intro={
            <section aria-label="任务目标" className="cloud-task-objective">
              <h2>目标</h2>
              <p>{task.objective}</p>
            </section>
          }
        >
          <CloudTaskPlan task={task} />
          {/* Without entries the story says that they will come. That is wrong once nothing connects any more. */}
          {(entries.length > 0 || sync !== "stopped") && (
            <CloudTaskStory task={task} trace={entries} loading={loading} onFull={readFull} />
          )}
          {failure}
        </CloudTaskActions>
      ) : (
        <>
          <header className="cloud-page-header">{header}</header>
          <div className="cloud-scroll">
            <div className="cloud-column">
              {failure || (
                <p role="status" className="muted">
                  正在加载云端任务…
                </p>
              )}
            </div>
          </div>
        </>
      )}
    </section>
  );
}
