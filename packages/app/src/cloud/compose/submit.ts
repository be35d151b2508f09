import type { CloudIntent } from "../../composer/composerProps";
import { requestOpenCloudTask, setComposerRunTarget } from "../../composer/queue/continuations";
import { parseModelRef, resolveAvailableModel, validVariantOf } from "../../composer/rules/models";
import { translate } from "../../i18n/translate";
import { isGitWorkspace } from "../../runtime/store/gitStatus";
import { type SendQueueStore, sendQueue } from "../../state/sendQueue";
import { type CloudSubmission, CloudTaskError, failureText, hasCloudBridge } from "../model/client";
import { markCloudUsed } from "../model/origins";
import { type CloudTaskRecord, cloudTaskTitleFromText } from "../model/records";
import { readTask } from "../model/replies";
import { type CloudServices, cloudServices } from "../model/services";

const FOLLOW_MS = 30_000;

/** Sends what the composer holds as a cloud task. Never rejects: a failure gives the draft back. */
export async function submitCloudIntentDirect(
  intent: CloudIntent,
  services: CloudServices = cloudServices,
  queue: Pick<SendQueueStore, "pauseForOperation" | "isSessionPaused"> = sendQueue,
): Promise<void> {
  const { rt, directory, sessionID, text, restoreSubmission } = intent;
  const choice = resolveModel(intent);
  if (!choice) {
    restoreSubmission(translate("compact.noModel"));
    return;
  }
  const isGit = isGitWorkspace(rt, directory);
  const target = isGit ? directory : intent.chosenRepo || undefined;
  const hasMessages = (rt.store.get().instances[directory]?.messages[sessionID]?.length ?? 0) > 0;
  const handedOff = isGit && sessionID !== "" && hasMessages ? sessionID : undefined;
  // No queued prompt may start in the middle of the hand-off; the user's own pause stays.
  const isOurPause = handedOff !== undefined && !queue.isSessionPaused(directory, handedOff);
  const resume = isOurPause ? queue.pauseForOperation(directory, handedOff) : undefined;
  let task: CloudTaskRecord;
  try {
    const submission = { title: cloudTaskTitleFromText(text), objective: text, ...choice };
    task =
      target !== undefined || !hasCloudBridge()
        ? await services.api.submit(rt.transport, target ?? directory, { ...submission, sessionID: handedOff })
        : await createStandalone(intent, submission, services);
  } catch (error) {
    restoreSubmission(failureText(error, translate("composer.sendFailed")));
    return;
  } finally {
    resume?.();
  }
  try {
    announce(intent, task, services);
  } catch (error) {
    // The task runs: a draft that came back would be sent twice.
    console.error("The cloud task was sent, but couldn't be shown", error);
  }
}

/** Model and effort for the task; nothing when no usable model is known. */
function resolveModel({
  rt,
  directory,
  modelPref,
  variantPref,
}: CloudIntent): Pick<CloudSubmission, "model" | "variant"> | undefined {
  const providers = rt.store.get().instances[directory]?.providers;
  const model = providers && resolveAvailableModel(modelPref, providers);
  if (!model) return undefined;
  const variant = model === modelPref ? validVariantOf(model, variantPref, providers) : undefined;
  return { model: parseModelRef(model), variant };
}

/** A task without a repository goes straight to the service. */
async function createStandalone(
  { directory, executionAgent }: CloudIntent,
  { title, objective, model, variant }: CloudSubmission,
  { operate }: CloudServices,
): Promise<CloudTaskRecord> {
  const body = {
    title,
    objective,
    ...(model && { model }),
    ...(variant && { variant }),
    agent: executionAgent === "plan" ? "plan" : "build",
    clientRef: crypto.randomUUID(),
  };
  const task = readTask(await operate(directory, "", "create", { body }));
  if (!task) throw new CloudTaskError(502, "request", "云端返回内容无效，请刷新任务状态");
  return task;
}

/** The task exists from here on: it is shown, and remembered with the conversation that it came from. */
function announce(
  { directory, sessionID, text, rememberPrompt }: CloudIntent,
  task: CloudTaskRecord,
  { store }: CloudServices,
) {
  markCloudUsed();
  if (sessionID !== "") store.associate(task, directory, sessionID);
  const source = sessionID === "" ? {} : { sourceSessionID: sessionID };
  store.upsert({ ...task, directory: task.directory ?? directory, ...source }, directory);
  setTimeout(store.followDispatch(directory), FOLLOW_MS);
  if (sessionID === "") setComposerRunTarget(directory, sessionID, "local");
  if (text !== "") rememberPrompt(text);
  requestOpenCloudTask(directory, task.id);
}
