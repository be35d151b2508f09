import type { ChildRepository } from "@ostrel/protocol/bridge";
import { useEffect, useState } from "react";
import { requestFailureText } from "../../i18n/requestFailures";
import { translate, translatePhrase } from "../../i18n/translate";
import { sendPageEvent } from "../../util/pageEvents";
import { useRuntime, useStableRuntimeSelector } from "../provider/hooks";
import type { EngineTransport } from "../wire/transport";
import { isWindowAt } from "../workspace/currentWorkspace";
import { environmentModeOf, hasNoRepository, localDirectoryOf } from "./environmentModel";
import { createWorktree, listWorktrees } from "./worktreeClient";

export type ListChildRepositories = (
  transport: EngineTransport,
  directory: string,
) => Promise<readonly ChildRepository[]>;

/** Asks the shell to move the window. */
function selectEnvironment(directory: string): void {
  sendPageEvent("ostrel:select-environment", { directory });
}

/** What the menu shows of the current workspace, read anew each time it opens. */
export function useEnvironment(
  directory: string,
  isOpen: boolean,
  listRepositories: ListChildRepositories,
  onChosen: () => void,
) {
  const { transport } = useRuntime();
  const project = useStableRuntimeSelector((state) => state.instances[directory]?.project, [directory]);
  const isOutsideGit = hasNoRepository(project);
  const [phase, setPhase] = useState<"idle" | "loading" | "error">("idle");
  // Kept apart from the phase: a worktree may still be being made when the list arrives or the menu is opened again.
  const [isCreating, setIsCreating] = useState(false);
  const [error, setError] = useState<string>();
  const [worktrees, setWorktrees] = useState<readonly string[]>([]);
  const [repositories, setRepositories] = useState<readonly ChildRepository[]>([]);

  useEffect(() => {
    if (!isOpen) return;
    let isWanted = true;
    setPhase("loading");
    setError(undefined);
    setWorktrees([]);
    setRepositories([]);
    const load = isOutsideGit
      ? listRepositories(transport, directory).then((found) => () => setRepositories(found))
      : listWorktrees(transport, directory).then((found) => () => setWorktrees(found));
    load.then(
      (show) => {
        if (!isWanted) return;
        show();
        setPhase((current) => (current === "loading" ? "idle" : current));
      },
      () => {
        if (isWanted) setPhase("error");
      },
    );
    return () => {
      isWanted = false;
    };
  }, [isOpen, isOutsideGit, directory, transport, listRepositories]);

  function choose(chosen: string): void {
    onChosen();
    selectEnvironment(chosen);
  }

  async function create(from: string): Promise<void> {
    setIsCreating(true);
    setPhase((current) => (current === "error" ? "idle" : current));
    setError(undefined);
    try {
      const created = await createWorktree(transport, from);
      // Not if the user has gone to another workspace meanwhile.
      if (isWindowAt(directory)) choose(created.directory);
    } catch (failure) {
      setError(translatePhrase(requestFailureText(failure, "无法新建隔离工作树，请重试。")));
      setPhase("error");
    } finally {
      setIsCreating(false);
    }
  }

  return {
    mode: environmentModeOf(project, directory),
    directory,
    localDirectory: localDirectoryOf(project, directory),
    isOutsideGit,
    phase,
    isCreating,
    errorText: error ?? translate("environment.loadFailed"),
    worktrees,
    repositories,
    choose,
    create,
  };
}
