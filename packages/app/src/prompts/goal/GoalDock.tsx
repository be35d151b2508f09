import type { SessionGoal } from "@ostrel/protocol/engine";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { joinLabel } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import {
  useRuntime,
  useRuntimeBoot,
  useRuntimeSelector,
  useSseState,
  useStableRuntimeSelector,
} from "../../runtime/provider/hooks";
import { rememberCompletedGoal } from "../../runtime/session-clients/completedGoals";
import { submitGoalCommand } from "../../session/actions/goal";
import { Button } from "../../ui/Button";
import { useDismissibleLayer } from "../../ui/layers";
import { describeGoalPauseReason, type GoalReadPhase, startGoalRead } from "./goalRead";
import "../composerColumn.css";
import "../prompts.css";
import "./GoalDock.css";

export interface GoalDockProps {
  readonly sessionID: string;
  readonly variant?: "dock" | "hero" | undefined;
}

/** The standing goal of a conversation, above the composer. */
export function GoalDock({ sessionID, variant = "dock" }: GoalDockProps) {
  useLocale();
  const { directory } = useRuntimeBoot();
  const { goal, phase, retry } = useSessionGoal(directory, sessionID);
  const status = phase && <ReadStatus phase={phase} onRetry={retry} />;
  if (goal?.status === "done") return null;
  if (!goal) return status ?? null;
  return (
    <GoalBar key={sessionID} goal={goal} directory={directory} sessionID={sessionID} variant={variant}>
      {status}
    </GoalBar>
  );
}

function useSessionGoal(directory: string, sessionID: string) {
  const runtime = useRuntime();
  const connection = useSseState();
  const goal = useStableRuntimeSelector(
    (state) => state.instances[directory]?.goals[sessionID] ?? undefined,
    [directory, sessionID],
  );
  const isHydrated = useRuntimeSelector(
    (state) => state.instances[directory]?.hydrated[sessionID] === true,
    [directory, sessionID],
  );
  const owner = `${directory}\0${sessionID}`;
  const [read, setRead] = useState<{ readonly owner: string; readonly phase: GoalReadPhase }>();
  const [retries, setRetries] = useState(0);
  const isConnected = connection === "connected";

  useEffect(() => {
    if (goal) rememberCompletedGoal(directory, sessionID, goal);
  }, [directory, sessionID, goal]);
  // `retries` rises when the user has the goal read again.
  useEffect(() => {
    if (!isConnected || !isHydrated || sessionID === "") return;
    return startGoalRead({
      runtime,
      directory,
      sessionID,
      onPhase: (phase) => setRead({ owner, phase }),
      onGoal: (found) => {
        if (found) rememberCompletedGoal(directory, sessionID, found);
      },
    });
  }, [runtime, directory, sessionID, owner, isConnected, isHydrated, retries]);
  return {
    goal,
    phase: isConnected && read?.owner === owner ? read.phase : undefined,
    retry: () => setRetries((count) => count + 1),
  };
}

function ReadStatus({ phase, onRetry }: { readonly phase: GoalReadPhase; readonly onRetry: () => void }) {
  if (phase === "loading") {
    return (
      <p className="goal-read-status sr" role="status" data-testid="goal-read-status">
        {translate("goal.readLoading")}
      </p>
    );
  }
  if (phase !== "error") return null;
  return (
    <p className="goal-read-status composer-column" role="alert" data-testid="goal-read-status">
      {translate("goal.readError")}
      <Button size="s" data-testid="goal-read-retry" onClick={onRetry}>
        {translate("goal.retryRead")}
      </Button>
    </p>
  );
}

type GoalAction = "pause" | "resume" | "clear";

function GoalBar(props: {
  readonly goal: SessionGoal;
  readonly directory: string;
  readonly sessionID: string;
  readonly variant: "dock" | "hero";
  readonly children: ReactNode;
}) {
  const { goal, directory, sessionID, variant, children } = props;
  const { objective, status, turns, maxTurns } = goal;
  const runtime = useRuntime();
  const [isOpen, setIsOpen] = useState(false);
  const [isBusy, setIsBusy] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const bar = useRef<HTMLDivElement>(null);
  useDismissibleLayer({ open: isOpen, layerRef: bar, onDismiss: () => setIsOpen(false) });
  const pauseReason = describeGoalPauseReason(goal);
  const percent = Math.min(100, Math.round((turns / maxTurns) * 100));

  async function command(action: GoalAction): Promise<void> {
    if (isBusy) return;
    setIsBusy(true);
    setFailed(false);
    try {
      await submitGoalCommand(runtime, directory, sessionID, { action });
      setIsOpen(false);
    } catch {
      // The engine's message wouldn't help the user. The goal is unchanged.
      setFailed(true);
    } finally {
      setIsBusy(false);
    }
  }

  const button = (action: GoalAction) => (
    <Button
      size="s"
      tone={action === "clear" ? "danger" : "plain"}
      data-testid={`goal-${action}`}
      disabled={isBusy}
      onClick={() => void command(action)}
    >
      {translate(`goal.${action}`)}
    </Button>
  );
  return (
    <div ref={bar} className={`goal-bar composer-column is-${status}`} data-testid="goal-bar" data-variant={variant}>
      <button
        type="button"
        className="goal-toggle"
        data-testid="goal-toggle"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <span aria-hidden="true">◎</span>
        <span className="cut grow">{objective}</span>
        <span className="num muted">
          {turns}/{maxTurns}
        </span>
        <span className="goal-dot" aria-hidden="true" />
      </button>
      {pauseReason && (
        <p className="goal-pause-reason muted" data-testid="goal-pause-reason">
          {pauseReason}
        </p>
      )}
      <div className="goal-meter" aria-hidden="true">
        <span style={{ width: `${percent}%` }} />
      </div>
      {children}
      {isOpen && (
        <section
          className="goal-pop floating"
          data-testid="goal-pop"
          data-shortcut-overlay="true"
          aria-label={objective}
        >
          <p className="goal-objective">{objective}</p>
          <p className="muted">
            {joinLabel(translate("goal.status"), translate(`goal.status.${status}`))} ·{" "}
            {translate("goal.turns", { n: turns, max: maxTurns })}
          </p>
          <div className="goal-actions">
            {status === "active" && button("pause")}
            {status === "paused" && button("resume")}
            {button("clear")}
          </div>
          {hasFailed && (
            <p className="prompt-error" role="alert">
              {translate("goal.actionFailed")}
            </p>
          )}
        </section>
      )}
    </div>
  );
}
