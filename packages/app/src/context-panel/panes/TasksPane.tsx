import { lazy, Suspense } from "react";
import { translate } from "../../i18n/translate";
import { useChildBackgroundTasks, useStableRuntimeSelector } from "../../runtime/provider/hooks";
import { isBackgroundTaskWithdrawn, usePresentedBackgroundTasks } from "../../session/lifecycle/withdrawnTasks";
import type { SubagentTarget } from "../../state/paneRequests";
import { listSubagentTargets } from "../conversations/subagentTargets";
import { PaneLoading } from "../panel/PaneLoading";
import type { PaneProps } from "./paneProps";
import { SideTasksPane } from "./SideTasksPane";

const SubagentTaskList = lazy(async () => ({
  default: (await import("../conversations/SubagentPanel")).SubagentTaskList,
}));

/** What was handed on: to subagents, and to commands that run beside the conversation. */
export function TasksPane({ directory, sessionID }: PaneProps) {
  const targets = useSubagentTargets(directory, sessionID) ?? [];
  return (
    <>
      <Suspense fallback={<PaneLoading text={translate("subagent.loading")} />}>
        <SubagentTaskList directory={directory} parentSessionID={sessionID} targets={targets} />
      </Suspense>
      <SideTasksPane directory={directory} sessionID={sessionID} followsTasks={targets.length > 0} />
    </>
  );
}

function useSubagentTargets(
  directory: string,
  parentSessionID: string | undefined,
): readonly SubagentTarget[] | undefined {
  const markers = usePresentedBackgroundTasks(directory, parentSessionID);
  const backgroundTasks = useChildBackgroundTasks(parentSessionID, directory);
  return useStableRuntimeSelector(
    (state) =>
      listSubagentTargets({
        instance: state.instances[directory],
        directory,
        parentSessionID,
        backgroundTasks,
        isPresented: (task) => isBackgroundTaskWithdrawn(task, markers),
      }),
    [directory, parentSessionID, backgroundTasks, markers],
  );
}
