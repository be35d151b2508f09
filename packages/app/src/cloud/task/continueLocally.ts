import { recordCloudContinuation, setComposerRunTarget } from "../../composer/queue/continuations";
import { parseModelRef } from "../../composer/rules/models";
import { applyPermissionLevel } from "../../composer/rules/permissionLevels";
import { readComposerPrefs } from "../../composer/rules/preferences";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { sendQueue } from "../../state/sendQueue";
import { loadSettings } from "../../state/settings";
import { CLOUD_RETRIEVAL_METADATA_KEY, cloudRetrievalPrompt } from "../compose/retrieval";
import type { CloudTaskRecord } from "../model/records";
import { openLocalSession } from "./openSession";

/** Asks the local agent, in a given conversation or in a new one, to fetch the task's result and to go on with it. */
export async function continueCloudTaskLocally(
  runtime: EngineRuntime,
  directory: string,
  task: CloudTaskRecord,
  existingID?: string,
): Promise<void> {
  const title = task.title ?? "";
  const sessionID = existingID ?? (await runtime.actions.createSession(directory, `接续：${title}`)).id;
  if (existingID === undefined) {
    const level = loadSettings().composerPermissionLevel ?? "manual";
    await applyPermissionLevel(runtime, directory, sessionID, level, { createdRoot: true });
  }
  const { model, variant } = readComposerPrefs(existingID ?? "");
  const modelRef = parseModelRef(model);
  setComposerRunTarget(directory, sessionID, "local");
  const text = cloudRetrievalPrompt(task.id, task.worktree, directory);
  sendQueue.enqueue({
    directory,
    sessionID,
    text,
    request: {
      parts: [{ type: "text", text, metadata: { [CLOUD_RETRIEVAL_METADATA_KEY]: { taskID: task.id } } }],
      agent: "build",
      ...(modelRef && { model: modelRef }),
      ...(variant && { variant }),
    },
  });
  recordCloudContinuation(directory, { ...task, title }, sessionID);
  openLocalSession(directory, sessionID);
  // The conversation shows what it has; the rest comes with the next event.
  void runtime.actions.resync(directory).catch(() => {});
}
