import { createEngineInstance, type EngineInstance } from "../../runtime/store/engineStore";
import { deriveSessionState, hasOpenQuestion } from "../lifecycle/state";
import type { SessionContext } from "../lifecycle/workPartition";
import { shareSessionIndex } from "../lists/metadataIndex";
import { isAtWork, type OverviewMetadata } from "../lists/overviewEvents";

/** In the order in which they are shown. */
export const OVERVIEW_CATEGORIES = [
  "needed",
  "running",
  "waiting",
  "results",
  "errors",
  "cancelled",
  "unknown",
] as const;
export type OverviewCategory = (typeof OVERVIEW_CATEGORIES)[number];

/** Stands for a project that this window has not loaded: the overview still tells what goes on there. */
const NEVER_OPENED = createEngineInstance();

const WAITING: ReadonlySet<string> = new Set(["waiting-result", "summarizing", "queued", "paused"]);

/** What a conversation needs, as far as that is known without its messages; else "unknown". */
export function classifyOverviewSession(
  context: SessionContext,
  metadata: OverviewMetadata | undefined,
  subtreeIDs: readonly string[],
  connected: boolean,
): OverviewCategory {
  if (!connected || !metadata) return "unknown";
  const instance = context.instance ?? NEVER_OPENED;
  const tree = new Set(subtreeIDs);
  const bySession = <T extends { readonly sessionID: string }>(requests: readonly T[]) =>
    Object.fromEntries(subtreeIDs.map((id) => [id, requests.filter(({ sessionID }) => sessionID === id)]));
  const view: EngineInstance = {
    ...instance,
    statuses: metadata.statuses,
    permissions: bySession(metadata.permissions),
    questions: bySession(metadata.questions),
  };
  shareSessionIndex(instance, view);
  const needsUser =
    metadata.permissions.some(({ sessionID }) => tree.has(sessionID)) ||
    subtreeIDs.some((id) => hasOpenQuestion(view, id));
  if (needsUser) return "needed";
  const { hasCurrentError, hasActiveWork, lifecycle, completionConfirmed } = deriveSessionState({
    ...context,
    instance: view,
  });
  if (hasCurrentError) return "errors";
  if (hasActiveWork || subtreeIDs.some((id) => isAtWork(metadata.statuses[id]))) return "running";
  if (WAITING.has(lifecycle)) return "waiting";
  if (lifecycle === "cancelled") return "cancelled";
  return completionConfirmed ? "results" : "unknown";
}
