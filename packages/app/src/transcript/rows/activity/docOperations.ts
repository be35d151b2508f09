import type { ToolPart } from "@ostrel/protocol/engine";
import { isNonBlankText } from "@ostrel/protocol/records";
import { type ActivityStatus, foldActivityStatus } from "../../../activity/model/status";
import { translate } from "../../../i18n/translate";
import type { ThreadPartItem } from "../../../thread/models/displayItems";
import {
  type DocOperationStatus,
  type DocToolOperation,
  describeDocToolOperation,
  summarizeDocOperations,
} from "../../../thread/models/docOperations";
import { toolFields } from "../../../thread/models/records";
import {
  browserToolAction,
  COMMAND_TOOLS,
  EDIT_TOOL_NAMES,
  isBrowserTool,
  READ_TOOLS,
  SEARCH_TOOLS,
  SUBAGENT_TOOL_NAMES,
  summarizeBrowserToolArgument,
  WEB_SEARCH_TOOLS,
  WEB_TOOLS,
} from "../../../thread/models/toolFamilies";
import { bashExitCode, describeToolInterruption, resolveToolStatus } from "../../../thread/models/toolStatus";
import { sessionToolCallKey } from "../../../util/ids";
import { pathBaseName, trimTrailingSeparators } from "../../../util/paths";
import { normalizeNodeStatus } from "../../timeline/rows";

/** For somebody who writes documents, a tool call is an operation on a file, a site or a search. */

const MAX_TARGET_CHARS = 80;

const trimmed = (value: unknown): string | undefined => (isNonBlankText(value) ? value.trim() : undefined);

function fileNameOf(value: unknown): string | undefined {
  const path = trimmed(value)
    ?.replace(/^file:\/\//i, "")
    .replaceAll("\\", "/");
  const name = path && pathBaseName(trimTrailingSeparators(path)).trim();
  if (!name) return undefined;
  try {
    return decodeURIComponent(name).slice(0, MAX_TARGET_CHARS);
  } catch {
    return name.slice(0, MAX_TARGET_CHARS);
  }
}

const ABSOLUTE_PATH = /^(?:[a-z]:[\\/]|[\\/]{1,2})/i;
const COMMAND_LINE = /^(?:\$\s*)?\S+\s+(?:--?\S|&&|\|)/;

function firstLineSummary(value: unknown): string | undefined {
  const line = trimmed(value)
    ?.split("\n")
    .find((each) => each.trim() !== "")
    ?.trim();
  if (!line || COMMAND_LINE.test(line)) return undefined;
  return ABSOLUTE_PATH.test(line) ? fileNameOf(line) : line.replace(/\s+/g, " ").slice(0, MAX_TARGET_CHARS);
}

/** What the call works on, in a few words. */
export function toolOperationTarget(part: ToolPart): string | undefined {
  const { input, title } = toolFields(part);
  const tool = part.tool.trim().toLowerCase();
  const browserAction = browserToolAction(tool);
  if (browserAction) return summarizeBrowserToolArgument(browserAction, input);
  if (READ_TOOLS.has(tool) || EDIT_TOOL_NAMES.has(tool)) {
    return fileNameOf(input["filePath"]) ?? fileNameOf(input["path"]) ?? fileNameOf(title);
  }
  if (SEARCH_TOOLS.has(tool) || tool === "list") {
    return firstLineSummary(input["pattern"]) ?? fileNameOf(input["path"]);
  }
  if (WEB_SEARCH_TOOLS.has(tool)) return firstLineSummary(input["query"]);
  if (WEB_TOOLS.has(tool)) {
    const url = trimmed(input["url"]);
    return url && URL.canParse(url) ? new URL(url).hostname.slice(0, MAX_TARGET_CHARS) : firstLineSummary(url);
  }
  if (SUBAGENT_TOOL_NAMES.has(tool)) {
    return firstLineSummary(input["description"]) ?? firstLineSummary(input["prompt"]) ?? firstLineSummary(title);
  }
  if (tool === "skill") return firstLineSummary(input["name"]) ?? firstLineSummary(input["skill"]);
  return firstLineSummary(COMMAND_TOOLS.has(tool) ? input["description"] : title);
}

/** An operation, with the call that did it. */
export interface DocEntry {
  readonly operation: DocToolOperation;
  readonly part?: ToolPart | undefined;
}

function toolEntry(part: ToolPart, waiting: ReadonlySet<string>, target = toolOperationTarget(part)): DocEntry {
  const exit = part.tool === "bash" ? bashExitCode(part) : toolFields(part).metadata["exit"];
  const interruption = describeToolInterruption(part);
  const operation: DocToolOperation = {
    id: part.id,
    tool: part.tool,
    status: waiting.has(sessionToolCallKey(part)) ? "waiting-approval" : docStatus(part),
    ...(interruption && { interruption }),
    ...(typeof exit === "number" && Number.isFinite(exit) && { exitCode: exit }),
    ...(target && { target }),
  };
  return { operation, part };
}

const docStatus = (part: ToolPart): DocOperationStatus => resolveToolStatus(part) ?? part.state.status;

export function docEntriesOfView(
  view: ThreadPartItem,
  status: ActivityStatus,
  waiting: ReadonlySet<string>,
): readonly DocEntry[] {
  switch (view.type) {
    case "terminal-activity":
      return view.items.map(({ part }) => toolEntry(part, waiting));
    case "explored":
      return view.parts.map((part) => toolEntry(part, waiting));
    case "tool": {
      const { view: shown, part } = view;
      const target =
        shown.kind === "tool"
          ? fileNameOf(shown.files[0]?.file)
          : shown.kind === "task"
            ? firstLineSummary(shown.label)
            : undefined;
      return [toolEntry(part, waiting, target)];
    }
    case "patch": {
      const target = fileNameOf(view.part.files[0]);
      return [{ operation: { id: view.id, tool: "write", status, ...(target && { target }) } }];
    }
    case "generic":
      return [{ operation: { id: view.id, tool: view.part.type, status } }];
    default:
      return [];
  }
}

export function docEntryStatus({ operation }: DocEntry): ActivityStatus {
  return normalizeNodeStatus(describeDocToolOperation(operation).status) ?? "completed";
}

export interface DocRun {
  readonly isBrowser: boolean;
  readonly entries: readonly DocEntry[];
}

/** Separates the work on the web from the other operations: each kind is shown as a group of its own. */
export function splitDocRuns(entries: readonly DocEntry[]): readonly DocRun[] {
  const runs: { isBrowser: boolean; entries: DocEntry[] }[] = [];
  for (const entry of entries) {
    const isBrowser = isBrowserTool(entry.operation.tool);
    const last = runs.at(-1);
    if (last?.isBrowser === isBrowser) last.entries.push(entry);
    else runs.push({ isBrowser, entries: [entry] });
  }
  return runs;
}

export function describeDocRun({ isBrowser, entries }: DocRun): {
  readonly status: ActivityStatus;
  readonly title: string;
  readonly active: boolean;
} {
  const statuses = entries.map(docEntryStatus);
  const status = foldActivityStatus(statuses);
  const activeEntries = entries.filter((_, at) => statuses[at] === "running" || statuses[at] === "pending");
  const active = activeEntries.length > 0;
  const labelOf = (entry: DocEntry | undefined) => (entry ? describeDocToolOperation(entry.operation).label : "");
  if (!isBrowser) {
    const summary = active ? undefined : summarizeDocOperations(entries.map(({ operation }) => operation));
    return { status, active, title: summary?.label ?? labelOf(entries.at(-1)) };
  }
  if (activeEntries.length > 1) {
    return { status, active, title: translate("conversation.parallelBrowser", { n: activeEntries.length }) };
  }
  if (active) return { status, active, title: labelOf(activeEntries[0]) };
  const key =
    status === "waiting-approval"
      ? "conversation.waitingApproval"
      : status === "completed"
        ? "conversation.browserCompleted"
        : "conversation.browserIncomplete";
  return { status, active, title: translate(key) };
}
