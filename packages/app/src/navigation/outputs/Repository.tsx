import { GitBranch } from "lucide-react";
import { translate } from "../../i18n/translate";
import { ComposerEnvironmentMenu } from "../../runtime/worktrees/ComposerEnvironmentMenu";
import { listChildGitRepositories } from "../../runtime/worktrees/childRepositories";
import { requestOpenDiff } from "../../state/paneRequests";
import type { WorkspaceChangeSummary } from "../../thread/changes/useWorkspaceChangeSummary";
import { ChangeCounts } from "../../ui/ChangeCounts";
import { SummarySection } from "./SummarySection";

export interface RepositoryProps {
  readonly sessionID: string;
  /** Nothing outside of git. */
  readonly changes: WorkspaceChangeSummary | null;
}

/** Where the window works, and what isn't committed there. */
export function Repository({ sessionID, changes }: RepositoryProps) {
  return (
    <SummarySection name="repository" title={translate("conversation.output.workspace")}>
      <ComposerEnvironmentMenu sessionID={sessionID} listRepositories={listChildGitRepositories} />
      {changes && <GitStateRow changes={changes} />}
    </SummarySection>
  );
}

function GitStateRow({ changes }: { readonly changes: WorkspaceChangeSummary }) {
  const { workspace, branch, changeCount, additions, deletions, countsUnavailable } = changes;
  const isUncounted = countsUnavailable === true && additions + deletions === 0;
  const location = branch ? `${workspace} / ${branch}` : workspace;
  const status =
    changeCount > 0
      ? translate("conversation.output.dirty", { n: changeCount })
      : translate("conversation.output.clean");
  const words = isUncounted
    ? translate("conversation.output.gitUncounted", { location, status })
    : translate("conversation.output.git", { location, status, additions, deletions });
  return (
    <button
      type="button"
      className="output-row"
      data-testid="output-git-state"
      data-tip={words}
      onClick={() => requestOpenDiff({ scope: "uncommitted" })}
    >
      <GitBranch className="i" aria-hidden="true" />
      <span className="grow">
        <span className="cut">{location}</span>
        <span className="output-facts">{status}</span>
      </span>
      <ChangeCounts additions={additions} deletions={deletions} unavailable={isUncounted} />
    </button>
  );
}
