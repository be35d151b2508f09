import { ArrowLeft, Orbit, Plus } from "lucide-react";
import type { ReactNode } from "react";
import { translate } from "../../../i18n/translate";
import { Button } from "../../../ui/Button";
import type { GalaxyCluster } from "../engine/model";

interface GalaxyHeadingProps {
  readonly projectCount: number;
  readonly isFocused: boolean;
  /** The cluster that is shown alone, as long as it exists. */
  readonly focused: GalaxyCluster | undefined;
  readonly onReturn: () => void;
  readonly onAddWorkspace: () => void;
  readonly children?: ReactNode;
}

/** What is shown, the way back from a single cluster, and the way to another project. */
export function GalaxyHeading(props: GalaxyHeadingProps) {
  const { projectCount, isFocused, focused } = props;
  const eyebrow = `${translate("home.galaxy.eyebrow")}: ${projectCount}`;
  return (
    <header className="galaxy-heading">
      {isFocused ? (
        <Button
          data-testid="galaxy-overview"
          data-home-scene-role="interactive"
          data-home-scene-surface="label"
          onClick={props.onReturn}
          // When a cluster has just been opened, this button has the focus: Escape leads back from here too.
          onKeyDown={(event) => {
            if (event.key !== "Escape" || event.defaultPrevented) return;
            event.preventDefault();
            props.onReturn();
          }}
        >
          <ArrowLeft className="i" />
          {translate("home.galaxy.overview")}
        </Button>
      ) : (
        <span
          className="eyebrow"
          role="img"
          aria-label={eyebrow}
          title={eyebrow}
          data-home-scene-role="secondary"
          data-home-scene-surface="label"
        >
          <Orbit className="i" />
          {translate("home.galaxy.eyebrow")}
          <span className="num">{String(projectCount).padStart(2, "0")}</span>
        </span>
      )}
      {focused && (
        <span className="galaxy-focus-name" data-home-scene-role="secondary" data-home-scene-surface="label">
          <strong className="cut">{focused.label}</strong>
          <small data-testid="galaxy-classification">
            {translate(focused.manual ? "home.galaxy.manualGroup" : "home.galaxy.directoryGroup")} ·{" "}
            {translate("home.galaxy.membersCount", { n: focused.projectIds.length })}
          </small>
        </span>
      )}
      {props.children}
      {projectCount > 0 && (
        <Button
          data-testid="galaxy-add-project"
          data-home-scene-role="interactive"
          data-home-scene-surface="control"
          onClick={props.onAddWorkspace}
        >
          <Plus className="i" />
          {translate("home.addProject")}
        </Button>
      )}
    </header>
  );
}
