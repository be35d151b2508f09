import type { WorkflowDelivery, WorkflowRun } from "@ostrel/protocol/workflow";
import { compareIds } from "../../runtime/store/sortedArray";

/** The reports of a run's steps, the one that counts first, then the newest. */
export function listWorkflowReports({
  deliveries,
  planVersion,
}: Pick<WorkflowRun, "deliveries" | "planVersion">): readonly WorkflowDelivery[] {
  const byArtifact = new Map<string, WorkflowDelivery>();
  for (const delivery of deliveries) {
    const known = byArtifact.get(delivery.artifactID);
    if (!known || delivery.createdAt > known.createdAt) byArtifact.set(delivery.artifactID, delivery);
  }
  const reports = [...byArtifact.values()].sort((a, b) => b.createdAt - a.createdAt || compareIds(a.id, b.id));
  const lead =
    reports.find((report) => report.kind === "final" && report.planVersion === planVersion) ??
    reports.find(({ kind }) => kind === "stage");
  return lead ? [lead, ...reports.filter((report) => report !== lead)] : reports;
}

/** Tells this run from any other. */
export function workflowRunScopeKey(run: WorkflowRun): string {
  return JSON.stringify([run.directory, run.sessionID, run.id]);
}
