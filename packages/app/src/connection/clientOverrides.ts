import type { ModelInventoryCoordinator } from "../runtime/account/modelInventory";
import { loadSessionHistoryPage } from "../runtime/history/historyPages";
import { getHistoryWindowState, HISTORY_PAGE_SIZE, updateHistoryWindowState } from "../runtime/history/historyWindows";
import type { EngineClient } from "../runtime/wire/engineClient";
import type { EngineTransport } from "../runtime/wire/transport";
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
        // Each workspace shows its own failure.
        if (mutation !== undefined) inventory.finishMutation(mutation).catch(() => {});
      }
    },
  };
}

/** Readers that ask for "the messages" get the newest page, not all of a long conversation. */
export function createFirstPageRead(engine: EngineClient, transport: EngineTransport): EngineClient["getMessages"] {
  return async (directory, sessionID, signal) => {
    const page = await loadSessionHistoryPage(
      engine,
      transport,
      directory,
      sessionID,
      { limit: HISTORY_PAGE_SIZE },
      signal,
    );
    if (getHistoryWindowState(directory, sessionID).loadedCount === 0) {
      updateHistoryWindowState(directory, sessionID, {
        loadedCount: page.messages.length,
        hasOlder: page.hasMore,
        strategy: page.strategy,
        nextCursor: page.strategy === "cursor" ? (page.nextCursor ?? undefined) : undefined,
        loading: false,
        error: undefined,
        failedRequest: undefined,
      });
    }
    return page.messages;
  };
}
