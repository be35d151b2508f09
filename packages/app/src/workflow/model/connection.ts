import { translate } from "../../i18n/translate";

/** How sure a view can be that it shows the runs of a session as they are. Only "synced" is. */
export type WorkflowConnection =
  | "idle"
  | "connecting"
  | "synced"
  | "reconnecting"
  | "disconnected"
  | "sync-failed"
  | "unsupported"
  | "incompatible";

const MESSAGES = {
  incompatible: "workflow.incompatible",
  unsupported: "workflow.unsupported",
  "sync-failed": "workflow.syncFailed",
  disconnected: "workflow.disconnected",
  reconnecting: "workflow.reconnecting",
} as const;

export function workflowConnectionMessage(connection: WorkflowConnection, error?: string | null): string | null {
  switch (connection) {
    case "idle":
    case "connecting":
    case "synced":
      return error || null;
    default:
      return translate(MESSAGES[connection]);
  }
}
