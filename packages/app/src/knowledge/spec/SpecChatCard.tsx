import { ChevronRight, ScrollText } from "lucide-react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import "./SpecChatCard.css";
import type { SpecTranscriptCard } from "./transcriptCards";

const PHASE_KEYS: Readonly<Record<NonNullable<SpecTranscriptCard["phase"]>, MessageKey>> = {
  archived: "wb.spec.archived",
  "ready-to-archive": "wb.spec.checked",
  apply: "wb.spec.apply",
  propose: "wb.spec.propose",
};

export function specPhaseLabel(phase: SpecTranscriptCard["phase"]): string {
  return translate(phase ? PHASE_KEYS[phase] : "wb.spec.title");
}

export interface SpecChatCardProps extends Pick<SpecTranscriptCard, "slug" | "phase" | "tasks" | "errors"> {
  readonly failed: boolean;
  readonly onOpen: () => void;
}

/** A change that the agent worked on, below the answer. It opens the change in the panel. */
export function SpecChatCard({ slug, phase, tasks, errors = 0, failed, onOpen }: SpecChatCardProps) {
  useLocale();
  const facts = [
    failed ? translate("wb.incomplete") : specPhaseLabel(phase),
    tasks && tasks.total > 0 && translate("wb.spec.tasks", tasks),
    errors > 0 && translate("wb.spec.errors", { count: errors }),
  ];
  return (
    <button
      type="button"
      className="spec-card"
      data-testid="spec-card"
      aria-label={translate("wb.spec.open", { name: slug })}
      onClick={onOpen}
    >
      <ScrollText className="i" />
      <span className="spec-card-facts grow">
        <b className="cut" title={slug}>
          {slug}
        </b>
        <span className="muted">{facts.filter(Boolean).join(" · ")}</span>
      </span>
      <ChevronRight className="i i-s" />
    </button>
  );
}
