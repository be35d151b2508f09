import { memo } from "react";
import { cloudRetrievalTaskId } from "../../../cloud/compose/retrieval";
import { translate } from "../../../i18n/translate";
import { useLocale } from "../../../i18n/useLocale";
import { TranscriptErrorList } from "../../../thread/errors/TranscriptErrorList";
import { joinTextParts } from "../../../thread/models/displayItems";
import { parsePeerMessage } from "../../../thread/models/peerMessages";
import { parseQuestionAnswerMessage } from "../../../thread/models/questionAnswers";
import { isCompactionSummaryWithoutError } from "../../../thread/models/records";
import { hasCompactionPart } from "../../timeline/rows";
import { HistoryPartialNotice } from "../base/HistoryPartialNotice";
import { countRowRender } from "../base/surroundings";
import { AnswerRow } from "./AnswerRow";
import { CompactionNoticeRow, CompactionProgressRow, CompactionRule } from "./CompactionRows";
import { compareMessageRowProps, type MessageRowProps } from "./messageRowProps";
import { PeerMessageRow } from "./PeerMessageRow";
import { CloudRetrievalRecord, QuestionReplyRecord } from "./RecordRow";
import { UserBubble } from "./UserBubble";

/** One message of the conversation: a prompt, an answer, or a mark between them. */
export const MessageRow = memo(
  function MessageRow(props: MessageRowProps) {
    const { surroundings, message, compactionPhase = "pending", compactionNotice, errors, turnFailed } = props;
    useLocale();
    countRowRender(surroundings.sessionID, message.id);
    if (message.role === "user") return <UserRow {...props} />;
    if (!isCompactionSummaryWithoutError(message)) return <AnswerRow {...props} />;
    const shared = { messageID: message.id, phase: compactionPhase, errors, mode: surroundings.mode };
    return compactionPhase === "working" ? (
      <CompactionProgressRow {...shared} turnFailed={turnFailed} />
    ) : (
      <CompactionNoticeRow {...shared} notice={compactionNotice} />
    );
  },
  (previous, next) => compareMessageRowProps(previous, next) === undefined,
);

function UserRow(props: MessageRowProps) {
  const { surroundings, rowID, message, parts, errors, continuation, compactionPhase, lostReplies = [] } = props;
  const { directory, sessionID, mode } = surroundings;
  const isCompaction = hasCompactionPart(parts);
  const letter = isCompaction ? undefined : parsePeerMessage(parts);
  const isSilent = continuation && !letter && !isCompaction;
  const classes = ["thread-message", "thread-message-user", isSilent && "thread-message-synthetic-continuation"];
  return (
    <article
      className={classes.filter(Boolean).join(" ")}
      inert={isSilent}
      aria-label={isCompaction || letter ? undefined : translate("message.yours")}
      data-testid="thread-message"
      data-message-id={rowID}
      data-source-message-ids={message.id}
    >
      <span hidden data-source-message-id={message.id} />
      {isCompaction && <CompactionRule phase={compactionPhase ?? "pending"} />}
      {letter && (
        <PeerMessageRow value={letter} directory={directory} messageID={message.id} timestamp={message.time.created} />
      )}
      {!isCompaction && !letter && !isSilent && (
        <>
          {/* NVDA has no key that leads from article to article, only from heading to heading. */}
          <h1 className="sr" aria-label={translate("message.yours")} />
          <UserContent {...props} />
        </>
      )}
      {(props.historyPartial || lostReplies.length > 0) && !isCompaction && (
        <HistoryPartialNotice directory={directory} sessionID={sessionID} messageIDs={[message.id, ...lostReplies]} />
      )}
      <TranscriptErrorList errors={errors} mode={mode} />
    </article>
  );
}

function UserContent({
  surroundings,
  message,
  parts,
  historyPartial,
  editableLast,
  copied,
  copyError,
}: MessageRowProps) {
  const { directory, sessionID, readOnly, actions } = surroundings;
  const reply = parseQuestionAnswerMessage(parts);
  const onCopy = actions.copyUserMessage;
  const record = { messageID: message.id, timestamp: message.time.created, copied, copyError, onCopy };
  if (reply) return <QuestionReplyRecord {...record} reply={reply} />;
  const taskID = cloudRetrievalTaskId(parts);
  if (taskID) return <CloudRetrievalRecord {...record} taskID={taskID} text={joinTextParts(parts)} />;
  return (
    <UserBubble
      directory={directory}
      sessionID={sessionID}
      message={message}
      parts={parts}
      readOnly={readOnly}
      editableLast={editableLast}
      historyPartial={historyPartial}
      copied={copied}
      copyError={copyError}
      actions={actions}
    />
  );
}
