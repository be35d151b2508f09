import type { ToolPart } from "@ostrel/protocol/engine";
import { translate } from "../../i18n/translate";
import { redactCommandSecrets } from "../../thread/models/commandSecrets";
import { cachedToolPartFileDiffs } from "../../thread/models/diffCache";
import type { ThreadPartItem, ToolItem } from "../../thread/models/displayItems";
import { memoryToolActivityLabel } from "../../thread/models/memoryLabels";
import { firstFilledText, toolFields } from "../../thread/models/records";
import { redactKeyValueSecrets } from "../../thread/models/redaction";
import { readToolReference } from "../../thread/models/references";
import {
  browserActionLabel,
  browserToolAction,
  COMMAND_TOOLS,
  normalizeToolName,
  SEARCH_TOOLS,
  summarizeBrowserToolArgument,
  WEB_SEARCH_TOOLS,
  WEB_TOOLS,
} from "../../thread/models/toolFamilies";
import { describeToolInterruption, effectiveToolStatus, resolveToolStatus } from "../../thread/models/toolStatus";
import { stripDirectoryPrefix } from "../../util/paths";
import { actionWords, nameFiles, type RoutineRowPresentation } from "./actionWords";
import { commandRowPresentation } from "./commandRow";
import { isWaitingToolPart } from "./items";
import { backgroundOutputReadTitle } from "./outputCoverage";
import { type ActivityStatus, foldActivityStatus, settleLiveStatus } from "./status";
import {
  CONNECTED_PHRASE,
  connectionTargetOf,
  DISCONNECTED_PHRASE,
  promptedCommand,
  specCommandLabel,
  toolActionTarget,
  toolVerb,
} from "./wording";

/** What the rows of a turn's routine calls say. */

// Statuses

const TOOL_STATE_STATUSES = ["completed", "error", "running", "pending"] as const;

/** The engine's status, or "unknown" for one that the page doesn't know. */
function normalizeToolStateStatus(status: string | undefined): ActivityStatus {
  return TOOL_STATE_STATUSES.find((known) => known === status) ?? "unknown";
}

export function toolPartStatus(part: ToolPart, live: boolean, waiting?: ReadonlySet<string>): ActivityStatus {
  if (isWaitingToolPart(part, waiting)) return "waiting-approval";
  return settleLiveStatus(resolveToolStatus(part) ?? normalizeToolStateStatus(toolFields(part).status), live);
}

/** Of a shell command. */
export function commandStatus(item: ToolItem, live: boolean, waiting?: ReadonlySet<string>): ActivityStatus {
  if (isWaitingToolPart(item.part, waiting)) return "waiting-approval";
  const status = effectiveToolStatus(item);
  return settleLiveStatus(status === "interrupted" ? status : normalizeToolStateStatus(status), live);
}

/** Of a call that has a view: `live` says whether its turn can still go on. */
export function plainToolStatus(part: ToolPart, viewStatus: string, live: boolean): ActivityStatus {
  return settleLiveStatus(resolveToolStatus(part, viewStatus, live) ?? normalizeToolStateStatus(viewStatus), live);
}

const EXPLORED_STATUS_RANK: readonly ActivityStatus[] = ["error", "running", "pending", "interrupted", "unknown"];

export function routineViewStatus(view: ThreadPartItem, live: boolean): ActivityStatus {
  if (view.type === "terminal-activity") return settleLiveStatus(view.status, live);
  if (view.type === "explored") {
    const statuses = view.parts.map((part) => toolPartStatus(part, live));
    return EXPLORED_STATUS_RANK.find((status) => statuses.includes(status)) ?? "completed";
  }
  if (view.type !== "tool") return "unknown";
  return view.view.kind === "tool"
    ? plainToolStatus(view.part, view.view.status, live)
    : toolPartStatus(view.part, live);
}

/** Thoughts between the calls have no status of their own. */
export function combinedViewsStatus(views: readonly ThreadPartItem[], live: boolean): ActivityStatus {
  return foldActivityStatus(
    views.filter(({ type }) => type !== "reasoning").map((view) => routineViewStatus(view, live)),
  );
}

// Lines

/** A field of a call's input, trimmed and without secrets. */
function toolInputText(part: ToolPart, ...keys: readonly string[]): string | undefined {
  const { input } = toolFields(part);
  const text = firstFilledText(...keys.map((key) => input[key]));
  return text === undefined ? undefined : redactCommandSecrets(text);
}

export function routineRowPresentation(
  part: ToolPart,
  status: ActivityStatus,
  directory: string,
  title?: string,
): RoutineRowPresentation {
  const memoryLabel = memoryToolActivityLabel(part, status);
  if (memoryLabel !== undefined) return { prefix: memoryLabel };
  const tool = normalizeToolName(part.tool);
  const interruption = describeToolInterruption(part);
  if (interruption) {
    const target = withoutSecrets(toolActionTarget(tool, part, undefined)) ?? patchedFiles(part, directory);
    return target === undefined ? { prefix: interruption.label } : { prefix: `${interruption.label} ·`, target };
  }

  const act = (verb: string, target?: string): RoutineRowPresentation => ({
    ...actionWords(status, verb),
    target: target || undefined,
  });
  const titleWithout = (phrase: RegExp) => title && redactCommandSecrets(title.replace(phrase, "").trim());
  const shortPath = (path: string | undefined) => path && stripDirectoryPrefix(directory, path);
  const browserAction = browserToolAction(tool);
  if (browserAction) {
    return act(browserActionLabel(browserAction), summarizeBrowserToolArgument(browserAction, toolFields(part).input));
  }
  if (SEARCH_TOOLS.has(tool)) {
    const pattern = toolInputText(part, "pattern");
    const place = shortPath(toolInputText(part, "filePath", "path"));
    return act(translate("conversation.verb.search"), pattern && place ? `${pattern} in ${place}` : (pattern ?? place));
  }
  if (COMMAND_TOOLS.has(tool)) return act(translate("conversation.verb.run"), commandTarget(part));
  if (WEB_SEARCH_TOOLS.has(tool)) return act(translate("conversation.verb.searchWeb"), toolInputText(part, "query"));
  if (WEB_TOOLS.has(tool)) {
    return act(translate("conversation.verb.visitWeb"), withoutSecrets(toolInputText(part, "url")));
  }

  switch (tool) {
    case "bash_output":
      return { prefix: backgroundOutputReadTitle(status) };
    case "ssh_connect": {
      const target = titleWithout(CONNECTED_PHRASE) ?? connectionTargetOf(toolFields(part).input);
      return act(translate("conversation.verb.sshConnect"), target);
    }
    case "ssh_exec": {
      const target =
        toolInputText(part, "description") ?? commandTarget(part) ?? (title && redactCommandSecrets(title));
      return act(translate("conversation.verb.sshExec"), target);
    }
    case "ssh_disconnect": {
      const target = toolInputText(part, "sshSessionId") ?? titleWithout(DISCONNECTED_PHRASE);
      return act(translate("conversation.verb.sshDisconnect"), target);
    }
    case "spec":
      return act(specCommandLabel(toolFields(part).input));
    case "skill":
      return act(translate("conversation.activity.skill"), toolInputText(part, "name") ?? withoutSecrets(title));
    case "read": {
      const reference = readToolReference(part);
      const row = act(translate("conversation.verb.read"), shortPath(reference?.rawTarget));
      return { ...row, previewTarget: reference };
    }
    case "apply_patch":
      return act(translate("conversation.verb.patch"), patchedFiles(part, directory));
    case "edit":
    case "write":
    case "patch": {
      const path = toolInputText(part, "filePath", "path");
      const row = act(translate("conversation.verb.edit"), shortPath(path));
      return { ...row, previewTarget: path === undefined ? undefined : { rawTarget: path } };
    }
    case "task":
      return act(toolVerb(part.tool), withoutSecrets(toolActionTarget(tool, part, undefined)));
    default:
      return act(toolVerb(part.tool), title === toolVerb(part.tool) ? undefined : withoutSecrets(title));
  }
}

/** Only the text of a patch names them. */
function patchedFiles(part: ToolPart, directory: string): string | undefined {
  return nameFiles(cachedToolPartFileDiffs(part).map(({ file }) => stripDirectoryPrefix(directory, file)));
}

/** Of words and addresses. In source code, such as a search's pattern, more than secrets would go. */
function withoutSecrets(text: string | undefined): string | undefined {
  return text === undefined ? undefined : redactKeyValueSecrets(redactCommandSecrets(text));
}

function commandTarget(part: ToolPart): string | undefined {
  const command = toolInputText(part, "command");
  return command === undefined ? undefined : promptedCommand(command);
}

// The calls of a group

export interface RoutineCall {
  readonly status: ActivityStatus;
  /** What its own row says. */
  readonly row: RoutineRowPresentation;
}

export function routineCalls(
  views: readonly ThreadPartItem[],
  directory: string,
  live: boolean,
  waiting?: ReadonlySet<string>,
): readonly RoutineCall[] {
  return views.flatMap((view): RoutineCall[] => {
    if (view.type === "terminal-activity") {
      return view.items.map((item) => {
        const status = commandStatus(item, live, waiting);
        return {
          status,
          get row() {
            return commandRowPresentation(item, status);
          },
        };
      });
    }
    const describe = (part: ToolPart, status: ActivityStatus, title?: string): RoutineCall => ({
      status,
      get row() {
        return routineRowPresentation(part, status, directory, title);
      },
    });
    if (view.type === "explored") return view.parts.map((part) => describe(part, toolPartStatus(part, live, waiting)));
    if (view.type !== "tool") return [];
    const { part, view: toolView } = view;
    if (toolView.kind === "task") return [describe(part, toolPartStatus(part, live, waiting))];
    if (toolView.kind !== "tool") return [];
    const status = isWaitingToolPart(part, waiting) ? "waiting-approval" : plainToolStatus(part, toolView.status, live);
    return [describe(part, status, toolView.title)];
  });
}
