import type { MessageInfo } from "@ostrel/protocol/engine";
import { isNonBlankText } from "@ostrel/protocol/records";
import type { MessageKey } from "../../i18n/catalogue";
import type { HistoryWindowState } from "../../runtime/history/historyWindows";

/** Which models a workflow step's session has recorded, as far as its messages are loaded. */
export interface AttemptModelMetadata {
  readonly attemptID: string | undefined;
  readonly childSessionID: string | undefined;
  readonly status: AttemptModelStatus;
  readonly coverage: "not-loaded" | "partial" | "complete" | "unknown";
  readonly models: readonly RecordedModel[];
  readonly requests: readonly ModelRequest[];
  readonly assistantCount: number;
  readonly missingModelCount: number;
  /** No engine reports the effort that was really used. */
  readonly actualEffort: "not-returned";
}

export type AttemptModelStatus =
  | "not-started"
  | "unlinked"
  | "not-loaded"
  | "loading"
  | "read-error"
  | "no-assistant"
  | "not-recorded"
  | "recorded"
  | "multiple-models";

interface RecordedModel {
  readonly providerID: string;
  readonly modelID: string;
  readonly assistantIDs: readonly string[];
}

export interface ModelRequest {
  readonly assistantID: string;
  readonly parentID: string | undefined;
  readonly status: "recorded" | "not-recorded" | "parent-unavailable" | "parent-not-loaded";
  readonly variant?: string;
}

export const MODEL_STATUS_LABELS: Readonly<Record<AttemptModelStatus, MessageKey>> = {
  "not-started": "wb.model.notStarted",
  unlinked: "wb.model.unlinked",
  "not-loaded": "wb.model.notLoaded",
  loading: "wb.model.loading",
  "read-error": "wb.model.error",
  "no-assistant": "wb.model.noAssistant",
  "not-recorded": "wb.model.notRecorded",
  recorded: "wb.model.recorded",
  "multiple-models": "wb.model.multiple",
};

export const REQUEST_STATUS_LABELS: Readonly<Record<Exclude<ModelRequest["status"], "recorded">, MessageKey>> = {
  "not-recorded": "wb.model.requestMissing",
  "parent-not-loaded": "wb.model.parentNotLoaded",
  "parent-unavailable": "wb.model.parentUnavailable",
};

export interface AttemptModelInput {
  readonly attemptID?: string | undefined;
  readonly childSessionID?: string | undefined;
  readonly started?: boolean | undefined;
  readonly history?: HistoryWindowState | undefined;
  readonly messages?: readonly MessageInfo[] | undefined;
  readonly hydrated?: boolean | undefined;
  readonly readError?: boolean | undefined;
}

export function buildAttemptModelMetadata(input: AttemptModelInput): AttemptModelMetadata {
  const { attemptID, childSessionID, history, messages = [], hydrated, readError } = input;
  const base: AttemptModelMetadata = {
    attemptID,
    childSessionID,
    status: "not-loaded",
    coverage: "not-loaded",
    models: [],
    requests: [],
    assistantCount: 0,
    missingModelCount: 0,
    actualEffort: "not-returned",
  };
  if (!childSessionID) {
    const isStarted = input.started ?? attemptID !== undefined;
    return { ...base, status: isStarted ? "unlinked" : "not-started" };
  }
  const isLoaded = hydrated === true || messages.length > 0;
  const loadedCoverage = history?.strategy ? "complete" : "unknown";
  const coverage = history?.hasOlder ? "partial" : isLoaded ? loadedCoverage : "not-loaded";

  const replies = messages.filter(({ role }) => role === "assistant");
  const prompts = new Map(messages.filter(({ role }) => role === "user").map((message) => [message.id, message]));
  const models = new Map<string, { providerID: string; modelID: string; assistantIDs: string[] }>();
  let missingModelCount = 0;
  for (const { id, providerID, modelID } of replies) {
    if (!isNonBlankText(providerID) || !isNonBlankText(modelID)) {
      missingModelCount += 1;
      continue;
    }
    const key = JSON.stringify([providerID, modelID]);
    const model = models.get(key) ?? { providerID, modelID, assistantIDs: [] };
    model.assistantIDs.push(id);
    models.set(key, model);
  }
  const hasFailed = readError || history?.error !== undefined;
  const status = hasFailed
    ? "read-error"
    : history?.loading
      ? "loading"
      : isLoaded
        ? loadedStatus(replies.length, models.size)
        : "not-loaded";
  return {
    ...base,
    status,
    coverage,
    models: [...models.values()],
    requests: replies.map((reply) => readRequest(reply, prompts, coverage === "complete")),
    assistantCount: replies.length,
    missingModelCount,
  };
}

function loadedStatus(replyCount: number, modelCount: number): AttemptModelStatus {
  if (replyCount === 0) return "no-assistant";
  if (modelCount === 0) return "not-recorded";
  return modelCount > 1 ? "multiple-models" : "recorded";
}

function readRequest(
  { id: assistantID, parentID }: MessageInfo,
  prompts: ReadonlyMap<string, MessageInfo>,
  isComplete: boolean,
): ModelRequest {
  const prompt = prompts.get(parentID ?? "");
  if (!prompt) return { assistantID, parentID, status: isComplete ? "parent-unavailable" : "parent-not-loaded" };
  const { variant } = prompt;
  return isNonBlankText(variant)
    ? { assistantID, parentID, status: "recorded", variant }
    : { assistantID, parentID, status: "not-recorded" };
}
