import type { PermissionRequest } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { toolCallKey } from "../../util/ids";

type PermissionsBySession = Readonly<Record<string, readonly PermissionRequest[] | undefined>>;

export function listSessionPermissions(
  permissions: PermissionsBySession | undefined,
  sessionID: string | undefined,
): readonly PermissionRequest[] {
  const requests = sessionID && permissions && Object.hasOwn(permissions, sessionID) ? permissions[sessionID] : [];
  return (requests ?? []).filter((request) => typeof asPlainRecord(request)?.["id"] === "string");
}

export function permissionsFingerprint(requests: readonly PermissionRequest[]): string {
  return JSON.stringify(
    requests.map(({ id, sessionID, permission, patterns, always, tool }, index) => [
      index,
      id,
      sessionID,
      permission,
      patterns,
      always,
      tool?.messageID,
      tool?.callID,
    ]),
  );
}

/** The calls that these requests hold up. */
export function waitingToolKeys(requests: readonly PermissionRequest[]): ReadonlySet<string> {
  return new Set(requests.flatMap(({ tool }) => (tool ? toolCallKey(tool.messageID, tool.callID) : [])));
}
