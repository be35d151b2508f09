import type { MessagePart } from "@ostrel/protocol/engine";
import { Check, Copy, GitFork } from "lucide-react";
import { memo, useContext } from "react";
import { ElapsedDuration } from "../../../activity/rows/ElapsedDuration";
import { translate } from "../../../i18n/translate";
import { useLocale } from "../../../i18n/useLocale";
import { KnowledgeTurnOutcome } from "../../../knowledge/link/KnowledgeTurnOutcome";
import type { KnowledgePublishOutcome } from "../../../knowledge/link/publishOutcome";
import { Button } from "../../../ui/Button";
import { MessageTime } from "../../../ui/MessageTime";
import { AnswerForkDisabledContext, type RowActions } from "../base/surroundings";
import "./messageActions.css";

export interface AnswerActionsProps {
  /** Always visible: on the latest answer. */
  readonly pinned: boolean;
  readonly messageID: string;
  readonly messageParts: readonly MessagePart[];
  readonly copied: boolean;
  readonly copyError: boolean;
  readonly onCopyAnswer: RowActions["copyAnswer"];
  readonly onForkAnswer?: RowActions["forkAnswer"];
  readonly timestamp: number | undefined;
  /** How long the turn took, where no other line tells it. */
  readonly turnStart?: number | undefined;
  readonly turnEnd?: number | undefined;
  readonly knowledgeOutcome?: KnowledgePublishOutcome | undefined;
}

export const AnswerActions = memo(function AnswerActions(props: AnswerActionsProps) {
  const { pinned, messageID, messageParts, copied, copyError, onCopyAnswer, onForkAnswer, timestamp } = props;
  useLocale();
  const isForkDisabled = useContext(AnswerForkDisabledContext);
  const copyLabel = translate(copied ? "thread.copied" : "thread.copy");
  const classes = ["assistant-answer-actions", pinned && "is-pinned", copyError && "is-error"];
  return (
    <div className={classes.filter(Boolean).join(" ")} data-pinned={pinned || undefined}>
      <Button
        tone="quiet"
        size="s"
        icon
        data-testid="assistant-copy-action"
        aria-label={copyLabel}
        tip={copyLabel}
        onClick={() => onCopyAnswer(messageID, messageParts)}
      >
        {copied ? <Check className="i i-s" /> : <Copy className="i i-s" />}
      </Button>
      {onForkAnswer && (
        <Button
          tone="quiet"
          size="s"
          icon
          data-testid="assistant-fork-action"
          aria-label={translate("quickFork.action")}
          tip={translate("fork.tooltip")}
          disabled={isForkDisabled(messageID)}
          onClick={() => onForkAnswer(messageID)}
        >
          <GitFork className="i i-s" />
        </Button>
      )}
      {timestamp !== undefined && <MessageTime timestamp={timestamp} />}
      {props.turnEnd !== undefined && (
        <span className="assistant-turn-time" data-testid="turn-live-header">
          {translate("turnActivity.done")} <ElapsedDuration start={props.turnStart} end={props.turnEnd} terminal />
        </span>
      )}
      {props.knowledgeOutcome && <KnowledgeTurnOutcome result={props.knowledgeOutcome} />}
      {copyError && <span role="alert">{translate("thread.copyFailed")}</span>}
    </div>
  );
});
