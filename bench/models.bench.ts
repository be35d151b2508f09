/** What the conversation's models cost: for a turn of many tool calls, and for the worst diff. */

import { createTurnDiffCollector } from "../packages/app/src/thread/models/changes";
import { computeDiffHunks } from "../packages/app/src/thread/models/diffs";
import { groupPartsForDisplay } from "../packages/app/src/thread/models/displayItems";
import { summarizeFileDiffs } from "../packages/app/src/thread/models/fileChanges";
import type { MessageInfo, MessagePart, ToolPart } from "../packages/protocol/src/engine";
import { type BenchRow, median, row } from "./rows";

const CALLS = 200;
const COLD_ROUNDS = 15;
const WARM_ROUNDS = 100;
const COLD_LIMIT_MS = 30;
const WARM_LIMIT_MS = 1;
const DIFF_LIMIT_MS = 100;

const milliseconds = (name: string, value: number, limit?: number) => row(name, value, "ms", limit);

function measure(run: () => unknown): number {
  const start = performance.now();
  run();
  return performance.now() - start;
}

const MESSAGES: MessageInfo[] = [
  { id: "msg_1", sessionID: "ses_1", role: "user", time: { created: 1 } },
  {
    id: "msg_2",
    sessionID: "ses_1",
    role: "assistant",
    parentID: "msg_1",
    finish: "stop",
    time: { created: 2, completed: 3 },
  },
];

function callPart(index: number, round: number): ToolPart {
  const place = {
    id: `prt_${index}`,
    sessionID: "ses_1",
    messageID: "msg_2",
    callID: `call_${index}`,
    type: "tool",
  } as const;
  const state = {
    status: "completed",
    output: "ok",
    title: "",
    metadata: {},
    time: { start: index, end: index + 1 },
  } as const;
  const file = `/project/src/part${index % 40}.ts`;
  const lines = Array.from({ length: 60 }, (_, line) => `  const value${line} = read(${line}, ${index}, ${round});`);
  const before = lines.join("\n");
  if (index % 4 === 0) {
    const after = before.replace("value7 =", "changed =").replace("value40", "other40");
    return {
      ...place,
      tool: "edit",
      state: { ...state, title: file, input: { filePath: file, oldString: before, newString: after } },
    };
  }
  if (index % 4 === 1)
    return {
      ...place,
      tool: "bash",
      state: { ...state, input: { command: `npm test ${index}` }, metadata: { exit: 0 } },
    };
  if (index % 4 === 2)
    return { ...place, tool: "write", state: { ...state, title: file, input: { filePath: file, content: before } } };
  return { ...place, tool: "read", state: { ...state, title: file, input: { filePath: file } } };
}

/** All that a turn shows of its calls: items with their tool views and diffs, and the summary of its changes. */
function buildTurn(parts: readonly MessagePart[]): void {
  for (const part of parts) groupPartsForDisplay([part], "/project");
  const collect = createTurnDiffCollector(MESSAGES, { partsByMessageID: { msg_2: parts }, directory: "/project" });
  summarizeFileDiffs(collect("msg_1"), "/project");
}

export async function run(): Promise<BenchRow[]> {
  const turn = (round: number) => Array.from({ length: CALLS }, (_, index) => callPart(index, round));
  const cold = Array.from({ length: COLD_ROUNDS }, (_, round) => {
    const parts = turn(round);
    return measure(() => buildTurn(parts));
  });
  const parts = turn(COLD_ROUNDS);
  buildTurn(parts);
  const warm = Array.from({ length: WARM_ROUNDS }, (_, round) => {
    // An edit: the kind of call that takes longest.
    parts[0] = callPart(0, round);
    return measure(() => buildTurn(parts));
  });
  const text = (word: string) =>
    Array.from({ length: 30_000 }, (_, line) => `${word} ${line * 7919} ${word} ${line}`).join("\n");
  const [old, next] = [text("harbour"), text("weather")];
  const worstDiff = (other: string) =>
    Math.max(...Array.from({ length: 5 }, () => measure(() => computeDiffHunks("a", old, other))));
  return [
    milliseconds(`models of a turn with ${CALLS} tool calls, from cold`, median(cold), COLD_LIMIT_MS),
    milliseconds("the same while the code itself is new to the page", cold[0] ?? 0),
    milliseconds("the same after one part has changed", median(warm), WARM_LIMIT_MS),
    milliseconds("two texts of 1 MiB with nothing in common", worstDiff(next), DIFF_LIMIT_MS),
    milliseconds("the same lines in reverse", worstDiff(old.split("\n").reverse().join("\n"))),
    milliseconds("the same text with one line changed", worstDiff(old.replace("harbour 7919", "x"))),
  ];
}
