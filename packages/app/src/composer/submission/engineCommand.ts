import { chineseText, makeMessageDescriptor } from "../../i18n/translate";
import { clearSessionError } from "../../session/turns/errors";
import { sendQueue } from "../../state/sendQueue";
import type { ComposerCore } from "../composerCore";
import { checkDelegationSupport, DelegationCheckError, formatModelRef, modelInUse } from "../rules/models";
import {
  announceComposerPrefs,
  intentForCommand,
  readComposerPrefs,
  withBuildIntent,
  withSpecIntent,
  writeComposerPrefs,
} from "../rules/preferences";
import { markSpecEntry } from "../spec/specEntry";
import type { Submission } from "./checks";
import { messageAgent } from "./promptRequest";
import { assertDispatch, refuse } from "./refusal";

export async function runEngineCommand(core: ComposerCore, submission: Submission, target: string): Promise<void> {
  const { runtime, directory, sessionID } = core;
  const { prefs, kind } = submission;
  const { name = "", argument = "" } = kind.engineCommand ?? {};
  const intent = intentForCommand(name);
  const { model, variant, delegationPreferences } = modelInUse(prefs, core.instance()?.providers);
  if (delegationPreferences && !model) throw new DelegationCheckError(chineseText("conversation.notice.parentModel"));
  if (delegationPreferences && model) {
    await checkDelegationSupport(runtime.api, { delegationPreferences, model, ...(variant && { variant }) });
  }
  assertDispatch(core);
  // The engine gets a command at once: it would overtake the prompts that wait here.
  const isQueueing = sendQueue.entriesOf(directory, target).some(({ state }) => state === "queued");
  if (isQueueing && !sendQueue.isSessionPaused(directory, target)) {
    refuse(makeMessageDescriptor("conversation.editWait"));
  }
  runtime.store.update((state) => clearSessionError(state, directory, target));
  await runtime.api.sessionCommand(directory, target, {
    command: name,
    arguments: argument,
    agent: intent ?? messageAgent(submission),
    ...(delegationPreferences &&
      model && { model: formatModelRef(model), ...(variant && { variant }), delegationPreferences }),
  });
  if (!intent || core.goalToggles() !== submission.goalToggles) return;
  const stored = readComposerPrefs(target);
  const next = intent === "spec" ? withSpecIntent(stored) : withBuildIntent(stored);
  writeComposerPrefs(target, next);
  if (intent === "spec") markSpecEntry(directory, target);
  if (target === sessionID) core.update({ prefs: readComposerPrefs(target) });
  announceComposerPrefs(target);
}
