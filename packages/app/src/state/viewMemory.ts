import { LimitedMap } from "@ostrel/protocol/collections";
import type { MessageKey } from "../i18n/catalogue";
import { directorySessionKey } from "../util/ids";
import { type AttachmentSourceRef, isAttachmentSourceRef } from "./paneRequests";
import type { SubagentTab } from "./subagentTabs";

/**
 * What the page remembers of each workspace and session while it lives, so that coming back finds the view as it was.
 * Nothing is remembered for a workspace whose tab was closed, until it is opened again.
 */

export interface SessionPanelLayout {
  readonly rightOpen: boolean;
  readonly previewExpanded: boolean;
  /** `undefined`: the user hasn't chosen. */
  readonly outputOpen?: boolean | undefined;
}

/** Where one PDF was read. Another version of the file is another document. */
export interface PdfReadingIdentity {
  readonly directory: string;
  readonly sessionID: string;
  readonly tabID: string;
  readonly file: string;
  readonly version: string;
}

export interface PdfViewport {
  /** From 1. */
  readonly page: number;
  readonly offsetX: number;
  readonly offsetY: number;
  readonly zoom?: number;
}

export interface RememberedFileTab {
  readonly id: string;
  readonly title: string;
  readonly titleKey?: MessageKey;
  readonly selection?: {
    readonly absolutePath: string;
    readonly relativePath: string;
    readonly directory: string;
    readonly source: "files" | "attachment" | "assistant";
    readonly scope?: "workspace" | "external";
    readonly mime?: string;
    readonly sessionID?: string;
    readonly attachmentSource?: AttachmentSourceRef;
  };
  readonly html?: string;
  readonly externalDirectory?: {
    readonly rootPath: string;
    readonly rootName: string;
    readonly sessionID?: string | undefined;
  };
  readonly markdownMode?: "preview" | "source";
  readonly fileBrowserVisible?: boolean;
  readonly pdfReading?: { readonly identity: PdfReadingIdentity; readonly viewport: PdfViewport };
}

/** The right-hand panel's tabs of one session. */
export interface SessionTabState {
  /** The selected tab. */
  readonly tab: string | null;
  readonly openedTools: readonly string[];
  readonly fileTabs: readonly RememberedFileTab[];
  readonly browserTabs: readonly {
    readonly id: string;
    readonly title: string;
    readonly titleKey?: MessageKey;
    readonly url: string;
  }[];
  readonly subagentTabs: readonly SubagentTab[];
  readonly terminalTabIDs: readonly string[];
  readonly reviewOpen: boolean;
}

/** The session that the new conversation on show has just become. */
let startedSession: string | undefined;
const LAST_SESSION_BY_WORKSPACE = new Map<string, string | null>();
const CLOSED_WORKSPACES = new Set<string>();
const PANEL_LAYOUTS = new Map<string, SessionPanelLayout>();
/** Plans that were on show, by the part of their call: not every engine notes them there. */
export const SHOWN_PLANS = new LimitedMap<string, string>(64);
const SESSION_TAB_STATES = new Map<string, SessionTabState>();
/** Which viewer owns a tab's reading position; a newer viewer of the tab takes it over. */
const PDF_READING_OWNERS = new Map<string, symbol>();

function deleteByPrefix(records: Map<string, unknown>, prefix: string): void {
  for (const key of [...records.keys()]) if (key.startsWith(prefix)) records.delete(key);
}

function tabKey(directory: string, sessionID: string, tabID: string): string {
  return `${directorySessionKey(directory, sessionID)}\0${tabID}`;
}

// Workspaces

export function rememberWorkspaceSession(directory: string, sessionID: string | null): void {
  if (!hasJustStarted(directory, sessionID ?? "")) startedSession = undefined;
  if (!CLOSED_WORKSPACES.has(directory)) LAST_SESSION_BY_WORKSPACE.set(directory, sessionID);
}

/** Called before the session is shown: it takes over the panels that are open beside the new conversation. */
export function markConversationStarted(directory: string, sessionID: string): void {
  startedSession = directorySessionKey(directory, sessionID);
}

/** The user has gone to another workspace, even if no session is on show there. */
export function forgetStartedConversation(): void {
  startedSession = undefined;
}

/** True until the user goes anywhere else. */
export function hasJustStarted(directory: string, sessionID: string): boolean {
  return startedSession === directorySessionKey(directory, sessionID);
}

/** `undefined`: not remembered. `null`: the workspace showed no session. */
export function lastWorkspaceSession(directory: string): string | null | undefined {
  return LAST_SESSION_BY_WORKSPACE.get(directory);
}

export function unmarkWorkspaceClosed(directory: string): void {
  CLOSED_WORKSPACES.delete(directory);
}

export function closeWorkspaceViewState(directory: string): void {
  CLOSED_WORKSPACES.add(directory);
  LAST_SESSION_BY_WORKSPACE.delete(directory);
  for (const records of [PANEL_LAYOUTS, SESSION_TAB_STATES, PDF_READING_OWNERS]) {
    deleteByPrefix(records, `${directory}\0`);
  }
}

/** After a session was deleted. */
export function forgetSessionViewState(directory: string, sessionID: string): void {
  const key = directorySessionKey(directory, sessionID);
  SESSION_TAB_STATES.delete(key);
  PANEL_LAYOUTS.delete(key);
  deleteByPrefix(PDF_READING_OWNERS, `${key}\0`);
  if (LAST_SESSION_BY_WORKSPACE.get(directory) === sessionID) LAST_SESSION_BY_WORKSPACE.delete(directory);
}

// Panels

export function getSessionPanelLayout(directory: string, sessionID: string): SessionPanelLayout {
  const layout = sessionID ? PANEL_LAYOUTS.get(directorySessionKey(directory, sessionID)) : undefined;
  const rightOpen = layout?.rightOpen ?? false;
  return {
    rightOpen,
    previewExpanded: rightOpen && (layout?.previewExpanded ?? false),
    outputOpen: layout?.outputOpen,
  };
}

export function rememberSessionPanelLayout(directory: string, sessionID: string, layout: SessionPanelLayout): void {
  if (!sessionID || CLOSED_WORKSPACES.has(directory)) return;
  PANEL_LAYOUTS.set(directorySessionKey(directory, sessionID), { ...layout });
}

// Tabs

export function getSessionTabState(directory: string, sessionID: string): SessionTabState | null {
  return (sessionID && SESSION_TAB_STATES.get(directorySessionKey(directory, sessionID))) || null;
}

/** The terminals among the tabs of all sessions of the workspace. */
export function rememberedTerminalTabs(directory: string): ReadonlySet<string> {
  const states = [...SESSION_TAB_STATES].filter(([key]) => key.startsWith(directorySessionKey(directory, "")));
  return new Set(states.flatMap(([, { terminalTabIDs }]) => terminalTabIDs));
}

/** An attachment may be shown again only in the session that it was sent to. */
function mayRemember({ selection }: RememberedFileTab, sessionID: string): boolean {
  if (!selection || selection.attachmentSource === undefined) return true;
  return (
    selection.scope === "external" &&
    selection.sessionID === sessionID &&
    isAttachmentSourceRef(selection.attachmentSource)
  );
}

export function rememberWorkbenchLayout(directory: string, sessionID: string, state: SessionTabState): void {
  if (!sessionID || CLOSED_WORKSPACES.has(directory)) return;
  const previous = new Map(getSessionTabState(directory, sessionID)?.fileTabs.map((tab) => [tab.id, tab]));
  const fileTabs = state.fileTabs
    .filter((tab) => mayRemember(tab, sessionID))
    .map((tab) => {
      const before = previous.get(tab.id);
      const showsSameFile = before?.selection?.absolutePath === tab.selection?.absolutePath;
      return before?.pdfReading && showsSameFile ? { ...tab, pdfReading: before.pdfReading } : tab;
    });
  const kept = new Set(fileTabs.map((tab) => tab.id));
  for (const id of previous.keys()) if (!kept.has(id)) PDF_READING_OWNERS.delete(tabKey(directory, sessionID, id));
  const selectedIsGone = state.fileTabs.some((tab) => tab.id === state.tab && !kept.has(tab.id));
  SESSION_TAB_STATES.set(directorySessionKey(directory, sessionID), {
    ...state,
    tab: selectedIsGone ? null : state.tab,
    fileTabs,
  });
}

export function forgetSessionFileTab(directory: string, sessionID: string, tabID: string): void {
  if (!sessionID) return;
  PDF_READING_OWNERS.delete(tabKey(directory, sessionID, tabID));
  const state = getSessionTabState(directory, sessionID);
  if (!state) return;
  SESSION_TAB_STATES.set(directorySessionKey(directory, sessionID), {
    ...state,
    tab: state.tab === tabID ? null : state.tab,
    fileTabs: state.fileTabs.filter((tab) => tab.id !== tabID),
  });
}

// Reading positions

export interface PdfReadingMemory {
  isCurrent(): boolean;
  read(): PdfViewport | null;
  /** False when the position wasn't kept. */
  save(viewport: PdfViewport, pageCount: number): boolean;
  release(): void;
}

/** A position that exists in a document of that many pages. */
export function clampPdfViewport(viewport: PdfViewport, pageCount: number): PdfViewport | null {
  if (!Number.isSafeInteger(pageCount) || pageCount < 1 || !Number.isFinite(viewport.page)) return null;
  const offset = (value: number) => (Number.isFinite(value) && value >= 0 ? value : 0);
  const { zoom } = viewport;
  return {
    page: Math.min(pageCount, Math.max(1, Math.floor(viewport.page))),
    offsetX: offset(viewport.offsetX),
    offsetY: viewport.page > pageCount ? 0 : offset(viewport.offsetY),
    ...(zoom !== undefined && Number.isFinite(zoom) && zoom > 0 && { zoom }),
  };
}

export function createPdfReadingMemory(identity: PdfReadingIdentity): PdfReadingMemory {
  const { directory, sessionID, tabID, file, version } = identity;
  const ownerKey = tabKey(directory, sessionID, tabID);
  const token = Symbol(tabID);
  if (!CLOSED_WORKSPACES.has(directory)) PDF_READING_OWNERS.set(ownerKey, token);

  const isCurrent = () => PDF_READING_OWNERS.get(ownerKey) === token && !CLOSED_WORKSPACES.has(directory);
  const rememberedTab = () =>
    getSessionTabState(directory, sessionID)?.fileTabs.find(
      (tab) => tab.id === tabID && tab.selection?.absolutePath === file,
    );

  return {
    isCurrent,
    read() {
      const reading = isCurrent() ? rememberedTab()?.pdfReading : undefined;
      const known = reading?.identity;
      const isSameDocument =
        known?.directory === directory &&
        known.sessionID === sessionID &&
        known.tabID === tabID &&
        known.file === file &&
        known.version === version;
      return reading && isSameDocument ? { ...reading.viewport } : null;
    },
    save(viewport, pageCount) {
      const position = clampPdfViewport(viewport, pageCount);
      const state = getSessionTabState(directory, sessionID);
      const tab = rememberedTab();
      if (!position || !state || !tab || !isCurrent()) return false;
      const pdfReading = { identity: { ...identity }, viewport: position };
      SESSION_TAB_STATES.set(directorySessionKey(directory, sessionID), {
        ...state,
        fileTabs: state.fileTabs.map((other) => (other === tab ? { ...tab, pdfReading } : other)),
      });
      return true;
    },
    release() {
      if (PDF_READING_OWNERS.get(ownerKey) === token) PDF_READING_OWNERS.delete(ownerKey);
    },
  };
}
