import { ArrowLeft, ArrowRight, Waypoints, X } from "lucide-react";
import { translate } from "../../../i18n/translate";
import { Button } from "../../../ui/Button";
import "./Inspector.css";
import type { GalaxyConcept, GalaxyProject } from "./projects";

export interface KnowledgePanelProps {
  readonly projects: ReadonlyMap<string, GalaxyProject>;
  readonly concepts: readonly GalaxyConcept[];
  readonly selectedKey: string | undefined;
  /** Shows only what this project shares. */
  readonly filter: string | undefined;
  readonly onSelect: (key: string | undefined) => void;
  readonly onClearFilter: () => void;
  readonly onOpenProject: (id: string) => void;
  readonly onClose: () => void;
}

/** What the memories of several projects have in common. */
export function KnowledgePanel(props: KnowledgePanelProps) {
  const { projects, concepts, filter, selectedKey } = props;
  const ownersOf = ({ projectIds }: GalaxyConcept) => [...new Set(projectIds)].flatMap((id) => projects.get(id) ?? []);
  const listed = concepts.filter(
    (concept) => ownersOf(concept).length > 0 && (filter === undefined || concept.projectIds.includes(filter)),
  );
  const filterProject = filter === undefined ? undefined : projects.get(filter);
  return (
    <aside
      className="galaxy-knowledge"
      data-testid="graph-knowledge"
      aria-label={translate("home.galaxy.knowledge")}
      onKeyDown={(event) => {
        if (event.key !== "Escape" || event.nativeEvent.isComposing) return;
        event.preventDefault();
        event.stopPropagation();
        props.onClose();
      }}
    >
      <header>
        {filterProject ? (
          <Button
            icon
            size="s"
            tone="quiet"
            className="galaxy-tool"
            aria-label={translate("home.galaxy.allConcepts")}
            tip={translate("home.galaxy.allConcepts")}
            onClick={props.onClearFilter}
          >
            <ArrowLeft className="i" />
          </Button>
        ) : (
          <Waypoints className="i" />
        )}
        <strong className="grow cut">{filterProject?.label ?? translate("home.galaxy.knowledge")}</strong>
        <Button
          icon
          size="s"
          tone="quiet"
          className="galaxy-tool"
          data-testid="galaxy-knowledge-close"
          aria-label={translate("home.galaxy.closeKnowledge")}
          onClick={props.onClose}
        >
          <X className="i" />
        </Button>
      </header>
      <p className="muted">{translate("home.galaxy.knowledgeHint")}</p>
      <div className="galaxy-knowledge-list">
        {listed.length === 0 && <p className="galaxy-knowledge-empty">{translate("home.galaxy.noKnowledge")}</p>}
        {listed.map((concept) => (
          <ConceptItem
            key={concept.key}
            concept={concept}
            owners={ownersOf(concept)}
            isOpen={concept.key === selectedKey}
            onSelect={props.onSelect}
            onOpenProject={props.onOpenProject}
          />
        ))}
      </div>
    </aside>
  );
}

interface ConceptItemProps extends Pick<KnowledgePanelProps, "onSelect" | "onOpenProject"> {
  readonly concept: GalaxyConcept;
  readonly owners: readonly GalaxyProject[];
  readonly isOpen: boolean;
}

function ConceptItem({ concept, owners, isOpen, onSelect, onOpenProject }: ConceptItemProps) {
  return (
    <div className="galaxy-knowledge-item" data-open={isOpen || undefined}>
      <button
        type="button"
        data-testid="graph-concept-select"
        aria-expanded={isOpen}
        onClick={() => onSelect(isOpen ? undefined : concept.key)}
      >
        <strong>{concept.label}</strong>
        <small>{translate("home.galaxy.owners", { n: owners.length })}</small>
      </button>
      {isOpen && (
        <div className="galaxy-knowledge-owners">
          {owners.map(({ id, label }) => {
            const owner = concept.owners.find(({ projectId }) => projectId === id);
            const percent = Math.round(100 * (owner?.confidence ?? concept.confidence));
            return (
              <div key={id}>
                <button type="button" data-testid="graph-concept-owner" onClick={() => onOpenProject(id)}>
                  <span className="grow">{label}</span>
                  <ArrowRight className="i i-s" />
                </button>
                {owner?.content && <p>{owner.content}</p>}
                <small>{translate("home.galaxy.confidence", { n: percent })}</small>
              </div>
            );
          })}
        </div>
      )}
    </div>
  );
}
