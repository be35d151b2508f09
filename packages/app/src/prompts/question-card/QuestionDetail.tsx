import { type CSSProperties, useLayoutEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { Markdown } from "../../markdown/Markdown";
import { Button } from "../../ui/Button";
import "./QuestionCard.css";

const PREVIEW_HEIGHT_PX = 160;

export interface QuestionDetailProps {
  readonly detail?: string | undefined;
  readonly directory: string;
}

/** The explanation that comes with a question, cut to a preview that opens. */
export function QuestionDetail({ detail, directory }: QuestionDetailProps) {
  if (!detail?.trim()) return null;
  // The key makes another text start closed and at its top.
  return <DetailViewport key={detail} detail={detail} directory={directory} />;
}

function DetailViewport({ detail, directory }: { readonly detail: string; readonly directory: string }) {
  const viewport = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const [overflows, setOverflows] = useState(false);
  const [isOpened, setIsOpened] = useState(false);
  useLayoutEffect(() => {
    const element = content.current;
    if (!element) return;
    const measure = () => setOverflows(element.offsetHeight > PREVIEW_HEIGHT_PX + 1);
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, []);
  const open = isOpened && overflows;
  const maxHeight = open ? `max(${PREVIEW_HEIGHT_PX}px, min(360px, 40vh))` : `${PREVIEW_HEIGHT_PX}px`;
  const style: CSSProperties = { maxHeight };
  return (
    <section className="question-detail" data-testid="question-detail" aria-label={translate("question.detail")}>
      <div
        ref={viewport}
        className="question-detail-viewport"
        style={style}
        tabIndex={overflows ? 0 : undefined}
        data-cut={overflows && !open ? "true" : undefined}
      >
        <div ref={content}>
          <Markdown text={detail} workspaceDirectory={directory} />
        </div>
      </div>
      {overflows && (
        <Button
          size="s"
          tone="quiet"
          aria-expanded={open}
          onClick={() => {
            setIsOpened(!open);
            if (viewport.current) viewport.current.scrollTop = 0;
          }}
        >
          {translate(open ? "question.hideDetail" : "question.showDetail")}
        </Button>
      )}
    </section>
  );
}
