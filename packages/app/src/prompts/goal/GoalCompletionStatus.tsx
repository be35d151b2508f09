import { Target } from "lucide-react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import type { CompletedGoalMarker } from "../../runtime/session-clients/completedGoals";
import { formatTaskDuration } from "../../util/text";
import "./GoalDock.css";

/** On the message that reached a goal: how long it took. */
export function GoalCompletionStatus({ completion }: { readonly completion: CompletedGoalMarker }) {
  useLocale();
  const { key, messageID, objective, createdAt, completedAt } = completion;
  return (
    <span
      className="goal-completion"
      data-testid="goal-completion-status"
      data-goal-key={key}
      data-message-id={messageID}
      title={objective}
    >
      <Target className="i i-s" />
      {translate("goal.completedIn", { duration: formatTaskDuration(completedAt - createdAt) })}
    </span>
  );
}
