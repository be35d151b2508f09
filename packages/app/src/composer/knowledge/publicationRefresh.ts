import { sendPageEvent } from "../../util/pageEvents";

export interface KnowledgePublicationRefresh {
  readonly directory?: string;
  readonly sessionID?: string;
  readonly projectId?: string;
}

/** A turn has ended, so the agent may have published something. */
export function requestKnowledgePublicationRefresh(detail: KnowledgePublicationRefresh = {}): void {
  sendPageEvent("ostrel:knowledge-publication-refresh", detail);
}
