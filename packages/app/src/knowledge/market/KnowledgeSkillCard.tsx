import { Waypoints } from "lucide-react";
import { translate, translatePhrase } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { sendPageEvent } from "../../util/pageEvents";
import { OpenKnowledgeServiceButton } from "../credentials/OpenKnowledgeServiceButton";
import { knowledgeAccountStatusText } from "../link/accountStatus";
import { useKnowledgeAccount } from "../link/useKnowledgeAccount";

export interface KnowledgeSkillCardProps {
  readonly onUse?: (() => void) | undefined;
  /** Opens the knowledge panel. */
  readonly onManage: () => void;
}

/** The knowledge service among the skills. */
export function KnowledgeSkillCard({ onUse, onManage }: KnowledgeSkillCardProps) {
  const { summary, error } = useKnowledgeAccount();
  const profile = summary?.profile;
  const status = error ? translatePhrase(error) : knowledgeAccountStatusText(summary);
  return (
    <Card
      className="knowledge-card"
      data-testid="knowledge-skill-card"
      icon={<Waypoints className="i" />}
      title={translate("ws.knowledge.title")}
      note={translate("ws.knowledge.builtin")}
    >
      <p>{translate("ws.knowledge.hint")}</p>
      <p role="status" className="muted">
        {profile?.actor.username ? `${profile.actor.username} · ${status}` : status}
      </p>
      <div className="market-actions">
        <Button size="s" onClick={onManage}>
          {translate("ws.knowledge.browse")}
        </Button>
        <Button size="s" disabled={!onUse || !summary || summary.configuration === "none"} onClick={onUse}>
          {translate("ws.knowledge.chooseDefault")}
        </Button>
        <Button size="s" onClick={() => sendPageEvent("ostrel:open-knowledge-settings")}>
          {translate("ws.knowledge.token")}
        </Button>
        {profile && <OpenKnowledgeServiceButton endpoint={profile.endpoint} />}
      </div>
    </Card>
  );
}
