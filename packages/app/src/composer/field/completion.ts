import type { EngineCommand, Skill } from "@ostrel/protocol/engine";
import type { MessageKey } from "../../i18n/catalogue";
import type { WorkspaceMode } from "../../state/activeSession";
import { fuzzyFilter } from "../../util/fuzzy";
import {
  isCloudOmbrixAgent,
  isLocalCommandName,
  isLoginLogoutCommand,
  mergeSlashCommands,
} from "../rules/localCommands";
import { intentForCommand } from "../rules/preferences";
import type { CompletionTrigger } from "./completionTrigger";

export const MAX_COMPLETION_ROWS = 50;

export interface CompletionEntry {
  readonly id: string;
  readonly label: string;
  readonly detail?: string | undefined;
  /** Replaces the typed word. */
  readonly insert: string;
  readonly badgeKey?: MessageKey;
}

export interface CompletionSources {
  /** The latest answer to a file query. */
  readonly files: readonly string[];
  readonly commands: readonly EngineCommand[];
  readonly skills: readonly Pick<Skill, "name" | "description">[];
  readonly mode: WorkspaceMode;
  readonly hasSession: boolean;
}

function commandEntries({ commands, mode, hasSession }: CompletionSources): CompletionEntry[] {
  return mergeSlashCommands(commands)
    .filter(({ name }) =>
      mode === "doc" ? intentForCommand(name) !== undefined : hasSession || !isLocalCommandName(name),
    )
    .map(({ name, description }) => ({
      id: `command:${name}`,
      label: name,
      detail: description,
      insert: `/${name} `,
      badgeKey: "menu.cmd",
    }));
}

function skillEntries({ skills }: CompletionSources): CompletionEntry[] {
  return skills
    .filter((skill) => !isCloudOmbrixAgent(skill))
    .map(({ name, description }) => ({
      id: `skill:${name}`,
      label: name,
      detail: description,
      insert: `$${name} `,
      badgeKey: "menu.skill",
    }));
}

export const fileEntry = (path: string): CompletionEntry => ({ id: path, label: path, insert: `@${path} ` });

/** What the completion menu lists for the word at the caret. */
export function listCompletions(trigger: CompletionTrigger, sources: CompletionSources): readonly CompletionEntry[] {
  const { kind, query } = trigger;
  const begins = ({ label }: CompletionEntry) => label.replace(/^\$/, "").toLowerCase().startsWith(query.toLowerCase());
  const byLabel = (entries: readonly CompletionEntry[]) =>
    fuzzyFilter(query, entries, ({ label }) => [label]).sort((a, b) => Number(begins(b)) - Number(begins(a)));
  switch (kind) {
    case "file":
      return sources.files.map(fileEntry);
    case "command":
      if (isLoginLogoutCommand(`/${query}`)) return [];
      return byLabel([...commandEntries(sources), ...skillEntries(sources)]);
    case "skill":
      return byLabel(
        skillEntries(sources).map(({ badgeKey: _, ...entry }) => ({ ...entry, label: `$${entry.label}` })),
      );
  }
}
