import type { MessagePart, TurnFileDiff } from "@ostrel/protocol/engine";
import type { WorkflowUsage } from "@ostrel/protocol/workflow";
import { countChanges } from "./diff";
import { relativeTo } from "./paths";
import type { Session } from "./store";

const CHARACTERS_PER_TOKEN = 4;

/** What the user typed or reads of a message, without what pages and engine added for the agent. */
export function visibleText(parts: MessagePart[]): string {
  return parts.flatMap((part) => (part.type === "text" && !part.synthetic ? [part.text] : [])).join("\n");
}

/** About how many tokens a message takes. */
export function tokensOf(parts: MessagePart[]): number {
  let characters = 0;
  for (const part of parts) {
    if (part.type === "text" || part.type === "reasoning") characters += part.text.length;
    else if (part.type === "tool") characters += JSON.stringify(part.state).length;
  }
  return Math.ceil(characters / CHARACTERS_PER_TOKEN);
}

/** What all replies of a session took. */
export function usageOf({ messages }: Session): WorkflowUsage {
  const sum = (field: "input" | "output") =>
    messages.reduce((total, { info }) => total + (info.tokens?.[field] ?? 0), 0);
  const tokens = { input: sum("input"), output: sum("output"), reasoning: 0, cache: { read: 0, write: 0 } };
  return { cost: 0, tokens };
}

/** What tools changed in the files while this message was answered: one entry a file. */
export function turnDiffs(session: Session, messageID?: string): TurnFileDiff[] {
  const files = new Map<string, { before: string | null; after: string | null }>();
  for (const change of session.changes) {
    if (messageID !== undefined && change.messageID !== messageID) continue;
    const first = files.get(change.path) ?? change;
    files.set(change.path, { before: first.before, after: change.after });
  }
  return [...files]
    .filter(([, { before, after }]) => before !== after)
    .map(([path, { before, after }]) => ({
      file: relativeTo(session.info.directory, path),
      before: before ?? "",
      after: after ?? "",
      ...countChanges(before ?? "", after ?? ""),
      status: before === null ? "added" : after === null ? "deleted" : "modified",
    }));
}

export function sumOfChanges(session: Session): { files: number; additions: number; deletions: number } {
  const diffs = turnDiffs(session);
  const sum = (field: "additions" | "deletions") => diffs.reduce((total, diff) => total + (diff[field] ?? 0), 0);
  return { files: diffs.length, additions: sum("additions"), deletions: sum("deletions") };
}
