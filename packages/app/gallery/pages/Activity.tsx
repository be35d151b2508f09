import type { ToolPart } from "@ostrel/protocol/engine";
import { type ReactNode, useMemo } from "react";
import {
  type ActivityItem,
  buildActivityItems,
  routineScopeByMessage,
  viewsOfItem,
} from "../../src/activity/model/items";
import { latestActiveActionLabel } from "../../src/activity/model/wording";
import { InlineDiff } from "../../src/activity/output/InlineDiff";
import { ActivityContentRow } from "../../src/activity/rows/ActivityRows";
import { AssistantFinalAnswer } from "../../src/activity/rows/AssistantFinalAnswer";
import { ContinuousTurnActivity } from "../../src/activity/rows/ContinuousTurnActivity";
import { AssistantPartView } from "../../src/activity/tools/AssistantPart";
import { BackgroundOutputDisclosure, TaskStatusObservation } from "../../src/activity/tools/BackgroundOutput";
import { BatchedProcessItems, RoutineActivityGroup } from "../../src/activity/tools/RoutineGroup";
import { computeDiffHunks } from "../../src/thread/models/diffs";
import { groupPartsForDisplay, groupTerminalActivity } from "../../src/thread/models/displayItems";
import { sessionToolCallKey } from "../../src/util/ids";
import { answerMessage, textPart, toolPart } from "../../test/records";
import { TestWindow } from "../../test/TestWindow";
import { pageRuntime } from "../pageRuntime";
import { useSay } from "../useSay";
import "./thread.css";

export const title = "Activity: rows, steps, tools";

const DIRECTORY = "/home/ada/tidewatch";
const BEFORE = `export function smooth(series: Reading[]) {
  const size = 12;
  return series.map((r, i) => {
    const from = Math.max(0, i - size);
    return mean(series.slice(from, i));
  });
}
`;
const AFTER = `export function smooth(series: Reading[]) {
  let { last, at: level } = series[0];
  return series.map((r) => {
    level += gain(r.at - last) * (r.level - level);
    return level;
  });
}
`;

const now = Date.now();
const time = (ms: number) => ({ start: now - 60_000, end: now - 60_000 + ms });
let count = 0;
function call(tool: string, state: object, messageID = "msg_a"): ToolPart {
  count += 1;
  return toolPart(tool, { time: time(1400), ...state }, { id: `prt_${count}`, callID: `call_${count}`, messageID });
}

const read = call("read", {
  input: { filePath: `${DIRECTORY}/src/river/gauge.ts` },
  output: "End of file - total 214 lines",
  title: "src/river/gauge.ts",
});
const grep = call("grep", { input: { pattern: "gain(", path: "src" }, metadata: { matches: 7 }, title: "gain(" });
const edit = call("edit", {
  input: { filePath: "src/smooth.ts" },
  title: "src/smooth.ts",
  metadata: { filediff: { file: "src/smooth.ts", before: BEFORE, after: AFTER, additions: 3, deletions: 4 } },
});
const patch = call("apply_patch", {
  title: "2 files",
  metadata: {
    files: [
      { relativePath: "src/a.ts", filePath: "src/a.ts", type: "update", diff: "@@ -1,1 +1,2 @@\n-a\n+b\n+c\n" },
      { relativePath: "src/b.ts", filePath: "src/b.ts", type: "update", diff: "@@ -1,1 +1,1 @@\n-a\n+b\n" },
    ],
  },
});
const lint = call("bash", {
  input: { command: "npm run lint" },
  metadata: { exit: 2 },
  output: "src/smooth.ts:2:7 'size' is never used",
});
const build = call("bash", { input: { command: "npm run build" }, output: "Built in 2.1 s", metadata: { exit: 0 } });
const running = call("bash", {
  status: "running",
  input: { command: "npm test" },
  metadata: { output: "smooth keeps the level\n✓ gauge drifts (14 ms)\n" },
  time: { start: now - 12_000 },
});
const waiting = call("bash", { status: "running", input: { command: "npm run bench -- --gauge river" } });
const broken = call("webfetch", {
  status: "error",
  input: { url: "https://tides.example/api" },
  error: "Request failed: getaddrinfo ENOTFOUND tides.example",
});
const todo = call("todowrite", {
  input: {
    todos: [
      { id: "1", content: "Read the filter", status: "completed" },
      { id: "2", content: "Use the gain in the river gauges", status: "in_progress" },
      { id: "3", content: "Run the benchmark", status: "pending" },
      { id: "4", content: "Rename the station table", status: "cancelled" },
    ],
  },
});
const letter = call("send_message", {
  input: { to: "harbor-map", message: "The gauge filter changed: please rebuild the tiles.", summary: "New filter" },
  metadata: { status: "queued", success: true, targetSessionID: "ses_harbor" },
});
const subagent = (id: string, description: string, state: object = {}) =>
  call("task", {
    input: { subagent_type: "explore", description, prompt: description },
    metadata: { sessionId: `ses_${id}`, model: { providerID: "p", modelID: "scripted" } },
    output: "All five gauges report every ten minutes.",
    title: description,
    ...state,
  });
const subagents = [
  subagent("done", "Survey the gauges"),
  subagent("runs", "Read the tide tables", { status: "running", output: undefined }),
  subagent("error", "Ask the harbour office", { status: "error", error: "The subagent was stopped" }),
];
const reads = [1, 2].map((n) =>
  call("bash_output", { output: `line ${n}`, metadata: { status: n === 1 ? "running" : "exited", exitCode: n - 1 } }),
);
const tasks = call("task_status", {
  output: JSON.stringify([
    { id: "task_1", currentActivity: "Reading tide tables", description: "Survey the gauges", status: "running" },
  ]),
});

function viewsOf(...parts: readonly ToolPart[]) {
  return groupPartsForDisplay(parts, DIRECTORY).flatMap((view) => groupTerminalActivity([view]));
}

const WAITING = new Set([sessionToolCallKey(waiting)]);
const preview = () => {};

function Steps({ parts, active = false }: { readonly parts: readonly ToolPart[]; readonly active?: boolean }) {
  const { items } = buildActivityItems(viewsOf(...parts), {
    stableToolLayout: true,
    compactRoutineTools: true,
    routineScopeByMessageID: routineScopeByMessage([answerMessage("msg_a", 1)]),
    waitingToolReferences: WAITING,
  });
  const scope = { directory: DIRECTORY, sessionID: "ses_1", turnID: "msg_u", active };
  const renderItem = (item: ActivityItem): ReactNode =>
    item.kind === "routine" ? (
      <ActivityContentRow key={item.id} status="completed" headerMode="delegated">
        <RoutineActivityGroup
          id={item.id}
          views={item.views}
          inline
          inspectable
          onWorkspacePreview={preview}
          waitingToolReferences={WAITING}
          {...scope}
        />
      </ActivityContentRow>
    ) : (
      viewsOfItem(item).map((view) => (
        <ActivityContentRow key={view.id} status="completed" headerMode="delegated">
          <AssistantPartView view={view} embedded processSubagent compactMutation {...scope} />
        </ActivityContentRow>
      ))
    );
  return (
    <BatchedProcessItems
      items={items}
      renderItem={renderItem}
      inputsOf={() => []}
      onWorkspacePreview={preview}
      waitingToolReferences={WAITING}
      {...scope}
    />
  );
}

function Case({ name, children }: { readonly name: string; readonly children: ReactNode }) {
  return (
    <section>
      <h2>{name}</h2>
      <div className="thread-message">{children}</div>
    </section>
  );
}

export default function Activity() {
  const say = useSay();
  const liveParts = [read, grep, edit, running];
  const single = (part: ToolPart) =>
    viewsOf(part).map((view) => (
      <AssistantPartView
        key={view.id}
        view={view}
        directory={DIRECTORY}
        sessionID="ses_1"
        turnID="msg_u"
        onWorkspacePreview={preview}
      />
    ));
  const runtime = useMemo(() => pageRuntime({ fill: (store) => void store.ensureInstance(DIRECTORY) }), []);
  return (
    <TestWindow runtime={runtime} directory={DIRECTORY}>
      <main className="thread gallery-thread">
        <div>
          <Case name={say("A turn that runs", "正在进行的一轮")}>
            <ContinuousTurnActivity
              completed={false}
              start={now - 75_000}
              activeToolLabel={latestActiveActionLabel(viewsOf(...liveParts))}
              publicSummary={say("I'll look at the filter first.", "我先看看滤波器。")}
            >
              <Steps parts={liveParts} active />
            </ContinuousTurnActivity>
          </Case>
          <Case name={say("Nothing to show yet", "还没有步骤")}>
            <ContinuousTurnActivity
              completed={false}
              start={now - 4000}
              progressModel={{ signalAt: now - 4000, retry: false, stopping: false }}
            />
          </Case>
          <Case name={say("Over: folded, and opened", "结束后：折叠与展开")}>
            <ContinuousTurnActivity completed start={now - 138_000} end={now}>
              <Steps parts={[read]} />
            </ContinuousTurnActivity>
            <AssistantFinalAnswer messageID="msg_a">
              {say("The gain now follows the time between two readings.", "增益现在取决于两次读数的间隔。")}
            </AssistantFinalAnswer>
            <ContinuousTurnActivity completed disclosurePolicy="user-open">
              <Steps parts={[read, grep, lint, edit, todo, broken]} />
            </ContinuousTurnActivity>
            <ContinuousTurnActivity completed status="interrupted" start={now - 9000} end={now}>
              <Steps parts={[read]} />
            </ContinuousTurnActivity>
          </Case>
          <Case name={say("Routine calls, line by line", "常规调用，逐行")}>
            <RoutineActivityGroup
              id="rows"
              inline
              views={viewsOf(read, grep, edit, lint, build, running, waiting, broken)}
              directory={DIRECTORY}
              sessionID="ses_1"
              turnID="msg_u"
              onWorkspacePreview={preview}
              waitingToolReferences={WAITING}
            />
          </Case>
        </div>
        <div>
          <Case name={say("Calls on their own", "单独的调用")}>
            {single(edit)}
            {single(patch)}
            {single(broken)}
            {single(letter)}
            {single(todo)}
            {groupTerminalActivity(groupPartsForDisplay([build, lint], DIRECTORY)).map((view) => (
              <AssistantPartView key={view.id} view={view} directory={DIRECTORY} />
            ))}
          </Case>
          <Case name={say("Subagents", "子代理")}>{subagents.map(single)}</Case>
          <Case name={say("Background", "后台")}>
            <BackgroundOutputDisclosure views={viewsOf(...reads)} />
            <TaskStatusObservation views={viewsOf(tasks)} />
          </Case>
          <Case name={say("Thoughts, files", "思考与文件")}>
            <AssistantPartView
              directory={DIRECTORY}
              streaming
              view={{
                type: "reasoning",
                id: "r",
                part: { ...textPart(""), type: "reasoning", text: "The window is fixed.\n**Gain must follow time**" },
              }}
            />
            <AssistantPartView
              directory={DIRECTORY}
              onWorkspacePreview={preview}
              view={{
                type: "patch",
                id: "p",
                part: { ...textPart(""), type: "patch", files: ["src/a.ts", "src/b.ts", "src/c.ts", "src/d.ts"] },
              }}
            />
          </Case>
          <Case name={say("Diff", "差异")}>
            <InlineDiff
              directory={DIRECTORY}
              files={[
                { file: `${DIRECTORY}/src/smooth.ts`, hunks: computeDiffHunks("a", BEFORE, AFTER), newLineCount: 40 },
                { file: "assets/logo.png", hunks: [] },
              ]}
              onWorkspacePreview={preview}
              hunkHeader="compact"
              syntaxHighlight
              collapseUnchanged
            />
          </Case>
        </div>
      </main>
    </TestWindow>
  );
}
