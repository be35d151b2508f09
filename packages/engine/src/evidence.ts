import type { ToolPart } from "@ostrel/protocol/engine";
import type { WorkflowArtifactMetadata, WorkflowCommandRecord } from "@ostrel/protocol/workflow";
import type { Session } from "./store";
import { turnDiffs } from "./summary";

const EDITING_TOOLS = ["write", "edit", "apply_patch"];

/** How the result of a step is backed by what its session has changed and run; nothing when it did neither. */
export function evidenceOf(session: Session): WorkflowArtifactMetadata | undefined {
  const calls = session.messages.flatMap(({ parts }) => parts.filter((part) => part.type === "tool"));
  const commands = calls.filter(({ tool }) => tool === "bash").map(recordCommand);
  const changedFiles = turnDiffs(session).map(({ file }) => file);
  if (changedFiles.length === 0 && commands.length === 0) return undefined;

  const lastEditAt = Math.max(0, ...calls.filter(({ tool }) => EDITING_TOOLS.includes(tool)).map(startOf));
  const later = commands.filter(({ startedAt = 0 }) => startedAt > lastEditAt);
  return {
    changedFiles,
    commands,
    tests: commands.filter(({ command }) => /\btest\b/.test(command)),
    evidence: {
      source: "session-tools",
      scope: "child-session",
      commandsAfterLastEdit: later.length,
      successfulCommandsAfterLastEdit: later.filter(({ exitCode }) => exitCode === 0).length,
      failedCommands: commands.filter(({ exitCode = 0 }) => exitCode !== 0).length,
      unresolvedCommands: commands.filter(({ exitCode }) => exitCode === undefined).length,
      freshness:
        commands.length === 0 ? "no-commands" : later.length === 0 ? "no-commands-after-edit" : "commands-after-edit",
      issues: [],
      truncated: false,
    },
  };
}

function startOf({ state }: ToolPart): number {
  return state.status === "pending" ? 0 : state.time.start;
}

function recordCommand(part: ToolPart): WorkflowCommandRecord {
  const { state } = part;
  const exitCode = state.status === "completed" ? state.metadata.exit : undefined;
  return {
    command: String(state.input.command),
    startedAt: startOf(part),
    ...(typeof exitCode === "number" ? { exitCode } : {}),
  };
}
