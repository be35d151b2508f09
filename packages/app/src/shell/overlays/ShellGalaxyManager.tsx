import { useMemo } from "react";
import { useProjectGroups } from "../../state/projectGroupStore";
import { projectName } from "../../state/workspaces";
import { GalaxyManager } from "../lazyViews";
import type { ShellContext } from "../navigation/shellContext";

export interface ShellGalaxyManagerProps {
  readonly context: ShellContext;
  readonly directory: string;
  readonly onClose: () => void;
}

/** The groups of projects, opened for one of them. */
export function ShellGalaxyManager({ context, directory, onClose }: ShellGalaxyManagerProps) {
  const { galaxy, error, createGroup, renameGroup, dissolveGroup, assignProject } = useProjectGroups();
  const projects = useMemo(() => context.readWorkspaces().map((id) => ({ id, label: projectName(id) })), [context]);
  return (
    <GalaxyManager
      projects={projects}
      galaxy={galaxy}
      error={error}
      initialProjectId={directory}
      onCreateGroup={createGroup}
      onRenameGroup={renameGroup}
      onDissolveGroup={dissolveGroup}
      onAssignProject={assignProject}
      onClose={onClose}
    />
  );
}
