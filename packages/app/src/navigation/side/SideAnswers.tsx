import { RotateCcw } from "lucide-react";
import { useLayoutEffect, useRef } from "react";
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
  const list = useRef<HTMLDivElement>(null);
  const shown = useRef<{ latest?: string | undefined; scrollTop: number }>({ scrollTop: 0 });
  const latest = pending ?? entries.at(-1)?.id;
  // A question comes into view, and so does its answer, unless the user has scrolled meanwhile.
  useLayoutEffect(() => {
    const element = list.current;
    if (!visible || !element || latest === shown.current.latest) return;
    const isUnmoved = element.scrollTop === shown.current.scrollTop;
    if (pending !== undefined || isUnmoved) element.lastElementChild?.scrollIntoView({ block: "start" });
    shown.current = { latest, scrollTop: element.scrollTop };
  }, [visible, latest, pending]);
  return (
    <div ref={list} className="btw-history">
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
