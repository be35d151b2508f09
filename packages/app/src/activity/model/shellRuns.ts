import type { ShellRecord } from "@ostrel/protocol/engine";
import type { MessageKey } from "../../i18n/catalogue";
import { translateDynamic } from "../../i18n/translate";
import { redactCommandSecrets } from "../../thread/models/commandSecrets";
import { compareText } from "../../util/text";

/** Shell runs by command: an agent tries the same test again and again, and the reader wants one row for it. */

export type ShellRunOutcome = "running" | "completed" | "failed" | "killed" | "timeout" | "unknown";

const FAILURE_OUTCOMES: ReadonlySet<ShellRunOutcome> = new Set(["failed", "killed", "timeout"]);

function shellRunOutcome({ status, termination, exitCode }: ShellRecord): ShellRunOutcome {
  if (status === "running") return "running";
  if (status === "killed") {
    if (termination === "timeout") return "timeout";
    return termination === "user" || termination === "session" ? "killed" : "unknown";
  }
  if (status !== "exited" || typeof exitCode !== "number") return "unknown";
  return exitCode === 0 ? "completed" : "failed";
}

const OUTCOME_KEYS: Readonly<Record<ShellRunOutcome, MessageKey>> = {
  completed: "helpers.taskOutcome.completed",
  running: "helpers.taskOutcome.running",
  timeout: "helpers.taskOutcome.timeout",
  killed: "helpers.taskOutcome.killed",
  failed: "helpers.taskOutcome.failed",
  unknown: "helpers.taskOutcome.unknown",
};

export function shellRunOutcomeLabel(outcome: ShellRunOutcome): string {
  return translateDynamic(OUTCOME_KEYS[outcome]);
}

export interface ShellRunOptions {
  /** Test runs that differ only in their ports count as one command. */
  readonly normalizeDynamicE2EPorts?: boolean | undefined;
}

const PORT_ASSIGNMENT = "ORVANE_E2E_(?:PORT|APP_PORT|RUN_ID)=\\S*\\s+";
const E2E_RUN = new RegExp(
  "^(?:env\\s+)?(?:[A-Za-z_]\\w*=\\S*\\s+)*" +
    "(?:bun\\s+x\\s+playwright|node\\s+e2e/run-playwright\\.mjs|bun\\s+run\\s+e2e(?::[A-Za-z0-9_-]+)?)(?=\\s|$)",
);
const LEADING_PORTS = new RegExp(`^(?:env\\s+(?=[A-Za-z_]\\w*=))?(?:${PORT_ASSIGNMENT})*`);

function normalizeShellCommand(command: string, options: ShellRunOptions = {}): string {
  const text = command.replace(/\r\n?/g, "\n").trim();
  return options.normalizeDynamicE2EPorts && E2E_RUN.test(text) ? text.replace(LEADING_PORTS, "") : text;
}

function shellRunGroupKey(directory: string, shell: ShellRecord, options?: ShellRunOptions): string {
  const command = normalizeShellCommand(shell.command, options) || `shell:${shell.id}`;
  return [directory, shell.sessionID, shell.type, command].map((value) => `${value.length}:${value}`).join("|");
}

export interface ShellRunGroup {
  readonly key: string;
  readonly sessionID: string;
  readonly command: string;
  readonly description: string;
  /** Oldest first; never empty. */
  readonly attempts: readonly ShellRecord[];
  readonly latest: ShellRecord;
  readonly latestOutcome: ShellRunOutcome;
  /** The one that still runs, else the latest. Its command is without secrets. */
  readonly display: ShellRecord;
  readonly displayOutcome: ShellRunOutcome;
  readonly attemptCount: number;
  readonly resolvedFailureCount: number;
  /** The command failed before, and works now. */
  readonly resolved: boolean;
}

function compareShellAttempts(a: ShellRecord, b: ShellRecord): number {
  const byEnd = (a.exitedAt ?? Number.MAX_VALUE) - (b.exitedAt ?? Number.MAX_VALUE);
  return a.startedAt - b.startedAt || byEnd || compareText(a.id, b.id);
}

export function groupShellRuns(
  shells: readonly ShellRecord[],
  directory: string,
  options?: ShellRunOptions,
): readonly ShellRunGroup[] {
  const byKey = new Map<string, [ShellRecord, ...ShellRecord[]]>();
  for (const shell of shells) {
    const key = shellRunGroupKey(directory, shell, options);
    const runs = byKey.get(key);
    if (runs) runs.push(shell);
    else byKey.set(key, [shell]);
  }
  const groups = [...byKey].map(([key, runs]) => describeGroup(key, runs, options));
  return groups.sort((a, b) => b.latest.startedAt - a.latest.startedAt || compareText(a.key, b.key));
}

function describeGroup(key: string, runs: [ShellRecord, ...ShellRecord[]], options?: ShellRunOptions): ShellRunGroup {
  const [first] = runs;
  const command = withoutSecrets(normalizeShellCommand(first.command, options));
  const attempts = runs.toSorted(compareShellAttempts);
  const latest = attempts.at(-1) ?? first;
  const shown = attempts.findLast(({ status }) => status === "running") ?? latest;
  const display = { ...shown, command: withoutSecrets(shown.command) };
  const displayOutcome = shellRunOutcome(display);
  const earlier = attempts.slice(0, -1).map(shellRunOutcome);
  const resolvedFailureCount = earlier.filter((outcome) => FAILURE_OUTCOMES.has(outcome)).length;
  return {
    key,
    sessionID: first.sessionID,
    command,
    description: display.description || command,
    attempts,
    latest,
    latestOutcome: shellRunOutcome(latest),
    display,
    displayOutcome,
    attemptCount: attempts.length,
    resolvedFailureCount,
    resolved: displayOutcome === "completed" && resolvedFailureCount > 0,
  };
}

/** One without a secret stays as it was written: it may be copied, to be run by hand. */
function withoutSecrets(command: string): string {
  const redacted = redactCommandSecrets(command);
  return redacted.includes("[REDACTED]") ? redacted : command;
}

export function filterShellRunGroups(
  groups: readonly ShellRunGroup[],
  { hideResolved = false, runningOnly = false }: { readonly hideResolved?: boolean; readonly runningOnly?: boolean },
): readonly ShellRunGroup[] {
  return groups.filter(
    ({ resolved, displayOutcome }) => !(hideResolved && resolved) && (!runningOnly || displayOutcome === "running"),
  );
}
