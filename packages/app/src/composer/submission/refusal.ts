import { makeMessageDescriptor } from "../../i18n/translate";
import type { ComposerCore, ComposerNotice } from "../composerCore";
import { WorkspaceSendError, type WorkspaceSendFailure } from "../knowledge/bridge";

export const NO_MODEL = makeMessageDescriptor("compact.noModel");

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
export async function explained<T>(step: () => T | Promise<T>, fallback: string): Promise<T> {
  try {
    return await step();
  } catch (error) {
    const message = error instanceof Error && error.message ? error.message : fallback;
    return refuse(message, error instanceof WorkspaceSendError ? error.failure : undefined);
  }
}

export function assertDispatch(core: ComposerCore): void {
  if (!core.canDispatch()) refuse(NO_MODEL);
}
