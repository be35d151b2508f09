import type { FileStatusEntry } from "@ostrel/protocol/engine";
import { useRuntimeBoot, useStableRuntimeSelector } from "../../runtime/provider/hooks";
import type { EngineState } from "../../runtime/store/engineStore";
import { pathBaseName } from "../../util/paths";
import { perOwner } from "../../util/store";
import { summarizeFileStatus } from "../models/fileChanges";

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

/** Branch and uncommitted changes of the window's workspace; nothing outside git, and before git has answered. */
export function useWorkspaceChangeSummary(): WorkspaceChangeSummary | null {
  const { directory } = useRuntimeBoot();
  return useStableRuntimeSelector((state) => summaryOfWorkspace(state, directory), [directory]) ?? null;
}

/** The store replaces the list as a whole. Without this each streamed word would sort all changed files. */
const summaryOfStatus = perOwner((files: readonly FileStatusEntry[]) => summarizeFileStatus(files));

function summaryOfWorkspace(state: EngineState, directory: string): WorkspaceChangeSummary | undefined {
  const instance = state.instances[directory];
  const branch = instance?.vcs?.branch?.trim();
  if (!instance?.fileStatus || branch === undefined) return undefined;
  const { files: _files, ...counts } = summaryOfStatus(instance.fileStatus);
  return { workspace: pathBaseName(directory), branch, detached: branch === "", ...counts };
}
