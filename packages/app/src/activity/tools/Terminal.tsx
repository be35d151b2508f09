import type { ToolPart } from "@ostrel/protocol/engine";
import { ExternalLink, SquareTerminal } from "lucide-react";
import { useMemo } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate, translateDynamic } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { commandOfToolInput, redactCommandSecrets } from "../../thread/models/commandSecrets";
import {
  type TerminalActivityGroup,
  type ToolItem,
  terminalGroupInterruptionSummary,
} from "../../thread/models/displayItems";
import { textField, toolFields } from "../../thread/models/records";
import { redactKeyValueSecrets } from "../../thread/models/redaction";
import { bashExitCode, describeToolInterruption, effectiveToolStatus } from "../../thread/models/toolStatus";
import { Button } from "../../ui/Button";
import { formatTaskDuration, stripAnsi } from "../../util/text";
import { type BackgroundShellMarker, backgroundShellMarker, openTaskInTasksPane } from "../model/backgroundShells";
import {
  type ActivityStatus,
  type AutoOpenPolicy,
  activityStatusLabel,
  isLiveActivityStatus,
  settleLiveStatus,
} from "../model/items";
import {
  combinedOutputCoverage,
  hasOutputSummary,
  readToolOutputCoverage,
  type ToolOutputCoverage,
} from "../model/outputCoverage";
import { actionStatusText, isUnsuccessfulExit, normalizeToolStateStatus } from "../model/routineRows";
import { ToolOutputDetails, ToolOutputSummary } from "../output/ToolOutput";
import { ActivityDisclosure } from "../rows/ActivityDisclosure";
import { ActivityListRow, ActivityPayload, ActivityTimeline } from "../rows/ActivityRows";
import { ElapsedDuration } from "../rows/ElapsedDuration";
import "./Terminal.css";

// Titles

function terminalGroupTitle(group: TerminalActivityGroup, live = true): string {
  const n = group.items.length;
  const { failedCount } = group;
  const interruptions = terminalGroupInterruptionSummary(group);
  if (interruptions !== undefined) return interruptions;
  switch (settleLiveStatus(group.status, live)) {
    case "running":
      return translate("terminalActivity.running", { n });
    case "pending":
      return translate("terminalActivity.pending", { n });
    case "error":
      return failedCount < n
        ? translate("terminalActivity.failedPartial", { n, m: failedCount })
        : translate("terminalActivity.failed", { n: failedCount });
    case "interrupted":
      return translate("conversation.tool.terminalInterrupted", { n });
    default:
      return translate("terminalActivity.completed", { n });
  }
}

const MAX_COMMAND_CHARS = 160;

/** What a row says of its command: its purpose where the agent gave one. */
function commandTextOf({ part, view }: ToolItem): string {
  const { input } = toolFields(part);
  const title = view.kind === "tool" ? view.title : undefined;
  const text = redactCommandSecrets(textField(input, "description") ?? title ?? commandOfToolInput(input));
  return text.replace(/^\$\s*/, "").trim();
}

function shownCommandText(text: string): string {
  if (text === "") return translate("terminalActivity.command");
  return text.length > MAX_COMMAND_CHARS ? `${text.slice(0, MAX_COMMAND_CHARS)}…` : text;
}

function commandDuration(part: ToolPart): number | undefined {
  const { status, durationMs } = toolFields(part);
  const hasEnded = status === "completed" || status === "error";
  return hasEnded && durationMs !== undefined && durationMs >= 0 ? durationMs : undefined;
}

interface CommandRowTitle {
  /** Read second: what was done with the command. */
  readonly verb: string;
  readonly text: string;
}

function commandRowTitle(item: ToolItem, status: ActivityStatus, exitOnly: boolean): CommandRowTitle {
  const { part } = item;
  const text = commandTextOf(item);
  const command = shownCommandText(text);
  const interruption = describeToolInterruption(part);
  if (exitOnly) {
    const code = bashExitCode(part) ?? "";
    return { verb: "", text: translate("conversation.tool.commandFailed", { code, command }) };
  }
  if (interruption) return { verb: "", text: text === "" ? interruption.label : `${interruption.label} · ${command}` };
  const duration = status === "completed" ? commandDuration(part) : undefined;
  return {
    verb: actionStatusText(status, translate("conversation.verb.run")),
    text: duration === undefined ? command : `${command} · ${formatTaskDuration(duration)}`,
  };
}

// One command

export interface TerminalCommandRowProps {
  readonly item: ToolItem;
  readonly groupID: string;
  /** The turn can still go on. */
  readonly active?: boolean | undefined;
  readonly sourceMessageID?: string | undefined;
  /** A command opens by itself when it fails or waits, whatever its surroundings prefer. */
  readonly autoOpenPolicy?: AutoOpenPolicy | undefined;
  readonly waitingApproval?: boolean | undefined;
}

function VerifyFirstNotice({ testId }: { readonly testId?: string }) {
  return (
    <span className="terminal-verify-first" role="alert" data-testid={testId}>
      {translate("conversation.tool.verifyFirst")}
    </span>
  );
}

export function TerminalCommandRow(props: TerminalCommandRowProps) {
  const { item, active = true, sourceMessageID, waitingApproval = false } = props;
  const { part, view } = item;
  useLocale();
  const effective = normalizeToolEffective(item);
  const status: ActivityStatus = waitingApproval ? "waiting-approval" : settleLiveStatus(effective, active);
  const exitOnly = !waitingApproval && isUnsuccessfulExit(part);
  const coverage = readToolOutputCoverage(part);
  const isUnknown = describeToolInterruption(part)?.outcome === "unknown";
  const { verb, text } = commandRowTitle(item, status, exitOnly);
  const title = verb === "" ? text : `${verb} ${text}`;
  const isLive = isLiveActivityStatus(status);
  const preview = status === "running" && view.kind === "tool" ? view.preview : undefined;
  return (
    <ActivityListRow
      status={status}
      className={exitOnly ? "terminal-exit" : undefined}
      title={
        verb === "" ? (
          text
        ) : (
          <>
            <span className="activity-verb">{verb}</span> {text}
          </>
        )
      }
      titleLiveText={title}
      subtitle={
        (isUnknown || preview || hasOutputSummary(coverage)) && (
          <>
            {isUnknown && <VerifyFirstNotice testId="terminal-command-unknown-notice" />}
            {preview && <span className="terminal-preview">{redactKeyValueSecrets(preview)}</span>}
            {hasOutputSummary(coverage) && <ToolOutputSummary output={coverage} />}
          </>
        )
      }
      leadingIcon={<SquareTerminal className="i" />}
      statusSlot={
        <>
          {status !== "completed" && <span className="terminal-command-status">{activityStatusLabel(status)}</span>}
          <span className="terminal-details-open">{translate("conversation.tool.details")}</span>
          <span className="terminal-details-close">{translate("conversation.tool.collapseDetails")}</span>
        </>
      }
      durationSlot={status === "running" && <ElapsedDuration start={toolFields(part).start} />}
      testId="terminal-activity-command"
      toggleTestId="terminal-command-toggle"
      data-command-status={effective}
      data-source-message-id={sourceMessageID}
      data-source-message-ids={sourceMessageID}
      aria-label={translate("conversation.tool.detailsAria", {
        title: `${translate("terminalActivity.command")} ${title}`,
      })}
      titleLive={isLive}
      autoOpenPolicy={exitOnly ? "manual" : "critical-only"}
      unmountOnCollapse
    >
      <TerminalCommandDetail item={item} status={status} output={coverage} />
    </ActivityListRow>
  );
}

function normalizeToolEffective(item: ToolItem): ActivityStatus {
  const status = effectiveToolStatus(item);
  return status === "interrupted" ? status : normalizeToolStateStatus(status);
}

const RESULT_KEYS: Partial<Record<ActivityStatus, MessageKey>> = {
  "waiting-approval": "conversation.executeAfterApproval",
  interrupted: "conversation.tool.interruptedNoResult",
  running: "terminalActivity.resultRunning",
  pending: "terminalActivity.resultPending",
};

/** A running command may have written megabytes: the reader sees the latest of it. */
const LIVE_OUTPUT_CHARS = 16_384;

function liveOutput(part: ToolPart): string | undefined {
  const { status, metadata } = toolFields(part);
  const output = status === "running" ? textField(metadata, "output") : undefined;
  if (!output?.trim()) return undefined;
  const tail = output.slice(-LIVE_OUTPUT_CHARS);
  return (tail.length < output.length ? "…\n" : "") + stripAnsi(tail);
}

function TerminalCommandDetail(props: {
  readonly item: ToolItem;
  readonly status: ActivityStatus;
  readonly output: ToolOutputCoverage | undefined;
}) {
  const { item, status } = props;
  const { part, view } = item;
  const text = (view.kind === "tool" && (view.error || view.output)) || liveOutput(part) || "";
  const result = useMemo(() => redactKeyValueSecrets(text), [text]);
  const interruption = describeToolInterruption(part);
  return (
    <ActivityPayload error={status === "error" && !isUnsuccessfulExit(part)}>
      {interruption && <p data-testid="tool-interruption-notice">{interruption.label}</p>}
      <section data-testid="terminal-command-input">
        <h4>{translate("terminalActivity.redactedCommand")}</h4>
        <pre>{commandOfToolInput(toolFields(part).input) || translate("conversation.tool.noCommand")}</pre>
      </section>
      <section data-testid="terminal-command-result">
        <h4>{translate("terminalActivity.result")}</h4>
        <pre>{result || translateDynamic(RESULT_KEYS[status] ?? "terminalActivity.noOutput")}</pre>
        <ToolOutputDetails output={props.output} />
      </section>
    </ActivityPayload>
  );
}

// Several commands

function backgroundShellsOf(group: TerminalActivityGroup): readonly BackgroundShellMarker[] {
  const shells = new Map<string, BackgroundShellMarker>();
  for (const { part } of group.items) {
    const shell = backgroundShellMarker(toolFields(part).metadata);
    if (shell && !shells.has(shell.shellID)) shells.set(shell.shellID, shell);
  }
  return [...shells.values()];
}

export function TerminalActivityCard(props: {
  readonly group: TerminalActivityGroup;
  readonly active?: boolean | undefined;
}) {
  const { group, active = true } = props;
  useLocale();
  const { items } = group;
  const shells = backgroundShellsOf(group);
  const [firstShell] = shells;
  const title = items.length === 1 && firstShell ? firstShell.label : terminalGroupTitle(group, active);
  const status = settleLiveStatus(group.status, active);
  const previews = items.flatMap(({ view }) => (view.kind === "tool" && view.preview ? view.preview : []));
  const preview = status === "running" ? previews.at(-1) : undefined;
  const isUnknown = items.some(({ part }) => describeToolInterruption(part)?.outcome === "unknown");
  const coverage = combinedOutputCoverage(items.map(({ part }) => part));
  return (
    <div data-testid="terminal-activity-card" data-terminal-status={group.status} data-terminal-active={active}>
      <ActivityDisclosure
        status={status}
        title={title}
        aria-label={title}
        leadingIcon={<SquareTerminal className="i" />}
        autoOpenPolicy="critical-only"
        titleLive={isLiveActivityStatus(status)}
        subtitle={
          (preview || isUnknown || coverage?.omitted) && (
            <>
              {preview && <span className="terminal-preview">{redactKeyValueSecrets(preview)}</span>}
              {isUnknown && <VerifyFirstNotice />}
              {coverage?.omitted && <ToolOutputSummary coverage={coverage} />}
            </>
          )
        }
        persistentContent={
          shells.length > 0 && (
            <ul className="terminal-background-shells" data-testid="terminal-background-shells">
              {shells.map(({ shellID, label }) => (
                <li key={shellID} data-shell-id={shellID}>
                  <span>{label}</span>
                  <Button size="s" tone="quiet" onClick={() => openTaskInTasksPane(shellID)}>
                    {translate("terminalActivity.viewBackgroundTask")}
                    <ExternalLink className="i i-s" />
                  </Button>
                </li>
              ))}
            </ul>
          )
        }
      >
        <ActivityTimeline variant="flat" aria-label={title}>
          {items.map((item) => (
            <TerminalCommandRow key={item.id} item={item} groupID={group.id} active={active} />
          ))}
        </ActivityTimeline>
      </ActivityDisclosure>
    </div>
  );
}
