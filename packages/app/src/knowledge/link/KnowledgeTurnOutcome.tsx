import { Waypoints } from "lucide-react";
import { inLanguage, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { readKnowledgeProjectName } from "../../state/knowledgeProjectNames";
import "./KnowledgeTurnOutcome.css";
import type { KnowledgePublishOutcome } from "./publishOutcome";

/** Stands beside an answer's actions: to which project the turn's knowledge went. */
export function KnowledgeTurnOutcome({ result }: { readonly result: KnowledgePublishOutcome }) {
  useLocale();
  const { status, projectId, endpoint, actorId: actorID, revision, changeId, paths } = result;
  const facts = [
    translate("wb.spec.knowledge"),
    translate(status === "verified" ? "wb.evidence.verified" : "wb.evidence.stale"),
    readKnowledgeProjectName({ endpoint, actorID, projectId }, ""),
  ];
  const tip = [
    ...paths,
    revision && inLanguage("revision：", "Revision: ") + revision,
    changeId && inLanguage("Change ID：", "Change ID: ") + changeId,
  ].filter(Boolean);
  return (
    <span
      className="knowledge-outcome muted"
      data-testid="knowledge-outcome"
      data-status={status}
      data-tip={tip.join("\n")}
    >
      <Waypoints className="i i-s" />
      {facts.filter(Boolean).join(" · ")}
    </span>
  );
}
