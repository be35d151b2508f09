import { memo } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Markdown } from "../../markdown/Markdown";
import type { ProcessTextItem, ProcessToolItem, TranscriptDigest } from "../../thread/models/tasks/transcriptDigest";
import { CopyButton } from "../../ui/CopyButton";
import { type ActivityStatus, isLiveActivityStatus } from "../model/status";
import { toolIcon } from "../output/icons";
import { ActivityContentRow, ActivityListRow, ActivityPayload } from "../rows/ActivityRows";
import { AssistantFinalAnswer } from "../rows/AssistantFinalAnswer";
import { ContinuousTurnActivity } from "../rows/ContinuousTurnActivity";
import { classNames } from "../rows/RowParts";
import { isSettledSubagentStatus, pendingResultText, subagentStatusLabel } from "./identity";
import "./Subagents.css";

export interface SubagentTranscriptPresentationProps {
  readonly presentation: TranscriptDigest;
  readonly status: ActivityStatus;
  readonly directory: string;
}

/** What a subagent has done, and its answer. */
export function SubagentTranscriptPresentation(props: SubagentTranscriptPresentationProps) {
  const { presentation, status, directory } = props;
  const { processItems, answer } = presentation;
  const isActive = !isSettledSubagentStatus(status);
  if (processItems.length === 0 && !answer) return <p className="muted">{translate("subagent.empty")}</p>;
  const activeTool = processItems.findLast((item) => item.kind === "tool" && isLiveActivityStatus(item.status));
  return (
    <div className="subagent-transcript" data-testid="subagent-transcript-presentation">
      {processItems.length > 0 && (
        <ContinuousTurnActivity
          status={status}
          completed={!isActive}
          liveStatus={subagentStatusLabel(status)}
          activeToolLabel={activeTool?.kind === "tool" ? activeTool.title : undefined}
        >
          {processItems.map((item, index) =>
            item.kind === "text" ? (
              <SubagentNarrationRow key={item.id} item={item} active={isActive && index === processItems.length - 1} />
            ) : (
              <SubagentToolRow key={item.id} item={item} />
            ),
          )}
        </ContinuousTurnActivity>
      )}
      {answer && <SubagentFinalAnswer answer={answer} directory={directory} />}
    </div>
  );
}

function SubagentNarrationRow({ item, active }: { readonly item: ProcessTextItem; readonly active: boolean }) {
  return (
    <ActivityContentRow status={active ? "running" : "completed"} headerMode="delegated" testId="subagent-child-text">
      <div data-testid="msg-assistant" data-part-type="text">
        <Markdown text={item.text} streaming={active} streamingKey={item.id} />
      </div>
    </ActivityContentRow>
  );
}

const SubagentToolRow = memo(function SubagentToolRow({ item }: { readonly item: ProcessToolItem }) {
  const { tool, title, status, inputText, resultKind, resultText } = item;
  useLocale();
  const isWaiting = status === "waiting-approval";
  const result = resultKind === "pending" ? pendingResultText(status) : resultText || translate("subagent.noOutput");
  return (
    <ActivityListRow
      status={status}
      title={title}
      subtitle={tool}
      statusSlot={subagentStatusLabel(status)}
      leadingIcon={toolIcon(tool)}
      testId="subagent-tool-row"
      toggleTestId="subagent-tool-toggle"
      data-tool-status={status}
      aria-label={`${title} ${tool}`}
      autoOpenPolicy="critical-only"
      titleLive={isLiveActivityStatus(status)}
    >
      <ActivityPayload error={resultKind === "error"}>
        <section data-testid="subagent-tool-input">
          <h4>{translate("subagent.toolInput")}</h4>
          <pre>{inputText}</pre>
        </section>
        <section data-testid="subagent-tool-result" aria-label={isWaiting ? subagentStatusLabel(status) : undefined}>
          <h4>{translate("subagent.toolResult")}</h4>
          <pre>{result}</pre>
        </section>
      </ActivityPayload>
    </ActivityListRow>
  );
});

export interface SubagentFinalAnswerProps {
  readonly answer: NonNullable<TranscriptDigest["answer"]>;
  readonly directory: string;
  readonly error?: boolean | undefined;
}

export function SubagentFinalAnswer({ answer, directory, error = false }: SubagentFinalAnswerProps) {
  useLocale();
  const { messageID, text, truncated } = answer;
  return (
    <section
      className={classNames("subagent-final-answer", error && "is-error")}
      data-testid="subagent-final-answer"
      data-answer-truncated={truncated}
    >
      <header>
        <h4>{translate("subagent.finalAnswer")}</h4>
        <CopyButton
          text={text}
          label={translate("thread.copy")}
          copiedLabel={translate("thread.copied")}
          failedLabel={translate("thread.copyFailed")}
          data-testid="subagent-final-answer-copy"
        />
      </header>
      <AssistantFinalAnswer messageID={messageID}>
        <div data-testid="msg-assistant" data-part-type="text">
          <Markdown text={text} streamingKey={messageID} workspaceDirectory={directory} />
        </div>
      </AssistantFinalAnswer>
    </section>
  );
}
