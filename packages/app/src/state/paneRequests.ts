import { asPlainRecord, isNonBlankText, isPlainRecord } from "@ostrel/protocol/records";
import { fileUrlToPath } from "../util/fileLinks";
import { onPageEvent, type PageEventName, sendPageEvent } from "../util/pageEvents";

/**
 * Requests to open or focus something, from views that don't know who does it. Sender, type and validator of each stand
 * together. A listener gets an unknown detail, runs the validator and ignores what it refuses.
 */

const SAFE_ID_PATTERN = /^[A-Za-z0-9_-]{1,128}$/;

export function normalizeSafeID(value: unknown): string | undefined {
  const id = typeof value === "string" ? value.trim() : "";
  return SAFE_ID_PATTERN.test(id) ? id : undefined;
}

/** A trimmed text within the limit, or nothing. */
function shortText(value: unknown, maxLength: number): string | undefined {
  if (!isNonBlankText(value)) return undefined;
  const text = value.trim();
  return text.length <= maxLength ? text : undefined;
}

// The changes review

export type OpenChangesRequest =
  | {
      readonly scope: "toolCall";
      readonly sessionID: string;
      readonly turnID: string;
      readonly toolPartID: string;
      readonly path?: string;
    }
  | { readonly scope?: "uncommitted" | "lastTurn"; readonly turnID?: string; readonly path?: string };

export type OpenChangesResult = { kind: "request"; request: OpenChangesRequest } | { kind: "rejected" };

const REJECTED = { kind: "rejected" } as const;

/** A relative path that stays inside the workspace, with forward slashes. */
function normalizeChangeRequestPath(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const path = value.trim().replaceAll("\\", "/");
  if (path.includes("\0") || /^(?:\/|[a-z][a-z0-9+.-]*:)/i.test(path)) return undefined;
  return path.split("/").some((segment) => segment === "" || segment === "." || segment === "..") ? undefined : path;
}

export function parseOpenChangesRequest(detail: unknown): OpenChangesResult {
  if (!isPlainRecord(detail)) return REJECTED;
  const { scope } = detail;
  const path = normalizeChangeRequestPath(detail["path"]);
  if (detail["path"] !== undefined && path === undefined) return REJECTED;
  if (scope === "toolCall") {
    const sessionID = normalizeSafeID(detail["sessionID"]);
    const turnID = normalizeSafeID(detail["turnID"]);
    const toolPartID = normalizeSafeID(detail["toolPartID"]);
    if (!sessionID || !turnID || !toolPartID) return REJECTED;
    return { kind: "request", request: { scope, sessionID, turnID, toolPartID, ...(path && { path }) } };
  }
  if (scope !== undefined && scope !== "uncommitted" && scope !== "lastTurn") return REJECTED;
  const turnID = isNonBlankText(detail["turnID"]) ? detail["turnID"].trim() : undefined;
  if (detail["turnID"] !== undefined && turnID === undefined) return REJECTED;
  if (!scope && !path && !turnID) return REJECTED;
  return { kind: "request", request: { ...(scope && { scope }), ...(path && { path }), ...(turnID && { turnID }) } };
}

/** A bare event asks for the review as it stands. */
export function readOpenChangesEvent(detail: unknown): OpenChangesResult | { kind: "legacy" } {
  return detail === undefined || detail === null ? { kind: "legacy" } : parseOpenChangesRequest(detail);
}

export function requestOpenDiff(request?: OpenChangesRequest): void {
  if (!request) {
    sendPageEvent("ostrel:open-diff");
    return;
  }
  const result = parseOpenChangesRequest(request);
  if (result.kind === "request") sendPageEvent("ostrel:open-diff", result.request);
}

// A subagent's conversation

export interface SubagentTarget {
  readonly kind: "subagent";
  readonly requestID: number;
  /** The tool call that started the subagent. */
  readonly partID: string;
  readonly agent: string;
  readonly messageID?: string;
  readonly label?: string;
  readonly sessionId?: string;
  readonly workerDirectory?: string;
  readonly status?: string;
  readonly model?: { readonly providerID: string; readonly modelID: string };
}

export type SubagentRequest = Omit<SubagentTarget, "kind" | "requestID"> & { readonly requestID?: number };

const AGENT_MAX_LENGTH = 600;
const ID_MAX_LENGTH = 256;

let subagentRequests = 0;

export function openSubagent(target: SubagentRequest): SubagentTarget {
  subagentRequests += 1;
  const detail: SubagentTarget = { kind: "subagent", requestID: subagentRequests, ...target };
  sendPageEvent("ostrel:open-subagent", detail);
  return detail;
}

/** Optional fields that are too long are dropped; a wrong message id spoils the whole target. */
export function validateSubagentTarget(value: unknown): SubagentTarget | null {
  const target = asPlainRecord(value);
  if (target?.["kind"] !== "subagent") return null;
  const { requestID, messageID } = target;
  if (typeof requestID !== "number" || !Number.isSafeInteger(requestID) || requestID <= 0) return null;
  const partID = shortText(target["partID"], ID_MAX_LENGTH);
  if (!partID || !isNonBlankText(target["agent"])) return null;
  if (isNonBlankText(messageID) && messageID.trim().length > ID_MAX_LENGTH) return null;
  const trimmedMessageID = shortText(messageID, ID_MAX_LENGTH);
  const label = shortText(target["label"], 600);
  const sessionId = shortText(target["sessionId"], ID_MAX_LENGTH);
  const workerDirectory = shortText(target["workerDirectory"], 4096);
  const status = shortText(target["status"], 64);
  const model = asPlainRecord(target["model"]);
  const providerID = shortText(model?.["providerID"], ID_MAX_LENGTH);
  const modelID = shortText(model?.["modelID"], ID_MAX_LENGTH);
  return {
    kind: "subagent",
    requestID,
    partID,
    agent: shortText(target["agent"], AGENT_MAX_LENGTH) ?? "@agent",
    ...(trimmedMessageID && { messageID: trimmedMessageID }),
    ...(label && { label }),
    ...(sessionId && { sessionId }),
    ...(workerDirectory && { workerDirectory }),
    ...(status && { status }),
    ...(providerID && modelID && { model: { providerID, modelID } }),
  };
}

/** The shell gives each accepted target a number of its own. */
export function renumberSubagentTarget(target: SubagentTarget, requestID: number): SubagentTarget {
  return { ...target, requestID };
}

// A file, folder, web page or HTML snippet

export interface AttachmentSourceRef {
  readonly messageID: string;
  readonly partID: string;
}

interface OpenFileRequest {
  readonly kind: "file";
  readonly scope: "workspace" | "external";
  readonly absolutePath: string;
  readonly name: string;
  readonly relativePath?: string;
  readonly mime?: string;
  readonly sessionID?: string;
  /** Only with scope "external" and a session: the message part that the attachment came from. */
  readonly attachmentSource?: AttachmentSourceRef;
}

export type OpenDetailRequest =
  | OpenFileRequest
  | { readonly kind: "directory"; readonly absolutePath: string; readonly name: string; readonly sessionID?: string }
  | { readonly kind: "url"; readonly url: string }
  | { readonly kind: "html"; readonly html: string; readonly title: string };

const HTML_MAX_LENGTH = 2 * 1024 * 1024;
const SOURCE_ID_PATTERN = /^[^\s\0]{1,256}$/;

export function isAttachmentSourceRef(value: unknown): value is AttachmentSourceRef {
  const source = asPlainRecord(value);
  return [source?.["messageID"], source?.["partID"]].every(
    (id) => typeof id === "string" && SOURCE_ID_PATTERN.test(id),
  );
}

export function dispatchOpenDetail(request: OpenDetailRequest): void {
  sendPageEvent("ostrel:open-detail", request);
}

function isFilledText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

export function readOpenDetailRequest(detail: unknown): OpenDetailRequest | null {
  const request = asPlainRecord(detail);
  switch (request?.["kind"]) {
    case "file":
      return readFileRequest(request);
    case "directory": {
      const { absolutePath, name, sessionID } = request;
      if (!isFilledText(absolutePath) || !isFilledText(name)) return null;
      return { kind: "directory", absolutePath, name, ...(typeof sessionID === "string" && { sessionID }) };
    }
    case "url":
      return typeof request["url"] === "string" ? { kind: "url", url: request["url"] } : null;
    case "html": {
      const { html, title } = request;
      if (!isFilledText(html) || html.length > HTML_MAX_LENGTH) return null;
      return { kind: "html", html, title: isFilledText(title) ? title : "HTML" };
    }
    default:
      return null;
  }
}

function readFileRequest(request: Record<string, unknown>): OpenFileRequest | null {
  const { scope, absolutePath, name, relativePath, mime, sessionID, attachmentSource } = request;
  if (scope !== "workspace" && scope !== "external") return null;
  if (!isFilledText(absolutePath) || !isFilledText(name)) return null;
  const source = isAttachmentSourceRef(attachmentSource) ? attachmentSource : undefined;
  if (attachmentSource !== undefined && !(source && scope === "external" && isFilledText(sessionID))) return null;
  return {
    kind: "file",
    scope,
    absolutePath,
    name,
    ...(typeof relativePath === "string" && { relativePath }),
    ...(typeof mime === "string" && { mime }),
    ...(typeof sessionID === "string" && { sessionID }),
    ...(source && { attachmentSource: { messageID: source.messageID, partID: source.partID } }),
  };
}

// A workflow run

export interface WorkflowChildTarget {
  readonly kind: "workflow-child";
  readonly directory: string;
  readonly parentSessionID: string;
  readonly runID: string;
  readonly nodeID: string;
  readonly attemptID: string;
  readonly attemptNumber: number;
  readonly childSessionID: string;
  readonly title: string;
  readonly prompt?: string;
  readonly status: string;
}

export interface OpenWorkflowDetail {
  readonly directory: string;
  readonly sessionID: string;
  readonly runID: string;
  readonly nodeID?: string;
  readonly section?: "steps" | "results" | "history";
  readonly child?: WorkflowChildTarget;
}

export function dispatchOpenWorkflow(detail: OpenWorkflowDetail): void {
  sendPageEvent("ostrel:open-workflow", detail);
}

export function isOpenWorkflowDetail(value: unknown): value is OpenWorkflowDetail {
  const detail = asPlainRecord(value);
  if (!detail) return false;
  const { directory, sessionID, runID, nodeID, section, child } = detail;
  return (
    [directory, sessionID, runID].every(isFilledText) &&
    (nodeID === undefined || typeof nodeID === "string") &&
    (section === undefined || section === "steps" || section === "results" || section === "history") &&
    (child === undefined || isWorkflowChildTarget(child, { directory, sessionID, runID }))
  );
}

/** A child belongs to the run that is opened with it. */
function isWorkflowChildTarget(
  value: unknown,
  detail: { directory: unknown; sessionID: unknown; runID: unknown },
): value is WorkflowChildTarget {
  const child = asPlainRecord(value);
  return (
    child?.["kind"] === "workflow-child" &&
    child["directory"] === detail.directory &&
    child["parentSessionID"] === detail.sessionID &&
    child["runID"] === detail.runID &&
    [child["nodeID"], child["attemptID"], child["childSessionID"], child["title"]].every(isNonBlankText) &&
    Number.isInteger(child["attemptNumber"]) &&
    Number(child["attemptNumber"]) > 0
  );
}

// A link to a local file, which the host opens

export function requestOpenLocalFileLink(url: string): void {
  sendPageEvent("ostrel:open-local-file-link", { url });
}

export function readOpenLocalFileLink(
  detail: unknown,
  options?: Parameters<typeof fileUrlToPath>[1],
): string | undefined {
  const url = asPlainRecord(detail)?.["url"];
  return typeof url === "string" && fileUrlToPath(url, options) !== undefined ? url : undefined;
}

// Background work

export function openTasksPane(): void {
  sendPageEvent("ostrel:open-tasks");
}

/**
 * One slot for what the user asked to see. It outlives the event, so that a view that mounts later still finds it. The
 * view that shows it empties the slot.
 */
function createFocusSlot(event: PageEventName, field: string) {
  let focused: string | undefined;
  return {
    focus(key: string): void {
      focused = key;
      sendPageEvent(event, { [field]: key });
    },
    peek: () => focused,
    /** Gives what the slot held, if that is the given key; without a key, whatever it held. */
    take(key?: string): string | undefined {
      if (key !== undefined && key !== focused) return undefined;
      const taken = focused;
      focused = undefined;
      return taken;
    },
    onFocus(handle: (key: string) => void): () => void {
      return onPageEvent(event, (detail) => {
        const key = asPlainRecord(detail)?.[field];
        if (isFilledText(key)) handle(key);
      });
    },
  };
}

/** A group of shell runs, or one of its attempts, in the tasks pane. */
export const {
  focus: focusTask,
  peek: peekFocusedTask,
  take: clearFocusedTask,
  onFocus: onFocusTask,
} = createFocusSlot("ostrel:focus-task", "taskKey");

const backgroundTask = createFocusSlot("ostrel:focus-background-task", "taskID");

/** A background task's card in the conversation. */
export const {
  focus: focusBackgroundTask,
  peek: peekFocusedBackgroundTask,
  onFocus: onFocusBackgroundTask,
} = backgroundTask;

export function consumeFocusedBackgroundTask(taskID: string): string | undefined {
  return backgroundTask.take(taskID);
}

// The keyboard's focus

function focusByAttribute(root: ParentNode, selector: string, attribute: string, id: string, scroll: boolean): boolean {
  for (const element of root.querySelectorAll<HTMLElement>(selector)) {
    if (element.getAttribute(attribute) !== id) continue;
    element.focus({ preventScroll: true });
    if (scroll) element.scrollIntoView({ block: "nearest", inline: "nearest" });
    return true;
  }
  return false;
}

export function focusSubagentEntry(partID: string, root: ParentNode = document): boolean {
  return focusByAttribute(root, '[data-testid="subagent-entry-open"]', "data-subagent-part-id", partID, false);
}

export function focusSubagentDockTab(partID: string, root: ParentNode = document): boolean {
  return focusByAttribute(root, '[data-testid="dock-tab-subagent"]', "data-subagent-part-id", partID, true);
}

export function focusRightPanelTab(tabID: string, root: ParentNode = document): boolean {
  return focusByAttribute(root, "[data-right-tab-id]", "data-right-tab-id", tabID, true);
}

// Whose right panel is on show

export interface RightPanelOwner {
  readonly directory: string;
  readonly sessionID: string;
  /** Rises each time another session is shown beside the panel. */
  readonly epoch: number;
}

export function isSameRightPanelOwner(a: RightPanelOwner, b: RightPanelOwner): boolean {
  return a.directory === b.directory && a.sessionID === b.sessionID && a.epoch === b.epoch;
}

export function isOutputPopoverOpen(sessionID: string | undefined, open: boolean): boolean {
  return Boolean(sessionID) && open;
}
