/*
 * Lays out permission cards, question cards, the strips above the composer, turn status lines and
 * outgoing messages in their various states. Small builders fill in the required fields of each
 * record, so a fixture spells out only what makes it different. Data reaches the views in two
 * ways: some is written into the store of a runtime built on first render, and the rest goes in
 * directly as props. The ids have to agree across both ways, since the permission reply state and
 * the plan question are matched by id.
 */
import type { PermissionRequest, QuestionRecord, SubQuestion } from "@ostrel/protocol/engine";
import { type ReactNode, useMemo } from "react";
import { translate } from "../../src/i18n/translate";
import type { BackgroundActivity } from "../../src/prompts/background/activity";
import { BackgroundActivityStrip } from "../../src/prompts/background-strip/BackgroundActivityStrip";
import { GoalCompletionStatus } from "../../src/prompts/goal/GoalCompletionStatus";
import { GoalDock } from "../../src/prompts/goal/GoalDock";
import { PermissionCard } from "../../src/prompts/permission/PermissionCard";
import { getPermissionReplyState } from "../../src/prompts/permission/replyState";
import { QuestionCard } from "../../src/prompts/question-card/QuestionCard";
import { QuestionDock } from "../../src/prompts/question-dock/QuestionDock";
import { PendingUserMessage } from "../../src/prompts/queued/PendingUserMessage";
import { QueuedMessageTray } from "../../src/prompts/queued/QueuedMessageTray";
import { FloatingPlan } from "../../src/prompts/turn-status/FloatingPlan";
import { ResponseStatus } from "../../src/prompts/turn-status/ResponseStatus";
import type { ResponsePhase } from "../../src/prompts/turn-status/responsePhase";
import type { SendQueueEntry } from "../../src/state/sendQueueDocument";
import { TestWindow } from "../../test/TestWindow";
import "../../src/prompts/queued/UserBubble.css";
import { toolPart } from "../../test/records";
import { pageRuntime } from "../pageRuntime";
import { useSay } from "../useSay";
import "./thread.css";

export const title = "Permissions, questions, live status";

const DIRECTORY = "/home/ada/tidewatch";
const SESSION = "ses_1";

/**
 * The fields are spread last, so whatever a caller gives replaces the empty defaults. A request
 * that names no patterns still has empty arrays and an empty metadata object, never undefined.
 */
function permission(id: string, kind: string, fields: Partial<PermissionRequest> = {}): PermissionRequest {
  return { id, sessionID: SESSION, permission: kind, patterns: [], always: [], metadata: {}, ...fields };
}

/**
 * The generated tail adds 18 lines, numbered 16 to 33 because the index starts at 0. The space in
 * front of each one matters: in a unified diff it marks a context line, and without it the line
 * would be neither context, addition nor removal.
 */
const DIFF = `--- a/src/smooth.ts
+++ b/src/smooth.ts
@@ -9,6 +9,7 @@
 export function smooth(series: Reading[]) {
-  const size = 12;
-  return series.map((r, i) => {
-    const from = Math.max(0, i - size);
+  let { last, at: level } = series[0];
+  return series.map((r) => {
+    level += gain(r.at - last) * (r.level - level);
${Array.from({ length: 18 }, (_, index) => ` // line ${index + 16}`).join("\n")}
`;

/**
 * One request for each shape of card. The shell and web requests carry patterns to allow for good,
 * the edit carries its diff in metadata, and the remote command has a critical safety check that
 * suppresses the lasting permission. The ids per_ssh and per_note are looked up again in the
 * component, so renaming them here alone would lose the source line and the prepared reply.
 */
const REQUESTS: readonly PermissionRequest[] = [
  permission("per_bash", "bash", { patterns: ["npm run bench -- --gauge river"], always: ["npm run bench *"] }),
  permission("per_edit", "edit", { patterns: ["src/smooth.ts"], metadata: { diff: DIFF, filepath: "src/smooth.ts" } }),
  permission("per_ssh", "ssh_exec", {
    metadata: {
      host: "gauge-7.harbor",
      username: "ada",
      port: 2222,
      command: "systemctl restart recorder --token=s3cret",
      cwd: "/srv/recorder",
      safetyCheck: { reason: "The command restarts a service.", critical: true, suppressAlwaysAllow: true },
    },
  }),
  permission("per_peer", "send_message", {
    metadata: { to: "harbor-map", summary: "New filter", message: "Please rebuild the tiles.", notify_when_idle: true },
  }),
  permission("per_note", "webfetch", { patterns: ["https://tides.example/api"], always: ["https://tides.example/*"] }),
];

/**
 * Each partial question is spread over blank defaults, so one given only as a question, such as
 * the second in que_dock, becomes an item with an empty header and no options. The fields come
 * last and can replace anything in the record, even the questions.
 */
function question(id: string, questions: readonly Partial<SubQuestion>[], fields: Partial<QuestionRecord> = {}) {
  const record: QuestionRecord = {
    id,
    sessionID: SESSION,
    kind: "ordinary",
    questions: questions.map((each) => ({ header: "", question: "", options: [], ...each })),
    ...fields,
  };
  return record;
}

/**
 * The indented lines belong to the list item above them in Markdown, so each step can carry a
 * description. The backticks around the path are escaped because the text itself is a template
 * literal.
 */
const PLAN = `# Gain that follows time

The filter weighs readings by their age.

- [x] Read the filter
  It averages the last twelve samples.
- [ ] Replace the window by a gain
  \`src/smooth.ts\`
- [ ] Run the benchmark
`;
/**
 * The message and call ids are the ones que_4 names in its tool field. Both places must change
 * together, or the question no longer points at this running plan call.
 */
const PLAN_PARTS = {
  msg_plan: [toolPart("plan_exit", { status: "running" }, { messageID: "msg_plan", callID: "call_plan" })],
};

/**
 * The text is stored twice, once for display and once inside the request, and a single argument
 * keeps the two the same. Entries start as queued; the callers below override the state to show a
 * message being sent, one that failed, and one whose delivery is unknown.
 */
function entry(id: string, text: string, fields: Partial<SendQueueEntry> = {}): SendQueueEntry {
  const request = { parts: [{ type: "text" as const, text }] };
  return { id, directory: DIRECTORY, sessionID: SESSION, text, request, createdAt: 1, state: "queued", ...fields };
}

/**
 * Each phase becomes one status line and serves as its React key, so a phase may appear here only
 * once.
 */
const PHASES: readonly ResponsePhase[] = ["thinking", "tools", "replying", "approval", "retrying", "failed"];

/**
 * Used twice: stored as the session's running goal, and spread into the completion record, which
 * adds the message ids and the finishing times.
 */
const GOAL = {
  sessionID: SESSION,
  objective: "Every gauge uses the gain that follows time",
  status: "active" as const,
  turns: 3,
  maxTurns: 20,
  time: { created: 1, updated: 1 },
};
/**
 * The status and its text are paired by position, so index 1 gives the in-progress item "Use the
 * gain in the river gauges". The empty fallback covers a status added without a text, and also
 * satisfies the type of an indexed read.
 */
const TODOS = (["completed", "in_progress", "pending"] as const).map((status, index) => ({
  id: `${index}`,
  content: ["Read the filter", "Use the gain in the river gauges", "Run the benchmark"][index] ?? "",
  status,
  priority: "medium",
}));
/**
 * The counts are written out rather than derived, so they must be kept in agreement with the
 * lists: two task ids go with a task count of 2, and the empty run list goes with a run count of
 * 0.
 */
const BACKGROUND: BackgroundActivity = {
  state: "running",
  states: ["running"],
  runs: [],
  runCount: 0,
  runningRunCount: 0,
  taskIDs: ["task_1", "task_2"],
  taskCount: 2,
  runningTaskCount: 2,
  runningNodes: [],
  nodesSyncing: false,
  snapshotUnknown: false,
  otherIntentRunning: false,
  openRunID: undefined,
  turnOutcomes: new Map(),
};

/**
 * Gives a group of samples its heading and puts them in the same message wrapper, so the cards are
 * laid out as they would be within a thread.
 */
function Case({ name, children }: { readonly name: string; readonly children: ReactNode }) {
  return (
    <section>
      <h2>{name}</h2>
      <div className="thread-message">{children}</div>
    </section>
  );
}

export default function Prompts() {
  const say = useSay();
  // Built once per mount because the dependency list is empty. Making a runtime on each render
  // would hand the views a fresh store and throw away whatever had been typed or answered in them.
  const runtime = useMemo(() => {
    const made = pageRuntime({
      fill: (store) => {
        const instance = store.ensureInstance(DIRECTORY);
        // Copied because REQUESTS is a readonly array; changes the store makes to its list then
        // stay out of the fixture.
        instance.permissions[SESSION] = [...REQUESTS];
        instance.hydration = "ready";
        instance.sessions = [
          {
            id: SESSION,
            slug: SESSION,
            projectID: "prj",
            directory: DIRECTORY,
            title: "Smooth gauge readings",
            version: "1",
            time: { created: 1, updated: 1 },
          },
        ];
        instance.goals[SESSION] = GOAL;
        // This record is for QuestionDock, which is given only a directory and a session id. The
        // question cards further down receive their records as props and are not in the store.
        instance.questions[SESSION] = [
          question("que_dock", [
            {
              header: "Gauges",
              question: "Which gauges should use the new gain?",
              options: [
                { label: "All of them", description: "Rivers and harbours" },
                { label: "Only the river gauges" },
              ],
            },
            { question: "Anything else?" },
          ]),
        ];
      },
      actions: { replyPermission: () => new Promise(() => {}) },
    });
    // The runtime has to exist before this call, as the reply state is looked up by runtime,
    // directory, session and request id. Writing it in advance shows the card with an open message
    // and a failed attempt. A reply sent from a card, by contrast, stays in flight, because the
    // replyPermission action returns a promise that never settles.
    const note = getPermissionReplyState(made, DIRECTORY, SESSION, "per_note");
    note.write({
      message: "Use the cached table.",
      editing: true,
      error: translate("request.failure.connection"),
      pending: false,
    });
    return made;
  }, []);
  // Shares the fixed props of the question cards. The parts are empty by default; only the plan
  // question passes some, since it refers to a tool call.
  const ask = (record: QuestionRecord, parts = {}) => (
    <QuestionCard request={record} latest={false} parts={parts} mode="code" directory={DIRECTORY} />
  );
  // The left column holds permissions and live status, the right one questions and outgoing
  // messages. The status lines take their start from the clock at render time, so each begins at
  // 12 s and a new render of the page moves it. The completed goal runs from 1 to 480,000 ms, a
  // millisecond short of eight minutes.
  return (
    <TestWindow runtime={runtime} directory={DIRECTORY}>
      <main className="thread gallery-thread">
        <div>
          <Case name={say("Permissions", "权限")}>
            {REQUESTS.map((request) => (
              <PermissionCard
                key={request.id}
                request={request}
                latest={false}
                mode="code"
                directory={DIRECTORY}
                parts={{}}
                source={request.id === "per_ssh" ? { agent: "explore", description: "Survey the gauges" } : undefined}
              />
            ))}
          </Case>
          <Case name={say("Above the composer", "输入框上方")}>
            <GoalDock sessionID={SESSION} />
            <GoalCompletionStatus
              completion={{
                ...GOAL,
                key: "1",
                messageID: "msg_1",
                parentID: "msg_0",
                createdAt: 1,
                completedAt: 480_000,
              }}
            />
            <FloatingPlan todos={TODOS} running />
            <BackgroundActivityStrip
              activity={BACKGROUND}
              directory={DIRECTORY}
              sessionID={SESSION}
              taskTarget={{}}
              connection="synced"
              progress={{
                sessionID: SESSION,
                messageID: "msg_1",
                turnID: "msg_0",
                createdAt: 1,
                text: say("Two of five gauges are read.", "五个测站已读取两个。"),
              }}
            />
            <QuestionDock directory={DIRECTORY} sessionID={SESSION}>
              {null}
            </QuestionDock>
          </Case>
          <Case name={say("What goes on", "正在做什么")}>
            {PHASES.map((phase) => (
              <ResponseStatus
                key={phase}
                phase={phase}
                detail={phase === "thinking" ? say("The gain must follow time", "增益必须随时间变化") : undefined}
                start={Date.now() - 12_000}
              />
            ))}
          </Case>
        </div>
        <div>
          <Case name={say("Questions", "提问")}>
            {ask(
              question("que_1", [
                {
                  header: say("Gauges", "测站"),
                  question: say("Which gauges should use the new gain?", "哪些测站使用新的增益？"),
                  options: [
                    { label: say("All of them", "全部") },
                    { label: say("Only the river gauges", "仅河流测站") },
                  ],
                  custom: false,
                },
              ]),
            )}
            {ask(
              question("que_2", [
                {
                  header: say("Checks", "检查"),
                  question: say("What shall I run before I commit?", "提交前运行哪些检查？"),
                  options: [{ label: "lint" }, { label: "test" }, { label: "bench" }],
                  multiple: true,
                  detail: Array.from({ length: 14 }, (_, index) => `- ${say("Check", "检查")} ${index + 1}`).join("\n"),
                },
                { header: "SSH", question: say("Password for ada@gauge-7", "ada@gauge-7 的密码"), secret: true },
              ]),
            )}
            {ask(
              question("que_3", [
                {
                  header: "SSH Host Key",
                  question: "WARNING: host key for gauge-7.harbor has changed (SHA256:9f2Kq+71/aZ)",
                  options: [{ label: "Trust", description: "Store the new key" }, { label: "Cancel" }],
                  custom: false,
                },
              ]),
            )}
            {ask(
              question(
                "que_4",
                [
                  {
                    header: "Plan",
                    question: "Proceed?",
                    detail: PLAN,
                    options: [{ label: "Manual" }, { label: "Auto" }, { label: "Continue planning" }],
                    custom: false,
                  },
                ],
                { tool: { messageID: "msg_plan", callID: "call_plan" } },
              ),
              PLAN_PARTS,
            )}
          </Case>
          <Case name={say("Prompts on their way", "发送中的消息")}>
            <PendingUserMessage
              pending={{ item: entry("q1", "Use it for the river gauges too.", { state: "sending" }), syncing: false }}
            />
            <PendingUserMessage
              pending={{
                item: entry("q2", "Then run the benchmark.", {
                  state: "failed",
                  error: "发送失败",
                  messageID: "msg_2",
                }),
                syncing: false,
              }}
            />
            <QueuedMessageTray
              directory={DIRECTORY}
              sessionID={SESSION}
              items={[
                entry("q3", "Draft the release notes"),
                entry("q4", "Rename the station table", { state: "failed", deliveryUnknown: true, messageID: "msg_4" }),
              ]}
            />
          </Case>
        </div>
      </main>
    </TestWindow>
  );
}
