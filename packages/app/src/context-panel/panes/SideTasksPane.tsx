import { SquareTerminal } from "lucide-react";
import { useEffect, useMemo, useRef, useState, useSyncExternalStore } from "react";
import { findShellRunGroupKey } from "../../activity/model/backgroundShells";
import {
  filterShellRunGroups,
  groupShellRuns,
  type ShellRunGroup,
  shellRunOutcomeLabel,
} from "../../activity/model/shellRuns";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { EMPTY_LIST, useBatchedRuntimeState, useRuntime } from "../../runtime/provider/hooks";
import { clearFocusedTask, onFocusTask, peekFocusedTask } from "../../state/paneRequests";
import { Button } from "../../ui/Button";
import { Check } from "../../ui/Choice";
import { CommandOutput } from "../../ui/CommandOutput";
import { useLatest, useSecondClock } from "../../ui/hooks";
import { mayHaveHappened } from "../../util/engineHttp";
import { createStore, perOwner } from "../../util/store";
import { stripAnsi } from "../../util/text";
import type { PaneProps } from "./paneProps";
import "./panes.css";

interface SideTasksPaneProps extends PaneProps {
  /** Subagents are listed above: a text that there are no tasks, or none that run, would be wrong then. */
  readonly followsTasks: boolean;
}

/** Commands that run beside the conversation. Runs of the same command are one task. */
export function SideTasksPane({ directory, sessionID, followsTasks }: SideTasksPaneProps) {
  useLocale();
  const shells = useBatchedRuntimeState((state) => {
    const all = state.instances[directory]?.shells ?? EMPTY_LIST;
    return sessionID ? all.filter((shell) => shell.sessionID === sessionID) : all;
  });
  const groups = groupShellRuns(shells, directory, { normalizeDynamicE2EPorts: true });
  const [runningOnly, setRunningOnly] = useState(false);
  const [hideResolved, setHideResolved] = useState(false);
  const [expandedKey, setExpandedKey] = useState<string>();
  useTaskFocus(groups, setExpandedKey);

  const running = groups.filter(
    ({ display, displayOutcome }) => display.type !== "monitor" && displayOutcome === "running",
  ).length;
  const shown = filterShellRunGroups(groups, { runningOnly, hideResolved });
  if (followsTasks && groups.length === 0) return null;
  return (
    <section className="side-tasks" data-testid="side-tasks">
      <div className="side-tasks-toolbar">
        <span className="side-tasks-count">
          {running > 0 ? translate("tasks.running", { n: running }) : !followsTasks && translate("tasks.idle")}
        </span>
        <span className="side-tasks-filters">
          <Filter label={translate("tasks.hideDone")} checked={runningOnly} onChange={setRunningOnly} />
          <Filter label={translate("tasks.hideResolved")} checked={hideResolved} onChange={setHideResolved} />
        </span>
      </div>
      {shown.map((group) => (
        <SideTaskItem
          key={group.key}
          directory={directory}
          group={group}
          expanded={group.key === expandedKey}
          onToggle={() => setExpandedKey((key) => (key === group.key ? undefined : group.key))}
        />
      ))}
      {shown.length === 0 && !followsTasks && <p className="pane-empty">{translate("tasks.empty")}</p>}
    </section>
  );
}

function Filter(props: { readonly label: string; readonly checked: boolean; onChange: (checked: boolean) => void }) {
  const { label, checked, onChange } = props;
  return (
    <span className="side-tasks-filter">
      <Check label={label} checked={checked} onChange={onChange} />
      <span aria-hidden="true">{label}</span>
    </span>
  );
}

/** Shows a task that was asked for, also when the request came before the task was known. */
function useTaskFocus(groups: readonly ShellRunGroup[], expand: (key: string) => void): void {
  const latest = useLatest({ groups, expand });
  const groupKeys = groups.flatMap(({ key, attempts }) => [key, ...attempts.map(({ id }) => id)]).join("\0");
  const reveal = useRef((wanted: string | undefined) => {
    const key = findShellRunGroupKey(latest.current.groups, wanted);
    if (wanted === undefined || key === undefined) return;
    clearFocusedTask(wanted);
    latest.current.expand(key);
  });
  // `groupKeys` stands for the list: the task that was asked for may have come into it.
  useEffect(() => reveal.current(peekFocusedTask()), [groupKeys]);
  useEffect(() => onFocusTask(reveal.current), []);
}

type TerminateState = "pending" | "accepted" | "failed" | "unknown";

const terminations = perOwner((_runtime: EngineRuntime) => createStore<ReadonlyMap<string, TerminateState>>(new Map()));

/** Ends a command. The outcome of the request is kept for this run of the command, as long as the page lives. */
function useTerminate(directory: string, shellID: string) {
  const runtime = useRuntime();
  const known = terminations(runtime);
  const key = `${directory}\0${shellID}`;
  const read = () => known.getSnapshot().get(key);
  const state = useSyncExternalStore(known.subscribe, read);
  const terminate = async () => {
    if (read() === "pending") return;
    const show = (next: TerminateState) => known.update((all) => new Map(all).set(key, next));
    show("pending");
    try {
      await runtime.api.killShell(directory, shellID);
      show("accepted");
    } catch (error) {
      show(mayHaveHappened(error) ? "unknown" : "failed");
    }
  };
  return { state, terminate };
}

const FEEDBACK = { accepted: "tasks.killAccepted", failed: "tasks.killFailed", unknown: "tasks.killUnknown" } as const;

interface SideTaskItemProps {
  readonly directory: string;
  readonly group: ShellRunGroup;
  readonly expanded: boolean;
  readonly onToggle: () => void;
}

function SideTaskItem({ directory, group, expanded, onToggle }: SideTaskItemProps) {
  const { display, displayOutcome, description, attemptCount, resolved } = group;
  const { id, status, type, startedAt, exitedAt } = display;
  const isRunning = status === "running";
  const now = useSecondClock(isRunning, startedAt);
  const seconds = Math.max(0, Math.round(((exitedAt ?? now) - startedAt) / 1000));
  const runningText = type === "monitor" ? `monitor · ${seconds}s` : `${seconds}s`;
  const outcomeText = resolved ? translate("tasks.resolvedByRetry") : shellRunOutcomeLabel(displayOutcome);
  const meta = isRunning ? runningText : outcomeText;
  const attempts = attemptCount > 1 ? translate("tasks.attempts", { n: attemptCount }) : undefined;
  return (
    <div className="side-task" data-testid="side-task" data-outcome={displayOutcome} data-shell-id={id}>
      <button type="button" className="side-task-head" aria-expanded={expanded} onClick={onToggle}>
        <SquareTerminal className="i i-s" aria-hidden="true" />
        <span className="side-task-dot" data-outcome={displayOutcome} aria-hidden="true" />
        <span className="grow cut" title={description}>
          {description}
        </span>
        {attempts && <small>{attempts}</small>}
        <small className="num">{meta}</small>
      </button>
      {expanded && <SideTaskDetail directory={directory} group={group} meta={meta} attempts={attempts} />}
    </div>
  );
}

interface SideTaskDetailProps {
  readonly directory: string;
  readonly group: ShellRunGroup;
  readonly meta: string;
  readonly attempts: string | undefined;
}

function SideTaskDetail({ directory, group, meta, attempts }: SideTaskDetailProps) {
  const { id, command, status, type } = group.display;
  const output = useBatchedRuntimeState((state) => state.instances[directory]?.shellOutput[id] ?? "");
  const text = useMemo(() => stripAnsi(output), [output]);
  const { state, terminate } = useTerminate(directory, id);
  const isRunning = status === "running";
  const feedback = isRunning && state && state !== "pending" ? state : undefined;
  return (
    <div className="side-task-detail">
      <h4>
        <SquareTerminal className="i i-s" aria-hidden="true" />
        <span className="grow">{translate("shell.backgroundProcess")}</span>
        <small className="num">{meta}</small>
      </h4>
      <pre className="side-task-command">{command}</pre>
      <CommandOutput className="side-task-output" text={text || translate("tasks.noOutput")} isRunning={isRunning} />
      <div className="side-task-actions">
        {isRunning && (
          <Button size="s" disabled={state === "pending"} onClick={() => void terminate()}>
            {translate(state === "pending" ? "composer.stopping" : "tasks.kill")}
          </Button>
        )}
        <small>{type}</small>
        {attempts && <small>{attempts}</small>}
        {feedback && (
          <small className="grow" role={feedback === "accepted" ? "status" : "alert"}>
            {translate(FEEDBACK[feedback])}
          </small>
        )}
      </div>
    </div>
  );
}
