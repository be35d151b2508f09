import type { Fields } from "@ostrel/protocol/engine";
import type { Step, ToolStep } from "./steps";

const HASH = "5e".repeat(32);
const ARCHIVE = `mba_${"a1".repeat(16)}`;
const SAVED = { operationID: "op-1", replayed: false, catalog: "ready" };
const PICTURE =
  "iVBORw0KGgoAAAANSUhEUgAAAKAAAABgAgMAAADnSZEKAAAACVBMVEUsa+Df6PWdtNjemVwFAAAAPklEQVRIx+3SoQ0AIAwAQZZkNIYoUyKwkBRZcq9PfmvS1/VkIHiE894A89BmBQ/fBZiBNit0eIDv0GYgmIcLjwLlRSpvLtwAAAAASUVORK5CYII=";
const HOST = { host: "build.example.com", username: "robin", port: 22 };

function call(tool: string, input: Fields, output: string | Fields, metadata: Fields = {}): ToolStep {
  return { tool, input, output, metadata, ms: 400 };
}

function memory(action: string, status: string): Fields {
  return { version: 1, action, status, operationID: "op-1" };
}

/** Calls and requests that no other line brings about, with made-up results, so that each of their views can be seen. */
export const SAMPLES: Record<string, Step[]> = {
  web: [
    call("websearch", { query: "how tall is the Eiffel Tower" }, "330 metres"),
    call("webfetch", { url: "https://example.com" }, "# Example Domain"),
    call("skill", { name: "greeting" }, "Answer each greeting with a greeting."),
  ],
  ssh: [
    {
      ask: [
        {
          header: "SSH Host Key",
          question: `Trust the key for ${HOST.host}: SHA256:Zm9yIHRoZSBleGFtcGxlIG9ubHk?`,
          options: [{ label: "Trust" }, { label: "Cancel" }],
          custom: false,
        },
      ],
    },
    { ...call("ssh_connect", HOST, "Connected", { sshSessionId: "ssh-1" }), ask: { metadata: HOST, always: [] } },
    call("ssh_exec", { sshSessionId: "ssh-1", command: "uptime" }, "up 12 days", { exit: 0, output: "up 12 days" }),
    call("ssh_disconnect", { sshSessionId: "ssh-1" }, "Disconnected"),
  ],
  memory: [
    call(
      "memory_search",
      { query: "style" },
      { coverage: "beta-only", items: [{ id: ARCHIVE, factStatus: "historical" }], incomplete: false },
      { version: 1, action: "search", status: "found" },
    ),
    call("memory_save", { title: "Style" }, { id: ARCHIVE, status: "saved", ...SAVED }, memory("save", "saved")),
    {
      by: {
        tool: "memory_delete",
        input: { id: ARCHIVE },
        output: { id: ARCHIVE, status: "deleted", ...SAVED },
        metadata: memory("delete", "deleted"),
      },
      kind: "control",
      ask: [
        {
          header: "Memory Beta",
          question: `Delete exactly this historical archive?\n${JSON.stringify({
            title: "Style",
            hash: HASH,
            operationID: "op-1",
            scope: { key: HASH },
            id: ARCHIVE,
          })}`,
          options: [
            { id: "confirm", label: "Confirm" },
            { id: "cancel", label: "Cancel" },
          ],
          custom: false,
        },
      ],
    },
  ],
  letter: [
    call("list_agents", { q: "" }, "2 conversations", { subagentCount: 0, peerCount: 2 }),
    {
      ...call("send_message", { to: "Other work", message: "The build is green." }, "Sent", {
        success: true,
        status: "delivered",
      }),
      ask: { metadata: { to: "Other work", message: "The build is green." } },
    },
  ],
  document: [
    call("document_check", { path: "report.docx" }, "1 warning", {
      kind: "artifact-validation",
      format: "document",
      specPath: "report.json",
      issues: [{ level: "warning", message: "The second heading is empty", path: "sections/1" }],
      quality: { status: "passed", errors: 0, warnings: 1, blockers: 0, reopened: true },
      verification: { reopened: true },
    }),
  ],
  patch: [
    call("apply_patch", { patchText: "" }, "Changed 2 files", {
      files: [
        { type: "update", filePath: "src/tide.ts", diff: "@@ -1 +1 @@\n-low\n+high\n", additions: 1, deletions: 1 },
        { type: "add", filePath: "src/moon.ts", diff: "@@ -0,0 +1 @@\n+full\n", additions: 1, deletions: 0 },
      ],
    }),
  ],
  picture: [
    {
      ...call("ostrel_browser_screenshot", {}, "A picture of the page"),
      attachments: [{ mime: "image/png", url: `data:image/png;base64,${PICTURE}`, filename: "page.png" }],
    },
  ],
  team: [
    call(
      "team_spawn",
      { role: "reviewer", prompt: "Read the change" },
      { output: "Nothing to add." },
      { role: "reviewer", phase: "done" },
    ),
    call("task_status", {}, "No background tasks found."),
    call("bash_output", {}, "Listening on port 3000", { status: "running", outputState: "output" }),
  ],
  workflow: [
    {
      workflow: {
        title: "Check every area",
        nodes: [
          {
            title: "Find the areas",
            steps: [{ wait: 3_000 }, { say: '{"areas": ["Tides", "Moon", "Wind"]}' }],
            spec: { format: "json", deliver: true },
          },
          {
            title: "Check the areas",
            steps: [
              { wait: 5_000 },
              call("bash", { command: "npm test" }, "3 passed", { exit: 0, output: "3 passed" }),
            ],
            expand: {
              source: "step-1",
              key: "areas",
              template: { title: "Check", prompt: "Run the tests of this area.", profile: "verify" },
            },
          },
          {
            title: "Write the report",
            steps: [
              { ...call("write", { filePath: "report.md", content: "" }, "Written"), ask: true },
              { say: "All areas are checked." },
            ],
          },
        ],
      },
    },
  ],
  stall: [
    { emit: "session.progress", properties: { phase: "thinking", label: "Reading the question" } },
    { wait: 2_000 },
    { emit: "session.stalled", properties: { phase: "thinking", waitedMs: 45_000 } },
    { wait: 6_000 },
  ],
  warning: [
    {
      ...call("bash", { command: "rm -rf build" }, "", { exit: 0, output: "" }),
      ask: {
        patterns: ["rm -rf build"],
        always: [],
        metadata: {
          command: "rm -rf build",
          safetyCheck: { reason: "This deletes a folder for good", critical: true, suppressAlwaysAllow: true },
        },
      },
    },
  ],
  deadline: [
    {
      timeoutMs: 30_000,
      ask: [
        {
          header: "Format",
          question: "Which format should the report have?",
          options: [
            { id: "pdf", label: "PDF" },
            { id: "html", label: "HTML" },
          ],
          defaultOptionIds: ["pdf"],
        },
      ],
    },
  ],
};
