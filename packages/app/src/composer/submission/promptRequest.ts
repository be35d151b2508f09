import type { PromptPart, PromptRequest } from "@ostrel/protocol/engine";
import { makeMessageDescriptor } from "../../i18n/translate";
import { type ComposerAttachment, createAttachmentPart, createGoalInitialPart } from "../../thread/models/attachments";
import type { ComposerCore } from "../composerCore";
import { NO_MODEL } from "../composerModel";
import { assertParentModelUnchanged, modelInUse, reconcileRequestModel } from "../rules/models";
import { customAgentOf } from "../rules/preferences";
import { systemPromptFor } from "../rules/systemPrompts";
import { createSpecActionPart, createSpecInitialPart } from "../spec/specTexts";
import type { Submission } from "./checks";
import { refuse } from "./refusal";

export function messageAgent({ prefs }: Submission): string {
  const intent = prefs.executionIntent ?? "build";
  return intent === "spec" ? intent : (customAgentOf(prefs.agent) ?? intent);
}

export function buildPromptRequest(
  core: ComposerCore,
  submission: Submission,
  attachments: readonly ComposerAttachment[],
): PromptRequest {
  const { text, prefs, refinement, goalDraft, mentionParts } = submission;
  const agent = messageAgent(submission);
  const attachmentParts = attachments.map(
    (attachment) => createAttachmentPart(attachment) ?? refuse(makeMessageDescriptor("composer.attachmentPickFailed")),
  );
  // A file that is attached and mentioned goes along once.
  const attachedUrls = attachments.map(({ url }) => url);
  const marks: PromptPart[] = goalDraft
    ? [createGoalInitialPart(text)]
    : agent === "spec"
      ? [createSpecInitialPart()]
      : [];
  const providers = core.instance()?.providers;
  const wanted: PromptRequest = {
    parts: [
      ...marks,
      ...(agent === "spec" && refinement ? [createSpecActionPart(refinement)] : []),
      ...attachmentParts,
      ...(text === "" ? [] : [{ type: "text" as const, text }]),
      ...mentionParts.filter((part) => part.type !== "file" || !attachedUrls.includes(part.url)),
    ],
    agent,
    ...modelInUse(prefs, providers),
    system: systemPromptFor(core.inputs().props.mode ?? "code"),
  };
  const resolved = reconcileRequestModel(wanted, providers);
  assertParentModelUnchanged(wanted, resolved);
  return resolved ?? refuse(NO_MODEL);
}
