/** The state of the application's self-update, as it reaches the pages: nothing of the updater's own gets through. */
import { isPlainRecord, type PlainRecord } from "./records";

export interface UpdateProgress {
  /** 0 to 100. */
  percent?: number;
  transferredBytes?: number;
  totalBytes?: number;
  bytesPerSecond?: number;
}

export type UpdateState =
  | { status: "unsupported"; reason: "unpackaged" | "platform" | "disabled" | "unavailable" }
  | { status: "idle" }
  | { status: "checking" }
  | { status: "available"; version: string; releaseNotes?: string }
  | ({ status: "downloading"; version?: string; releaseNotes?: string } & UpdateProgress)
  | ({ status: "cancelling"; version?: string; releaseNotes?: string } & Omit<UpdateProgress, "bytesPerSecond">)
  | { status: "downloaded"; version: string; releaseNotes?: string }
  | { status: "error"; message: string; code?: string };

const BETA_STATUSES = ["unknown", "eligible", "ineligible", "login_required", "unavailable", "unsupported"] as const;

export interface BetaUpdateState {
  enabled: boolean;
  eligible: boolean;
  status: (typeof BETA_STATUSES)[number];
}

/** Semantic version 2.0.0 without a leading "v". */
export const SEMVER =
  /^(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)(?:-(?:0|[1-9]\d*|\d*[A-Za-z-][0-9A-Za-z-]*)(?:\.(?:0|[1-9]\d*|\d*[A-Za-z-][0-9A-Za-z-]*))*)?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$/;
/** The same without pre-releases. */
export const STABLE_SEMVER = /^(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$/;
export const UPDATE_ERROR_CODE = /^[A-Z0-9_-]{1,80}$/;
export const RELEASE_NOTES_MAX_LENGTH = 4000;
/** Control characters that release notes may not hold. Tab, line feed and carriage return are allowed. */
export const UNSAFE_RELEASE_NOTES_CONTROL = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/;

const ERROR_MESSAGE_MAX_LENGTH = 120;

export function sanitizeUpdateState(value: unknown): UpdateState {
  const state = isPlainRecord(value) ? value : {};
  const notes = normalizeReleaseNotes(state["releaseNotes"]);
  const releaseNotes = notes === undefined ? {} : { releaseNotes: notes };
  const version = isVersion(state["version"]) ? { version: state["version"] } : undefined;
  switch (state["status"]) {
    case "idle":
    case "checking":
      return { status: state["status"] };
    case "available":
    case "downloaded":
      if (!version) return { status: "error", message: "Update metadata is invalid" };
      return { status: state["status"], ...version, ...releaseNotes };
    case "downloading":
      return { status: "downloading", ...version, ...releaseNotes, ...progressOf(state), ...speedOf(state) };
    case "cancelling":
      return { status: "cancelling", ...version, ...releaseNotes, ...progressOf(state) };
    case "error":
      return errorState(state);
    case "unsupported":
      return { status: "unsupported", reason: unsupportedReason(state["reason"]) };
    default:
      return { status: "unsupported", reason: "unavailable" };
  }
}

export function sanitizeBetaState(value: unknown): BetaUpdateState {
  const state = isPlainRecord(value) ? value : {};
  const status = BETA_STATUSES.find((each) => each === state["status"]) ?? "unsupported";
  return {
    enabled: state["enabled"] === true,
    eligible: state["eligible"] === true && status === "eligible",
    status,
  };
}

/** The percent of a progress report: its own, else that of its bytes. */
export function updateProgressPercent(progress: unknown): number | undefined {
  const { percent, transferred, total } = isPlainRecord(progress) ? progress : {};
  if (isFiniteNumber(percent)) return clampPercent(percent);
  if (!isFiniteNumber(transferred) || !isFiniteNumber(total) || total <= 0) return undefined;
  return clampPercent((transferred / total) * 100);
}

function clampPercent(value: number): number {
  return Math.min(100, Math.max(0, value));
}

/** Notes with plain line ends, or nothing when they are empty, too long or hold control characters. */
export function normalizeReleaseNotes(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const notes = value.replaceAll("\r\n", "\n").trim();
  const isValid = notes !== "" && notes.length <= RELEASE_NOTES_MAX_LENGTH && !UNSAFE_RELEASE_NOTES_CONTROL.test(notes);
  return isValid ? notes : undefined;
}

function isVersion(value: unknown): value is string {
  return typeof value === "string" && SEMVER.test(value);
}

function progressOf(state: PlainRecord): Omit<UpdateProgress, "bytesPerSecond"> {
  const { percent, transferredBytes, totalBytes } = state;
  return {
    ...(isFiniteNumber(percent) && { percent: clampPercent(percent) }),
    ...(isFiniteNumber(transferredBytes) &&
      transferredBytes >= 0 &&
      isFiniteNumber(totalBytes) &&
      totalBytes > 0 && { transferredBytes: Math.min(transferredBytes, totalBytes), totalBytes }),
  };
}

function speedOf({ bytesPerSecond }: PlainRecord): Pick<UpdateProgress, "bytesPerSecond"> {
  return isFiniteNumber(bytesPerSecond) && bytesPerSecond >= 0 ? { bytesPerSecond } : {};
}

function errorState({ message, code }: PlainRecord): UpdateState {
  const isShort = typeof message === "string" && message.length <= ERROR_MESSAGE_MAX_LENGTH;
  return {
    status: "error",
    message: isShort ? message : "Update operation failed",
    ...(typeof code === "string" && UPDATE_ERROR_CODE.test(code) && { code }),
  };
}

function unsupportedReason(reason: unknown): "unpackaged" | "platform" | "disabled" | "unavailable" {
  return reason === "unpackaged" || reason === "platform" || reason === "disabled" ? reason : "unavailable";
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value);
}
