import { Cloud } from "lucide-react";
import { requestOpenCloudTask } from "../../composer/queue/continuations";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { cloudTasksForDirectory } from "../model/records";
import { useAttachedCloudTasks } from "../model/services";
import { cloudStatusKey } from "../model/status";
import "./CloudSessionCards.css";
import { CloudTaskActions } from "./CloudTaskActions";
import { CloudTaskWebLink } from "./CloudTaskWebLink";
import { StatusChip } from "./StatusChip";

/** The tasks that a conversation was handed off to, the newest first. */
export function CloudSessionTasks({
  directory,
  sessionID,
}: {
  readonly directory: string;
  readonly sessionID: string;
}) {
  useLocale();
  const { tasks } = useAttachedCloudTasks(directory);
  const own = cloudTasksForDirectory(tasks, directory).filter((task) => task.sessionID === sessionID);
  if (own.length === 0) return null;
  return (
    <ul className="cloud-session-tasks" data-testid="cloud-session-tasks">
      {own.map((task) => (
        <li key={task.id} className="cloud-session-task" data-testid="cloud-session-task">
          <header>
            <Cloud className="i" />
            <b className="grow cut">{task.title}</b>
            <StatusChip task={task}>{translate(cloudStatusKey(task))}</StatusChip>
          </header>
          {task.step && <p className="muted cut">{task.step}</p>}
          <div className="cloud-session-links">
            <Button data-testid="cloud-task-open-ostrel" onClick={() => requestOpenCloudTask(directory, task.id)}>
              {translate("cloud.detail.openOstrel")}
            </Button>
            <CloudTaskWebLink taskID={task.id} directory={directory} />
          </div>
          <CloudTaskActions task={task} compact />
        </li>
      ))}
    </ul>
  );
}
