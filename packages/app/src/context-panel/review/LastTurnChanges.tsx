import { useMemo } from "react";
import { translate } from "../../i18n/translate";
import { useRecords, useRuntimeSelector } from "../../runtime/provider/hooks";
import { summarizeFileDiffs } from "../../thread/models/fileChanges";
import { Empty } from "../../ui/Progress";
import { normalizeChangedFilePath } from "../../util/paths";
import { TurnFileDiffBody } from "../diff/DiffBody";
import { ChangedFileHeader } from "../files/ReviewFileHeader";
import { ReviewFeed } from "./ReviewFeed";
import { ReviewScopeToolbar } from "./ReviewScopeToolbar";
import { selectTurnDiffs, turnDiffsKey } from "./turnDiffs";
import type { UncommittedChangesViewProps } from "./UncommittedChanges";
import { useReviewFiles } from "./useReviewFiles";

export interface LastTurnChangesViewProps extends UncommittedChangesViewProps {
  readonly turnID?: string | undefined;
  readonly isFollowed?: boolean | undefined;
}

/** What one turn of the conversation has changed, from the conversation's own records. */
export function LastTurnChangesView(props: LastTurnChangesViewProps) {
  const { directory, sessionID, turnID, isFollowed, onWorkspacePreview, fileBrowserVisible } = props;
  const { requestedPath, requestRevision } = props;
  const choice = useMemo(
    () => ({ directory, sessionID, turnID, isFollowed }),
    [directory, sessionID, turnID, isFollowed],
  );
  const key = useRuntimeSelector((state) => turnDiffsKey(state.instances[directory], choice), [directory, choice]);
  const branch = useRuntimeSelector((state) => state.instances[directory]?.vcs?.branch, [directory]);
  const { files, diffs } = useRecords(
    key,
    ({ instances }) => {
      const selected = selectTurnDiffs(instances[directory], choice);
      return {
        files: summarizeFileDiffs(selected, directory).files,
        diffs: new Map(selected.map((diff) => [normalizeChangedFilePath(diff.file, directory), diff])),
      };
    },
    [directory, choice],
  );
  const review = useReviewFiles({ files, requestedPath, requestRevision, owner: sessionID ?? "" });

  return (
    <>
      <ReviewScopeToolbar
        scope="lastTurn"
        files={files}
        branch={branch}
        showUncommitted={props.showUncommitted}
        showLatestTurn={props.showLatestTurn}
      />
      {files.length === 0 ? (
        <Empty title={translate("diff.empty")} />
      ) : (
        <ReviewFeed
          directory={directory}
          sessionID={sessionID}
          files={files}
          review={review}
          fileBrowserVisible={fileBrowserVisible}
          headerOf={(file, active) => (
            <ChangedFileHeader file={file} active={active} onWorkspacePreview={onWorkspacePreview} />
          )}
          changesOf={(file) => <TurnFileDiffBody file={file} fileDiff={diffs.get(file.path)} />}
        />
      )}
    </>
  );
}
