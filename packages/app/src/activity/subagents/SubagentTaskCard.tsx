import type { ToolPart } from "@ostrel/protocol/engine";
import { Bot, ChevronRight, ExternalLink } from "lucide-react";
import { type ReactNode, useContext, useEffect, useId, useRef, useState } from "react";
import { readToolDelegation } from "../../composer/rules/models";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { consumeFocusedBackgroundTask, onFocusBackgroundTask, openSubagent } from "../../state/paneRequests";
import { isWorkflowBackgroundTask } from "../../thread/models/tasks/taskRecord";
import type { TaskToolView } from "../../thread/models/toolView";
import { Disclosure } from "../../ui/Disclosure";
import { isCriticalActivityStatus, isLiveActivityStatus } from "../model/status";
import { ActivityPayload } from "../rows/ActivityRows";
import { DisclosureBeforeToggleContext, ManualDisclosureContext } from "../rows/contexts";
import { ActivityMarker, ActivityRowTitle, classNames } from "../rows/RowParts";
import {
  isLiveSubagentStatus,
  pendingResultText,
  subagentChipStatusLabel,
  subagentPollInterval,
  subagentStatusLabel,
} from "./identity";
import { PromoteToBackgroundControl } from "./PromoteToBackgroundControl";
import { type RenderPart, SubagentAutoProcessing, useSubagentReminderTurns } from "./SubagentAutoProcessing";
import { SubagentChildActivity } from "./SubagentChildActivity";
import { SubagentDelegationEvidence } from "./SubagentDelegationEvidence";
import { useSubagentTask } from "./useSubagentTask";
import "./Subagents.css";

export interface SubagentTaskCardProps {
  readonly view: TaskToolView;
  readonly part: ToolPart;
  readonly directory: string;
  /** A chip instead of a card. */
  readonly compact?: boolean | undefined;
  /** Stands among a turn's steps. */
  readonly processSubagent?: boolean | undefined;
  readonly allowSubagentPromotion?: boolean | undefined;
  readonly renderPart: RenderPart;
}

type Task = ReturnType<typeof useSubagentTask>;

/** Work that the agent has handed to another. */
export function SubagentTaskCard(props: SubagentTaskCardProps) {
  const { view, part, directory, compact = false, processSubagent = false } = props;
  useLocale();
  const task = useSubagentTask(part, view, directory);
  const { registered, launch } = task;
  const records = [registered, launch].filter((record) => record !== undefined);
  const isInBackground = records.some(({ mode }) => mode === "background");
  const isOfWorkflow = records.some(isWorkflowBackgroundTask);
  if (isInBackground && !isOfWorkflow && !processSubagent) return null;
  const body = () => <TaskDetail {...props} task={task} />;
  return compact && !processSubagent ? (
    <TaskChip task={task} body={body} />
  ) : (
    <FullCard {...props} task={task} body={body} />
  );
}

interface FormProps {
  readonly task: Task;
  readonly body: () => ReactNode;
}

function TaskChip({ task, body }: FormProps) {
  const beforeToggle = useContext(DisclosureBeforeToggleContext);
  const [isOpen, setIsOpen] = useState(false);
  const id = useId();
  const { identity, summary } = task;
  return (
    <div data-testid="tool-card">
      <div
        className="subagent-task-card subagent-chip"
        data-testid="subagent-task-card"
        data-task-status={summary.status}
        data-open={isOpen}
      >
        <button
          type="button"
          className="subagent-chip-toggle"
          data-testid="subagent-task-toggle"
          aria-label={identity.ariaLabel}
          aria-expanded={isOpen}
          aria-controls={id}
          onClick={(event) => {
            beforeToggle?.(event.currentTarget);
            setIsOpen(!isOpen);
          }}
        >
          <Bot className="i" />
          <span className="cut">{identity.subtitle || identity.title}</span>
          <ChevronRight className="i i-s chev" />
        </button>
        <small className="muted">{subagentChipStatusLabel(summary.status)}</small>
        <div id={id} className="subagent-detail" hidden={!isOpen} inert={!isOpen}>
          {isOpen && body()}
        </div>
      </div>
    </div>
  );
}

function FullCard(props: SubagentTaskCardProps & FormProps) {
  const { part, directory, task, body } = props;
  const { identity, summary, launch, registered, childSessionID, descriptor } = task;
  const { status } = summary;
  const beforeToggle = useContext(DisclosureBeforeToggleContext);
  const isManual = useContext(ManualDisclosureContext);
  const [chosen, setChosen] = useState<boolean>();
  const id = useId();
  const card = useRef<HTMLDivElement>(null);
  const isFocused = useTaskFocus(card, launch?.taskId);
  const isOpen = chosen ?? (!isManual && isCriticalActivityStatus(status));
  const label = subagentStatusLabel(status);
  return (
    <div data-testid="tool-card">
      <div
        ref={card}
        className={classNames(
          "subagent-task-card",
          `subagent-task-card--${status}`,
          isFocused && "subagent-task-card--focused",
        )}
        data-testid="subagent-task-card"
        data-task-status={status}
        data-task-mode={registered?.mode}
        data-background-task-id={launch?.taskId}
      >
        <div className="subagent-header">
          <button
            type="button"
            className="subagent-open"
            data-testid="subagent-entry-open"
            data-subagent-part-id={part.id}
            onClick={() =>
              openSubagent({
                partID: part.id,
                agent: identity.title,
                status,
                ...(childSessionID && { sessionId: childSessionID }),
                ...(descriptor?.workerDirectory && { workerDirectory: descriptor.workerDirectory }),
                ...(part.messageID && { messageID: part.messageID }),
                ...(identity.subtitle && { label: identity.subtitle }),
              })
            }
          >
            <ActivityMarker status={status} icon={<Bot className="i" />} />
            <ActivityRowTitle title={identity.subtitle || identity.title} live={isLiveActivityStatus(status)} />
            {identity.subtitle && <small className="muted">{identity.title}</small>}
            <span className="subagent-open-action">
              {translate("subagent.entry.openDetail")} <ExternalLink className="i i-s" />
            </span>
            <span className="sr">, {label}</span>
          </button>
          {props.allowSubagentPromotion && (
            <PromoteToBackgroundControl
              task={registered}
              directory={directory}
              parentSessionID={part.sessionID}
              pendingPermissions={task.pendingPermissions}
              pendingQuestions={task.pendingQuestions}
            />
          )}
          <button
            type="button"
            className="subagent-toggle"
            data-testid="subagent-task-toggle"
            aria-expanded={isOpen}
            aria-controls={id}
            onClick={(event) => {
              beforeToggle?.(event.currentTarget);
              setChosen(!isOpen);
            }}
          >
            <span className="sr">{translate("subagent.entry.inlineToggle")}, </span>
            {label} <ChevronRight className="i i-s chev" />
          </button>
        </div>
        <div id={id} className="subagent-detail" hidden={!isOpen} inert={!isOpen}>
          {isOpen && body()}
        </div>
      </div>
    </div>
  );
}

const FOCUS_SHOWN_MS = 1600;

/**
 * Scrolls to the card and marks it for a moment when another view asks to show its task, or has asked before the card
 * was there.
 */
function useTaskFocus(card: { readonly current: HTMLElement | null }, taskID: string | undefined): boolean {
  const [isFocused, setIsFocused] = useState(false);
  useEffect(() => {
    if (taskID === undefined) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const reveal = () => {
      if (consumeFocusedBackgroundTask(taskID) === undefined) return;
      card.current?.scrollIntoView({ behavior: "smooth", block: "center" });
      setIsFocused(true);
      clearTimeout(timer);
      timer = setTimeout(() => setIsFocused(false), FOCUS_SHOWN_MS);
    };
    reveal();
    const stop = onFocusBackgroundTask((wanted) => {
      if (wanted === taskID) reveal();
    });
    return () => {
      stop();
      clearTimeout(timer);
    };
  }, [card, taskID]);
  return isFocused;
}

const SUMMARY_CHARS = 240;

function TaskDetail({ part, directory, renderPart, task }: SubagentTaskCardProps & { readonly task: Task }) {
  const { summary, isPanelOpen, childSessionID, workerDirectory, childBusy, latestText } = task;
  const { status, resultKind, resultText, promptText } = summary;
  const reminder = useSubagentReminderTurns(directory, part.sessionID, task.launch?.taskId);
  const result = resultText || (resultKind === "pending" ? pendingResultText(status) : translate("subagent.noOutput"));
  const shortResult = result.length > SUMMARY_CHARS ? `${result.slice(0, SUMMARY_CHARS)}…` : result;
  return (
    <ActivityPayload error={resultKind === "error"}>
      {!task.isTeam && (
        <SubagentDelegationEvidence value={readToolDelegation(part, task.registered)} failed={resultKind === "error"} />
      )}
      {(isPanelOpen || !childSessionID) && (
        <p data-testid="subagent-task-result" title={latestText || result}>
          {latestText || shortResult}
        </p>
      )}
      {!isPanelOpen && (
        <>
          {promptText && (
            <Disclosure summary={translate("subagent.prompt")} data-testid="subagent-task-prompt">
              <pre>{promptText}</pre>
            </Disclosure>
          )}
          {childSessionID && (
            <section data-testid="subagent-child-activity">
              <SubagentChildActivity
                sessionId={childSessionID}
                directory={workerDirectory}
                live={childBusy && isLiveSubagentStatus(status)}
                pollMs={subagentPollInterval(status, childBusy)}
                permissionToolReferenceKeys={task.waitingKeys}
                status={status}
              />
            </section>
          )}
          {(reminder.turns.length > 0 || reminder.active) && (
            <SubagentAutoProcessing
              {...reminder}
              directory={directory}
              parentSessionID={part.sessionID}
              renderPart={renderPart}
            />
          )}
        </>
      )}
    </ActivityPayload>
  );
}
