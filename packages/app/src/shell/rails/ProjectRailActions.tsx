import { Plus } from "lucide-react";
import { memo } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { projectName } from "../../state/workspaces";

export interface ProjectRailActionsProps {
  readonly directory: string;
  readonly onCreateSession: () => void;
  readonly creatingSession: boolean;
  readonly showCreateSession: boolean;
}

/** Takes over the sidebar's button for a new conversation while the sidebar is closed. */
export const ProjectRailActions = memo(function ProjectRailActions(props: ProjectRailActionsProps) {
  useLocale();
  if (!props.showCreateSession) return null;
  const label = translate("session.newInWorkspace", { name: projectName(props.directory) });
  return (
    <button
      type="button"
      className="rail-btn"
      data-testid="session-new"
      aria-label={label}
      data-rail-tooltip={label}
      aria-busy={props.creatingSession}
      disabled={props.creatingSession}
      onClick={props.onCreateSession}
    >
      <Plus className="i i-l" />
    </button>
  );
});
