import type { PermissionRequest } from "@ostrel/protocol/engine";
import type { EngineClient } from "../wire/engineClient";
import type { EngineInstance, ListRefreshOptions } from "./engineStore";
import { createReadOrder, type StoreRecords, sessionsUnchanged } from "./records";

const MAX_READS = 3;

type RequestRevisions = NonNullable<ListRefreshOptions["requestRevisions"]>;

/**
 * Reads what the agent waits to be allowed. A session that events changed during the read keeps its own list, which is
 * newer. That list may lack a request whose event was lost earlier, and the agent would wait for ever: so when the
 * answer named one more, the engine is asked again, for additions only.
 */
export function createPermissionRefresh(
  client: Pick<EngineClient, "listPermissions">,
  records: StoreRecords,
): (directory: string, instance: EngineInstance, requestRevisions?: RequestRevisions) => Promise<void> {
  const beginRead = createReadOrder();
  return async (directory, instance, requestRevisions = () => new Map()) => {
    const isLatest = beginRead(directory);
    const { permissions } = instance;
    const isMissing = ({ id, sessionID }: PermissionRequest) => !permissions[sessionID]?.some((each) => each.id === id);

    for (let read = 1; read <= MAX_READS; read += 1) {
      // Compared by identity: every event replaces the list, even an empty one by another empty one.
      const before = new Map(Object.entries(permissions));
      const revisionsBefore = requestRevisions();
      const answer = await client.listPermissions(directory);
      if (!records.isCurrent(directory, instance) || !isLatest()) return;
      const listed = answer.filter((request) => !records.isDeleted(directory, request.sessionID));
      const revisions = requestRevisions();
      const sessionIDs = [...Object.keys(permissions), ...listed.map((request) => request.sessionID)];
      const untouched = new Set(
        sessionIDs.filter((id) => permissions[id] === before.get(id) && revisions.get(id) === revisionsBefore.get(id)),
      );
      records.box.update(() => {
        if (read === 1) for (const id of untouched) delete permissions[id];
        for (const request of listed) {
          if (!untouched.has(request.sessionID) || !isMissing(request)) continue;
          permissions[request.sessionID] = [...(permissions[request.sessionID] ?? []), request];
        }
      }, sessionsUnchanged(directory));
      if (!listed.some(isMissing)) return;
    }
  };
}
