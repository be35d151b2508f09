import { makeMessageDescriptor } from "../../i18n/translate";
import type { ComposerCore } from "../composerCore";
import { type ComposerPrefs, withBuildIntent, withSpecIntent } from "../rules/preferences";
import { markSpecEntry } from "../spec/specEntry";
import type { PermissionControl } from "./permissionControl";

export const PAUSE_GOAL_FOR_SPEC = makeMessageDescriptor("composer.workflow.pauseGoalForSpec");

interface SwitchIntentOptions {
  /** A conversation that is in spec mode already keeps the time when it entered. */
  readonly preserveEntry?: boolean;
  readonly focus?: boolean;
}

/** What the next messages are for: building, a spec, or a goal. */
export interface ComposerIntents {
  /** False while a goal is active: then spec mode is refused. */
  switchTo(intent: "spec" | "build", options?: SwitchIntentOptions): boolean;
  startGoalDraft(): void;
  leaveGoalDraft(): void;
}

export function createComposerIntents(core: ComposerCore, permission: PermissionControl): ComposerIntents {
  /** When the plan intent ends, the level under which the plan was made stays. */
  const keepLevel = (prefs: ComposerPrefs): ComposerPrefs =>
    prefs.executionIntent === "plan" ? { ...prefs, workflowPermission: permission.levelUnderPlan() } : prefs;
  const toBuild = (prefs: ComposerPrefs) => withBuildIntent(keepLevel(prefs));

  return {
    switchTo(intent, { preserveEntry = false, focus = true } = {}) {
      const { directory, sessionID } = core;
      const { prefs, goalDraft } = core.getSnapshot();
      if (intent === "spec" && core.isGoalActive()) {
        core.showError(PAUSE_GOAL_FOR_SPEC);
        return false;
      }
      const keepsEntry = preserveEntry && prefs.executionIntent === "spec";
      if (intent === "spec" && sessionID !== "" && !keepsEntry) markSpecEntry(directory, sessionID);
      if (goalDraft) core.setGoalDraft(false);
      core.setPrefs(intent === "spec" ? withSpecIntent(keepLevel(prefs)) : toBuild(prefs));
      if (focus) core.focusField();
      return true;
    },
    startGoalDraft() {
      core.update({ menu: undefined, completion: undefined });
      core.setPrefs(toBuild(core.getSnapshot().prefs));
      core.setGoalDraft(true);
      core.focusField();
    },
    leaveGoalDraft() {
      core.setGoalDraft(false);
      core.focusField();
    },
  };
}
