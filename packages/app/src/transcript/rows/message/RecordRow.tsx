import { Check, ChevronRight, Cloud, Copy } from "lucide-react";
import type { ReactNode } from "react";
import { translate } from "../../../i18n/translate";
import {
  formatAnswerList,
  type QuestionAnswerMessage,
  questionAnswerSummary,
  questionAnswerTitle,
} from "../../../thread/models/questionAnswers";
import { Button } from "../../../ui/Button";
import { MessageTime } from "../../../ui/MessageTime";
import type { RowActions } from "../base/surroundings";
import "./messageActions.css";
import "./RecordRow.css";

export interface RecordRowProps {
  readonly messageID: string;
  readonly timestamp: number;
  readonly copied: boolean;
  readonly copyError: boolean;
  readonly onCopy: RowActions["copyUserMessage"];
}

/** A user message that only carries answers to the agent's questions. */
export function QuestionReplyRecord({ reply, ...rest }: RecordRowProps & { readonly reply: QuestionAnswerMessage }) {
  const label = questionAnswerTitle(reply);
  return (
    <RecordRow
      {...rest}
      name="question-reply"
      label={label}
      toggleLabel={translate("conversation.expandAnswers", { label })}
      preview={reply.items.map((item) => formatAnswerList(item.answers)).join(" · ")}
      copyText={questionAnswerSummary(reply)}
      copyLabel={translate("conversation.copyAnswers")}
    >
      {reply.channel === "default" && <p>{translate("conversation.defaultNotApproval")}</p>}
      <dl>
        {reply.items.map(({ question, answers, previousDefaults }) => (
          <div key={question}>
            <dt>{question}</dt>
            {previousDefaults && (
              <dd className="muted">
                {translate("conversation.previousDefault", { answer: formatAnswerList(previousDefaults) })}
              </dd>
            )}
            <dd>{formatAnswerList(answers)}</dd>
          </div>
        ))}
      </dl>
    </RecordRow>
  );
}

/** A user message that asks the agent to fetch the result of a cloud task. */
export function CloudRetrievalRecord(props: RecordRowProps & { readonly taskID: string; readonly text: string }) {
  const { taskID, text, ...rest } = props;
  const label = translate("conversation.cloudRetrieval", { id: taskID });
  return (
    <RecordRow
      {...rest}
      name="cloud-retrieval"
      icon={<Cloud className="i i-s" />}
      label={label}
      toggleLabel={translate("conversation.cloudRetrievalExpand", { label })}
      copyText={text}
      copyLabel={translate("message.copy")}
    >
      <dl>
        <dt className="sr">{label}</dt>
        <dd>{text}</dd>
      </dl>
    </RecordRow>
  );
}

function RecordRow(
  props: RecordRowProps & {
    readonly name: string;
    readonly icon?: ReactNode;
    readonly label: string;
    readonly toggleLabel: string;
    readonly preview?: string;
    readonly copyText: string;
    readonly copyLabel: string;
    readonly children: ReactNode;
  },
) {
  const { name, label, toggleLabel, preview, copyText, copyLabel, children, messageID, timestamp } = props;
  const { copied, copyError, onCopy } = props;
  const copyTip = copyError ? translate("message.copyFailed") : copied ? translate("message.copied") : copyLabel;
  return (
    <div className="user-row">
      <div
        className={`user-message-stack record-stack ${name}-stack`}
        data-testid={`${name}-record`}
        data-message-id={messageID}
      >
        <details data-testid={`${name}-detail`}>
          <summary data-testid={`${name}-toggle`} aria-label={toggleLabel}>
            <ChevronRight className="i i-s chev" />
            {props.icon}
            <b>{label}</b>
            {preview && <span className="muted cut">{preview}</span>}
          </summary>
          <div data-testid={`${name}-content`}>{children}</div>
        </details>
        <div className={copyError ? "user-message-meta is-error" : "user-message-meta"}>
          <MessageTime timestamp={timestamp} />
          <Button
            tone="quiet"
            size="s"
            icon
            className="message-copy-action"
            data-testid={`${name}-copy`}
            aria-label={copyTip}
            tip={copyTip}
            onClick={() => onCopy(messageID, copyText)}
          >
            {copied ? <Check className="i i-s" /> : <Copy className="i i-s" />}
          </Button>
          {copyError && <span role="alert">{translate("message.copyFailed")}</span>}
        </div>
      </div>
    </div>
  );
}
