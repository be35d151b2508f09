import { useSyncExternalStore } from "react";
import { sendPageEvent } from "../util/pageEvents";
import { localPageStorage, pageStorage } from "../util/storage";
import type { WorkspaceKnowledgeBinding } from "./knowledgeBindings";
import { loadSettings, onSettingsChange, SETTINGS_STORAGE_KEY, saveSettings } from "./settings";

/** The knowledge project that a workspace is linked to. */

/** Added to the system text of each prompt whose workspace lets the agent maintain its project's knowledge. */
export const WORKSPACE_KNOWLEDGE_POLICY_PROMPT =
  "The user configured this Ostrel workspace's project knowledge policy. Use personal Memory normally for relevant historical context, and query the selected Nexil project when shared facts are useful. At task completion, maintain only verified durable project facts, interfaces, decisions and procedures within the selected publication target. This is standing permission for those relevant knowledge updates, not a request to upload personal memory, transcripts, private files, credentials or all project code. Respect explicit read-only tasks and Nexil roles; label historical/branch evidence and retain conflicts. No relevant change means no publication. Verify the Nexil receipt and content, then include a concise project/path/revision reference in the final answer. Never change Memory controls or write generated memory files. Do not send an additional model turn merely to assess knowledge.";

let parsedText: string | undefined;
let parsedBindings: Readonly<Record<string, WorkspaceKnowledgeBinding>> = {};

export function getWorkspaceKnowledgeBinding(directory: string): WorkspaceKnowledgeBinding | undefined {
  const text = pageStorage.read(SETTINGS_STORAGE_KEY) ?? "";
  // Views ask on every render; the settings are parsed again only when their text has changed.
  if (text !== parsedText) {
    parsedText = text;
    parsedBindings = loadSettings().workspaceKnowledge ?? {};
  }
  return Object.hasOwn(parsedBindings, directory) ? parsedBindings[directory] : undefined;
}

/** Sets the link, or removes it when none is given. Throws when it can't be stored. */
export function saveWorkspaceKnowledgeBinding(directory: string, binding?: WorkspaceKnowledgeBinding): void {
  const settings = loadSettings();
  const bindings = new Map(Object.entries(settings.workspaceKnowledge ?? {}));
  if (binding) bindings.set(directory, binding);
  else bindings.delete(directory);
  if (!saveSettings(localPageStorage(), { ...settings, workspaceKnowledge: Object.fromEntries(bindings) })) {
    throw new Error("项目关联未能保存，请重试");
  }
  sendPageEvent("ostrel:workspace-knowledge-changed");
}

function subscribeBindings(listener: () => void): () => void {
  return onSettingsChange(listener, "ostrel:workspace-knowledge-changed");
}

export function useWorkspaceKnowledgeBinding(directory: string): WorkspaceKnowledgeBinding | undefined {
  return useSyncExternalStore(subscribeBindings, () => getWorkspaceKnowledgeBinding(directory));
}

export interface KnowledgeSaveTurnRequest {
  readonly directory: string;
  readonly sessionID: string;
  /** The user message that opened the turn. */
  readonly turnID: string;
}

export interface WorkspaceKnowledgePickerRequest {
  readonly directory: string;
  /** Saves a turn's results instead of linking the workspace. */
  readonly saveTurn?: KnowledgeSaveTurnRequest;
}

export function openWorkspaceKnowledgePicker(request: WorkspaceKnowledgePickerRequest): void {
  sendPageEvent("ostrel:workspace-knowledge-picker", request);
}
