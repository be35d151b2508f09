import { stripVTControlCharacters } from "node:util";
import type { Fields, MessageError, SubQuestion, TodoItem } from "@ostrel/protocol/engine";
import { SAMPLES } from "./samples";
import type { Outcome, Step, WorkflowStep } from "./steps";

const SHOWN_LINES = 30;
const SHOWN_CHARACTERS = 2_000;
const SAMPLE_NAMES = Object.keys(SAMPLES).join(", ");
const HELP = `This is a stand-in for the engine: it has no model, but it truly works in your folder. Type one of these lines, or several at once.

| Type | 或输入 | What happens |
|---|---|---|
| \`list\`, \`list FOLDER\` | 列出 | shows files |
| \`read FILE\` | 读取 | reads a file |
| \`find TEXT\` | 查找 | searches the folder |
| \`write FILE: TEXT\` | 写入 | writes a file once you allow it |
| \`edit FILE: OLD -> NEW\` | 修改 | changes a file once you allow it |
| \`run COMMAND\` | 运行 | runs a command once you allow it |
| \`watch COMMAND\` | 后台 | runs it in the background |
| \`ask\` | 提问 | asks you three questions |
| \`todo A; B; C\` | 待办 | works through a todo list |
| \`delegate LINE\` | 委派 | a subagent plays the line |
| \`delegate later LINE\` | 稍后委派 | the same in the background |
| \`workflow\` | 工作流 | three steps, two of them side by side; the second needs your retry |
| \`think\` | 思考 | thinks before it answers |
| \`sample\` | 示例 | a table, a formula, code and links |
| \`browse URL\` | 浏览 | opens a page in the built-in browser |
| \`remember KEY: TEXT\` | 记住 | adds to the project memory |
| \`show WHAT\` | 展示 | the remaining views, with made-up results: ${SAMPLE_NAMES} |
| \`wait SECONDS\` | 等待 | something to stop |
| \`retry\` | 重试 | the model is busy, then answers |
| \`fail\` | 失败 | an error |

Undoing a turn takes back what \`write\` and \`edit\` did to your files, not what a command did. To commit, let the review show the uncommitted changes.

Plan mode shows the steps before it takes them; spec mode turns the lines into a change to review. \`/goal TEXT\` sets a goal, \`/btw QUESTION\` asks on the side, \`/compact\` sums the conversation up. Sign out to see the sign-in: any employee number but 0 will do.`;

const UNKNOWN = "There is no model here, only a stand-in for the engine. Type `help` to see what it can do.";

const SAMPLE = `## A sample answer

Text with **bold**, *italic*, \`code\`, and a [link](https://example.com).

| Language | Files | Share |
|:--|--:|--:|
| TypeScript | 128 | 82 % |
| CSS | 21 | 14 % |
| Other | 6 | 4 % |

The area of a circle is $A = \\pi r^2$, and

$$\\int_0^1 x^2\\,dx = \\frac{1}{3}$$

\`\`\`ts
export function greet(name: string): string {
  return \`Hello, \${name}!\`;
}
\`\`\`

1. A list
   - with a list inside
2. and a second entry

- [x] done
- [ ] still open

> A quotation, and the file \`README.md\`.
`;

const QUESTIONS: SubQuestion[] = [
  {
    header: "Colour",
    question: "Which colour do you like best?",
    options: [
      { label: "Blue", description: "Calm and clear" },
      { label: "Green", description: "Fresh" },
      { label: "Red", description: "Loud" },
    ],
    custom: false,
  },
  {
    header: "Checks",
    question: "What should run before each commit?",
    options: [{ label: "Types" }, { label: "Lint" }, { label: "Tests" }],
    multiple: true,
    custom: false,
  },
  { header: "Name", question: "What should the project be called?", options: [], custom: true },
];

const THOUGHT =
  "The user wants to see how thinking looks.\nFirst comes a thought, then another one.\nThat is enough for an answer.";

const FAILURE: MessageError = {
  name: "APIError",
  data: {
    message: "The model is not available",
    metadata: { requestID: "req-standin-1", reason: "model_unavailable", action: "retry" },
  },
};

const WORKFLOW: WorkflowStep["workflow"] = {
  title: "Look around the project",
  nodes: [
    { title: "List the files", steps: [{ wait: 4_000 }, tool("glob", { pattern: "**" })] },
    {
      title: "Check the state of the work",
      steps: [
        { say: "Checking what has changed…" },
        { wait: 6_000 },
        { fail: { name: "UnknownError", data: { message: "Request timed out." } } },
      ],
      spec: { dependencies: [] },
    },
    {
      title: "Write the summary",
      steps: [{ wait: 3_000 }, { say: "The project is listed and checked." }],
      spec: { dependencies: ["step-1", "step-2"] },
    },
  ],
};

type Line = (rest: string) => Step[] | undefined;

/** Splits "NAME: TEXT", with either kind of colon. */
function named(rest: string): [string, string] | undefined {
  const [, name, text] = /^(.+?)\s*[:：]\s*(.*)$/s.exec(rest) ?? [];
  return name === undefined || text === undefined ? undefined : [name, text];
}

function tool(name: string, input: Fields): Step {
  return { tool: name, input };
}

function showSample(what: string): Step[] {
  const steps = Object.hasOwn(SAMPLES, what) ? SAMPLES[what] : undefined;
  if (!steps) return [{ say: `I can show: ${SAMPLE_NAMES}.` }];
  return [...steps, { say: "This was made up, nothing has been done. The lines above unfold." }];
}

function tickOff(texts: string[]): Step[] {
  const at = (done: number): Step => {
    const todos = texts.map((content, index): TodoItem => {
      const status = index < done ? "completed" : index === done ? "in_progress" : "pending";
      return { id: String(index + 1), content, status, priority: "medium" };
    });
    return tool("todowrite", { todos });
  };
  return [at(0), ...texts.flatMap((_, index): Step[] => [{ wait: 700 }, at(index + 1)])];
}

/** The English and the Chinese word, whether something follows it, and what it plays. */
const LINES: [string, string, "nothing" | "something" | "maybe", Line][] = [
  ["help", "帮助", "nothing", () => [{ say: HELP, cps: 4_000 }]],
  ["list", "列出", "maybe", (path) => [tool("glob", { pattern: "**", ...(path ? { path } : {}) })]],
  ["read", "读取", "something", (filePath) => [tool("read", { filePath })]],
  ["find", "查找", "something", (text) => [tool("grep", { pattern: text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&") })]],
  [
    "write",
    "写入",
    "something",
    (rest) => {
      const [filePath, content] = named(rest) ?? [];
      return content === undefined ? undefined : [tool("write", { filePath, content: `${content}\n` })];
    },
  ],
  [
    "edit",
    "修改",
    "something",
    (rest) => {
      const [filePath, change = ""] = named(rest) ?? [];
      const [, oldString, newString] = /^(.+?)\s*(?:->|→)\s*(.*)$/.exec(change) ?? [];
      return oldString === undefined ? undefined : [tool("edit", { filePath, oldString, newString })];
    },
  ],
  ["run", "运行", "something", (command) => [tool("bash", { command })]],
  ["watch", "后台", "something", (command) => [tool("bash", { command, run_in_background: true })]],
  ["ask", "提问", "nothing", () => [{ ask: QUESTIONS }]],
  ["todo", "待办", "something", (rest) => tickOff(rest.split(/\s*[;；]\s*/).filter(Boolean))],
  ["delegate later", "稍后委派", "something", (line) => [{ task: talk(line), description: line, background: true }]],
  ["delegate", "委派", "something", (line) => [{ task: talk(line), description: line }]],
  ["workflow", "工作流", "nothing", () => [{ workflow: WORKFLOW }]],
  ["think", "思考", "nothing", () => [{ think: THOUGHT }, { say: "I have thought about it, and here is the answer." }]],
  ["sample", "示例", "nothing", () => [{ say: SAMPLE, cps: 1_200 }]],
  [
    "browse",
    "浏览",
    "something",
    (url) => [tool("ostrel_browser_navigate", { url: /^[a-z]+:/i.test(url) ? url : `https://${url}` })],
  ],
  [
    "remember",
    "记住",
    "something",
    (rest) => {
      const [key, content] = named(rest) ?? [];
      return content === undefined ? undefined : [tool("memories_note", { kind: "remember", key, content })];
    },
  ],
  ["show", "展示", "something", showSample],
  [
    "wait",
    "等待",
    "something",
    (rest) => {
      const seconds = Number.parseFloat(rest);
      if (!(seconds >= 0 && seconds <= 86_400)) return undefined;
      return [
        { say: `Waiting ${seconds} seconds. You can stop me.` },
        { wait: seconds * 1000 },
        { say: "Done waiting." },
      ];
    },
  ],
  [
    "retry",
    "重试",
    "nothing",
    () => [{ retry: "The model is busy", inMs: 4_000 }, { say: "The second try went through." }],
  ],
  ["fail", "失败", "nothing", () => [{ say: "This is going to fail." }, { fail: FAILURE }]],
];

function playLine(line: string): Step[] {
  for (const [english, chinese, argument, play] of LINES) {
    // Chinese needs no space between the word and what follows.
    const rest = new RegExp(`^(?:${english}(?=\\s|$)|${chinese})\\s*(.*)$`, "i").exec(line)?.[1];
    if (rest === undefined || (argument !== "maybe" && (rest === "") !== (argument === "nothing"))) continue;
    const steps = play(rest);
    if (steps) return steps;
  }
  return [];
}

/** The lines of a text that this engine understands, with the steps that they play. */
export function readLines(text: string): { line: string; steps: Step[] }[] {
  return text
    .split("\n")
    .map((line) => ({ line: line.trim(), steps: playLine(line.trim()) }))
    .filter(({ steps }) => steps.length > 0);
}

/** Turns typed text into steps. */
export function talk(text: string): Step[] {
  const steps = readLines(text).flatMap((line) => line.steps);
  return steps.length > 0 ? steps : [{ say: UNKNOWN }];
}

const firstLines = (text: string) => text.split("\n", SHOWN_LINES);

/** A paragraph of code with the end of a text; nothing for an empty one. */
function quoted(text: string): string {
  // Of its beginning only empty lines go: the blank in " M a.ts" counts.
  const end = stripVTControlCharacters(text)
    .replace(/^\s*\n/, "")
    .trimEnd()
    .slice(-SHOWN_CHARACTERS);
  return end === "" ? "" : `\n\n\`\`\`\n${end}\n\`\`\``;
}

const FINISHED: Record<string, (outcome: Outcome) => string> = {
  read: ({ title }) => `That is \`${title}\`.`,
  glob: ({ detail = "" }) =>
    `These are the files:\n\n${firstLines(detail)
      .map((file) => `- \`${file}\``)
      .join("\n")}`,
  grep: ({ title, detail = "" }) => `Lines with “${title}”:${quoted(firstLines(detail).join("\n"))}`,
  write: ({ title }) => `\`${title}\` is written. The review shows the change.`,
  edit: ({ title }) => `\`${title}\` is changed. The review shows the change.`,
  bash: ({ detail = "" }) =>
    detail.startsWith("Runs in the background")
      ? `${detail}.`
      : `The command has run.${quoted(firstLines(detail).join("\n"))}`,
  todowrite: () => "Everything on the list is done.",
  question: ({ title, detail = "" }) =>
    title === "Question dismissed" ? "All right, no answer needed." : detail.replaceAll("\n", "\n\n"),
  task: ({ title, detail }) =>
    detail === undefined ? `A subagent works on “${title}” in the background.` : `The subagent answers:\n\n${detail}`,
  workflow_start: () => "The workflow is running. Its panel shows each step.",
  spec: ({ title }) => `The spec panel shows how \`${title}\` stands.`,
  ostrel_browser_navigate: () => "The page is open in the built-in browser.",
  memories_note: ({ title }) => `I'll remember “${title}”.`,
};

/** The last words of a turn that ended with tool calls. */
export function closingText(outcomes: Outcome[]): string {
  const last = outcomes.at(-1);
  if (!last) return "Done.";
  if (last.result === "rejected") {
    return last.detail === undefined
      ? "All right, I have stopped there."
      : `I have left that out. Your note: “${last.detail}”`;
  }
  if (last.result === "failed") return `That didn't work.${quoted(last.detail ?? "")}`;
  return FINISHED[last.tool]?.(last) ?? "Done.";
}
