import { FileText, Target, X } from "lucide-react";
import { joinLabel } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { openSpec } from "../spec/specRequests";
import type { ComposerBinding } from "../useComposer";

/** Shows that the next message sets a goal or works on a spec, and ends that. */
export function IntentChips({ binding }: { binding: ComposerBinding }) {
  const { core, state, facts, intents } = binding;
  const { directory, sessionID } = core;
  const isHeld = facts.isSubmitting || facts.isPlanPending;
  if (state.goalDraft) {
    return (
      <button
        type="button"
        className="tool on intent-chip"
        data-testid="composer-workflow-chip"
        data-workflow="goal"
        aria-label={translate("composer.workflow.goalExit")}
        data-tip={translate("composer.workflow.goalExit")}
        disabled={isHeld}
        onClick={intents.leaveGoalDraft}
      >
        <Target className="i" />
        <span className="tool-label">{translate("goal.title")}</span>
        <X className="i i-s tool-more" />
      </button>
    );
  }
  if (state.prefs.executionIntent !== "spec") return null;
  const openKey = facts.hasSession ? "conversation.viewSpec" : "conversation.viewSpecAfterSend";
  return (
    <span
      role="group"
      className="intent-chip"
      data-testid="composer-workflow-chip"
      data-workflow="spec"
      aria-label={translate("composer.intent.spec")}
    >
      <button
        type="button"
        className="tool on"
        data-testid="composer-spec-open"
        aria-label={joinLabel(translate("composer.intent.spec"), translate("conversation.viewSpec"))}
        data-tip={translate(openKey)}
        disabled={!facts.hasSession || isHeld}
        onClick={() => openSpec({ directory, sessionID })}
      >
        <FileText className="i" />
        <span className="tool-label">{translate("composer.intent.spec")}</span>
      </button>
      <button
        type="button"
        className="tool icon"
        data-testid="composer-spec-exit"
        aria-label={translate("composer.intent.specExit")}
        data-tip={translate("composer.intent.specExit")}
        disabled={isHeld}
        onClick={() => intents.switchTo("build")}
      >
        <X className="i i-s" />
      </button>
    </span>
  );
}
