import type { ProjectInfo } from "@ostrel/protocol/engine";
import { type ReactNode, useState } from "react";
import type { EngineRuntime } from "../../src/runtime/core/engineRuntime";
import { RuntimeContext, WorkspaceSwitchContext } from "../../src/runtime/provider/hooks";
import { WorkspaceSwitchRecovery } from "../../src/runtime/provider/WorkspaceRepairDialog";
import { WorkspaceReadinessError, WorkspaceSwitchStatus } from "../../src/runtime/provider/WorkspaceSwitchStatus";
import { currentWorkspaceDirectory } from "../../src/runtime/workspace/currentWorkspace";
import type { WorkspaceSwitchController, WorkspaceSwitchSnapshot } from "../../src/runtime/workspace/switchController";
import { ComposerEnvironmentMenu } from "../../src/runtime/worktrees/ComposerEnvironmentMenu";
import { WorkspaceScopeNotice } from "../../src/runtime/worktrees/WorkspaceScopeNotice";
import { Button } from "../../src/ui/Button";
import { pageRuntime } from "../pageRuntime";

export const title = "Workspace switch, environment";

const TARGET = "/home/ada/projects/orchard";

function controllerOf(snapshot: WorkspaceSwitchSnapshot): WorkspaceSwitchController {
  const never = () => new Promise<boolean>(() => {});
  return {
    getSnapshot: () => snapshot,
    subscribe: () => () => {},
    canDispatch: () => false,
    change: never,
    recover: () => {},
    delegateAuthRecovery: () => () => {},
    cancel: () => {},
    retry: never,
    dispose: () => {},
  };
}

/** An engine that knows one project and answers from this page. */
function runtimeOf(project: ProjectInfo, answers: Readonly<Record<string, unknown>>): EngineRuntime {
  return pageRuntime({
    answers,
    fill: (store) => {
      store.ensureInstance(currentWorkspaceDirectory).project = project;
    },
  });
}

const gitRuntime = runtimeOf(
  { id: "prj", worktree: TARGET, vcs: "git", sandboxes: [] },
  {
    "/experimental/worktree": [TARGET, "/home/ada/.worktrees/orchard/quiet-pine"],
    "/project/current": { workspaceScope: { directory: currentWorkspaceDirectory, oversized: true, reason: "home" } },
  },
);
const plainRuntime = runtimeOf({ id: "global", worktree: "/", sandboxes: [] }, {});
const noRepositories = async () => [];
const threeRepositories = async () =>
  ["api", "web", "tools/build"].map((relativePath) => ({
    name: relativePath,
    relativePath,
    directory: `${TARGET}/${relativePath}`,
  }));

const STATES: readonly WorkspaceSwitchSnapshot[] = [
  { phase: "committing", directory: TARGET, committing: true },
  { phase: "failed", directory: TARGET, committing: false, failure: "commit" },
  { phase: "failed", directory: TARGET, committing: false, failure: "auth", authentication: "expired" },
  {
    phase: "idle",
    committing: false,
    readiness: { directory: currentWorkspaceDirectory, phase: "failed", failure: "models" },
  },
];

function Place({ runtime, children }: { readonly runtime: EngineRuntime; readonly children: ReactNode }) {
  return <RuntimeContext value={runtime}>{children}</RuntimeContext>;
}

export default function Workspaces() {
  const [isBroken, setIsBroken] = useState(false);
  const login = () => {};
  return (
    <div style={{ padding: 24, display: "grid", gap: 16, maxWidth: 560, justifyItems: "start" }}>
      {STATES.map((snapshot) => (
        <WorkspaceSwitchContext key={JSON.stringify(snapshot)} value={controllerOf(snapshot)}>
          <WorkspaceSwitchStatus onLogin={login} />
          <WorkspaceReadinessError onLogin={login} />
        </WorkspaceSwitchContext>
      ))}
      <Place runtime={gitRuntime}>
        <WorkspaceScopeNotice directory={currentWorkspaceDirectory} />
        <div data-testid="git">
          <ComposerEnvironmentMenu listRepositories={noRepositories} />
        </div>
      </Place>
      <Place runtime={plainRuntime}>
        <div data-testid="plain">
          <ComposerEnvironmentMenu listRepositories={threeRepositories} />
        </div>
      </Place>
      <Button data-testid="break" onClick={() => setIsBroken(true)}>
        Host and page disagree
      </Button>
      <WorkspaceSwitchContext
        value={controllerOf({ phase: isBroken ? "failed" : "idle", directory: TARGET, committing: isBroken })}
      >
        <WorkspaceSwitchRecovery />
      </WorkspaceSwitchContext>
    </div>
  );
}
