import { MessageCircleQuestionMark, X } from "lucide-react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { useListedTitle } from "../titles/useListedTitle";
import type { NotificationRecord } from "./notificationRecords";
import "./QuestionTaskNotice.css";
import { notificationSummaryText } from "./summaryText";

export interface QuestionTaskNoticeProps {
  readonly notification: NotificationRecord;
  readonly onOpen: (notification: NotificationRecord) => void;
  readonly onDismiss: (id: string) => void;
}

/** A question has been asked in a conversation that the user doesn't look at. */
export function QuestionTaskNotice({ notification, onOpen, onDismiss }: QuestionTaskNoticeProps) {
  useLocale();
  const conversation = useListedTitle(notification.directory, notification.sessionID);
  return (
    <div
      className="question-notice"
      role="status"
      data-testid="question-task-notice"
      data-request-id={notification.requestID}
    >
      <MessageCircleQuestionMark className="i" aria-hidden="true" />
      <span className="grow">{notificationSummaryText(notification)}</span>
      {conversation && <small className="muted cut">{conversation}</small>}
      <Button size="s" data-testid="question-task-notice-open" onClick={() => onOpen(notification)}>
        <span className="sr">{translate("conversation.viewPendingQuestion")}</span>
        <span aria-hidden="true">{translate("conversation.viewQuestion")}</span>
      </Button>
      <Button
        icon
        size="s"
        tone="quiet"
        data-testid="question-task-notice-dismiss"
        aria-label={translate("conversation.dismissQuestion")}
        onClick={() => onDismiss(notification.id)}
      >
        <X className="i" />
      </Button>
    </div>
  );
}
