import type { ToolPart } from "@ostrel/protocol/engine";
import { ArrowLeft, Bot } from "lucide-react";
import { memo, useEffect, useLayoutEffect, useState } from "react";
import type { ActivityStatus } from "../../activity/model/status";
import { ActivityMarker } from "../../activity/rows/RowParts";
import { pendingResultText, subagentStatusLabel } from "../../activity/subagents/identity";
import { SubagentAutoProcessing, useSubagentReminderTurns } from "../../activity/subagents/SubagentAutoProcessing";
import { SubagentDelegationEvidence } from "../../activity/subagents/SubagentDelegationEvidence";
import { SubagentFinalAnswer } from "../../activity/subagents/SubagentTranscript";
import { useSubagentTask } from "../../activity/subagents/useSubagentTask";
import { renderForeignPart } from "../../activity/tools/AssistantPart";
import { readToolDelegation } from "../../composer/rules/models";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRecords, useRuntimeSelector, useSessionStructureRevision } from "../../runtime/provider/hooks";
import { useListedTitle } from "../../session/titles/useListedTitle";
import { openSubagent, type SubagentTarget } from "../../state/paneRequests";
import { registerOpenSubagentPanel, subagentTabTitle } from "../../state/subagentTabs";
import { type SubagentTaskDescriptor, sessionOfTarget } from "../../thread/models/tasks/subagents";
import type { TaskToolView } from "../../thread/models/toolView";
import { Button } from "../../ui/Button";
import { bumpPerformanceAuditCount } from "../../util/audit";
import { ChildThread, type ChildWorkspacePreview } from "./ChildThread";
import { findSubagentDescriptor } from "./subagentTargets";
import "./conversations.css";

export interface SubagentPanelProps {
  readonly directory: string;
  readonly target: SubagentTarget;
  readonly parentSessionID?: string | undefined;
  readonly onBack?: (() => void) | undefined;
  readonly onTitleChange?: ((title: string) => void) | undefined;
  readonly onPreviewOwnerChange?: ((owner: string | null) => void) | undefined;
  readonly onWorkspacePreview?: ChildWorkspacePreview | undefined;
}

/** The call as it stands in the parent's conversation now. */
function useSubagentDescriptor(
  directory: string,
  parentSessionID: string | undefined,
  target: SubagentTarget,
): SubagentTaskDescriptor | undefined {
  const { partID, messageID } = target;
  return useRecords(
    useSessionStructureRevision(directory, parentSessionID),
    ({ instances }) =>
      findSubagentDescriptor(instances[directory], directory, parentSessionID, {
        partID,
        ...(messageID !== undefined && { messageID }),
      }),
    [directory, parentSessionID, partID, messageID],
  );
}

/** What the panel shows of a subagent: from its tool call, or from the panel's target where the call says nothing. */
function taskViewOf({ agent, label, status, sessionId, model }: SubagentTaskDescriptor, target: SubagentTarget) {
  const shownModel = model ?? target.model;
  const view: TaskToolView = {
    kind: "task",
    agent,
    label: label || (target.label ?? ""),
    status,
    ...(sessionId && { sessionId }),
    ...(shownModel && { model: shownModel }),
  };
  return view;
}

function ParentLine({ directory, sessionID }: { readonly directory: string; readonly sessionID: string | undefined }) {
  const name = useListedTitle(directory, sessionID) ?? sessionID ?? "—";
  return (
    <span className="muted cut" title={sessionID}>
      {translate("taskNavigation.parent", { name })}
    </span>
  );
}

/** One subagent: its name, its state and its conversation. */
export const SubagentPanel = memo(function SubagentPanel(props: SubagentPanelProps) {
  useLocale();
  const { directory, target, parentSessionID: shownSessionID, onBack } = props;
  const parentSessionID = useRuntimeSelector(
    ({ instances }) => sessionOfTarget(instances[directory]?.parts, target, shownSessionID),
    [directory, target, shownSessionID],
  );
  const descriptor = useSubagentDescriptor(directory, parentSessionID, target);
  useEffect(() => {
    if (parentSessionID) bumpPerformanceAuditCount("subagentRendersBySession", parentSessionID);
  });
  return (
    <div
      className="subagent-panel"
      data-testid="subagent-panel"
      role="group"
      aria-label={descriptor ? translate("subagent.panel.title") : undefined}
    >
      <nav className="subagent-navigation">
        {onBack && (
          <Button tone="quiet" size="s" onClick={onBack}>
            <ArrowLeft className="i i-s" aria-hidden="true" />
            {translate("taskNavigation.back")}
          </Button>
        )}
        <ParentLine directory={directory} sessionID={parentSessionID} />
      </nav>
      {descriptor ? (
        <SubagentCall {...props} parentSessionID={parentSessionID} descriptor={descriptor} />
      ) : (
        <p className="subagent-empty" data-testid="subagent-panel-empty">
          {translate("subagent.panel.missing")}
        </p>
      )}
    </div>
  );
});

function SubagentCall(props: SubagentPanelProps & { readonly descriptor: SubagentTaskDescriptor }) {
  const { directory, target, parentSessionID, descriptor, onTitleChange, onPreviewOwnerChange, onWorkspacePreview } =
    props;
  const { part } = descriptor;
  const task = useSubagentTask(part, taskViewOf(descriptor, target), directory);
  const { identity, summary, childSessionID, workerDirectory, isTeam } = task;
  const { status, resultKind, resultText, resultTruncated, promptText } = summary;
  const reminder = useSubagentReminderTurns(directory, parentSessionID, task.launch?.taskId);
  const isReady = usePanelRegistration(target.partID);

  const title = subagentTabTitle({ ...target, agent: identity.title, label: identity.subtitle });
  useEffect(() => onTitleChange?.(title), [onTitleChange, title]);
  const owner = `subagent:${target.partID}\0${childSessionID ?? ""}\0${workerDirectory}`;
  useLayoutEffect(() => {
    onPreviewOwnerChange?.(owner);
    return () => onPreviewOwnerChange?.(null);
  }, [onPreviewOwnerChange, owner]);

  const result = resultText || (resultKind === "pending" ? pendingResultText(status) : translate("subagent.noOutput"));
  return (
    <>
      <header className="subagent-panel-header" data-testid="subagent-panel-header">
        <Bot className="i" aria-hidden="true" />
        <strong className="cut">{identity.subtitle || identity.title}</strong>
        {identity.subtitle && <span className="muted">{identity.title}</span>}
        {isTeam && identity.model && <span className="muted">{identity.model}</span>}
        <SubagentStatus status={status} />
      </header>
      {!isTeam && (
        <div className="subagent-delegation">
          <SubagentDelegationEvidence
            value={readToolDelegation(part, task.registered)}
            failed={resultKind === "error"}
          />
        </div>
      )}
      <div hidden aria-hidden="true" data-testid="subagent-task-prompt">
        {promptText || translate("subagent.noPrompt")}
      </div>
      <div hidden aria-hidden="true" data-testid="subagent-task-result">
        {result}
      </div>
      {parentSessionID && (
        <SubagentAutoProcessing
          {...reminder}
          directory={directory}
          parentSessionID={parentSessionID}
          renderPart={renderForeignPart}
        />
      )}
      <section className="subagent-thread" data-testid="subagent-child-activity">
        {childSessionID && !isReady && (
          <p className="panel-loading" role="status" aria-live="polite">
            {translate("subagent.loading")}
          </p>
        )}
        {childSessionID && isReady && (
          <ChildThread
            key={childSessionID}
            directory={workerDirectory}
            sessionID={childSessionID}
            mode="code"
            fallbackUserPrompt={promptText}
            onWorkspacePreview={onWorkspacePreview}
          />
        )}
        {!childSessionID && (
          <div className="subagent-empty" data-testid="subagent-panel-empty">
            <p>{translate("subagent.panel.noSession")}</p>
            {resultKind !== "pending" && (
              <SubagentFinalAnswer
                answer={{
                  id: "subagent-parent-result",
                  messageID: "subagent-parent-result",
                  text: result,
                  truncated: resultTruncated,
                }}
                directory={directory}
                error={resultKind === "error"}
              />
            )}
          </div>
        )}
      </section>
    </>
  );
}

/** While the panel shows a subagent, its card in the conversation is only a line. True once the card knows. */
function usePanelRegistration(partID: string): boolean {
  const [readyPart, setReadyPart] = useState<string>();
  useLayoutEffect(() => {
    const unregister = registerOpenSubagentPanel(partID);
    setReadyPart(partID);
    return () => {
      setReadyPart(undefined);
      unregister();
    };
  }, [partID]);
  return readyPart === partID;
}

function SubagentStatus({ status }: { readonly status: ActivityStatus }) {
  return (
    <span className="subagent-status" data-task-status={status}>
      <ActivityMarker status={status} icon={<Bot className="i i-s" />} />
      {subagentStatusLabel(status)}
    </span>
  );
}

export interface SubagentTaskListProps {
  readonly directory: string;
  readonly parentSessionID?: string | undefined;
  readonly targets: readonly SubagentTarget[];
}

/** The subagents of the session on show. */
export function SubagentTaskList({ directory, parentSessionID, targets }: SubagentTaskListProps) {
  useLocale();
  return (
    <section className="subagent-list" aria-label={translate("taskNavigation.title")}>
      <h3>{translate("taskNavigation.title")}</h3>
      <ParentLine directory={directory} sessionID={parentSessionID} />
      {targets.map((target) => (
        <SubagentListRow key={target.partID} directory={directory} target={target} parentSessionID={parentSessionID} />
      ))}
      {targets.length === 0 && <p className="muted">{translate("taskNavigation.empty")}</p>}
    </section>
  );
}

interface SubagentListRowProps {
  readonly directory: string;
  readonly target: SubagentTarget;
  readonly parentSessionID: string | undefined;
}

function SubagentListRow({ directory, target, parentSessionID }: SubagentListRowProps) {
  const descriptor = useSubagentDescriptor(directory, parentSessionID, target);
  const { partID, label, agent } = target;
  return (
    <button
      type="button"
      className="subagent-row"
      data-subagent-list-part={partID}
      onClick={() => {
        const { kind: _kind, requestID: _request, ...request } = target;
        openSubagent(request);
      }}
    >
      <Bot className="i" aria-hidden="true" />
      <span className="grow">
        <b className="cut">{label || agent}</b>
        <small>{agent}</small>
      </span>
      {descriptor ? (
        <SubagentRowStatus directory={directory} part={descriptor.part} view={taskViewOf(descriptor, target)} />
      ) : (
        <SubagentStatus status="unknown" />
      )}
    </button>
  );
}

interface SubagentRowStatusProps {
  readonly directory: string;
  readonly part: ToolPart;
  readonly view: TaskToolView;
}

function SubagentRowStatus({ directory, part, view }: SubagentRowStatusProps) {
  return <SubagentStatus status={useSubagentTask(part, view, directory).summary.status} />;
}
