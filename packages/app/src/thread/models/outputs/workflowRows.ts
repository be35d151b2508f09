import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { type PartsByMessage, partsOf } from "../records";
import { displayLabel, messagePartKey, type WorkflowActivityEntry, workflowActivityEntry } from "./workflowCalls";
import {
  answerParts,
  type WorkflowConversation,
  type WorkflowRunAssociation,
  workflowRunOfToolPart,
} from "./workflowOwners";

/**
 * The agent drives workflow runs by many small calls. Each run's activity stands in the row that started it, and the
 * calls themselves are left out.
 */

export interface WorkflowActivityRunGroup {
  readonly key: string;
  /** Missing for calls that name no run. */
  readonly runID?: string;
  readonly title?: string;
  readonly entries: readonly WorkflowActivityEntry[];
  readonly fingerprint: string;
}

export interface RowWorkflowActivity {
  readonly groups: readonly WorkflowActivityRunGroup[];
  /** Parts that the row leaves out, since they are shown in a group. */
  readonly hiddenPartKeys: ReadonlySet<string>;
  readonly fingerprint: string;
}

interface WorkflowActivityInput extends WorkflowConversation {
  readonly owners: WorkflowRunAssociation;
  /** The row that shows each message. */
  readonly rowByMessageID: ReadonlyMap<string, string>;
  readonly entryForPart?: (part: MessagePart) => WorkflowActivityEntry | undefined;
}

interface OpenGroup {
  readonly key: string;
  readonly runID: string | undefined;
  readonly title: string | undefined;
  readonly entries: Map<string, WorkflowActivityEntry>;
}

interface OpenRow {
  readonly groups: OpenGroup[];
  readonly hiddenPartKeys: Set<string>;
}

/** A run that goes on in later turns stays in the row where it began. */
function groupWorkflowActivityByRow(input: WorkflowActivityInput): ReadonlyMap<string, RowWorkflowActivity> {
  const { directory, sessionID, messages, parts, owners, rowByMessageID, entryForPart = workflowActivityEntry } = input;
  const ownRuns = input.runs.filter((run) => run.directory === directory && run.sessionID === sessionID);
  const runs = new Map(ownRuns.map((run) => [run.id, run]));
  const syntheticUserIDs = new Set(
    messages.filter((message) => message.sessionID === sessionID && isSynthetic(message, parts)).map(({ id }) => id),
  );
  const rows = new Map<string, OpenRow>();
  const groups = new Map<string, OpenGroup>();
  const openRow = (id: string) => {
    const row = rows.get(id) ?? { groups: [], hiddenPartKeys: new Set() };
    rows.set(id, row);
    return row;
  };
  let encounterOrder = 0;
  for (const { message, part } of answerParts(input)) {
    const ownRow = rowByMessageID.get(message.id);
    const entry = ownRow === undefined ? undefined : entryForPart(part);
    if (ownRow === undefined || !entry) continue;
    const order = encounterOrder;
    encounterOrder += 1;
    const runID = workflowRunOfToolPart(part)?.runID;
    const run = runID === undefined ? undefined : runs.get(runID);
    if (runID !== undefined && !run) continue;
    const owner = runID === undefined ? undefined : owners.byRunID.get(runID);
    const { parentID = "" } = message;
    const userID = owner?.userMessageID && syntheticUserIDs.has(parentID) ? owner.userMessageID : parentID;
    const key = `${runID ?? "session"}\0${userID}`;
    let group = groups.get(key);
    if (!group) {
      const ownerRow = owner?.userMessageID === userID ? rowByMessageID.get(owner.messageID) : undefined;
      group = { key, runID, title: displayLabel(run?.title), entries: new Map() };
      groups.set(key, group);
      openRow(ownerRow ?? ownRow).groups.push(group);
    }
    if (!group.entries.has(entry.key)) group.entries.set(entry.key, { ...entry, encounterOrder: order });
    openRow(ownRow).hiddenPartKeys.add(messagePartKey(part));
  }
  return new Map([...rows].map(([id, row]) => [id, closeRow(row)]));
}

function isSynthetic(message: MessageInfo, parts: PartsByMessage): boolean {
  const ownParts = partsOf(parts, message.id);
  return (
    message.role === "user" && ownParts.length > 0 && ownParts.every((part) => part.type === "text" && part.synthetic)
  );
}

function closeRow({ groups, hiddenPartKeys }: OpenRow): RowWorkflowActivity {
  const closed = groups.map(({ key, runID, title, entries }): WorkflowActivityRunGroup => {
    const list = [...entries.values()];
    const tokens = list.map((entry) => [entry.encounterOrder, entry.key, entry.fingerprint].join(":"));
    const fingerprint = JSON.stringify([title, tokens]);
    return { key, entries: list, fingerprint, ...(runID !== undefined && { runID }), ...(title && { title }) };
  });
  const fingerprint = JSON.stringify([[...hiddenPartKeys], closed.map((group) => [group.key, group.fingerprint])]);
  return { groups: closed, hiddenPartKeys, fingerprint };
}

export interface CachedWorkflowActivityInput extends Omit<WorkflowActivityInput, "entryForPart"> {
  readonly contentEpoch: string;
  messageRevision(messageID: string): string | number;
}

/** Like `groupWorkflowActivityByRow`, but reads again only the parts of messages that have changed. */
export function createWorkflowActivityGrouper(): (
  input: CachedWorkflowActivityInput,
) => ReadonlyMap<string, RowWorkflowActivity> {
  const cached = new WeakMap<MessagePart, { readonly revision: string; readonly entry: WorkflowActivityEntry }>();
  return (input) =>
    groupWorkflowActivityByRow({
      ...input,
      entryForPart(part) {
        const revision = `${input.contentEpoch}:${input.messageRevision(part.messageID)}`;
        const known = cached.get(part);
        if (known?.revision === revision) return known.entry;
        const entry = workflowActivityEntry(part);
        if (entry) cached.set(part, { revision, entry });
        return entry;
      },
    });
}

/** The entries of several groups in the order in which the agent made the calls. */
export function orderWorkflowActivityEntries(
  groups: readonly WorkflowActivityRunGroup[],
): { readonly entry: WorkflowActivityEntry; readonly runID: string | undefined }[] {
  return groups
    .flatMap(({ entries, runID }) => entries.map((entry) => ({ entry, runID })))
    .map((item, index) => ({ item, order: item.entry.encounterOrder ?? index }))
    .sort((a, b) => a.order - b.order)
    .map(({ item }) => item);
}
