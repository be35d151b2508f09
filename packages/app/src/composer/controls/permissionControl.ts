import type { ComposerCore } from "../composerCore";
import type { RunMode } from "../rules/permissionLevels";
import { withBuildIntent } from "../rules/preferences";
import { createLevelControl, type LevelControl } from "./levelControl";

/** What the run-mode menu does: it chooses between making a plan and the engine's levels. */
export interface PermissionControl extends LevelControl {
  chooseMode(mode: RunMode): Promise<void>;
  togglePlanAutoApproval(): Promise<void>;
  confirmTrust(): Promise<void>;
  cancelTrust(): void;
}

export function createPermissionControl(core: ComposerCore): PermissionControl {
  const levels = createLevelControl(core);
  /** The preferences lose their own level: the chosen one is now the conversation's and the default. */
  const takeLevelPrefs = () => {
    const { workflowPermission: _, ...prefs } = core.getSnapshot().prefs;
    core.setPrefs(prefs.executionIntent === "spec" ? prefs : withBuildIntent(prefs));
  };

  const isChoiceBlocked = () => {
    const { isBlocked } = levels.view();
    return isBlocked || core.isPlanPending();
  };

  const chooseMode = async (mode: RunMode) => {
    const { defaultLevel, applied } = levels.getSnapshot();
    if (isChoiceBlocked()) return core.update({ menu: undefined });
    if (mode === "plan") {
      const toggles = core.goalToggles();
      const { kind } = await levels.choose(levels.levelUnderPlan(), { persistGlobal: false });
      // Without a plan the agent asks before it acts: the level from before may let it go ahead.
      if (kind !== "success") return core.setPrefs({ ...core.getSnapshot().prefs, workflowPermission: "manual" });
      if (core.goalToggles() !== toggles) return;
      const { workflowPermission: _, ...prefs } = core.getSnapshot().prefs;
      if (core.getSnapshot().goalDraft) core.setGoalDraft(false);
      core.setPrefs({ ...prefs, executionIntent: "plan", agent: "" });
      return;
    }
    const isTrustOn =
      mode === "trust" && levels.runLevel() === "trust" && (core.sessionID === "" || applied !== undefined);
    if (isTrustOn) {
      core.update({ menu: undefined });
      if (defaultLevel !== "trust") levels.storeDefaultLevel("trust");
      return takeLevelPrefs();
    }
    if (mode === "trust" && !levels.isTrustAgreed()) {
      core.update({ menu: undefined });
      return levels.showTrustDialog({});
    }
    const { kind } = await levels.choose(mode);
    if (kind === "success") takeLevelPrefs();
  };

  const togglePlanAutoApproval = async () => {
    if (isChoiceBlocked()) return;
    const { prefs } = core.getSnapshot();
    const planAutoApproval = prefs.planAutoApproval !== true;
    if (prefs.executionIntent === "plan") {
      const level = planAutoApproval ? "auto" : "manual";
      const { kind } = await levels.choose(level, { persistGlobal: false, closeMenu: false });
      if (kind !== "success") return;
    }
    const { planAutoApproval: _, ...rest } = core.getSnapshot().prefs;
    core.setPrefs({ ...rest, ...(planAutoApproval && { planAutoApproval }) });
  };

  const confirmTrust = async () => {
    levels.showTrustDialog({});
    const result = await levels.choose("trust", { surfaceError: false });
    if (result.kind === "error") levels.showTrustDialog({ error: result.error });
    if (result.kind !== "success") return;
    takeLevelPrefs();
    levels.showTrustDialog(undefined);
  };

  return {
    ...levels,
    chooseMode: (mode) => levels.holdReconciliation(() => chooseMode(mode)),
    togglePlanAutoApproval: () => levels.holdReconciliation(togglePlanAutoApproval),
    confirmTrust: () => levels.holdReconciliation(confirmTrust),
    cancelTrust: () => levels.showTrustDialog(undefined),
  };
}
