import { RotateCcw } from "lucide-react";
import { translate } from "../../i18n/translate";
import { Markdown } from "../../markdown/Markdown";
import { Button } from "../../ui/Button";
import { BrandMark } from "../../ui/brand/BrandMark";
import { CopyButton } from "../../ui/CopyButton";
import type { SideQuestions } from "./sideQuestions";

export interface SideAnswersProps {
  readonly questions: SideQuestions;
  readonly directory: string;
  readonly visible: boolean;
  readonly onAskAgain: (question: string) => void;
}

/** What was asked so far, and what is being answered. */
export function SideAnswers({ questions, directory, visible, onAskAgain }: SideAnswersProps) {
  const { entries, work, pending } = questions;
  return (
    <div className="btw-history">
      {entries.length === 0 && pending === undefined && work !== "loading" && (
        <p className="muted">{translate("btw.empty")}</p>
      )}
      {entries.map(({ id, question, answer }) => (
        <article key={id}>
          <p className="btw-question" dir="auto">
            {question}
          </p>
          <Markdown text={answer} workspaceDirectory={directory} />
          <div className="btw-actions">
            <CopyButton
              text={answer}
              label={translate("btw.copy")}
              copiedLabel={translate("btw.copied")}
              failedLabel={translate("btw.copyFailed")}
            />
            <Button
              icon
              size="s"
              tone="quiet"
              aria-label={translate("btw.retry")}
              tip={translate("btw.retry")}
              disabled={work === "asking"}
              onClick={() => onAskAgain(question)}
            >
              <RotateCcw className="i i-s" />
            </Button>
          </div>
        </article>
      ))}
      {pending !== undefined && (
        <article>
          <p className="btw-question" dir="auto">
            {pending}
          </p>
          <p className="btw-pending muted">
            <BrandMark size={16} busy paused={!visible} />
            {translate("btw.asking")}
          </p>
        </article>
      )}
    </div>
  );
}
