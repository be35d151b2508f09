import { type ReactNode, useEffect, useState } from "react";
import { CloudDispatchControl } from "../../src/cloud/compose/CloudDispatchControl";
import { CloudRepoPicker } from "../../src/cloud/compose/CloudRepoPicker";
import type { CloudTaskRecord } from "../../src/cloud/model/records";
import { CloudServicesProvider } from "../../src/cloud/model/services";
import { CloudLocalSource } from "../../src/cloud/task/CloudLocalSource";
import { CloudSessionTasks } from "../../src/cloud/task/CloudSessionTasks";
import { CloudTaskPage } from "../../src/cloud/task/CloudTaskPage";
import { Composer } from "../../src/composer/Composer";
import { recordCloudContinuation } from "../../src/composer/queue/continuations";
import { Button } from "../../src/ui/Button";
import { sendPageEvent } from "../../src/util/pageEvents";
import { START_REMINDER, testCloud, toolEntry, traceEntry, turnReminder } from "../../test/cloudService";
import { createThreadWorld, DIRECTORY, SESSION } from "../../test/thread";

export const title = "Cloud tasks";

const MINUTE_MS = 60_000;
const created = Date.now() - 42 * MINUTE_MS;
const finished = { created, started: created, finished: created + 37 * MINUTE_MS };

const BASE = {
  objective: "Readings drift whenever samples are missing. Weigh them by time, for the river gauges too.",
  directory: DIRECTORY,
  worktree: "/workspace/project",
  time: { created, started: created },
  model: { providerID: "orvane", modelID: "lyra-2" },
  usage: { requests: 31, input: 182_000, output: 9_400, cacheRead: 640_000 },
  estimatedCost: 3.2,
  base: "9f2c41d07be3a1",
  envKeys: ["GAUGE_TOKEN"],
};
const CHANGES = { hasDiff: true, diffstat: { files: 2, additions: 15, deletions: 11 }, time: finished };

const TASKS: readonly CloudTaskRecord[] = [
  {
    ...BASE,
    id: "running",
    title: "Smooth gauge readings",
    status: "running",
    step: "bash: npm test",
    sessionID: SESSION,
    goal: { turns: 2, maxTurns: 8 },
    todos: [
      { content: "Find the cause of the drift", status: "completed" },
      { content: "Keep the ring buffer", status: "cancelled" },
      { content: "Cover gaps with a test", status: "in_progress" },
      { content: "Run the benchmark", status: "pending" },
    ],
  },
  {
    ...BASE,
    ...CHANGES,
    id: "ready",
    title: "Import the 2024 survey",
    status: "ready",
    summary: "The gain now follows the time between two readings.\nTen silent minutes leave an error of 2.1 cm.",
  },
  {
    ...BASE,
    id: "question",
    title: "Why do the tiles flicker?",
    status: "waiting-question",
    question: {
      requestID: "q1",
      questions: [
        {
          header: "Old readings",
          question: "What should happen to readings from before 2020?",
          options: [{ label: "Keep them", description: "as they are" }, { label: "Smooth them again" }],
        },
      ],
    },
  },
  { ...BASE, ...CHANGES, id: "partial", title: "Move charts to a worker", status: "failed", sessionID: SESSION },
  { ...BASE, id: "queued", title: "Port the exporter", status: "queued", queue: { ahead: 2, etaMs: 200_000 } },
  { ...BASE, id: "paused", title: "Rename the station table", status: "running", paused: true },
  { ...BASE, id: "failed", title: "Draft the release notes", status: "failed", reason: "budget exhausted" },
  { ...BASE, id: "stopped", title: "Write tests for gaps", status: "cancelled", time: finished },
];

const TRACE = [
  traceEntry(1, "status", { text: "starting" }),
  traceEntry(2, "user", { text: START_REMINDER }),
  toolEntry(3, "read", { filePath: "/workspace/project/src/gauge.ts" }),
  traceEntry(4, "assistant", { text: "The old filter averaged the last twelve samples." }),
  traceEntry(5, "user", { text: turnReminder(2) }),
  traceEntry(6, "reasoning", { text: "A gap of ten minutes must weigh more than one of ten seconds." }),
  toolEntry(7, "edit", { filePath: "/workspace/project/src/gauge.test.ts" }, { durationMs: 40 }),
  toolEntry(8, "bash", { command: "npm run lint" }, { status: "error", error: "1 failed", errorTruncated: true }),
  toolEntry(9, "bash", { command: "npm test" }, { output: "12 passed", durationMs: 12_400 }),
  traceEntry(10, "goal", { goal: { decision: "continue", turn: 2, reason: "The benchmark is missing" } }),
  toolEntry(11, "bash", { command: "npm run bench" }, { status: "running" }),
].map((entry) => ({ ...entry, time: created + entry.cursor * 3 * MINUTE_MS }));

const DIFF = `diff --git a/src/gauge.ts b/src/gauge.ts
@@ -38,2 +38,2 @@
 let level = series[0].level;
-const window = new Ring(12);
+let last = series[0].at;
diff --git a/src/gauge.test.ts b/src/gauge.test.ts
@@ -0,0 +1 @@
+test("a gap weighs more");
`;

const REPOSITORIES = ["harbor-map", "services/tidewatch"].map((name) => ({
  name,
  directory: name,
  relativePath: name,
}));
const COMPOSER_CLOUD = { Control: CloudDispatchControl, submit: async () => {} };
const stay = () => {};

function createScene() {
  recordCloudContinuation(DIRECTORY, { id: "ready", title: "Import the 2024 survey", sessionID: "ses_1" }, SESSION);
  const cloud = testCloud({ tasks: TASKS, trace: TRACE });
  cloud.replies["diff"] = () => ({ diff: DIFF });
  return { cloud, world: createThreadWorld({ entries: [], sessions: { ses_1: [] } }) };
}

function Sheet({ name, height, children }: { name: string; height: number; children: ReactNode }) {
  const look = { border: "1px solid var(--line)", borderRadius: "var(--r2)", background: "var(--surface)" };
  return (
    <div data-sheet={name} style={{ ...look, height, minWidth: 0 }}>
      {children}
    </div>
  );
}

export default function Cloud() {
  const [scene, setScene] = useState<ReturnType<typeof createScene>>();
  const [isPicking, setPicking] = useState(false);
  useEffect(() => {
    const made = createScene();
    setScene(made);
    return made.world.dispose;
  }, []);
  return scene?.world.wrap(
    <CloudServicesProvider value={scene.cloud.services}>
      <div style={{ display: "grid", gridTemplateColumns: "1fr 1fr", gap: 8, padding: 8 }}>
        {["running", "ready", "question"].map((taskID) => (
          <Sheet key={taskID} name={taskID} height={taskID === "question" ? 640 : 860}>
            <CloudTaskPage taskID={taskID} onBack={stay} />
          </Sheet>
        ))}
        <Sheet name="conversation" height={640}>
          <CloudLocalSource directory={DIRECTORY} sessionID={SESSION} />
          <div style={{ display: "grid", gap: 12, padding: "8px 32px" }}>
            <CloudSessionTasks directory={DIRECTORY} sessionID={SESSION} />
            <p>
              <Button onClick={() => sendPageEvent("ostrel:connect-cloud")}>Connect</Button>{" "}
              <Button onClick={() => setPicking(true)}>Repositories</Button>
            </p>
          </div>
          <Composer sessionID="" cloud={COMPOSER_CLOUD} />
        </Sheet>
        <Sheet name="list" height={400}>
          <CloudTaskPage onBack={stay} />
        </Sheet>
        <Sheet name="missing" height={400}>
          <CloudTaskPage taskID="gone" onBack={stay} />
        </Sheet>
      </div>
      {isPicking && (
        <CloudRepoPicker
          repositories={REPOSITORIES}
          recommendedDirectory="services/tidewatch"
          onConfirm={() => setPicking(false)}
          onClose={() => setPicking(false)}
        />
      )}
    </CloudServicesProvider>,
  );
}
