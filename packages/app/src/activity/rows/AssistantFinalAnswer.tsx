import type { ReactNode } from "react";

export interface AssistantFinalAnswerProps {
  readonly messageID: string;
  readonly streaming?: boolean | undefined;
  readonly children?: ReactNode;
}

/** The frame of a turn's answer. */
export function AssistantFinalAnswer({ messageID, streaming = false, children }: AssistantFinalAnswerProps) {
  return (
    <section
      className="assistant-result-disclosure assistant-final-answer"
      data-testid="assistant-result-disclosure"
      data-message-id={messageID}
      data-streaming={streaming}
      data-result-visibility="complete"
    >
      <div className="assistant-result-disclosure-body">
        <div className="assistant-result-disclosure-content">{children}</div>
      </div>
    </section>
  );
}
