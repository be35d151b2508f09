import type { ReactNode } from "react";
import { translate } from "../../i18n/translate";
import type { FileChangeEntry } from "../../thread/models/fileChanges";
import { Empty } from "../../ui/Progress";
import { pathBaseName } from "../../util/paths";
import { DeferredDiffSection, type DeferredDiffSectionProps, VirtualDiffFeed } from "../diff/DiffFeed";
import { ReviewWorkspace, type ReviewWorkspaceProps } from "../files/ReviewWorkspace";
import type { ReviewFiles } from "./useReviewFiles";

export interface ReviewFeedProps
  extends Pick<
      ReviewWorkspaceProps,
      "checked" | "composerDirectory" | "fileBrowserVisible" | "onToggleChecked" | "sessionID"
    >,
    Pick<DeferredDiffSectionProps, "visibleOnly"> {
  /** What the paths are relative to. */
  readonly directory: string;
  readonly files: readonly FileChangeEntry[];
  readonly review: ReviewFiles;
  readonly headerOf: (file: FileChangeEntry, active: boolean) => ReactNode;
  readonly changesOf: (file: FileChangeEntry) => ReactNode;
}

/** The changed files, and beside them what has changed in each. */
export function ReviewFeed(props: ReviewFeedProps) {
  const { directory, files, review, visibleOnly = false, headerOf, changesOf, ...rest } = props;
  const { filtered, activePath } = review;
  return (
    <ReviewWorkspace
      {...rest}
      files={filtered}
      rootFiles={files}
      workspaceName={pathBaseName(directory)}
      workspaceDirectory={directory}
      activePath={activePath}
      query={review.query}
      onQueryChange={review.setQuery}
      onSelect={review.selectPath}
    >
      {filtered.length === 0 ? (
        <Empty title={translate("wb.review.noMatches")} />
      ) : (
        <VirtualDiffFeed>
          {filtered.map((file) => (
            <DeferredDiffSection
              key={`${directory}\0${file.path}`}
              path={file.path}
              change={file}
              active={file.path === activePath}
              sectionRef={review.sectionRef}
              visibleOnly={visibleOnly}
              header={headerOf(file, file.path === activePath)}
            >
              {changesOf(file)}
            </DeferredDiffSection>
          ))}
        </VirtualDiffFeed>
      )}
    </ReviewWorkspace>
  );
}
