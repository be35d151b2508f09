import { joinList } from "../../i18n/format";
import { translate, translateDynamic } from "../../i18n/translate";
import type { BackgroundActivity } from "../background/activity";

export interface StripText {
  readonly label: string;
  readonly details: readonly string[];
  /** The running steps of workflows. */
  readonly nodeNames: string;
  /** What is said may be out of date. */
  readonly isStale: boolean;
  readonly isDisconnected: boolean;
  /** All steps are done; only their results are still on the way. */
  readonly isDelivery: boolean;
}

const LIVE_STATUSES: ReadonlySet<string> = new Set(["running", "pausing", "paused", "interrupted", "cancelling"]);

export function describeStrip(activity: BackgroundActivity, connection: string, statusInFooter: boolean): StripText {
  const { state, states, runs, taskCount, runningNodes, nodesSyncing } = activity;
  const liveRuns = runs.filter(
    ({ status, pendingDelivery }) =>
      LIVE_STATUSES.has(status) || pendingDelivery === true || (state === "failed" && status === "failed"),
  );
  const isIncomplete = taskCount === 0 && runs.length > 0 && (nodesSyncing || activity.snapshotUnknown);
  // The connection of the workflows says nothing about a task.
  const isRelevant = liveRuns.length > 0 || isIncomplete;
  const isDisconnected = isRelevant && (connection === "disconnected" || connection === "sync-failed");
  const isSyncing = isRelevant && (connection === "reconnecting" || connection === "connecting");
  const isUnknown = isRelevant && activity.snapshotUnknown;
  const isStale = isDisconnected || isSyncing || isUnknown;
  const isDelivery =
    states.join() === "waiting-result" &&
    !isStale &&
    !nodesSyncing &&
    taskCount === 0 &&
    runningNodes.length === 0 &&
    runs.every(({ status }) => status === "succeeded") &&
    runs.some(({ pendingDelivery }) => pendingDelivery);

  function countText(): string {
    if (isDelivery) return "";
    const knowsNodes = liveRuns.length > 0 && !isStale && (!nodesSyncing || runningNodes.length > 0);
    return [
      liveRuns.length > 0 && translate("backgroundActivity.runs", { n: liveRuns.length }),
      taskCount > 0 && translate("backgroundActivity.tasks", { n: taskCount }),
      knowsNodes && translate("backgroundActivity.runningNodes", { n: runningNodes.length }),
      isRelevant && nodesSyncing && translate("backgroundActivity.nodesSyncing"),
      isUnknown && translate("backgroundActivity.snapshotUnknown"),
    ]
      .filter(Boolean)
      .join(" · ");
  }

  function stateText(): string {
    if (isDisconnected) return translate("shell.workflowDisconnected");
    if (isSyncing) return translate("shell.workflowSyncing");
    if (isUnknown) return translate("shell.backgroundUnknown");
    if (isDelivery) return translate("backgroundActivity.workflowResultsPending");
    return states
      .filter((each) => each !== "unknown" || each === state)
      .map((each) => translateDynamic(`backgroundActivity.state.${each}`))
      .join(" · ");
  }

  const counts = countText();
  const isInFooter = statusInFooter && !isStale;
  const other = activity.otherIntentRunning ? translate("backgroundActivity.otherIntent") : "";
  return {
    label: isInFooter ? counts || translate("backgroundActivity.openWorkflow") : stateText(),
    details: [other, isInFooter ? "" : counts].filter(Boolean),
    nodeNames: isRelevant && !isStale ? joinList(runningNodes.map(({ title }) => title)) : "",
    isStale,
    isDisconnected,
    isDelivery,
  };
}
