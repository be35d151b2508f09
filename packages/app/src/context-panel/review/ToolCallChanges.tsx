import { useMemo } from "react";
import { translate } from "../../i18n/translate";
import { useRecords, useSessionStructureRevision } from "../../runtime/provider/hooks";
import { ChangeCounts } from "../../ui/ChangeCounts";
import { Empty } from "../../ui/Progress";
import { FileHunks } from "../diff/DiffBody";
import { countTextLines } from "../diff/workerHunks";
import { ReviewFileHeader, ReviewStatusBadge } from "../files/ReviewFileHeader";
import { ReviewFeed } from "./ReviewFeed";
import { findToolCallDiff, type ToolCallRequest, toolCallFiles } from "./turnDiffs";
import { useReviewFiles } from "./useReviewFiles";
import "./ChangesReview.css";

export interface ToolCallChangesViewProps {
  readonly directory: string;
  readonly sessionID: string | undefined;
  readonly toolRequest: ToolCallRequest;
  readonly requestRevision: number;
  readonly fileBrowserVisible: boolean;
}

/** What one tool call has changed, as it was recorded then. */
export function ToolCallChangesView(props: ToolCallChangesViewProps) {
  const { directory, sessionID, toolRequest, requestRevision, fileBrowserVisible } = props;
  const record = useRecords(
    useSessionStructureRevision(directory, toolRequest.sessionID),
    ({ instances }) =>
      findToolCallDiff({
        directory,
        request: toolRequest,
        messages: instances[directory]?.messages[toolRequest.sessionID] ?? [],
        partsByMessageID: instances[directory]?.parts ?? {},
      }),
    [directory, toolRequest],
  );
  const files = useMemo(() => toolCallFiles(record), [record]);
  const { path: requestedPath } = toolRequest;
  const review = useReviewFiles({ files, requestedPath, requestRevision });

  return (
    <>
      <div className="review-bar review-record">
        <strong>
          {record ? translate("wb.review.thisTool", { tool: record.tool }) : translate("wb.review.toolCall")}
        </strong>
        <p>
          <span>{translate("wb.review.readOnly")}</span>
          {record?.truncated && <span>{translate("wb.review.truncated")}</span>}
        </p>
      </div>
      {!record || files.length === 0 ? (
        <Empty title={translate("wb.review.noRecord")} />
      ) : (
        <>
          {record.fidelity === "after-only" && <p className="review-note">{translate("wb.review.afterOnly")}</p>}
          <ReviewFeed
            directory={directory}
            sessionID={sessionID}
            files={files}
            review={review}
            fileBrowserVisible={fileBrowserVisible}
            headerOf={({ path, status, additions = 0, deletions = 0 }, active) => (
              <ReviewFileHeader
                path={path}
                testID={active ? "review-active-file" : "review-diff-file-header"}
                trailing={
                  <>
                    <ReviewStatusBadge status={status} compact />
                    <ChangeCounts additions={additions} deletions={deletions} />
                  </>
                }
              />
            )}
            changesOf={({ path, additions = 0, deletions = 0 }) => {
              const recorded = record.files[files.findIndex((file) => file.path === path)];
              return recorded && recorded.hunks.length > 0 ? (
                <FileHunks
                  path={path}
                  hunks={recorded.hunks}
                  additions={additions}
                  deletions={deletions}
                  newLineCount={countTextLines(recorded.after)}
                />
              ) : (
                <p className="diff-state">{translate("wb.review.noDiff")}</p>
              );
            }}
          />
        </>
      )}
    </>
  );
}
