import type { WorkflowArtifact, WorkflowDelivery, WorkflowRun } from "@ostrel/protocol/workflow";
import { useEffect, useReducer, useState } from "react";
import type { WorkflowConnection } from "../model/connection";

export type ReadArtifact = (runID: string, artifactID: string, signal: AbortSignal) => Promise<WorkflowArtifact>;

export interface DeliveryArtifactInput {
  readonly run: WorkflowRun;
  readonly delivery: WorkflowDelivery;
  readonly readArtifact: ReadArtifact;
  readonly connection: WorkflowConnection;
}

interface Reading {
  readonly artifact?: WorkflowArtifact;
  readonly error?: "wb.delivery.mismatch" | "wb.delivery.failed";
}

const NOTHING_READ: Reading = {};

/** The result that a report points to, read while the view is open. Mount it anew for another report. */
export function useDeliveryArtifact(input: DeliveryArtifactInput): Reading & { readonly retry: () => void } {
  const { readArtifact, connection, run, delivery } = input;
  const { id: runID } = run;
  const { artifactID, nodeID } = delivery;
  const [reading, setReading] = useState(NOTHING_READ);
  const [attempt, retry] = useReducer((count: number) => count + 1, 0);
  // A result never changes under its id: it isn't read again when the connection comes back, so the reader keeps the
  // place.
  const isWanted = connection === "synced" && !reading.artifact;
  // `attempt` rises when the user tries again.
  useEffect(() => {
    if (!isWanted) return;
    const controller = new AbortController();
    const { signal } = controller;
    setReading(NOTHING_READ);
    const read = async (): Promise<Reading> => {
      try {
        const artifact = await readArtifact(runID, artifactID, signal);
        const isOwn = artifact.id === artifactID && artifact.runID === runID && artifact.nodeID === nodeID;
        return isOwn ? { artifact } : { error: "wb.delivery.mismatch" };
      } catch {
        // The view offers to try again.
        return { error: "wb.delivery.failed" };
      }
    };
    void read().then((result) => {
      if (!signal.aborted) setReading(result);
    });
    return () => controller.abort();
  }, [isWanted, readArtifact, runID, artifactID, nodeID, attempt]);
  return { ...reading, retry };
}
