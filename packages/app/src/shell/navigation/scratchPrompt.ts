import { modelInUse } from "../../composer/rules/models";
import { applyPermissionLevel } from "../../composer/rules/permissionLevels";
import { readComposerPrefs, writeComposerPrefs } from "../../composer/rules/preferences";
import { systemPromptFor } from "../../composer/rules/systemPrompts";
import { type SendQueueStore, sendQueue } from "../../state/sendQueue";
import { loadSettings } from "../../state/settings";
import type { SessionNavigation } from "./sessionNavigation";
import type { ShellContext } from "./shellContext";

/**
 * Starts a conversation with a question from the home view, with the model and the run mode chosen for new ones.
 * Rejects when it can't be started; nothing is sent then.
 */
export function createScratchSend(
  context: ShellContext,
  navigation: SessionNavigation,
  queue: Pick<SendQueueStore, "enqueue"> = sendQueue,
): (text: string) => Promise<void> {
  const { directory, state, storage, runtime } = context;
  return async (text) => {
    const { workspaceAvailable, creatingSession, mode } = state.getSnapshot();
    if (!text.trim() || !workspaceAvailable || creatingSession) return;
    const prefs = readComposerPrefs("");
    const isPlan = prefs.executionIntent === "plan";
    const sessionID = await navigation.createSessionFor(async (id) => {
      if (isPlan) writeComposerPrefs(id, prefs);
      const planLevel = prefs.planAutoApproval ? "auto" : "manual";
      const level = isPlan ? planLevel : loadSettings(storage).composerPermissionLevel;
      if (level) await applyPermissionLevel(runtime, directory, id, level, { createdRoot: true });
    });
    const request = {
      parts: [{ type: "text" as const, text }],
      ...(isPlan && { agent: "plan" }),
      ...modelInUse(prefs, runtime.store.get().instances[directory]?.providers),
      system: systemPromptFor(mode),
    };
    queue.enqueue({ directory, sessionID, text, request });
  };
}
