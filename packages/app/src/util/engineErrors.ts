/** Errors in the engine's events and messages, as text and as facts. */
import type { ModelErrorAction, ModelErrorReason, PublicErrorMetadata, RecoveryAction } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";

/** What an error says, for people. Looks into `data.message` first, where the engine puts the precise text. */
export function toErrorMessage(value: unknown): string {
  if (!value) return "Unknown error";
  if (typeof value === "string") return value;
  const { data, message, name } = fieldsOf(value);
  const text = [fieldsOf(data)["message"], message, name].find((each) => typeof each === "string");
  return typeof text === "string" ? text : jsonText(value).slice(0, 200);
}

/** The first message anywhere in an error, for fingerprints. Looks at `message` before `data.message`. */
export function findErrorMessage(value: unknown): string | undefined {
  if (typeof value === "string") return value;
  const { data, error, message, name } = fieldsOf(value);
  if (typeof message === "string") return message;
  const detail = fieldsOf(data)["message"];
  if (typeof detail === "string") return detail;
  return (error ? findErrorMessage(error) : undefined) ?? (typeof name === "string" ? name : undefined);
}

function fieldsOf(value: unknown): Record<string, unknown> {
  return isPlainRecord(value) ? value : {};
}

/** A bigint has no JSON, and neither has a record that holds itself. */
function jsonText(value: unknown): string {
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return typeof value === "object" ? "Unknown error" : String(value);
  }
}

// What a model's error says about itself

export const MODEL_RECOVERY_ACTIONS = [
  "fix_input",
  "restore_state",
  "resume_from_output",
  "check_result",
] as const satisfies readonly RecoveryAction[];

const MODEL_ERROR_ACTIONS = [
  "retry",
  "stop",
  ...MODEL_RECOVERY_ACTIONS,
  "wait_existing_request",
] as const satisfies readonly ModelErrorAction[];

const MODEL_ERROR_REASONS = [
  "unsupported_image_format",
  "invalid_image_data",
  "image_limits_exceeded",
  "unsupported_audio_format",
  "invalid_audio_data",
  "media_duration_exceeded",
  "unsupported_file_type",
  "unreadable_or_encrypted_file",
  "attachment_unavailable",
  "attachment_url_expired",
  "unsupported_modality",
  "context_window_exceeded",
  "request_body_too_large",
  "invalid_tool_history",
  "unavailable_conversation_state",
  "malformed_json",
  "missing_required_parameter",
  "unsupported_parameter",
  "invalid_output_token_limit",
  "invalid_parameter",
  "content_policy_rejected",
  "model_busy",
  "no_healthy_route",
  "model_unavailable",
  "model_connection_failed",
  "response_timeout",
  "stream_protocol_invalid",
  "model_response_invalid",
  "stream_interrupted",
  "tool_delivery_uncertain",
  "unclassified_model_error",
] as const satisfies readonly ModelErrorReason[];

/**
 * The known fields of an error's public metadata. An unknown action, or one for an unknown reason, becomes "stop";
 * "continuing" stays only when nothing speaks against a recovery.
 */
export function normalizeModelErrorMetadata(metadata: unknown): PublicErrorMetadata | undefined {
  const given = fieldsOf(metadata);
  const reason = MODEL_ERROR_REASONS.find((each) => each === given["reason"]);
  const recoveryAction = MODEL_RECOVERY_ACTIONS.find((each) => each === given["recoveryAction"]);
  const isReasonKnown = isAbsent(given["reason"]) || reason !== undefined;
  const knownAction = MODEL_ERROR_ACTIONS.find((each) => each === given["action"]);
  const action = isAbsent(given["action"]) ? undefined : isReasonKnown && knownAction ? knownAction : "stop";
  const canRecover =
    action !== "stop" &&
    action !== "wait_existing_request" &&
    reason !== "content_policy_rejected" &&
    isReasonKnown &&
    (isAbsent(given["recoveryAction"]) || recoveryAction !== undefined) &&
    (!recoveryAction || !action || recoveryAction === action);
  const requestID = given["requestID"];
  const result: PublicErrorMetadata = {
    ...(typeof requestID === "string" && /^[A-Za-z0-9._:-]{1,128}$/.test(requestID) && { requestID }),
    ...(reason && { reason }),
    ...(action && { action }),
    ...(recoveryAction && { recoveryAction }),
    ...(given["recovery"] === "continuing" && canRecover && { recovery: "continuing" as const }),
  };
  return Object.keys(result).length > 0 ? result : undefined;
}

function isAbsent(value: unknown): boolean {
  return value === undefined || value === null;
}

export function readPublicErrorMetadata(error: unknown): PublicErrorMetadata | undefined {
  const { name, data } = fieldsOf(error);
  return name === "APIError" ? normalizeModelErrorMetadata(fieldsOf(data)["metadata"]) : undefined;
}

/** The engine recovers from this error by itself: it doesn't end the turn. */
export function isRecoveryContinuing(error: unknown): boolean {
  return readPublicErrorMetadata(error)?.recovery === "continuing";
}
