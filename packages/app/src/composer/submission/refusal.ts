import { makeMessageDescriptor } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { workObstacle } from "../../runtime/workspace/workObstacle";
import { type ComposerNotice, NO_MODEL } from "../composerModel";
import type { ReturnReason } from "../drafts/returnedDraft";
import { WorkspaceSendError, type WorkspaceSendFailure } from "../knowledge/bridge";
import { DelegationCheckError } from "../rules/models";

/** Why a submission went no further. The user gets everything back, and this text. */
export class SubmissionError extends Error {
  override readonly name = "SubmissionError";
  readonly notice: ComposerNotice;
  readonly failure: WorkspaceSendFailure | undefined;

  constructor(notice: ComposerNotice, failure?: WorkspaceSendFailure) {
    super(typeof notice === "string" ? notice : notice.key);
    this.notice = notice;
    this.failure = failure;
  }
}

export const refuse = (...args: ConstructorParameters<typeof SubmissionError>): never => {
  throw new SubmissionError(...args);
};

/** Runs a step whose own message tells the user what is wrong. */
export async function runOrRefuse<T>(step: () => T | Promise<T>, fallback: string): Promise<T> {
  try {
    return await step();
  } catch (error) {
    const message = error instanceof Error && error.message ? error.message : fallback;
    return refuse(message, error instanceof WorkspaceSendError ? error.failure : undefined);
  }
}

export function assertDispatch({ runtime, directory }: { runtime: EngineRuntime; directory: string }): void {
  if (workObstacle(runtime, directory)) refuse(NO_MODEL);
}

export function returnReasonOf(error: unknown): ReturnReason {
  if (error instanceof SubmissionError) return { error: error.notice, workspaceFailure: error.failure };
  if (error instanceof DelegationCheckError) return { error: error.message };
  console.warn("[composer] a submission failed", error);
  return { error: makeMessageDescriptor("composer.sendFailed") };
}
