import type { ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import type { MessageKey } from "../../i18n/catalogue";
import { getLocale, translate, translateDynamic } from "../../i18n/translate";
import { redactCommandSecrets } from "../../thread/models/commandSecrets";
import type { ThreadPartItem } from "../../thread/models/displayItems";
import { firstFilledText, numberField, toolFields } from "../../thread/models/records";
import {
  browserActionLabel,
  browserToolAction,
  COMMAND_TOOLS,
  EDIT_TOOL_NAMES,
  isBrowserTool,
  isTaskStatusTool,
  normalizeToolName,
  progressStatusText,
  READ_TOOLS,
  SEARCH_TOOLS,
  SSH_TOOLS,
  SUBAGENT_TOOL_NAMES,
  summarizeBrowserToolArgument,
  WEB_SEARCH_TOOLS,
  WEB_TOOLS,
} from "../../thread/models/toolFamilies";
import { describeToolInterruption, resolveToolStatus, type ShownToolStatus } from "../../thread/models/toolStatus";
import type { ToolView } from "../../thread/models/toolView";
import { resolveDiffPath } from "./toolDiffs";

/** A turn's calls in words: never a raw tool name where a verb and its target will do. */

type SummaryFamily = "skill" | "read" | "search" | "commands" | "edit" | "web" | "browser" | "spec" | "agents";

/** Nothing for tools that no summary counts. */
function summaryToolFamily(name: string): SummaryFamily | undefined {
  const tool = normalizeToolName(name);
  if (isBrowserTool(tool)) return "browser";
  if (READ_TOOLS.has(tool)) return "read";
  if (SEARCH_TOOLS.has(tool)) return "search";
  if (COMMAND_TOOLS.has(tool) || SSH_TOOLS.has(tool)) return "commands";
  if (EDIT_TOOL_NAMES.has(tool)) return "edit";
  if (WEB_TOOLS.has(tool)) return "web";
  if (SUBAGENT_TOOL_NAMES.has(tool)) return "agents";
  return tool === "spec" || tool === "skill" ? tool : undefined;
}

// Titles of the engine

/** The engine titles its calls in English; these phrases come back often. */
const ENGINE_TITLE_WORDING: readonly (readonly [pattern: RegExp, chinese: string])[] = [
  [/\brepository root\b/gi, "仓库根目录"],
  [/\brepository\b/gi, "仓库"],
  [/\breview instructions?\b/gi, "审查说明"],
  [/\bbranch head\b/gi, "分支头"],
  [/\bchanged files?\b/gi, "变更文件"],
  [/\bworking tree status\b/gi, "工作树状态"],
  [/\bproject instructions?\b/gi, "项目说明"],
  [/\bpackage manifests?\b/gi, "包清单"],
  [/\bsource files?\b/gi, "源码文件"],
  [/\bworkspace files?\b/gi, "工作区文件"],
  [/\binstalled dependencies\b/gi, "已安装依赖"],
  [/\bruntime versions?\b/gi, "运行时版本"],
];

function localizeEngineTitle(title: string): string {
  let text = redactCommandSecrets(title.trim().replace(/[.。]+$/, ""));
  if (getLocale() !== "en") {
    for (const [pattern, chinese] of ENGINE_TITLE_WORDING) text = text.replace(pattern, chinese);
    text = text.replace(/\s+and\s+/gi, "和");
  }
  return text.replace(/:\s+\[REDACTED\]/g, ":[REDACTED]").trim();
}

const SPEC_COMMAND_KEYS: Readonly<Record<string, MessageKey>> = {
  new: "wb.spec.new",
  status: "wb.spec.status",
  validate: "wb.spec.validate",
  archive: "wb.spec.archiveAction",
  "instructions explore": "wb.spec.exploreGuide",
  "instructions propose": "wb.spec.proposeGuide",
  "instructions apply": "wb.spec.applyGuide",
  "instructions archive": "wb.spec.archiveGuide",
  "instructions wiki": "wb.spec.wikiGuide",
};

export function specCommandLabel(input: unknown): string {
  const { command, phase } = asPlainRecord(input) ?? {};
  const name = command === "instructions" ? `instructions ${phase}` : String(command);
  const key = Object.hasOwn(SPEC_COMMAND_KEYS, name) ? SPEC_COMMAND_KEYS[name] : undefined;
  return translateDynamic(key ?? "wb.spec.action");
}

/** Chinese needs no space between a verb and a Chinese word. */
function joinVerbAndTarget(verb: string, target: string): string {
  const needsSpace = getLocale() === "en" || /^\p{ASCII}/u.test(target);
  return needsSpace ? `${verb} ${target}` : verb + target;
}

function pathTail(path: string): string {
  return path.replaceAll("\\", "/").replace(/\/+$/, "").split("/").at(-1) ?? path;
}

/** A title that only repeats the command says nothing. */
function isEchoedCommand(title: string, command: unknown): boolean {
  const text = title.trim();
  if (text.startsWith("$")) return true;
  return typeof command === "string" && command.trim() !== "" && text === command.trim();
}

// What one call does

const LEADING_VERBS: readonly (readonly [pattern: RegExp, key: MessageKey])[] = [
  [/^(?:inspects?|checks?|checking)\s+/i, "conversation.activity.check"],
  [/^(?:verify|verifies|validates?)\s+/i, "conversation.activity.verify"],
  [/^(?:search|searches|finds?|locates?)\s+/i, "conversation.verb.search"],
  [/^(?:reads?|loads?)\s+/i, "conversation.verb.read"],
  [/^(?:lists?|shows?|enumerates?)\s+/i, "conversation.activity.view"],
  [/^(?:builds?|compiles?)\s+/i, "conversation.activity.build"],
  [/^(?:runs?|executes?)\s+/i, "conversation.verb.run"],
  [/^compares?\s+/i, "conversation.activity.compare"],
  [/^identifies\s+/i, "conversation.activity.locate"],
];

/** Verb with a target, and the words where there is none. */
type FamilyWording = readonly [tools: ReadonlySet<string>, verb: MessageKey, alone: MessageKey];

const FINISHED_WORDING: readonly FamilyWording[] = [
  [READ_TOOLS, "conversation.verb.read", "conversation.activity.readFiles"],
  [SEARCH_TOOLS, "conversation.verb.search", "conversation.activity.searchCode"],
  [COMMAND_TOOLS, "conversation.activity.execute", "conversation.activity.runCommands"],
  [EDIT_TOOL_NAMES, "conversation.verb.edit", "conversation.activity.editFiles"],
  [WEB_TOOLS, "conversation.verb.visit", "conversation.verb.searchWeb"],
  [SUBAGENT_TOOL_NAMES, "conversation.verb.delegate", "conversation.activity.subtask"],
];

/** A search's title may be a pattern: only short and simple ones can be read. */
const MAX_SEARCH_TITLE_CHARS = 80;

function withoutPhrase(title: string, phrase: RegExp): string {
  return title.replace(phrase, "").trim();
}

/** Of titles such as "Connected to host". */
export const CONNECTED_PHRASE = /^Connected to\s+/i;
export const DISCONNECTED_PHRASE = /^Disconnected\s+/i;

/** A phrase for the sentence that sums up a turn. */
export function describeToolAction(name: string, part: ToolPart, view: ToolView | undefined): string {
  const tool = normalizeToolName(name);
  const { input, title: stateTitle } = toolFields(part);
  if (tool === "spec") return specCommandLabel(input);
  const browserAction = browserToolAction(tool);
  if (browserAction) {
    const argument = summarizeBrowserToolArgument(browserAction, input);
    return joinFilled(browserActionLabel(browserAction), argument);
  }
  const title = readableTitle(tool, input, firstFilledText(stateTitle, ...viewTitles(view)));
  switch (tool) {
    case "ssh_connect":
      return joinFilled(translate("conversation.verb.sshConnect"), withoutPhrase(title, CONNECTED_PHRASE));
    case "ssh_exec":
      return title === ""
        ? translate("conversation.activity.runCommands")
        : `${translate("conversation.verb.sshExec")} ${title}`;
    case "ssh_disconnect":
      return joinFilled(translate("conversation.verb.sshDisconnect"), withoutPhrase(title, DISCONNECTED_PHRASE));
  }
  for (const [pattern, key] of LEADING_VERBS) {
    if (pattern.test(title)) return joinVerbAndTarget(translateDynamic(key), title.replace(pattern, "").trim());
  }
  const wording = FINISHED_WORDING.find(([tools]) => tools.has(tool));
  if (wording) return title === "" ? translateDynamic(wording[2]) : `${translateDynamic(wording[1])} ${title}`;
  return `${translate("conversation.activity.execute")} ${title || tool || translate("conversation.activity.task")}`;
}

function joinFilled(...texts: readonly (string | undefined)[]): string {
  return texts.filter(Boolean).join(" ");
}

function viewTitles(view: ToolView | undefined): readonly (string | undefined)[] {
  if (!view) return [];
  return [view.kind === "tool" ? view.title : undefined, view.kind === "task" ? view.label : undefined];
}

function readableTitle(tool: string, input: PlainRecord, rawTitle: string | undefined): string {
  const title = rawTitle === undefined ? "" : localizeEngineTitle(rawTitle);
  if (COMMAND_TOOLS.has(tool) || tool === "ssh_exec") return isEchoedCommand(title, input["command"]) ? "" : title;
  if (READ_TOOLS.has(tool) || EDIT_TOOL_NAMES.has(tool)) return /[\\/]/.test(title) ? pathTail(title) : title;
  const isPattern = title.length > MAX_SEARCH_TITLE_CHARS || title.split("|").length > 3;
  return SEARCH_TOOLS.has(tool) && isPattern ? "" : title;
}

// Running calls

const MAX_TARGET_CHARS = 200;
const MAX_LABEL_CHARS = 240;

/** Input fields that name what a call is about, the telling one first. */
function targetCandidates(tool: string, input: PlainRecord, stateTitle: string | undefined): readonly unknown[] {
  const pick = (...keys: readonly string[]) => keys.map((key) => input[key]);
  if (tool === "ssh_connect") return [connectionTargetOf(input)];
  if (tool === "ssh_exec") return pick("description", "command");
  if (tool === "ssh_disconnect") return pick("sshSessionId");
  if (COMMAND_TOOLS.has(tool)) return pick("command");
  if (READ_TOOLS.has(tool) || EDIT_TOOL_NAMES.has(tool)) return pick("filePath", "path");
  if (SEARCH_TOOLS.has(tool)) return pick("pattern", "path");
  if (WEB_TOOLS.has(tool)) return pick("query", "url");
  if (SUBAGENT_TOOL_NAMES.has(tool)) return [...pick("description", "prompt"), stateTitle];
  return pick("filePath", "path", "pattern", "command", "query", "url");
}

/** "user@host:22" */
export function connectionTargetOf(input: PlainRecord): string | undefined {
  const host = firstFilledText(input["host"]);
  if (host === undefined) return undefined;
  const user = firstFilledText(input["username"]);
  const port = numberField(input, "port");
  return (user ? `${user}@` : "") + host + (Number.isFinite(port) ? `:${port}` : "");
}

/** What a call is about, as its input says: a call that failed or was cut off has no title of its own. */
export function toolActionTarget(name: string, part: ToolPart, view: ToolView | undefined): string | undefined {
  const tool = normalizeToolName(name);
  const { input, title } = toolFields(part);
  const browserAction = browserToolAction(tool);
  const target = browserAction
    ? summarizeBrowserToolArgument(browserAction, input)
    : firstFilledText(...targetCandidates(tool, input, title), ...viewTitles(view), title);
  return target === undefined ? undefined : redactCommandSecrets(target).slice(0, MAX_TARGET_CHARS);
}

const RUNNING_WORDING: readonly FamilyWording[] = [
  [new Set(["ssh_connect"]), "conversation.verb.sshConnect", "conversation.verb.sshConnect"],
  [new Set(["ssh_exec"]), "conversation.verb.sshExec", "conversation.verb.sshExec"],
  [new Set(["ssh_disconnect"]), "conversation.verb.sshDisconnect", "conversation.verb.sshDisconnect"],
  [READ_TOOLS, "conversation.verb.read", "conversation.activity.readFiles"],
  [SEARCH_TOOLS, "conversation.verb.search", "conversation.activity.searchFiles"],
  [COMMAND_TOOLS, "conversation.verb.run", "conversation.activity.runCommands"],
  [EDIT_TOOL_NAMES, "conversation.verb.edit", "conversation.activity.editFiles"],
  [WEB_TOOLS, "conversation.verb.visit", "conversation.verb.searchWeb"],
  [SUBAGENT_TOOL_NAMES, "conversation.verb.delegate", "conversation.activity.subtask"],
];

function runningAction(tool: string, part: ToolPart, view: ToolView | undefined): string {
  if (tool === "spec") return specCommandLabel(toolFields(part).input);
  const target = toolActionTarget(tool, part, view);
  const browserAction = browserToolAction(tool);
  if (browserAction) return joinFilled(browserActionLabel(browserAction), target);
  const wording = RUNNING_WORDING.find(([tools]) => tools.has(tool));
  if (!wording) {
    return `${translate("conversation.activity.execute")} ${target ?? (tool || translate("conversation.activity.task"))}`;
  }
  if (target === undefined) return translateDynamic(wording[2]);
  return `${translateDynamic(wording[1])} ${COMMAND_TOOLS.has(tool) ? promptedCommand(target) : target}`;
}

/** "$ npm test" */
export function promptedCommand(command: string): string {
  return command.startsWith("$") ? command : `$ ${command}`;
}

/** `status`: "pending", or anything else for a call that runs. */
export function activeToolActionLabel(
  name: string,
  status: string,
  part: ToolPart,
  view: ToolView | undefined,
): string {
  const action = runningAction(normalizeToolName(name), part, view);
  return wrapActive(status, action).slice(0, MAX_LABEL_CHARS);
}

function wrapActive(status: string, action: string): string {
  return translate(status === "pending" ? "conversation.actionPending" : "conversation.actionRunning", { action });
}

interface ToolCall {
  readonly tool: string;
  readonly part: ToolPart;
  readonly view: ToolView | undefined;
  /** The status as the engine gives it. */
  readonly status: string;
}

function callsOfView(view: ThreadPartItem): readonly ToolCall[] {
  const call = (part: ToolPart, toolView?: ToolView, fallback = ""): ToolCall => ({
    tool:
      normalizeToolName(part.tool) || (toolView?.kind === "tool" ? normalizeToolName(toolView.tool) : "") || fallback,
    part,
    view: toolView,
    status: (toolView && "status" in toolView ? toolView.status : undefined) ?? toolFields(part).status,
  });
  if (view.type === "terminal-activity") return view.items.map((item) => call(item.part, item.view, "bash"));
  if (view.type === "explored") return view.parts.map((part) => call(part));
  return view.type === "tool" ? [call(view.part, view.view)] : [];
}

/** What the turn is doing now. Looking after background tasks doesn't count. */
export function latestActiveActionLabel(views: readonly ThreadPartItem[]): string | undefined {
  for (const view of views.toReversed()) {
    const active = callsOfView(view).findLast(
      ({ status, tool }) => (status === "pending" || status === "running") && !isTaskStatusTool(tool),
    );
    if (active) return activeToolActionLabel(active.tool, active.status, active.part, active.view);
  }
  return undefined;
}

// One sentence for a turn without words

interface TurnAction {
  readonly action: string;
  readonly status: ShownToolStatus;
  readonly isBrowser: boolean;
  readonly interruption: string | undefined;
}

export function summarizeTurnActions(views: readonly ThreadPartItem[]): string | undefined {
  const hasWords = views.some(
    (view) => (view.type === "text" || view.type === "reasoning") && view.part.text.trim() !== "",
  );
  if (hasWords) return undefined;
  const actions = views.flatMap(callsOfView).flatMap(({ tool, part, view, status }): TurnAction[] => {
    const shown = resolveToolStatus(part, status);
    // Questions and plans wait for the user, and have a row that says so.
    if (!shown || tool === "question" || tool === "plan_exit") return [];
    const interruption = describeToolInterruption(part)?.label;
    return [
      { action: describeToolAction(tool, part, view), status: shown, isBrowser: isBrowserTool(tool), interruption },
    ];
  });
  const [first] = actions;
  if (!first) return undefined;

  const isAllBrowser = actions.every(({ isBrowser }) => isBrowser);
  const active = actions.findLast(({ status }) => status === "running" || status === "pending");
  if (active) {
    return sentence(
      wrapActive(active.status, isAllBrowser ? translate("conversation.activity.browser") : active.action),
    );
  }
  if (actions.length === 1 && first.interruption) return sentence(first.interruption);

  const withStatus = (wanted: ShownToolStatus) => actions.filter(({ status }) => status === wanted);
  const completed = withStatus("completed");
  const failed = withStatus("error");
  const interrupted = withStatus("interrupted");
  if (completed.length > 0) {
    const done = isAllBrowser
      ? translate("conversation.activity.browserDone", { n: completed.length })
      : translate("conversation.actionCompleted", { action: joinActionPhrases(completed.map(({ action }) => action)) });
    if (failed.length > 0) return translate("conversation.activity.moreFailed", { text: done, n: failed.length });
    return interrupted.length > 0 ? translate("conversation.activity.thenInterrupted", { text: done }) : sentence(done);
  }
  if (isAllBrowser) {
    return failed.length > 0
      ? translate("conversation.activity.browserFailed", { n: failed.length })
      : translate("conversation.activity.browserInterrupted");
  }
  const lastFailed = failed.at(-1)?.action;
  if (lastFailed !== undefined) {
    const needsSpace = getLocale() !== "en" && /\p{ASCII}$/u.test(lastFailed);
    return translate("conversation.activity.failedAction", { action: needsSpace ? `${lastFailed} ` : lastFailed });
  }
  return sentence(translate("conversation.actionInterrupted", { action: interrupted.at(-1)?.action ?? "" }));
}

function sentence(text: string): string {
  return translate("conversation.activity.period", { text });
}

/** In an English sentence only the first phrase begins with a capital. */
function phrasesOfSentence(phrases: readonly string[]): readonly string[] {
  if (getLocale() !== "en") return phrases;
  return phrases.map((phrase, index) => (index === 0 ? phrase : phrase.replace(/^[A-Z](?=[a-z])/, lowerCase)));
}

const lowerCase = (letter: string) => letter.toLowerCase();

function joinActionPhrases(phrases: readonly string[]): string {
  const filled = phrases.filter((phrase) => phrase !== "");
  const commands = translate("conversation.activity.runCommands");
  if (filled.length > 0 && filled.every((phrase) => phrase === commands)) {
    return translate("conversation.activity.commands", { n: filled.length });
  }
  const distinct = phrasesOfSentence([...new Set(filled)]);
  const [first = "", second, third] = distinct;
  if (second === undefined) return first;
  const separator = translate("conversation.activity.separator");
  if (third === undefined) return translate("conversation.activity.joinTwo", { first, last: second });
  if (distinct.length === 3) {
    return translate("conversation.activity.joinTwo", { first: first + separator + second, last: third });
  }
  const actions = [first, second, third].join(separator);
  return translate("conversation.activity.joinMany", { actions, n: distinct.length });
}

/** "Edit gauge.ts and edit smooth.ts" */
export function describeFinishedEdits(views: readonly ThreadPartItem[]): string {
  const edits = views
    .flatMap(callsOfView)
    .filter(({ tool, part, status }) => EDIT_TOOL_NAMES.has(tool) && resolveToolStatus(part, status) === "completed");
  return joinActionPhrases(edits.map(({ tool, part, view }) => describeToolAction(tool, part, view)));
}

// Counts

export interface ToolActivityRecord {
  readonly tool: string;
  readonly status: ShownToolStatus;
  readonly interruption?: string | undefined;
  /** What the call read or changed. */
  readonly files?: readonly string[];
}

function filesOfCall({ part, view }: ToolCall, directory: string): readonly string[] {
  const { input } = toolFields(part);
  const path = firstFilledText(input["filePath"], input["path"]);
  // Only the text of a patch names files.
  const changed = view?.kind === "tool" ? view.files : [];
  const paths = path === undefined ? changed.map(({ file }) => file) : [path];
  return paths.length > 0 ? paths.map((each) => resolveDiffPath(directory, each)) : [part.id];
}

export function collectToolActivity(
  views: readonly ThreadPartItem[],
  directory: string,
  live = true,
): readonly ToolActivityRecord[] {
  return views.flatMap((view) =>
    callsOfView(view).flatMap((call) => {
      const { tool, part, status: override } = call;
      if (view.type === "tool" && isTaskStatusTool(tool)) return [];
      const status = resolveToolStatus(part, view.type === "explored" ? undefined : override, live);
      if (!status) return [];
      const interruption = describeToolInterruption(part)?.label;
      const countsFiles = READ_TOOLS.has(tool) || EDIT_TOOL_NAMES.has(tool);
      return [
        {
          tool: view.type === "terminal-activity" ? "bash" : tool,
          status,
          ...(interruption && { interruption }),
          ...(countsFiles && { files: filesOfCall(call, directory) }),
        },
      ];
    }),
  );
}

interface SummaryWording {
  readonly bare: MessageKey;
  readonly past: MessageKey;
  readonly running: MessageKey;
  readonly interrupted: MessageKey;
}

const SUMMARY_WORDING: Readonly<Record<SummaryFamily, SummaryWording>> = {
  skill: {
    bare: "conversation.activity.skillCount",
    past: "conversation.activity.skillCountPast",
    running: "conversation.activity.skill",
    interrupted: "conversation.activity.interrupted.skill",
  },
  read: {
    bare: "activitySummary.read",
    past: "activitySummary.readPast",
    running: "activitySummary.readRunning",
    interrupted: "conversation.activity.interrupted.read",
  },
  search: {
    bare: "conversation.activity.searchCount",
    past: "shell.activitySearchPast",
    running: "conversation.verb.search",
    interrupted: "conversation.activity.interrupted.search",
  },
  commands: {
    bare: "activitySummary.command",
    past: "activitySummary.commandPast",
    running: "activitySummary.commandRunning",
    interrupted: "conversation.activity.interrupted.commands",
  },
  edit: {
    bare: "activitySummary.edit",
    past: "activitySummary.editPast",
    running: "activitySummary.editRunning",
    interrupted: "conversation.activity.interrupted.edit",
  },
  web: {
    bare: "activitySummary.web",
    past: "activitySummary.web",
    running: "activitySummary.webRunning",
    interrupted: "conversation.activity.interrupted.web",
  },
  browser: {
    bare: "conversation.activity.browserCount",
    past: "conversation.activity.browserCount",
    running: "conversation.activity.browser",
    interrupted: "conversation.activity.interrupted.browser",
  },
  spec: {
    bare: "conversation.activity.specCount",
    past: "conversation.activity.specCountPast",
    running: "conversation.activity.spec",
    interrupted: "conversation.activity.interrupted.spec",
  },
  agents: {
    bare: "activitySummary.delegate",
    past: "activitySummary.delegatePast",
    running: "conversation.verb.delegate",
    interrupted: "conversation.activity.interrupted.agents",
  },
};
const SUMMARY_FAMILIES: readonly SummaryFamily[] = [
  "skill",
  "read",
  "search",
  "commands",
  "edit",
  "web",
  "browser",
  "spec",
  "agents",
];

/** "Read 3 files and Run 2 commands, 1 failed"; nothing when there is nothing to count. */
export function summarizeToolActivity(records: readonly ToolActivityRecord[]): string | undefined {
  const labels = records.flatMap(({ interruption }) => interruption ?? []);
  const [onlyLabel] = labels;
  if (onlyLabel !== undefined) {
    const notice =
      labels.length === 1 ? onlyLabel : translate("conversation.activity.interruptions", { n: labels.length });
    const summary = summarizeToolActivity(records.filter(({ interruption }) => !interruption));
    return summary === undefined ? notice : translate("conversation.activity.withNotice", { summary, notice });
  }
  /** A file counts once, however many calls it took. */
  const counted = new Map<string, Set<string | number>>();
  for (const [index, { tool, status, files = [index] }] of records.entries()) {
    const key = `${summaryToolFamily(tool)} ${status}`;
    const things = counted.get(key) ?? new Set();
    for (const file of files) things.add(file);
    counted.set(key, things);
  }
  const countOf = (family: SummaryFamily, status: ShownToolStatus) => counted.get(`${family} ${status}`)?.size ?? 0;
  const failures = records.filter(({ status }) => status === "error").length;

  const done: string[] = [];
  const running: string[] = [];
  const others: string[] = [];
  for (const family of SUMMARY_FAMILIES) {
    const wording = SUMMARY_WORDING[family];
    const n = countOf(family, "completed");
    if (n > 0) done.push(translateDynamic(done.length === 0 ? wording.bare : wording.past, { n }));
    const runningLabel = translateDynamic(wording.running);
    if (countOf(family, "running") > 0) {
      running.push(running.length === 0 ? wrapActive("running", runningLabel) : runningLabel);
    }
    if (countOf(family, "pending") > 0) others.push(wrapActive("pending", runningLabel));
    if (countOf(family, "interrupted") > 0) others.push(translateDynamic(wording.interrupted));
  }
  const phrases = phrasesOfSentence([...done, ...running, ...others]);
  if (phrases.length === 0) return failures > 0 ? translate("activitySummary.failed", { n: failures }) : undefined;

  const hasCounted = SUMMARY_FAMILIES.some((family) => family !== "web" && countOf(family, "completed") > 0);
  const prefix = getLocale() !== "en" && hasCounted ? "已" : "";
  const suffix = failures > 0 ? translate("activitySummary.failedSuffix", { n: failures }) : "";
  const isActive = records.some(({ status }) => status === "running" || status === "pending");
  return prefix + phrases.join(translate("activitySummary.join")) + suffix + (isActive ? "…" : "");
}

// Titles of single rows

/** The first that holds the tool counts. */
const TOOL_VERBS: readonly (readonly [tools: ReadonlySet<string>, key: MessageKey])[] = [
  [READ_TOOLS, "conversation.verb.read"],
  [SEARCH_TOOLS, "conversation.verb.search"],
  [WEB_SEARCH_TOOLS, "conversation.verb.search"],
  [WEB_TOOLS, "conversation.verb.visit"],
  [COMMAND_TOOLS, "conversation.verb.run"],
  [new Set(["ssh_connect"]), "conversation.verb.sshConnect"],
  [new Set(["ssh_exec"]), "conversation.verb.sshExec"],
  [new Set(["ssh_disconnect"]), "conversation.verb.sshDisconnect"],
  [new Set(["apply_patch"]), "conversation.verb.patch"],
  [EDIT_TOOL_NAMES, "conversation.verb.edit"],
  [SUBAGENT_TOOL_NAMES, "conversation.verb.delegate"],
  [new Set(["skill"]), "conversation.verb.invoke"],
];

export function toolVerb(name: string): string {
  const tool = normalizeToolName(name);
  const browserAction = browserToolAction(tool);
  if (browserAction) return browserActionLabel(browserAction);
  const key = TOOL_VERBS.find(([tools]) => tools.has(tool))?.[1];
  return key ? translateDynamic(key) : name.trim() || translate("conversation.verb.process");
}

/** A title that begins with such a word already says what was done. */
const CHINESE_VERB =
  /^(?:正在|已|读取|搜索|运行|执行|远程运行|远程执行|连接 SSH|断开 SSH|编辑|写入|调用|打开|检查|查找|委派)/;

export function toolTitle(name: string, title?: string, status?: string): string {
  const tool = normalizeToolName(name);
  const text = title?.trim() ?? "";
  if (tool === "plan_exit") return text || translate("planReview.completedPlan");
  const verb = toolVerb(name);
  // Without a title of its own, a call is titled with its tool's name.
  if (isBrowserTool(tool) || text === "" || text === verb) return verb;
  if (tool === "skill") {
    const loaded = translate(status === "completed" ? "conversation.skillLoaded" : "conversation.skillLoad");
    return joinFilled(loaded, withoutPhrase(text, /^Loaded skill:/i));
  }
  if (tool === "ssh_connect") return joinFilled(verb, withoutPhrase(text, CONNECTED_PHRASE));
  if (tool === "ssh_disconnect") return joinFilled(verb, withoutPhrase(text, DISCONNECTED_PHRASE));
  return CHINESE_VERB.test(text) ? text : `${verb} ${text}`;
}

// The line of a waiting turn

export interface ProgressModel {
  /** When the engine last gave a sign. */
  readonly signalAt: number;
  readonly activity?: string | undefined;
  readonly retry: boolean;
  readonly stopping: boolean;
}

export function formatProgressStatus(progress: ProgressModel, now: number = Date.now()): string {
  if (progress.stopping) return translate("composer.stopping");
  return progressStatusText(progress.activity, progress.retry, Math.max(0, now - progress.signalAt));
}
