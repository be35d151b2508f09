import type { EngineStateEvent } from "@ostrel/protocol/bridge";
import { useState } from "react";
import { EngineUnavailableDialog } from "../../src/navigation/side/EngineUnavailableDialog";
import { SessionNavigationActions } from "../../src/shell/rails/SessionNavigationActions";
import { type SessionLifecycle, WorkspaceTopBar } from "../../src/shell/topbar/WorkspaceTopBar";
import { Button } from "../../src/ui/Button";
import { useSay } from "../useSay";

export const title = "The frame: top bar, navigation, the stopped engine";

const PROJECTS = ["/work/tidewatch", "/work/harbor-map", "/work/field-notes", "/work/潮位监测", "/work/station-db"];
const nothing = () => {};

const ENGINE: readonly EngineStateEvent[] = [
  { status: "restarting", reason: "exit code 134", oom: true, attempt: 2, maxAttempts: 5, delayMs: 2000 },
  { status: "restarted", attempt: 2 },
  { status: "unavailable", reason: "exit code 1", autoRestartExhausted: true, logTail: "panic: no memory left" },
];

export default function Frame() {
  const say = useSay();
  const [engine, setEngine] = useState<EngineStateEvent>();
  const waiting: SessionLifecycle = {
    state: "waiting-permission",
    label: say("Awaiting permission", "等待权限"),
    mark: "waiting",
  };
  const bar = (width: number) => (
    <div style={{ display: "grid", gridTemplateRows: 40, width, "--left-w": "260px", background: "var(--bg)" }}>
      <WorkspaceTopBar
        directory="/work/tidewatch"
        openProjects={PROJECTS}
        tabStates={{ "/work/tidewatch": "attention", "/work/harbor-map": "working", "/work/field-notes": "done" }}
        onSelectProject={nothing}
        onCloseProject={nothing}
        onReorderProjects={nothing}
        onWorkspaceContextMenu={nothing}
        mode="code"
        sessionID="ses_1"
        canExport
        includeReasoning
        onIncludeReasoningChange={nothing}
        onExportMarkdown={nothing}
        onNewWindow={nothing}
        onRename={nothing}
        onFork={nothing}
        onTimeline={nothing}
        onDelete={async () => {}}
        rightOpen
        outputOpen={false}
        activePane="diff"
        lifecycle={waiting}
        workflowRunningCount={2}
        onPane={nothing}
        onToggleRight={nothing}
        onToggleOutput={nothing}
      />
    </div>
  );
  return (
    <div style={{ display: "grid", gap: 24, padding: "24px 0" }}>
      {bar(1200)}
      {bar(700)}
      <div id="ostrel-sidebar" style={{ position: "relative", height: 40 }}>
        <SessionNavigationActions
          collapsed={false}
          onToggleSidebar={nothing}
          onSearch={nothing}
          onFilter={nothing}
          filterActive
        />
      </div>
      <p style={{ display: "flex", gap: 8, padding: "0 12px" }}>
        {ENGINE.map((state) => (
          <Button key={state.status} data-testid={`engine-${state.status}`} onClick={() => setEngine(state)}>
            {say("Engine", "引擎")}: {state.status}
          </Button>
        ))}
      </p>
      {engine && (
        <EngineUnavailableDialog
          state={engine}
          onClose={() => setEngine(undefined)}
          onRestartEngine={async () => false}
          onReconnect={nothing}
        />
      )}
    </div>
  );
}
