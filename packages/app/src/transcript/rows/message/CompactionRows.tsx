import { translate } from "../../../i18n/translate";
import type { PlacedError } from "../../../session/turns/placement";
import { TranscriptErrorList } from "../../../thread/errors/TranscriptErrorList";
import {
  type CompactionNotice,
  type CompactionPhase,
  compactionNoticeText,
  compactionPhaseLabel,
} from "../../../thread/models/compaction";
import { BrandMark } from "../../../ui/brand/BrandMark";
import { BRAND_RING_ELLIPSE } from "../../../ui/brand/ringGeometry";
import "./CompactionRows.css";

interface CompactionRowProps {
  readonly messageID: string;
  readonly phase: CompactionPhase;
  readonly errors: readonly PlacedError[];
  readonly mode: "code" | "doc";
}

/** The engine sums the conversation up at this moment. */
export function CompactionProgressRow({
  messageID,
  phase,
  errors,
  mode,
  turnFailed,
}: CompactionRowProps & { readonly turnFailed: boolean }) {
  return (
    <article
      className="thread-message"
      data-testid="thread-message"
      data-message-id={messageID}
      data-source-message-ids={messageID}
    >
      <CompactionRule phase={phase} />
      {!turnFailed && (
        <p className="compaction-progress" role="status" data-testid="compaction-progress">
          <BrandMark size={14} busy />
          <span data-conversation-find-text="compaction">{translate("compaction.working")}</span>
        </p>
      )}
      <TranscriptErrorList errors={errors} mode={mode} />
    </article>
  );
}

/** One line where the conversation was summed up. */
export function CompactionNoticeRow({
  messageID,
  phase,
  errors,
  mode,
  notice,
}: CompactionRowProps & { readonly notice: CompactionNotice | undefined }) {
  const text =
    phase === "ready"
      ? compactionNoticeText(notice ?? { auto: false, noticeKey: "compaction.manualNotice" })
      : compactionPhaseLabel(phase);
  return (
    <article
      className="thread-message compaction-notice-row"
      data-testid="thread-message"
      data-message-id={messageID}
      data-source-message-ids={messageID}
    >
      <div className="compaction-notice" role="status" data-testid="compaction-notice">
        <span data-testid="msg-assistant" data-message-id={messageID}>
          {text}
        </span>
      </div>
      <TranscriptErrorList errors={errors} mode={mode} />
    </article>
  );
}

/** Separates what the agent remembers as a summary from what follows. */
export function CompactionRule({ phase = "pending" }: { readonly phase?: CompactionPhase }) {
  const label = compactionPhaseLabel(phase);
  return (
    <div className="compaction-rule" role="separator" data-testid="compaction-rule" aria-label={label}>
      <CompactionRuleGlyph />
      <span className="cr-label" data-conversation-find-text="compaction">
        {label}
      </span>
    </div>
  );
}

/** The ring of the brand mark, as a line. */
function CompactionRuleGlyph() {
  const { cx, cy, rx, ry, tilt } = BRAND_RING_ELLIPSE;
  return (
    <svg className="cr-glyph" viewBox="0 0 100 100" width="14" height="14" fill="none" aria-hidden="true">
      <ellipse
        cx={cx}
        cy={cy}
        rx={rx}
        ry={ry}
        transform={`rotate(${tilt} ${cx} ${cy})`}
        stroke="currentColor"
        strokeWidth="1.2"
        vectorEffect="non-scaling-stroke"
      />
    </svg>
  );
}
