import type {
  WorkflowAgentSpec,
  WorkflowArtifact,
  WorkflowNode,
  WorkflowNodeStatus,
  WorkflowRun,
  WorkflowRunStatus,
} from "@ostrel/protocol/workflow";
import { type ReactNode, useMemo, useState } from "react";
import { useLocale } from "../../src/i18n/useLocale";
import type { WorkflowCardEntry } from "../../src/prompts/workflow-cards/lifecycle";
import { WorkflowCardControlsProvider } from "../../src/prompts/workflow-cards/WorkflowCardControls";
import { WorkflowDock } from "../../src/prompts/workflow-cards/WorkflowDock";
import { WorkflowRunCard } from "../../src/prompts/workflow-cards/WorkflowRunCard";
import { EMPTY_RUN_STATE, type WorkflowController, type WorkflowRunState } from "../../src/runtime/core/workflowStates";
import { changeRunView, readPanelView, rememberPanelView } from "../../src/workflow/panel/viewState";
import { WorkflowPanel } from "../../src/workflow/panel/WorkflowPanel";
import { WorkflowSteps } from "../../src/workflow/run-views/WorkflowSteps";
import { useSessionWorkflows } from "../../src/workflow/session-workflows/useSessionWorkflows";
import { createIdleWorkflowController } from "../../test/idleWorkflows";
import { TestWindow } from "../../test/TestWindow";
import { expandNode, workflowNode } from "../../test/workflowRuns";
import { pageRuntime } from "../pageRuntime";
import { useSay } from "../useSay";
import "./workflow.css";

export const title = "Workflows";

const DIRECTORY = "/home/ada/tidewatch";
const NOW = Date.now();
const MINUTE_MS = 60_000;

interface Step {
  readonly title: string;
  readonly status: WorkflowNodeStatus;
  readonly after?: readonly number[];
  readonly fields?: Partial<WorkflowNode>;
  readonly spec?: Partial<WorkflowAgentSpec>;
}

function node({ title: name, status, after = [], fields, spec }: Step, index: number): WorkflowNode {
  const id = `step-${index}`;
  const hasBegun = status !== "pending" && status !== "cancelled";
  const attempt = {
    id: `${id}-1`,
    number: 1,
    status: status === "waiting" || status === "pending" || status === "superseded" ? "running" : status,
    startedAt: NOW - 5 * MINUTE_MS,
    requirementsVersion: 1,
    childSessionID: `ses_workflow_${id}`,
    usage: {
      cost: 0,
      tokens: { input: 8200 * (index + 1), output: 640 * (index + 1), reasoning: 0, cache: { read: 0, write: 0 } },
    },
  } as const;
  return {
    id,
    spec: {
      id,
      title: name,
      kind: "agent",
      prompt: name,
      dependencies: after.map((each) => `step-${each}`),
      ...spec,
    },
    status,
    planVersion: 1,
    attempts: hasBegun ? [attempt] : [],
    ...fields,
  };
}

function run(id: string, name: string, status: WorkflowRunStatus, steps: readonly Step[], more = {}): WorkflowRun {
  return {
    protocolVersion: 1,
    id,
    sessionID: id,
    directory: DIRECTORY,
    title: name,
    revision: 7,
    planVersion: 2,
    status,
    plan: { nodes: [], concurrency: 3, maxAttempts: 3 },
    nodes: steps.map(node),
    deliveries: [],
    requirements: [],
    requirementsVersion: 1,
    createdAt: NOW - 20 * MINUTE_MS,
    updatedAt: NOW - 8000,
    reason: "",
    usage: {
      cost: 0,
      tokens: { input: 148_200, output: 12_400, reasoning: 0, cache: { read: 0, write: 0 } },
    },
    ...more,
  };
}

interface Scene {
  readonly run: WorkflowRun;
  readonly state?: Partial<WorkflowRunState>;
}

/** Shows one run, as if the engine had sent it. */
function controllerOf({ run: shown, state }: Scene): WorkflowController {
  const session = { status: "ready", runs: [shown], truncated: 0 } as const;
  const runState: WorkflowRunState = {
    ...EMPTY_RUN_STATE,
    status: "ready",
    connection: "synced",
    snapshot: shown,
    ...state,
  };
  const workspace = { status: "ready", runs: [], truncated: false } as const;
  const artifact: WorkflowArtifact = {
    id: "result-1",
    runID: shown.id,
    nodeID: "step-0",
    format: "text",
    content: "## Plan\n\n1. Read the gauges\n2. Compare **mean** and `gain`\n3. Write down what is faster",
    createdAt: NOW,
    metadata: { changedFiles: ["src/smooth.ts"], tests: [{ command: "npm test", exitCode: 0 }] },
  };
  return {
    ...createIdleWorkflowController(),
    getWorkspaceSnapshot: () => workspace,
    getSessionSnapshot: () => session,
    getRunSnapshot: () => runState,
    loadArtifact: async () => artifact,
  };
}

function Runtime({ scene, children }: { readonly scene: Scene; readonly children: ReactNode }) {
  const runtime = useMemo(() => ({ ...pageRuntime({}), workflows: controllerOf(scene) }), [scene]);
  return (
    <TestWindow runtime={runtime} directory={DIRECTORY}>
      {children}
    </TestWindow>
  );
}

function Cards({ entries, variant }: { entries: readonly WorkflowCardEntry[]; variant: "dock" | "completion" }) {
  const workflows = useSessionWorkflows(DIRECTORY, entries[0]?.run.sessionID);
  return (
    <WorkflowCardControlsProvider readOnly={false} workflows={workflows} lifecycle={{ dock: entries, history: [] }}>
      {variant === "dock" ? (
        <WorkflowDock entries={entries} />
      ) : (
        <div className="assistant-block">
          {entries.map((entry) => (
            <WorkflowRunCard key={entry.run.id} entry={entry} variant="completion" />
          ))}
        </div>
      )}
    </WorkflowCardControlsProvider>
  );
}

/** What expansions have made, in all their states. */
function Steps({ run: shown }: { readonly run: WorkflowRun }) {
  const [expanded, setExpanded] = useState<Readonly<Record<string, boolean>>>({ many: false });
  return (
    <div className="workflow-panel">
      <div className="workflow-record-body">
        <WorkflowSteps
          run={shown}
          connection="synced"
          pending={false}
          artifactMetadata={{
            "result-1": { changedFiles: ["src/smooth.ts"], tests: [{ command: "npm test", exitCode: 0 }] },
          }}
          childExpanded={expanded}
          onChildToggle={(id, open) => setExpanded({ ...expanded, [id]: open })}
          onOpenChild={() => {}}
          onRetry={() => {}}
        />
      </div>
    </div>
  );
}

export default function Workflow() {
  const say = useSay();
  const locale = useLocale();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the texts change with the language alone
  const scenes = useMemo(() => {
    const compare = say("Compare two filters", "比较两种滤波方法");
    const names = {
      plan: say("Plan", "规划"),
      read: say("Read", "读取"),
      mean: say("Mean", "均值"),
      gain: say("Gain", "增益"),
      bench: say("Bench", "基准测试"),
      sum: say("Sum up", "总结"),
    };
    const activity = (text: string, phase: "working" | "awaiting-approval" = "working") => ({
      activity: { text, updatedAt: NOW - 3000, phase },
    });
    const running = run(
      "ses_running",
      compare,
      "running",
      [
        { title: names.plan, status: "succeeded" },
        { title: names.read, status: "succeeded", after: [0] },
        {
          title: names.mean,
          status: "running",
          after: [1],
          fields: activity(say("Running npm run bench", "运行 npm run bench")),
        },
        { title: names.gain, status: "running", after: [1], fields: activity("", "awaiting-approval") },
        { title: names.bench, status: "pending", after: [2, 3] },
        { title: names.sum, status: "pending", after: [4] },
      ],
      { deadline: NOW + 25 * MINUTE_MS },
    );
    const failed = run("ses_failed", compare, "failed", [
      { title: names.plan, status: "succeeded" },
      {
        title: names.mean,
        status: "failed",
        after: [0],
        fields: { error: "Request timed out." },
        spec: { profile: "build" },
      },
      { title: names.sum, status: "pending", after: [1] },
    ]);
    const paused = run("ses_paused", compare, "paused", [
      { title: names.plan, status: "succeeded" },
      { title: names.read, status: "pending", after: [0] },
    ]);
    const done = run(
      "ses_done",
      compare,
      "succeeded",
      [
        { title: names.plan, status: "succeeded", fields: { artifactID: "result-1" } },
        { title: names.mean, status: "succeeded", after: [0], spec: { profile: "build" } },
        { title: names.sum, status: "succeeded", after: [1] },
      ],
      {
        deliveries: [
          {
            id: "d1",
            nodeID: "step-0",
            artifactID: "result-1",
            title: names.plan,
            planVersion: 2,
            createdAt: NOW,
            kind: "final",
          },
        ],
      },
    );
    const showDetails = ({ id }: WorkflowRun) =>
      rememberPanelView(DIRECTORY, id, {
        ...changeRunView(readPanelView(DIRECTORY, id), id, {
          expanded: { ended: true },
          relationsExpanded: { "step-1": true },
        }),
        runID: id,
        technical: true,
      });
    showDetails(done);
    const detailed = { ...running, id: "ses_detailed", sessionID: "ses_detailed" };
    showDetails(detailed);
    const lost = { ...running, id: "ses_lost", sessionID: "ses_lost" };
    const command = { type: "pause", runID: paused.id, commandID: "c1", expectedRevision: 7 } as const;
    const target = { directory: DIRECTORY, sessionID: paused.id, runID: paused.id, command };
    const panels: Scene[] = [
      { run: running },
      { run: detailed },
      { run: failed },
      { run: paused, state: { command: { status: "unknown", target } } },
      { run: lost, state: { connection: "disconnected" } },
      { run: done },
    ];
    const titled = (id: string, text: string, ...rest: [WorkflowNodeStatus, (readonly string[])?]) => {
      const made = expandNode(id, ...rest);
      return { ...made, spec: { ...made.spec, title: text } };
    };
    const under = (parentID: string, count: number, statusOf: (index: number) => WorkflowNodeStatus) =>
      Array.from({ length: count }, (_, index) =>
        workflowNode(`${names.bench} ${index + 1}`, statusOf(index), { id: `${parentID}-${index}`, parentID }),
      );
    const gauges = titled("gauges", say("Each gauge", "每个水位计"), "waiting", ["gauges-0", "gauges-1", "later"]);
    const tree: WorkflowRun = {
      ...running,
      nodes: [
        ...running.nodes.slice(0, 3).map((each, index) => (index === 0 ? { ...each, artifactID: "result-1" } : each)),
        { ...gauges, attempts: running.nodes[1]?.attempts ?? [] },
        ...under("gauges", 2, (index) => (index === 0 ? "succeeded" : "failed")),
        titled("many", say("Each reading", "每个读数"), "waiting"),
        ...under("many", 30, (index) => (index < 12 ? "succeeded" : index < 15 ? "running" : "pending")),
        titled("none", say("Each gap", "每处缺口"), "succeeded", []),
        titled("open", say("Each report", "每份报告"), "pending"),
      ],
    };
    return { panels, tree, running: { run: running }, failed, done, second: { ...paused, createdAt: NOW } };
  }, [locale]);
  const { panels, tree, running, failed, done, second } = scenes;
  return (
    <div className="workflow-gallery">
      <section>
        <h4>{say("Above the composer", "输入框上方")}</h4>
        <Runtime scene={running}>
          <Cards
            variant="dock"
            entries={[
              { run: running.run, phase: "running", stale: false },
              { run: second, phase: "paused", stale: false },
            ]}
          />
        </Runtime>
      </section>
      <section>
        <h4>{say("Beside an answer", "回答旁边")}</h4>
        <Runtime scene={running}>
          <Cards
            variant="completion"
            entries={[
              { run: done, phase: "completed", stale: false },
              { run: failed, phase: "failed", stale: false },
              { run: running.run, phase: "unknown", stale: true },
            ]}
          />
        </Runtime>
      </section>
      {panels.map((scene) => (
        <section key={scene.run.id} className="workflow-gallery-panel">
          <Runtime scene={scene}>
            <WorkflowPanel active sessionID={scene.run.sessionID} onOpenChild={() => {}} />
          </Runtime>
        </section>
      ))}
      <section className="workflow-gallery-panel">
        <Runtime scene={running}>
          <Steps run={tree} />
        </Runtime>
      </section>
    </div>
  );
}
