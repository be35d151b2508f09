import type { EngineInstance, EngineState } from "../../runtime/store/engineStore";
import { partsOf } from "../../thread/models/records";
import type { PanelPlace } from "./panelController";

/**
 * Whether the plan, the tasks and the activity of a session are going on, as three digits: a text stays the same while
 * nothing changes, so the panel isn't drawn again.
 */
export function runningToolsText(state: EngineState, { directory, sessionID }: PanelPlace): string {
  const instance = state.instances[directory];
  if (!instance) return "000";
  const isPlanRunning = (instance.todos[sessionID] ?? []).some(({ status }) => status === "in_progress");
  const hasTask = instance.shells.some(
    (shell) =>
      shell.type !== "monitor" && shell.status === "running" && (sessionID === "" || shell.sessionID === sessionID),
  );
  const isActive =
    sessionID !== "" &&
    (isPlanRunning ||
      hasTask ||
      (instance.permissions[sessionID]?.length ?? 0) > 0 ||
      instance.goals[sessionID]?.status === "active" ||
      hasRunningTool(instance, sessionID));
  return [isPlanRunning, hasTask, isActive].map(Number).join("");
}

/** A call that runs stands near the end, so the search begins there. */
function hasRunningTool({ messages, parts }: EngineInstance, sessionID: string): boolean {
  const held = messages[sessionID] ?? [];
  for (let index = held.length - 1; index >= 0; index -= 1) {
    const message = held[index];
    const isRunning =
      message &&
      partsOf(parts, message.id).some(
        (part) =>
          part.type === "tool" &&
          part.sessionID === sessionID &&
          (part.state.status === "pending" || part.state.status === "running"),
      );
    if (isRunning) return true;
  }
  return false;
}
