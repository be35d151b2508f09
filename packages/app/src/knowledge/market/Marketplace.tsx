import { Blocks, Bot, Plug } from "lucide-react";
import { useId, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { AgentsPanel } from "./AgentsPanel";
import { MarketKnowledgePanel } from "./MarketKnowledgePanel";
import "./Marketplace.css";
import { McpPanel } from "./McpPanel";
import { SkillsPanel } from "./SkillsPanel";

export type MarketTab = "skills" | "mcp" | "agents";

export interface MarketplaceProps {
  /** Shown first. */
  readonly tab: MarketTab;
  readonly onClose: () => void;
  /** Puts a text into the draft of the present conversation. */
  readonly onAskKnowledge?: ((prompt: string) => void) | undefined;
  /** Chooses the knowledge project of the workspace. */
  readonly onUseKnowledge?: (() => void) | undefined;
  readonly initialKnowledgeOpen?: boolean;
}

const TABS = [
  { id: "skills", label: "market.skills", Icon: Blocks },
  { id: "mcp", label: "market.mcp", Icon: Plug },
  { id: "agents", label: "market.agents", Icon: Bot },
] as const;

/** What the engine can use in this workspace: skills, connectors, agents and the knowledge service. */
export function Marketplace(props: MarketplaceProps) {
  const { onClose, onAskKnowledge, onUseKnowledge, initialKnowledgeOpen = false } = props;
  useLocale();
  const id = useId();
  const firstRef = useRef<HTMLButtonElement>(null);
  const [first] = useState(props.tab);
  const [tab, setTab] = useState(first);
  const [isKnowledgeOpen, setKnowledgeOpen] = useState(initialKnowledgeOpen);
  return (
    <Dialog
      title={translate("market.online")}
      closeLabel={translate("market.close")}
      className="market"
      data-testid="marketplace"
      width={760}
      initialFocusRef={firstRef}
      onClose={onClose}
    >
      <div className="market-tabs">
        {TABS.map(({ id: each, label, Icon }) => (
          <Button
            key={each}
            ref={each === first ? firstRef : undefined}
            tone="quiet"
            pressed={each === tab}
            aria-controls={id}
            onClick={() => setTab(each)}
          >
            <Icon className="i" />
            {translate(label)}
          </Button>
        ))}
      </div>
      <div id={id} className="market-panel">
        {tab === "mcp" && <McpPanel />}
        {tab === "agents" && <AgentsPanel />}
        {tab === "skills" &&
          (isKnowledgeOpen ? (
            <>
              <Button tone="quiet" size="s" className="market-back" onClick={() => setKnowledgeOpen(false)}>
                {translate("ws.market.back")}
              </Button>
              <MarketKnowledgePanel onAsk={onAskKnowledge} onUse={onUseKnowledge} />
            </>
          ) : (
            <SkillsPanel onUseKnowledge={onUseKnowledge} onManageKnowledge={() => setKnowledgeOpen(true)} />
          ))}
      </div>
    </Dialog>
  );
}
