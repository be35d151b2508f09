import { type ReactNode, useEffect, useReducer, useRef } from "react";
import { inLanguage } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useMessageRevisions } from "../../runtime/provider/hooks";
import { joinTextParts } from "../../thread/models/displayItems";
import { ChunkedPlainText } from "../../ui/ChunkedPlainText";
import { FeatureErrorBoundary } from "../../ui/FeatureErrorBoundary";
import type { RowSurroundings } from "../rows/base/surroundings";
import type { TranscriptRow } from "../timeline/rows";

interface RowBoundaryProps {
  readonly row: TranscriptRow;
  readonly surroundings: RowSurroundings;
}

/** A row that can't be drawn shows its words in its place. It tries again when they have changed. */
export function RowBoundary({ children, ...props }: RowBoundaryProps & { readonly children: ReactNode }) {
  const [attempt, tryAgain] = useReducer((count: number) => count + 1, 0);
  return (
    <FeatureErrorBoundary
      name="conversation row"
      resetKey={attempt}
      fallback={<UndrawnRow {...props} onChange={tryAgain} />}
    >
      {children}
    </FeatureErrorBoundary>
  );
}

function UndrawnRow({ row, surroundings, onChange }: RowBoundaryProps & { readonly onChange: () => void }) {
  const { directory, sessionID } = surroundings;
  const { id, sourceMessageIDs } = row;
  useLocale();
  const revision = useMessageRevisions(directory, sessionID, sourceMessageIDs).join("\n");
  const messages = row.kind === "message" ? [row.message] : row.messages;
  // Not while the message is being written: each new word would only fail again.
  const isGrowing = messages.some(({ role, time }) => role === "assistant" && time.completed === undefined);
  const seen = useRef(revision);
  useEffect(() => {
    if (isGrowing || revision === seen.current) return;
    seen.current = revision;
    onChange();
  }, [isGrowing, revision, onChange]);
  const text = joinTextParts(row.kind === "message" ? row.parts : row.nodes.map(({ part }) => part));
  return (
    <article
      className="thread-message"
      data-testid="thread-message"
      data-message-id={id}
      data-presentation-row-id={id}
      data-source-message-ids={sourceMessageIDs.join(" ")}
    >
      <div className="prose prose-plain">
        {text.trim() === "" ? (
          inLanguage("这部分内容暂时无法显示", "This part can’t be shown right now")
        ) : (
          <ChunkedPlainText text={text} />
        )}
      </div>
    </article>
  );
}
