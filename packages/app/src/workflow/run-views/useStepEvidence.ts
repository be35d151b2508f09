import type { WorkflowArtifactMetadata, WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { useEffect, useState } from "react";
import type { WorkflowConnection } from "../model/connection";
import { type EvidenceSummary, summarizeNodeEvidence } from "../model/evidence";
import type { ReadArtifact } from "./useDeliveryArtifact";

export interface StepEvidenceInput {
  readonly run: WorkflowRun;
  readonly node: WorkflowNode;
  readonly connection: WorkflowConnection;
  readonly readArtifact: ReadArtifact;
}

/** How well the result of a step is backed; nothing before it has one. */
export function useStepEvidence({
  run,
  node,
  connection,
  readArtifact,
}: StepEvidenceInput): EvidenceSummary | undefined {
  const artifactID = node.artifactID ?? node.attempts.at(-1)?.artifactID;
  const runID = run.id;
  const isSynced = connection === "synced";
  const [metadata, setMetadata] = useState<WorkflowArtifactMetadata>();
  useEffect(() => {
    if (!isSynced || artifactID === undefined) return;
    const controller = new AbortController();
    const { signal } = controller;
    readArtifact(runID, artifactID, signal).then(
      (artifact) => {
        if (!signal.aborted) setMetadata(artifact.metadata);
      },
      () => {}, // the step reads well without it
    );
    return () => controller.abort();
  }, [isSynced, readArtifact, runID, artifactID]);
  return summarizeNodeEvidence(metadata);
}
