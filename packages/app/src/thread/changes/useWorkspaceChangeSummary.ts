import type { FileStatusEntry } from "@ostrel/protocol/engine";
import { useStableRuntimeSelector } from "../../runtime/provider/hooks";
import type { EngineState } from "../../runtime/store/engineStore";
import { currentWorkspaceDirectory } from "../../runtime/workspace/currentWorkspace";
import { pathBaseName } from "../../util/paths";
import { perOwner } from "../../util/store";
import { fileStatusToChange, summarizeFileChanges } from "../models/fileChanges";

export interface WorkspaceChangeSummary {
  readonly workspace: string;
  readonly branch: string;
  /** No branch is checked out. */
  readonly detached: boolean;
  readonly changeCount: number;
  readonly additions: number;
  readonly deletions: number;
  readonly countsUnavailable?: true;
}

/** Branch and uncommitted changes of the window's workspace; nothing outside git. */
export function useWorkspaceChangeSummary(): WorkspaceChangeSummary | null {
  return useStableRuntimeSelector(selectChangeSummary) ?? null;
}

/** The store replaces the list as a whole. Without this each streamed word would sort all changed files. */
const summaryOfStatus = perOwner((files: readonly FileStatusEntry[]) =>
  summarizeFileChanges(files.map(fileStatusToChange)),
);

function selectChangeSummary(state: EngineState): WorkspaceChangeSummary | undefined {
  const instance = state.instances[currentWorkspaceDirectory];
  const branch = instance?.vcs?.branch?.trim();
  if (!instance || branch === undefined) return undefined;
  const { files: _files, ...counts } = summaryOfStatus(instance.fileStatus);
  return { workspace: pathBaseName(currentWorkspaceDirectory), branch, detached: branch === "", ...counts };
}
