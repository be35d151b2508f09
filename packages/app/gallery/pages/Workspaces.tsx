/*
 * Shows the workspace switch in its different phases, the notice for an account without models,
 * and the environment menu for a git project and a plain one. Switch states come from controllers
 * that hold one fixed snapshot, supplied through context. The other samples each get their own
 * runtime, since all use the same directory and could not differ within one store.
 */
import type { ProjectInfo } from "@ostrel/protocol/engine";
import { type ReactNode, useState } from "react";
import { storeAuthStatus } from "../../src/runtime/account/authStatus";
import type { EngineRuntime } from "../../src/runtime/core/engineRuntime";
import { WorkspaceSwitchContext } from "../../src/runtime/provider/hooks";
import { WorkspaceSwitchRecovery } from "../../src/runtime/provider/WorkspaceRepairDialog";
import { WorkspaceReadinessError, WorkspaceSwitchStatus } from "../../src/runtime/provider/WorkspaceSwitchStatus";
import type { WorkspaceSwitchController, WorkspaceSwitchSnapshot } from "../../src/runtime/workspace/switchController";
import { ComposerEnvironmentMenu } from "../../src/runtime/worktrees/ComposerEnvironmentMenu";
import { WorkspaceScopeNotice } from "../../src/runtime/worktrees/WorkspaceScopeNotice";
import { Button } from "../../src/ui/Button";
import { TestWindow } from "../../test/TestWindow";
import { pageRuntime } from "../pageRuntime";

const DIRECTORY = "/home/ada/tidewatch";

export const title = "Workspace switch, environment";

const TARGET = "/home/ada/projects/orchard";

/**
 * The snapshot never changes and listeners are not kept, so a view moves to another state only
 * when it is given a new controller.
 */
function controllerOf(snapshot: WorkspaceSwitchSnapshot): WorkspaceSwitchController {
  // Change and retry return promises that never settle, so a switch started from the page stays
  // pending and reports neither success nor failure.
  const never = () => new Promise<boolean>(() => {});
  return {
    getSnapshot: () => snapshot,
    subscribe: () => () => {},
    change: never,
    cancel: () => {},
    retry: never,
    dispose: () => {},
  };
}

/** An engine that knows one project and answers from this page. */
function runtimeOf(project: ProjectInfo, answers: Readonly<Record<string, unknown>>): EngineRuntime {
  // The answers are keyed by request path, while the project goes directly into the instance for
  // DIRECTORY.
  return pageRuntime({
    answers,
    fill: (store) => {
      store.ensureInstance(DIRECTORY).project = project;
    },
  });
}

/**
 * The git project has a second worktree besides its own, and its scope is reported as oversized,
 * which gives the notice above the menu something to say.
 */
const gitRuntime = runtimeOf(
  { id: "prj", worktree: TARGET, vcs: "git", sandboxes: [] },
  {
    "/experimental/worktree": [TARGET, "/home/ada/.worktrees/orchard/quiet-pine"],
    "/project/current": { workspaceScope: { directory: DIRECTORY, oversized: true, reason: "home" } },
  },
);
/**
 * No vcs field and no answers: this is the counterpart without git.
 */
const plainRuntime = runtimeOf({ id: "global", worktree: "/", sandboxes: [] }, {});
/** Somebody is signed in, but the account has no models. */
const modelless = pageRuntime({
  // The account status is stored by directory and the empty provider lists go into the instance.
  // Both are needed to tell a signed-in account without models from a signed-out one.
  fill(store) {
    storeAuthStatus(DIRECTORY, { status: "ready" });
    store.ensureInstance(DIRECTORY).providers = { all: [], connected: [], default: {} };
  },
});
const noRepositories = async () => [];
/**
 * The name is the whole relative path, so "tools/build" keeps its folder in the label and is
 * appended to TARGET for its directory.
 */
const threeRepositories = async () =>
  ["api", "web", "tools/build"].map((relativePath) => ({
    name: relativePath,
    relativePath,
    directory: `${TARGET}/${relativePath}`,
  }));

/**
 * The serialised snapshot becomes the React key, so no two entries may be equal.
 */
const STATES: readonly WorkspaceSwitchSnapshot[] = [
  { phase: "committing", directory: TARGET, committing: true },
  { phase: "failed", directory: TARGET, committing: false },
];

function Place({ runtime, children }: { readonly runtime: EngineRuntime; readonly children: ReactNode }) {
  return (
    <TestWindow runtime={runtime} directory={DIRECTORY}>
      {children}
    </TestWindow>
  );
}

export default function Workspaces() {
  // Goes from false to true only. The last controller then changes from idle to a failed switch
  // that is still committing, unlike the failed entry in STATES, where committing is false.
  const [isBroken, setIsBroken] = useState(false);
  const login = () => {};
  return (
    <div style={{ padding: 24, display: "grid", gap: 16, maxWidth: 560, justifyItems: "start" }}>
      {STATES.map((snapshot) => (
        <WorkspaceSwitchContext key={JSON.stringify(snapshot)} value={controllerOf(snapshot)}>
          <WorkspaceSwitchStatus />
        </WorkspaceSwitchContext>
      ))}
      <Place runtime={modelless}>
        <WorkspaceReadinessError onLogin={login} />
      </Place>
      <Place runtime={gitRuntime}>
        <WorkspaceScopeNotice directory={DIRECTORY} />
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
