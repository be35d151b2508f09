import type { LocalSlashCommand } from "../../composer/rules/localCommands";
import { translate } from "../../i18n/translate";
import { submitGoalCommand } from "../../session/actions/goal";
import type { Overlays } from "../overlays/overlays";
import type { ShellContext } from "./shellContext";

export interface LocalCommandParts {
  readonly overlays: Overlays;
  readonly fork: (directory: string, sessionID: string) => Promise<void>;
}

export interface LocalCommands {
  runLocalCommand(command: LocalSlashCommand): Promise<string | undefined>;
  setGoal(sessionID: string, objective: string): Promise<void>;
}

const GOAL_ACTIONS = ["pause", "resume", "clear"] as const;
type GoalAction = (typeof GOAL_ACTIONS)[number] | "status";

async function runGoalCommand(context: ShellContext, sessionID: string, argument: string): Promise<string> {
  const text = argument.trim();
  const isStatus = text === "" || text === "status";
  const action: GoalAction | undefined = isStatus ? "status" : GOAL_ACTIONS.find((known) => known === text);
  const { goal } = await submitGoalCommand(
    context.runtime,
    context.directory,
    sessionID,
    action ? { action } : { objective: text },
  );
  if (action === "clear") return translate("goal.cleared");
  if (!goal) return translate("goal.none");
  return translate(action === "status" ? "goal.refreshed" : "goal.updated");
}

/** Commands that the user types into the composer and the page runs by itself. A returned text is shown. */
export function createLocalCommands(context: ShellContext, { overlays, fork }: LocalCommandParts): LocalCommands {
  const askBeside = (sessionID: string, question: string) => {
    const id = (overlays.getSnapshot().sideQuestions?.command.id ?? 0) + 1;
    overlays.patch({ sideQuestions: { sessionID, visible: true, command: { id, question } } });
  };
  return {
    async runLocalCommand({ name, argument }) {
      const { selectedSessionID } = context.state.getSnapshot();
      if (!selectedSessionID) throw new Error("session required");
      if (name === "goal") return runGoalCommand(context, selectedSessionID, argument);
      if (name === "fork") await fork(context.directory, selectedSessionID);
      else if (name === "btw") askBeside(selectedSessionID, argument);
      else overlays.patch({ [name]: selectedSessionID });
      return undefined;
    },
    async setGoal(sessionID, objective) {
      await submitGoalCommand(context.runtime, context.directory, sessionID, { objective });
    },
  };
}
