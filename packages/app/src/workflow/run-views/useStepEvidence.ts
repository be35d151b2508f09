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
  const [read, setRead] = useState<{ readonly artifactID: string; readonly metadata?: WorkflowArtifactMetadata }>();
  // What the last attempt has done doesn't back a new one.
  const own = read?.artifactID === artifactID ? read : undefined;
  const isWanted = isSynced && !own;
  useEffect(() => {
    if (!isWanted || artifactID === undefined) return;
    const controller = new AbortController();
    const { signal } = controller;
    readArtifact(runID, artifactID, signal).then(
      ({ metadata }) => {
        if (!signal.aborted) setRead({ artifactID, ...(metadata && { metadata }) });
      },
      () => {}, // the step reads well without it
    );
    return () => controller.abort();
  }, [isWanted, readArtifact, runID, artifactID]);
  return summarizeNodeEvidence(own?.metadata);
}
