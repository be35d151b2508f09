import { Check } from "lucide-react";
import { type FormEvent, useEffect } from "react";
import { requestFailureText } from "../../i18n/requestFailures";
import { inLanguage, translate } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRecords, useRuntime, useRuntimeSelector } from "../../runtime/provider/hooks";
import type { EngineInstance } from "../../runtime/store/engineStore";
import {
  fileStatusFingerprint,
  gitStatusDirectory,
  isGitWorkspace,
  refreshWorkspaceFileStatus,
} from "../../runtime/store/gitStatus";
import { type FileChangeEntry, summarizeFileStatus } from "../../thread/models/fileChanges";
import { Button } from "../../ui/Button";
import { useStoreValue } from "../../ui/hooks";
import { isComposingKey } from "../../ui/layers";
import { Empty } from "../../ui/Progress";
import { ApiResponseError, errorTextOf } from "../../util/engineHttp";
import { createStore, perOwner } from "../../util/store";
import { stripAnsi } from "../../util/text";
import { WorkingTreeDiffBody } from "../diff/DiffBody";
import { ChangedFileHeader } from "../files/ReviewFileHeader";
import { useCommitMessage, useCommitSelection } from "./commitDraft";
import { DiscardControl } from "./DiscardControl";
import { ReviewFeed } from "./ReviewFeed";
import { ReviewScopeToolbar } from "./ReviewScopeToolbar";
import { UntickedFiles } from "./UntickedFiles";
import { useReviewFiles } from "./useReviewFiles";
import "./ChangesReview.css";

export interface UncommittedChangesViewProps {
  readonly directory: string;
  readonly sessionID: string | undefined;
  readonly onWorkspacePreview: (path: string) => void;
  readonly fileBrowserVisible: boolean;
  readonly requestedPath?: string | undefined;
  readonly requestRevision: number;
  readonly showUncommitted: () => void;
  readonly showLatestTurn: () => void;
}

interface ReviewRun {
  readonly busy?: "commit" | "discard";
  readonly notice?: { readonly text: string; readonly isError: boolean };
}

const IDLE: ReviewRun = {};
const reviewRuns = perOwner((_runtime: EngineRuntime) =>
  createStore<Readonly<Record<string, ReviewRun | undefined>>>({}),
);

/** What is being done with a project's changes. Hooks may take long: whoever looks elsewhere meanwhile learns the end. */
function useReviewRun(directory: string) {
  const runs = reviewRuns(useRuntime());
  const setRun = (run: ReviewRun) => runs.update((all) => ({ ...all, [directory]: run }));
  useEffect(
    () => () => runs.update((all) => (all[directory]?.busy ? all : { ...all, [directory]: undefined })),
    [runs, directory],
  );
  return [useStoreValue(runs)[directory] ?? IDLE, setRun] as const;
}

/** The folder that git's paths are relative to: the repository's, even when the workspace is one of its folders. */
function useReviewDirectory(directory: string): string {
  return useRuntimeSelector((state) => gitStatusDirectory(state, directory), [directory]);
}

const NO_FILES: readonly FileChangeEntry[] = [];

/** The uncommitted files as far as they are known. */
const listFiles = (instance: EngineInstance | undefined) =>
  instance?.fileStatus ? summarizeFileStatus(instance.fileStatus).files : NO_FILES;

/** The same list as long as git reports the same. */
function useUncommittedFiles(directory: string): readonly FileChangeEntry[] {
  const fingerprint = useRuntimeSelector(
    (state) => {
      const { fileStatus } = state.instances[directory] ?? {};
      return fileStatus && fileStatusFingerprint(fileStatus);
    },
    [directory],
  );
  return useRecords(fingerprint, ({ instances }) => listFiles(instances[directory]), [directory]);
}

/** What isn't committed yet: to be read, committed in parts, or discarded as a whole. */
export function UncommittedChangesView(props: UncommittedChangesViewProps) {
  const { directory, sessionID, onWorkspacePreview, fileBrowserVisible, requestedPath, requestRevision } = props;
  const runtime = useRuntime();
  const reviewDirectory = useReviewDirectory(directory);
  const files = useUncommittedFiles(directory);
  const branch = useRuntimeSelector((state) => state.instances[directory]?.vcs?.branch, [directory]);
  const { tickedOf, toggle } = useCommitSelection(reviewDirectory);
  const checked = new Set(tickedOf(files));
  const review = useReviewFiles({ files, requestedPath, requestRevision, owner: reviewDirectory });
  const { message, setMessage, giveBack } = useCommitMessage(directory);
  const [{ busy, notice }, setRun] = useReviewRun(directory);

  const text = message.trim();
  const canCommit = text !== "" && checked.size > 0 && !busy;

  const run = async (kind: "commit" | "discard", change: () => Promise<string | undefined>) => {
    let end = IDLE;
    setRun({ busy: kind });
    try {
      const done = await change();
      if (done) end = { notice: { text: done, isError: false } };
    } catch (error) {
      // Git says why it refuses, but its hooks don't have to. A long refusal has its words only in its `body`.
      const guess = inLanguage(
        "：可能是 Git 钩子拒绝了提交，没有说明原因",
        ": a Git hook may have refused it without saying why",
      );
      const words = error instanceof ApiResponseError ? errorTextOf(error.body)?.trim() : undefined;
      const unexplained = words || translate(`git.${kind}Failed`) + (kind === "commit" ? guess : "");
      end = { notice: { text: stripAnsi(requestFailureText(error, unexplained)), isError: true } };
    }
    setRun({ ...end, busy: kind });
    // After a failure too: part of the work may have been done.
    await refreshWorkspaceFileStatus(runtime, directory);
    setRun(end);
  };
  const commit = (event: FormEvent) => {
    event.preventDefault();
    if (!canCommit) return;
    const commitChecked = async () => {
      // Hooks may take long: what is written meanwhile is for the next commit, or for the agent.
      setMessage("");
      try {
        const instance = runtime.store.get().instances[directory];
        // Else the agent's last files would be missing where git is slow.
        await instance?.editsListed;
        const listed = listFiles(instance);
        const paths = tickedOf(listed.length > 0 ? listed : files);
        // Some engines would take no names for all that is staged.
        if (paths.length === 0)
          throw new Error(inLanguage("勾选的文件已没有改动", "The ticked files have no changes any more"));
        const { hash } = await runtime.api.gitCommit(reviewDirectory, text, paths);
        return `${translate("git.committed")} ${hash}`;
      } catch (error) {
        giveBack(message);
        throw error;
      }
    };
    void run("commit", commitChecked);
  };
  const discard = () => {
    const discardAll = async () => {
      await runtime.api.gitDiscard(
        reviewDirectory,
        files.map(({ path }) => path),
      );
      return undefined;
    };
    if (!busy) void run("discard", discardAll);
  };

  const noticeLine = (
    // Always there: NVDA tells only what comes into a status that it knows.
    <div key="notice" role={notice?.isError ? undefined : "status"}>
      {notice && (
        <p
          className="review-notice"
          role={notice.isError ? "alert" : undefined}
          data-error={notice.isError || undefined}
        >
          {notice.text}
        </p>
      )}
    </div>
  );
  if (files.length === 0) {
    return (
      <>
        <ScopeBar {...props} files={files} branch={branch} />
        <NoFiles directory={directory} />
        {noticeLine}
      </>
    );
  }
  return (
    <>
      <ScopeBar
        {...props}
        files={files}
        branch={branch}
        // Another list of files closes the question, which was about the old one.
        action={
          <DiscardControl
            key={JSON.stringify(files)}
            fileCount={files.length}
            newCount={files.filter(({ status }) => status === "added").length}
            busy={busy !== undefined}
            onDiscard={discard}
          />
        }
      />
      <ReviewFeed
        directory={reviewDirectory}
        composerDirectory={directory}
        sessionID={sessionID}
        files={files}
        review={review}
        checked={checked}
        onToggleChecked={toggle}
        fileBrowserVisible={fileBrowserVisible}
        visibleOnly
        headerOf={(file, active) => (
          <ChangedFileHeader
            file={file}
            active={active}
            onWorkspacePreview={reviewDirectory === directory ? onWorkspacePreview : undefined}
          />
        )}
        changesOf={({ path, additions = 0, deletions = 0, status }) => (
          <WorkingTreeDiffBody
            path={path}
            additions={additions}
            deletions={deletions}
            status={status}
            reviewDirectory={reviewDirectory}
          />
        )}
      />
      {/* Above the button, which would else move when the last file is ticked: a press on it closes the menu first. */}
      <UntickedFiles files={files} checked={checked} onToggle={toggle} />
      <form className="commit-row" onSubmit={commit}>
        <textarea
          className="field"
          rows={1}
          data-testid="commit-message"
          aria-label={translate("git.message")}
          placeholder={translate("git.message")}
          value={message}
          onChange={(event) => setMessage(event.currentTarget.value)}
          onKeyDown={(event) => {
            if (event.key !== "Enter" || event.shiftKey || isComposingKey(event.nativeEvent)) return;
            event.preventDefault();
            event.currentTarget.form?.requestSubmit();
          }}
        />
        <Button
          type="submit"
          tone="primary"
          size="l"
          data-testid="commit"
          disabled={!canCommit}
          busy={busy === "commit"}
        >
          <Check className="i i-s" aria-hidden="true" />
          <span>
            <span className="commit-word">{translate("git.commit")}</span>({checked.size})
          </span>
        </Button>
      </form>
      {noticeLine}
    </>
  );
}

/** Says that nothing has changed, or that the changes aren't known yet. */
function NoFiles({ directory }: { readonly directory: string }) {
  const runtime = useRuntime();
  const isUnknown = useRuntimeSelector(
    ({ instances }) => {
      const { project, fileStatus } = instances[directory] ?? {};
      return !fileStatus && (!project || isGitWorkspace(runtime, directory));
    },
    [runtime, directory],
  );
  const error = useRuntimeSelector((state) => state.instances[directory]?.fileStatusError, [directory]);
  if (!isUnknown) return <Empty title={translate("diff.empty")} />;
  if (error === undefined) return <Empty title={translate("wb.review.loading")} />;
  const retry = () => refreshWorkspaceFileStatus(runtime, directory);
  return (
    <Empty
      role="alert"
      title={inLanguage("无法读取改动", "Couldn't read the changes")}
      action={<Button onClick={() => void retry()}>{translate("ws.retry")}</Button>}
    >
      {requestFailureText(error)}
    </Empty>
  );
}

type ScopeBarProps = Pick<UncommittedChangesViewProps, "showUncommitted" | "showLatestTurn"> &
  Pick<Parameters<typeof ReviewScopeToolbar>[0], "files" | "branch" | "action">;

function ScopeBar({ files, branch, action, showUncommitted, showLatestTurn }: ScopeBarProps) {
  return (
    <ReviewScopeToolbar
      scope="uncommitted"
      files={files}
      branch={branch}
      action={action}
      showUncommitted={showUncommitted}
      showLatestTurn={showLatestTurn}
    />
  );
}
