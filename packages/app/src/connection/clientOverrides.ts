import type { ModelInventoryCoordinator } from "../runtime/account/modelInventory";
import type { EngineClient } from "../runtime/wire/engineClient";
import type { ExecutionTracker } from "../session/execution/executionTracker";

/** The execution tracker learns of each prompt and command; those that sign in or out hold the models back. */
export function createTrackedSends(
  engine: EngineClient,
  executions: ExecutionTracker,
  inventory: ModelInventoryCoordinator,
): Pick<EngineClient, "promptAsync" | "sessionCommand"> {
  return {
    async promptAsync(directory, sessionID, request) {
      const undo = executions.beginRequest(directory, sessionID, request.messageID);
      try {
        await engine.promptAsync(directory, sessionID, request);
      } catch (error) {
        undo();
        throw error;
      }
    },
    async sessionCommand(directory, sessionID, command) {
      const undo = executions.beginRequest(directory, sessionID);
      const changesAccount = /^\s*(?:login|logout)\s*$/i.test(command.command);
      const mutation = changesAccount ? inventory.beginMutation() : undefined;
      try {
        return await engine.sessionCommand(directory, sessionID, command);
      } catch (error) {
        undo();
        throw error;
      } finally {
        // A failed load of the models shows in its own workspace.
        if (mutation !== undefined) inventory.finishMutation(mutation).catch(() => {});
      }
    },
  };
}
