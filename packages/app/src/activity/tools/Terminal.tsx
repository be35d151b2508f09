import type { ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { ExternalLink, SquareTerminal } from "lucide-react";
import { useContext, useMemo } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate, translateDynamic } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { commandOfToolInput } from "../../thread/models/commandSecrets";
import {
  type TerminalActivityGroup,
  type ToolItem,
  terminalGroupInterruptionSummary,
} from "../../thread/models/displayItems";
import { textField, toolFields } from "../../thread/models/records";
import { redactKeyValueSecrets } from "../../thread/models/redaction";
import { bashExitCode, describeToolInterruption } from "../../thread/models/toolStatus";
import { Button } from "../../ui/Button";
import { CommandOutput } from "../../ui/CommandOutput";
import { stripAnsi } from "../../util/text";
import { routinePresentationText } from "../model/actionWords";
import { type BackgroundShellMarker, backgroundShellMarker, openTaskInTasksPane } from "../model/backgroundShells";
import { commandRowPresentation, isUnsuccessfulExit } from "../model/commandRow";
import { isWaitingToolPart } from "../model/items";
import {
  combinedOutputCoverage,
  hasOutputSummary,
  readToolOutputCoverage,
  type ToolOutputCoverage,
} from "../model/outputCoverage";
import { commandStatus } from "../model/routineRows";
import { type ActivityStatus, isLiveActivityStatus, settleLiveStatus } from "../model/status";
import { ToolOutputDetails, ToolOutputSummary } from "../output/ToolOutput";
import { ActivityDisclosure } from "../rows/ActivityDisclosure";
import { ActivityListRow, ActivityPayload, ActivityTimeline } from "../rows/ActivityRows";
import { WaitingToolReferencesContext } from "../rows/contexts";
import { ElapsedDuration } from "../rows/ElapsedDuration";
import { RoutineRowTitle } from "./RoutineRowTitle";
import "./Terminal.css";

// One command

export interface TerminalCommandRowProps {
  readonly item: ToolItem;
  /** The turn can still go on. */
  readonly active?: boolean | undefined;
  readonly sourceMessageID?: string | undefined;
  /** The calls that wait for a permission. */
  readonly waiting?: ReadonlySet<string> | undefined;
}

function VerifyFirstNotice({ testId }: { readonly testId?: string }) {
  return (
    <span className="terminal-verify-first" role="alert" data-testid={testId}>
      {translate("conversation.tool.verifyFirst")}
    </span>
  );
}

function BackgroundTaskButton({ shellID }: { readonly shellID: string }) {
  return (
    <Button size="s" tone="quiet" className="terminal-view-task" onClick={() => openTaskInTasksPane(shellID)}>
      {translate("terminalActivity.viewBackgroundTask")}
      <ExternalLink className="i i-s" />
    </Button>
  );
}

/** One command, from its wait for a permission to its result. */
export function TerminalCommandRow({ item, active = true, sourceMessageID, waiting }: TerminalCommandRowProps) {
  const { part, view } = item;
  useLocale();
  const status = commandStatus(item, active, waiting);
  const isWaiting = status === "waiting-approval";
  const exitOnly = !isWaiting && isUnsuccessfulExit(part);
  const coverage = readToolOutputCoverage(part);
  const shell = backgroundShellMarker(toolFields(part).metadata);
  const isUnknown = describeToolInterruption(part)?.outcome === "unknown";
  const presentation = commandRowPresentation(item, status);
  const title = routinePresentationText(presentation);
  const preview = status === "running" && view.kind === "tool" ? view.preview : undefined;
  return (
    <ActivityListRow
      status={status}
      className={exitOnly ? "terminal-exit" : undefined}
      title={<RoutineRowTitle presentation={presentation} />}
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
          <span className="terminal-details-open">{translate("conversation.tool.details")}</span>
          <span className="terminal-details-close">{translate("conversation.tool.collapseDetails")}</span>
        </>
      }
      durationSlot={status === "running" && <ElapsedDuration start={toolFields(part).start} />}
      headerAction={shell && <BackgroundTaskButton shellID={shell.shellID} />}
      testId="terminal-activity-command"
      toggleTestId="terminal-command-toggle"
      data-command-status={commandStatus(item, true)}
      data-source-message-id={sourceMessageID}
      data-source-message-ids={sourceMessageID}
      aria-label={translate("conversation.tool.detailsAria", {
        title: `${translate("terminalActivity.command")} ${title}`,
      })}
      titleLive={isLiveActivityStatus(status)}
      autoOpenPolicy={exitOnly ? "manual" : "critical-only"}
    >
      <TerminalCommandDetail item={item} status={status} output={coverage} />
    </ActivityListRow>
  );
}

const RESULT_KEYS: Partial<Record<ActivityStatus, MessageKey>> = {
  "waiting-approval": "conversation.executeAfterApproval",
  interrupted: "conversation.tool.interruptedNoResult",
  running: "terminalActivity.resultRunning",
  pending: "terminalActivity.resultPending",
};

/** A command without a result may have written megabytes: the reader sees the latest of it. */
const PARTIAL_OUTPUT_CHARS = 16_384;

/** What a command has written until now, or until it was cut off. */
function partialOutput(part: ToolPart): string | undefined {
  const output = textField(toolFields(part).metadata, "output");
  if (!output?.trim()) return undefined;
  const tail = output.slice(-PARTIAL_OUTPUT_CHARS);
  return (tail.length < output.length ? "…\n" : "") + tail;
}

function TerminalCommandDetail(props: {
  readonly item: ToolItem;
  readonly status: ActivityStatus;
  readonly output: ToolOutputCoverage | undefined;
}) {
  const { item, status } = props;
  const { part, view } = item;
  const interruption = describeToolInterruption(part);
  const written = textField(asPlainRecord(part.state), "output") || partialOutput(part);
  const error = view.kind === "tool" && view.error;
  // Without an exit code it was cut off, by a stop or a time limit.
  const text = (bashExitCode(part) === undefined ? [written, error] : [error || written]).filter(Boolean).join("\n");
  const result = useMemo(() => redactKeyValueSecrets(stripAnsi(text)), [text]);
  return (
    <ActivityPayload error={status === "error" && !isUnsuccessfulExit(part)}>
      {interruption && <p data-testid="tool-interruption-notice">{interruption.label}</p>}
      <section data-testid="terminal-command-input">
        <h4>{translate("terminalActivity.redactedCommand")}</h4>
        <pre>{commandOfToolInput(toolFields(part).input) || translate("conversation.tool.noCommand")}</pre>
      </section>
      <section data-testid="terminal-command-result">
        <h4>{translate("terminalActivity.result")}</h4>
        <CommandOutput
          text={result || translateDynamic(RESULT_KEYS[status] ?? "terminalActivity.noOutput")}
          isRunning={status === "running"}
        />
        <ToolOutputDetails output={props.output} />
      </section>
    </ActivityPayload>
  );
}

// Several commands

function terminalGroupTitle(group: TerminalActivityGroup, status: ActivityStatus): string {
  const n = group.items.length;
  const { failedCount } = group;
  const interruptions = terminalGroupInterruptionSummary(group);
  if (interruptions !== undefined) return interruptions;
  switch (status) {
    case "running":
      return translate("terminalActivity.running", { n });
    case "pending":
    case "waiting-approval":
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

function backgroundShellsOf(group: TerminalActivityGroup): readonly BackgroundShellMarker[] {
  const shells = new Map<string, BackgroundShellMarker>();
  for (const { part } of group.items) {
    const shell = backgroundShellMarker(toolFields(part).metadata);
    if (shell && !shells.has(shell.shellID)) shells.set(shell.shellID, shell);
  }
  return [...shells.values()];
}

/** Commands outside a turn's steps: one shows itself, several are counted. */
export function TerminalActivityCard(props: {
  readonly group: TerminalActivityGroup;
  readonly active?: boolean | undefined;
}) {
  const { group, active = true } = props;
  useLocale();
  const waiting = useContext(WaitingToolReferencesContext);
  const { items } = group;
  const rows = items.map((item) => <TerminalCommandRow key={item.id} item={item} active={active} waiting={waiting} />);
  const isWaiting = items.some(({ part }) => isWaitingToolPart(part, waiting));
  const status = isWaiting ? "waiting-approval" : settleLiveStatus(group.status, active);
  const title = terminalGroupTitle(group, status);
  const shells = backgroundShellsOf(group);
  const previews = items.flatMap(({ view }) => (view.kind === "tool" && view.preview ? view.preview : []));
  const preview = status === "running" ? previews.at(-1) : undefined;
  const isUnknown = items.some(({ part }) => describeToolInterruption(part)?.outcome === "unknown");
  const coverage = combinedOutputCoverage(items.map(({ part }) => part));
  return (
    <div data-testid="terminal-activity-card" data-terminal-status={group.status} data-terminal-active={active}>
      {items.length === 1 ? (
        <ActivityTimeline variant="flat">{rows}</ActivityTimeline>
      ) : (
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
                    <BackgroundTaskButton shellID={shellID} />
                  </li>
                ))}
              </ul>
            )
          }
        >
          <ActivityTimeline variant="flat" aria-label={title}>
            {rows}
          </ActivityTimeline>
        </ActivityDisclosure>
      )}
    </div>
  );
}
