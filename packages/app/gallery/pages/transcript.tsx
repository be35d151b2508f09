import type { MessageEntry, MessagePart } from "@ostrel/protocol/engine";
import { useEffect, useState } from "react";
import type { WorkspaceMode } from "../../src/state/activeSession";
import { ThreadView } from "../../src/transcript/view/ThreadView";
import {
  createThreadWorld,
  DIRECTORY,
  type PartInput,
  prompt,
  reply,
  SESSION,
  type ThreadWorld,
  tool,
  words,
} from "../../test/thread";

export const title = "Conversations in all states";

const PICTURE =
  "data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='320' height='180'%3E%3Crect width='320' height='180' fill='%23dbe7f3'/%3E%3Cpath d='M0 130q40-60 80-20t80-30 80 10 80-40' fill='none' stroke='%231d4ed8' stroke-width='4'/%3E%3C/svg%3E";

const running =
  (name: string, input: Record<string, unknown>): PartInput =>
  (key) => ({
    ...key,
    type: "tool",
    tool: name,
    callID: `call_${key.id}`,
    state: { status: "running", input, time: { start: Date.now() } },
  });

const synthetic = (entry: MessageEntry, metadata: Record<string, unknown>): MessageEntry => ({
  ...entry,
  parts: entry.parts.map((part) => ({ ...part, synthetic: true, metadata }) as MessagePart),
});

const TODOS = [
  { id: "1", content: "Find the cause", status: "completed", priority: "high" },
  { id: "2", content: "Use the gain in the river gauges", status: "in_progress", priority: "high" },
  { id: "3", content: "Run the benchmark", status: "pending", priority: "low" },
] as const;

/** Two turns: a rich answer, and one with an edit, a task list and a running command. */
function gaugeConversation(): MessageEntry[] {
  const question = prompt(
    "Readings from the harbour gauge drift whenever samples are missing. Find out why and fix it.",
  );
  const edit: PartInput = (key) => ({
    ...key,
    type: "tool",
    tool: "edit",
    callID: `call_${key.id}`,
    state: {
      status: "completed",
      input: { filePath: `${DIRECTORY}/src/river/gauge.ts` },
      output: "done",
      title: "src/river/gauge.ts",
      metadata: {
        filediff: {
          file: "src/river/gauge.ts",
          additions: 2,
          deletions: 1,
          before: "for (const r of series) {\n  level = mean(window.push(r.level));\n}\n",
          after:
            "for (const r of series) {\n  level += gain(r.at - last, TAU) * (r.level - level);\n  last = r.at;\n}\n",
        },
      },
      time: { start: 1, end: 40 },
    },
  });
  const first = [
    question,
    reply(
      question,
      ["I look at the filter first.", tool("read", { filePath: "src/gauge.ts" }, "text", "src/gauge.ts")],
      {
        finish: "tool-calls",
      },
    ),
    reply(question, [
      "The old filter averaged the last twelve samples, so ten silent minutes weighed no more than ten seconds. " +
        "The gain now follows the time between two readings:\n\n$$\\alpha = 1 - e^{-\\Delta t / \\tau}$$\n\n" +
        "```ts\nconst gain = 1 - Math.exp(-(now - last) / tau);\nlevel += gain * (reading - level);\n```\n\n" +
        "| Silence | Error before | Error now |\n| --- | ---: | ---: |\n| 30 s | 0.8 cm | 0.7 cm |\n| 10 min | 6.4 cm | 2.1 cm |",
    ]),
  ];
  const next = prompt("Good. Use it for the river gauges too, then run the benchmark.");
  return [
    ...first,
    next,
    reply(next, [tool("read", { filePath: "src/river/gauge.ts" }, "text", "src/river/gauge.ts"), edit], {
      finish: "tool-calls",
    }),
    reply(next, [tool("todowrite", { todos: TODOS }), running("bash", { command: "npm run bench -- --gauge river" })], {
      finish: "",
    }),
  ];
}

function recordsConversation(): MessageEntry[] {
  const files = prompt("Compare the sketch with the table.", {}, "ses_records");
  const { id: messageID, sessionID } = files.info;
  files.parts.push(
    { id: "prt_f1", sessionID, messageID, type: "file", mime: "image/svg+xml", url: PICTURE, filename: "river.svg" },
    {
      id: "prt_f2",
      sessionID,
      messageID,
      type: "file",
      mime: "application/pdf",
      url: `file://${DIRECTORY}/levels.pdf`,
      filename: "levels.pdf",
      source: { type: "file", path: `${DIRECTORY}/levels.pdf` },
    },
  );
  const compared = reply(files, ["Both show the flood of January 5. The table starts an hour later."]);
  const compaction = prompt("", {}, sessionID);
  compaction.parts = [
    { id: "prt_c", sessionID, messageID: compaction.info.id, type: "compaction", auto: true } as MessagePart,
  ];
  const summary = reply(compaction, ["The sketch and the table were compared."], {
    summary: true,
    agent: "compaction",
  });
  const letter = synthetic(prompt("The survey is imported.", {}, sessionID), {
    kind: "peer-message",
    body: "The survey is imported: 412 stations, 3 without a position.",
    origin: {
      kind: "peer",
      from: "ses_0123456789abcdefghijABCDEF",
      fromName: "Import the 2024 survey",
      fromRef: "4f2a9c",
    },
  });
  const thanks = reply(letter, ["Thank you. I use the positions from now on."]);
  const failing = prompt("Send the table to the harbour office.", {}, sessionID);
  const failure = reply(failing, [], {
    finish: "other",
    error: { name: "APIError", data: { message: "The model is overloaded. Try again later." } },
  });
  return [files, compared, compaction, summary, letter, thanks, failing, failure];
}

function stoppedConversation(): MessageEntry[] {
  const question = prompt("Count the readings of each station.", {}, "ses_stopped");
  return [
    question,
    reply(question, [tool("grep", { pattern: "station" }, "7 matches", "station"), `${words(14)} …`], {
      finish: "other",
      error: { name: "MessageAbortedError", data: { message: "Aborted" } },
    }),
  ];
}

function writtenConversation(): MessageEntry[] {
  const question = prompt("Explain the filter.", {}, "ses_written");
  return [question, reply(question, [`${words(60)}.\n\n1. ${words(12, 3)}\n2. ${words(9, 5)}`], { finish: "" })];
}

/** Another process runs this conversation. */
const FOREIGN = { sessionID: "ses_stopped", owned: false, available: false, epoch: 3, pid: 4127, mode: "run" };

function createWorld(): ThreadWorld {
  const world = createThreadWorld({
    entries: gaugeConversation(),
    busy: true,
    todos: TODOS,
    answers: [
      { get: "/session/ses_stopped/ownership", reply: FOREIGN },
      { post: "/session/ses_stopped/ownership", reply: FOREIGN },
    ],
    sessions: {
      ses_records: recordsConversation(),
      ses_stopped: stoppedConversation(),
      ses_written: writtenConversation(),
      ses_new: [],
    },
  });
  setTimeout(() => {
    world.send("session.status", { sessionID: "ses_written", status: { type: "busy" } });
    world.send("permission.asked", {
      id: "per_1",
      sessionID: SESSION,
      permission: "bash",
      patterns: ["npm run bench -- --gauge river"],
      always: ["npm run *"],
      metadata: {},
    });
  }, 300);
  return world;
}

const FRAMES: readonly (readonly [sessionID: string, height: number, mode?: WorkspaceMode])[] = [
  [SESSION, 810],
  ["ses_records", 810],
  ["ses_written", 420],
  ["ses_stopped", 420],
  ["ses_new", 480],
  [SESSION, 480, "doc"],
  ["ses_new", 480, "doc"],
];

export default function TranscriptPage() {
  const [world, setWorld] = useState<ThreadWorld>();
  useEffect(() => {
    const created = createWorld();
    setWorld(created);
    return created.dispose;
  }, []);
  if (!world) return <p />;
  return world.wrap(
    <div style={{ display: "grid", gridTemplateColumns: "1fr 1fr", gap: 1, background: "var(--line)" }}>
      {FRAMES.map(([sessionID, height, mode = "code"]) => (
        <div key={`${sessionID} ${mode}`} style={{ height, minWidth: 0, background: "var(--surface)" }}>
          <ThreadView
            sessionID={sessionID}
            mode={mode}
            readingScope={mode}
            workspaceDirectory={DIRECTORY}
            onForkAnswer={async () => {}}
          />
        </div>
      ))}
    </div>,
  );
}
