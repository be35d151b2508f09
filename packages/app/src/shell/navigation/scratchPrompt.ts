import { modelInUse } from "../../composer/rules/models";
import { applyPermissionLevel } from "../../composer/rules/permissionLevels";
import { readComposerPrefs } from "../../composer/rules/preferences";
import { PUBLIC_PROGRESS_POLICY_PROMPT } from "../../composer/rules/systemPrompts";
import { type SendQueueStore, sendQueue } from "../../state/sendQueue";
import { loadSettings } from "../../state/settings";
import type { SessionNavigation } from "./sessionNavigation";
import type { ShellContext } from "./shellContext";

/** Starts a conversation with a question from the home view. Rejects when it can't be started; nothing is sent then. */
export function createScratchSend(
  context: ShellContext,
  navigation: SessionNavigation,
  queue: Pick<SendQueueStore, "enqueue"> = sendQueue,
): (text: string) => Promise<void> {
  const { directory, state, storage, runtime } = context;
  return async (text) => {
    const { workspaceAvailable, creatingSession } = state.getSnapshot();
    if (!text.trim() || !workspaceAvailable || creatingSession) return;
    const sessionID = await navigation.createSessionFor(async (id) => {
      const { composerPermissionLevel: level } = loadSettings(storage);
      if (level) await applyPermissionLevel(runtime, directory, id, level, { createdRoot: true });
    });
    const request = {
      parts: [{ type: "text" as const, text }],
      ...modelInUse(readComposerPrefs(sessionID), runtime.store.get().instances[directory]?.providers),
      system: PUBLIC_PROGRESS_POLICY_PROMPT,
    };
    queue.enqueue({ directory, sessionID, text, request });
  };
}
