import type { TurnFileDiff } from "@ostrel/protocol/engine";
import { useMemo } from "react";
import { translate } from "../../i18n/translate";
import { useRecords, useRuntimeSelector } from "../../runtime/provider/hooks";
import { type FileChangeEntry, summarizeFileDiffs } from "../../thread/models/fileChanges";
import { Empty } from "../../ui/Progress";
import { normalizeChangedFilePath, pathBaseName } from "../../util/paths";
import { TurnFileDiffBody } from "../diff/DiffBody";
import { DeferredDiffSection, VirtualDiffFeed } from "../diff/DiffFeed";
import { ChangedFileHeader } from "../files/ReviewFileHeader";
import { ReviewWorkspace } from "../files/ReviewWorkspace";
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
        <ReviewWorkspace
          files={review.filtered}
          rootFiles={files}
          workspaceName={pathBaseName(directory)}
          workspaceDirectory={directory}
          sessionID={sessionID}
          activePath={review.activePath}
          query={review.query}
          onQueryChange={review.setQuery}
          onSelect={review.selectPath}
          fileBrowserVisible={fileBrowserVisible}
        >
          {review.filtered.length === 0 ? (
            <Empty title={translate("wb.review.noMatches")} />
          ) : (
            <VirtualDiffFeed>
              {review.filtered.map((file) => (
                <TurnChangeSection
                  key={file.path}
                  path={file.path}
                  file={file}
                  fileDiff={diffs.get(file.path)}
                  active={file.path === review.activePath}
                  sectionRef={review.sectionRef}
                  onWorkspacePreview={onWorkspacePreview}
                />
              ))}
            </VirtualDiffFeed>
          )}
        </ReviewWorkspace>
      )}
    </>
  );
}

interface TurnChangeSectionProps {
  readonly path: string;
  readonly file: FileChangeEntry;
  readonly fileDiff: TurnFileDiff | undefined;
  readonly active: boolean;
  readonly sectionRef: (path: string, element: HTMLElement | null) => void;
  readonly onWorkspacePreview: (path: string) => void;
}

function TurnChangeSection(props: TurnChangeSectionProps) {
  const { path, file, fileDiff, active, sectionRef, onWorkspacePreview } = props;
  return (
    <DeferredDiffSection
      path={path}
      change={file}
      active={active}
      sectionRef={sectionRef}
      header={<ChangedFileHeader file={file} active={active} onWorkspacePreview={onWorkspacePreview} />}
    >
      <TurnFileDiffBody file={file} fileDiff={fileDiff} />
    </DeferredDiffSection>
  );
}
