import type { SpecRefineResult, SpecSubmitResult } from "../../composer/spec/specRequests";
import type { MessageKey } from "../../i18n/catalogue";
import { SpecReadError } from "./reader";

type Rejection = Extract<SpecRefineResult | SpecSubmitResult, { status: "rejected" }>["reason"];

const REJECTIONS: Readonly<Partial<Record<Rejection, MessageKey>>> = {
  "active-goal": "wb.spec.activeGoal",
  busy: "wb.spec.busy",
  "plan-review": "wb.spec.planReview",
  "draft-conflict": "wb.spec.draftConflict",
  "model-unavailable": "wb.spec.modelUnavailable",
  permission: "wb.spec.permission",
  disconnected: "wb.spec.disconnected",
  "ultra-pending": "wb.spec.ultraPending",
};

export function specActionRejectionKey(reason: Rejection): MessageKey {
  return REJECTIONS[reason] ?? "wb.spec.noComposer";
}

const READ_FAILURES: Readonly<Partial<Record<SpecReadError["code"], MessageKey>>> = {
  "not-found": "wb.spec.moved",
  limit: "wb.spec.limit",
  timeout: "wb.spec.timeout",
  "invalid-path": "wb.spec.invalidPath",
};

export function specReadErrorKey(error: unknown): MessageKey {
  return (error instanceof SpecReadError && READ_FAILURES[error.code]) || "wb.spec.readFailed";
}
