/**
 * Checks of what crosses the bridge. The bridge runs them before it sends, the host when it receives: a page could
 * reach the channel without the bridge's help. Each returns a fresh record with the accepted fields only, or throws a
 * `TypeError` whose message the page sees.
 */

import {
  type AttachmentInspectionInput,
  type AttachmentPartSource,
  type AttachmentSource,
  BROWSER_ACTIONS,
  type BrowserActionInput,
  type BrowserAnnotationInput,
  type BrowserGuestActiveState,
  type BrowserGuestHealth,
  type BrowserGuestRegistration,
  type BrowserZoomInput,
  type ExternalPathInput,
  type FileContextMenuInput,
  type FileMenuState,
  type LocalPathInput,
  type LoginMaterial,
  type LoginMaterialReason,
  type LoginMaterialRequest,
  type LoginMaterialState,
  type OnboardingState,
  type ReadPreviewCapabilityInput,
  type TaskCompletionInput,
  type TerminalMenuInput,
  type TerminalMenuResult,
} from "./bridge";
import { hasExactKeys, isCount, isPlainRecord, type PlainRecord } from "./records";

/** Sessions, messages and parts. */
export const SESSION_ID_PATTERN = /^[A-Za-z0-9_-]{1,128}$/;
/** Tabs of the built-in browser. */
export const BROWSER_ID_PATTERN = /^[A-Za-z0-9._:-]{1,128}$/;
export const RECOVERY_NONCE_PATTERN = /^[a-f0-9]{32}$/;
const READ_PREVIEW_ID_PATTERN = /^[A-Za-z0-9_.: -]{1,1024}$/;
const DOCUMENT_EPOCH_PATTERN = /^[0-9]{1,64}$/;

export const MAX_LOCAL_PATH_CHARS = 32_768;
export const MAX_CLIPBOARD_TEXT_LENGTH = 2_097_152;
export const MAX_INSPECTED_ATTACHMENTS = 100;
const MAX_GUEST_ID = 2_147_483_647;

export function validSessionID(value: unknown): value is string {
  return typeof value === "string" && SESSION_ID_PATTERN.test(value);
}

export function validBrowserID(value: unknown): value is string {
  return typeof value === "string" && BROWSER_ID_PATTERN.test(value);
}

export function validGuestID(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1 && Number(value) <= MAX_GUEST_ID;
}

/** A path that may be looked at further: not empty, not endless, without NUL. */
export function isPathText(value: unknown): value is string {
  return typeof value === "string" && value.length > 0 && value.length <= MAX_LOCAL_PATH_CHARS && !value.includes("\0");
}

function isObject(value: unknown): value is PlainRecord {
  return typeof value === "object" && value !== null;
}

/** A record that was written as one, not an instance of something else. Holds for records of another world too. */
function isRecordLiteral(value: unknown): value is PlainRecord {
  if (!isPlainRecord(value)) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value);
}

function refuse(message: string): never {
  throw new TypeError(message);
}

/** Copies the numbers that are there; refuses anything else under these keys. */
function optionalNumbers<K extends string>(
  input: PlainRecord,
  keys: readonly K[],
  refusal: string,
): { [key in K]?: number } {
  const result: { [key in K]?: number } = {};
  for (const key of keys) {
    const value = input[key];
    if (value === undefined) continue;
    if (!isFiniteNumber(value)) refuse(refusal);
    result[key] = value;
  }
  return result;
}

// --- Local files --------------------------------------------------------------------------------

/** The message part beside a path, if one is named. It counts only together with its session. */
export function attachmentSourceInput(input: PlainRecord): AttachmentPartSource | undefined {
  const source = input["attachmentSource"];
  if (source === undefined) return undefined;
  if (isPlainRecord(source) && hasExactKeys(source, ["messageID", "partID"]) && validSessionID(input["sessionID"])) {
    const { messageID, partID } = source;
    if (validSessionID(messageID) && validSessionID(partID)) return { messageID, partID };
  }
  return refuse("invalid local attachment source");
}

/** A request about one file. The host checks the path itself. */
export function localPathInput(value: unknown, refusal: string): LocalPathInput {
  if (!isObject(value)) return refuse(refusal);
  const { path, sessionID } = value;
  if (typeof path !== "string" || path === "") return refuse(refusal);
  const attachmentSource = attachmentSourceInput(value);
  return {
    path,
    ...(attachmentSource ? { attachmentSource } : {}),
    ...(typeof sessionID === "string" ? { sessionID } : {}),
  };
}

export function fileContextMenuInput(value: unknown): FileContextMenuInput {
  const input = localPathInput(value, "invalid file menu input");
  return isObject(value) && value["allowAddToChat"] === true ? { ...input, allowAddToChat: true } : input;
}

export function externalPathInput(value: unknown): ExternalPathInput {
  if (!isPlainRecord(value) || !isPathText(value["path"])) return refuse("invalid external preview path");
  const { path, sessionID } = value;
  if (!/^(?:\/|[A-Za-z]:[\\/]|\\\\)/.test(path)) return refuse("external preview path must be absolute");
  if (sessionID === undefined) return { path };
  if (!validSessionID(sessionID)) return refuse("invalid external preview session");
  return { path, sessionID };
}

/** Needs the share's name in a network path, unlike the check above. */
export function readPreviewCapabilityInput(value: unknown): ReadPreviewCapabilityInput {
  const refusal = "invalid read preview capability input";
  const keys = ["path", "sessionID", "messageID", "callID", "partID"];
  if (!isRecordLiteral(value) || !hasExactKeys(value, keys)) return refuse(refusal);
  const id = (key: string): string => {
    const text = value[key];
    return typeof text === "string" && READ_PREVIEW_ID_PATTERN.test(text) ? text : refuse(refusal);
  };
  const { path } = value;
  if (!isPathText(path) || !/^(?:\/|[A-Za-z]:[\\/]|\\\\[^\\/]+[\\/][^\\/]+)/.test(path)) return refuse(refusal);
  return { path, sessionID: id("sessionID"), messageID: id("messageID"), callID: id("callID"), partID: id("partID") };
}

export function attachmentInspectionInput(value: unknown): AttachmentInspectionInput {
  const refusal = "invalid local attachment inspection input";
  if (!isObject(value)) return refuse(refusal);
  const { paths, sources, sessionID } = value;
  if (!Array.isArray(paths) || paths.length > MAX_INSPECTED_ATTACHMENTS || !paths.every(isPathText)) {
    return refuse(refusal);
  }
  if (sessionID !== undefined && !validSessionID(sessionID)) return refuse(refusal);
  const session = sessionID === undefined ? {} : { sessionID };
  if (sources === undefined) return { paths, ...session };
  if (sessionID === undefined || !Array.isArray(sources) || sources.length > MAX_INSPECTED_ATTACHMENTS) {
    return refuse("invalid local attachment sources");
  }
  const known = new Set<unknown>(paths);
  return {
    paths,
    sources: sources.map((source: unknown): AttachmentSource => {
      if (isPlainRecord(source) && hasExactKeys(source, ["path", "messageID", "partID"])) {
        const { path, messageID, partID } = source;
        if (typeof path === "string" && known.has(path) && validSessionID(messageID) && validSessionID(partID)) {
          return { path, messageID, partID };
        }
      }
      return refuse("invalid local attachment sources");
    }),
    ...session,
  };
}

/** Checks a list of workspace files. `refusal` is the error's text, which differs between host and bridge. */
export function workspaceFilePaths(value: unknown, refusal: string): { readonly paths: readonly string[] } {
  const paths = isPlainRecord(value) ? value["paths"] : undefined;
  if (!Array.isArray(paths) || paths.length > 100) return refuse(refusal);
  if (!paths.every((path) => typeof path === "string" && path !== "")) return refuse(refusal);
  return { paths };
}

// --- Menus and window chrome --------------------------------------------------------------------

export function fileMenuState(value: unknown): FileMenuState {
  const keys = ["canNewSession", "canOpenFolder", "canCloseProject", "canLogout"];
  if (isPlainRecord(value) && hasExactKeys(value, keys)) {
    const { canNewSession, canOpenFolder, canCloseProject, canLogout } = value;
    if (
      typeof canNewSession === "boolean" &&
      typeof canOpenFolder === "boolean" &&
      typeof canCloseProject === "boolean" &&
      typeof canLogout === "boolean"
    ) {
      return { canNewSession, canOpenFolder, canCloseProject, canLogout };
    }
  }
  return refuse("invalid file menu state");
}

export function parseTerminalContextMenu(value: unknown): TerminalMenuInput {
  if (isPlainRecord(value) && hasExactKeys(value, ["selectionText", "canPaste"])) {
    const { selectionText, canPaste } = value;
    if (
      typeof selectionText === "string" &&
      selectionText.length <= MAX_CLIPBOARD_TEXT_LENGTH &&
      typeof canPaste === "boolean"
    ) {
      return { selectionText, canPaste };
    }
  }
  return refuse("invalid terminal context menu");
}

export function terminalMenuResult(value: unknown): TerminalMenuResult {
  if (isObject(value)) {
    const { action, text, message } = value;
    if (action === "cancel" || action === "copied" || action === "selectAll") return { action };
    if (action === "paste" && typeof text === "string" && text.length <= MAX_CLIPBOARD_TEXT_LENGTH) {
      return { action, text };
    }
    if (action === "error" && typeof message === "string") return { action, message };
  }
  return refuse("invalid terminal menu result");
}

const LOGIN_REQUEST_KEYS = ["version", "documentEpoch", "generation", "active"];
const LOGIN_STATE_KEYS = [
  ...LOGIN_REQUEST_KEYS,
  "revision",
  "material",
  "reason",
  "dark",
  "highContrast",
  "reducedTransparency",
];
const LOGIN_MATERIALS: readonly LoginMaterial[] = ["opaque", "vibrancy", "acrylic"];
const LOGIN_REASONS: readonly LoginMaterialReason[] = [
  "inactive",
  "native",
  "unsupported",
  "reduced-transparency",
  "high-contrast",
  "error",
];

/** Checks the login window's material: what a page asks for, or the host's whole state. */
export function loginMaterialPayload(value: unknown, form: "request"): LoginMaterialRequest;
export function loginMaterialPayload(value: unknown, form: "snapshot"): LoginMaterialState;
export function loginMaterialPayload(
  value: unknown,
  form: "request" | "snapshot",
): LoginMaterialRequest | LoginMaterialState {
  const refusal = "Invalid login material payload";
  const keys = form === "request" ? LOGIN_REQUEST_KEYS : LOGIN_STATE_KEYS;
  if (!isRecordLiteral(value) || !hasExactKeys(value, keys)) return refuse(refusal);
  // A computed field could answer differently the second time.
  if (keys.some((key) => !("value" in (Object.getOwnPropertyDescriptor(value, key) ?? {})))) return refuse(refusal);
  const { version, documentEpoch, generation, active } = value;
  if (
    version !== 1 ||
    typeof documentEpoch !== "string" ||
    !DOCUMENT_EPOCH_PATTERN.test(documentEpoch) ||
    !isCount(generation) ||
    (form === "request" && generation < 1) ||
    typeof active !== "boolean"
  ) {
    return refuse(refusal);
  }
  const request: LoginMaterialRequest = { version, documentEpoch, generation, active };
  return form === "request" ? request : loginSnapshot(request, value);
}

function loginSnapshot(request: LoginMaterialRequest, value: PlainRecord): LoginMaterialState {
  const { revision, dark, highContrast, reducedTransparency } = value;
  const material = LOGIN_MATERIALS.find((known) => known === value["material"]);
  const reason = LOGIN_REASONS.find((known) => known === value["reason"]);
  if (
    isCount(revision) &&
    typeof dark === "boolean" &&
    typeof highContrast === "boolean" &&
    typeof reducedTransparency === "boolean" &&
    material !== undefined &&
    reason !== undefined &&
    (reason === "inactive") === !request.active &&
    (reason === "native") === (material !== "opaque") &&
    !(reason === "native" && (highContrast || reducedTransparency)) &&
    !(reason === "high-contrast" && !highContrast) &&
    !(reason === "reduced-transparency" && !reducedTransparency)
  ) {
    return { ...request, revision, material, reason, dark, highContrast, reducedTransparency };
  }
  return refuse("Invalid login material snapshot");
}

export function isLoginMaterialState(value: unknown): value is LoginMaterialState {
  try {
    loginMaterialPayload(value, "snapshot");
    return true;
  } catch {
    return false;
  }
}

// --- Built-in browser ---------------------------------------------------------------------------

export function browserGuestRegistration(value: unknown): BrowserGuestRegistration {
  return guestRecord(value) ?? refuse("invalid browser guest registration");
}

export function browserGuestUnregistration(value: unknown): BrowserGuestRegistration {
  const exact = isRecordLiteral(value) && hasExactKeys(value, ["browserID", "guestID", "sessionID"]);
  return (exact ? guestRecord(value) : undefined) ?? refuse("invalid browser guest unregistration");
}

function guestRecord(value: unknown): BrowserGuestRegistration | undefined {
  if (!isObject(value)) return undefined;
  const { browserID, guestID, sessionID } = value;
  const valid = validBrowserID(browserID) && validGuestID(guestID) && validSessionID(sessionID);
  return valid ? { browserID, guestID, sessionID } : undefined;
}

export function browserGuestActiveState(value: unknown): BrowserGuestActiveState {
  if (isRecordLiteral(value) && hasExactKeys(value, ["browserID", "active"])) {
    const { browserID, active } = value;
    if (validBrowserID(browserID) && typeof active === "boolean") return { browserID, active };
  }
  return refuse("invalid browser guest active state");
}

export function browserGuestHealth(value: unknown): BrowserGuestHealth | undefined {
  if (!isRecordLiteral(value) || !hasExactKeys(value, ["guestID", "state"])) return undefined;
  const { guestID, state } = value;
  if (!validGuestID(guestID) || (state !== "unresponsive" && state !== "responsive")) return undefined;
  return { guestID, state };
}

/** One action on a browser tab; fields that the action doesn't know are dropped. */
export function browserUseInput(value: unknown): BrowserActionInput {
  if (!isObject(value) || !validBrowserID(value["browserID"])) return refuse("invalid browser action");
  const action = BROWSER_ACTIONS.find((known) => known === value["action"]);
  const { browserID, url, text, key, modifiers, x, y, button, clickCount } = value;
  switch (action) {
    case "navigate":
      return isBoundedText(url, 4096) ? { browserID, action, url } : refuse("invalid browser URL");
    case "click":
      if (!isFiniteNumber(x) || !isFiniteNumber(y)) return refuse("invalid browser click");
      return {
        browserID,
        action,
        x,
        y,
        ...(typeof button === "string" ? { button } : {}),
        ...(typeof clickCount === "number" ? { clickCount } : {}),
      };
    case "type":
      return isBoundedText(text, 8192) ? { browserID, action, text } : refuse("invalid browser input text");
    case "key":
      if (typeof key !== "string") return refuse("invalid browser key");
      if (modifiers === undefined) return { browserID, action, key };
      if (!Array.isArray(modifiers) || modifiers.length > 4) return refuse("invalid browser key");
      return { browserID, action, key, modifiers: [...modifiers] };
    case "scroll":
      return {
        browserID,
        action,
        ...optionalNumbers(value, ["deltaX", "deltaY", "x", "y"], "invalid browser scroll"),
      };
    case "inspect":
      return { browserID, action };
    case "screenshot":
      return { browserID, action, ...optionalNumbers(value, ["maxWidth", "maxHeight"], "invalid browser screenshot") };
    case undefined:
      return refuse("invalid browser action");
  }
}

function isBoundedText(value: unknown, maxLength: number): value is string {
  return typeof value === "string" && value.length > 0 && value.length <= maxLength && !value.includes("\0");
}

export function browserAnnotationInput(value: unknown): BrowserAnnotationInput {
  const isFraction = (part: unknown): part is number => isFiniteNumber(part) && part >= 0 && part <= 1;
  if (isObject(value)) {
    const { browserID, url, x, y, preview } = value;
    if (typeof browserID === "string" && typeof url === "string" && isFraction(x) && isFraction(y)) {
      if (preview === undefined) return { browserID, url, x, y };
      if (typeof preview === "boolean") return { browserID, url, x, y, preview };
    }
  }
  return refuse("invalid browser annotation");
}

export function browserZoomInput(value: unknown): BrowserZoomInput {
  if (isObject(value)) {
    const { browserID, url, factor } = value;
    if (typeof browserID === "string" && typeof url === "string") {
      if (factor === undefined) return { browserID, url };
      if (isFiniteNumber(factor) && factor >= 0.25 && factor <= 3) return { browserID, url, factor };
    }
  }
  return refuse("invalid browser zoom");
}

// --- Notices ------------------------------------------------------------------------------------

/** Checks the types only; the host checks ids, directory and texts. */
export function taskCompletionInput(value: unknown): TaskCompletionInput {
  const refusal = "invalid task completion input";
  if (!isObject(value)) return refuse(refusal);
  const { completionID, directory, sessionID, title, finalReply, foreground, requestID } = value;
  if (
    typeof completionID !== "string" ||
    typeof directory !== "string" ||
    typeof sessionID !== "string" ||
    typeof title !== "string" ||
    (finalReply !== undefined && typeof finalReply !== "string") ||
    (foreground !== undefined && typeof foreground !== "boolean") ||
    (requestID !== undefined && !validSessionID(requestID))
  ) {
    return refuse(refusal);
  }
  return {
    completionID,
    directory,
    sessionID,
    title,
    ...(finalReply === undefined ? {} : { finalReply }),
    ...(foreground === true ? { foreground } : {}),
    ...(requestID === undefined ? {} : { requestID }),
  };
}

export function onboardingSnapshot(value: unknown): OnboardingState {
  if (isObject(value)) {
    const { version, status, persistenceError } = value;
    if (version === 1 && (status === "pending" || status === "completed")) {
      if (persistenceError === undefined) return { version, status };
      if (persistenceError === true) return { version, status, persistenceError };
    }
  }
  return refuse("invalid onboarding state");
}
