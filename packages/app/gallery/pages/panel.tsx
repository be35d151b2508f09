import type { DiffHunk, FileEntry } from "@ostrel/protocol/engine";
import { useMemo, useState } from "react";
import { ContextPanel } from "../../src/context-panel/panel/ContextPanel";
import type { PanelRequest, PaneRequest, PreviewAttempt } from "../../src/context-panel/panel/requests";
import { joinWorkspacePath } from "../../src/util/paths";
import { TestWindow } from "../../test/TestWindow";
import { pageRuntime } from "../pageRuntime";

const directory = "/home/ada/tidewatch";

export const title = "The right-hand panel";

const SESSION = "ses_panel";

const CHANGES = [
  { path: "src/river/gauge.ts", status: "modified", added: 3, removed: 2 },
  { path: "src/smooth.ts", status: "modified", added: 12, removed: 9 },
  { path: "bench/river.json", status: "added", added: 41, removed: 0 },
] as const;

const hunk = (oldStart: number, newStart: number, ...lines: string[]): DiffHunk => ({
  oldStart,
  oldLines: lines.filter((line) => !line.startsWith("+")).length,
  newStart,
  newLines: lines.filter((line) => !line.startsWith("-")).length,
  lines,
});

const HUNKS: Readonly<Record<string, { readonly hunks: readonly DiffHunk[]; readonly newLineCount: number }>> = {
  "src/river/gauge.ts": {
    newLineCount: 111,
    hunks: [
      hunk(
        38,
        38,
        " let level = series[0].level;",
        "-const window = new Ring(12);",
        "+let last = series[0].at;",
        " ",
        " for (const r of series) {",
        "-  level = mean(window.push(r.level));",
        "+  level += gain(r.at - last, tau) * (r.level - level);",
        "+  last = r.at;",
      ),
    ],
  },
  "src/smooth.ts": {
    newLineCount: 60,
    hunks: [
      hunk(
        9,
        9,
        " /** Weight of a reading after a silence. */",
        "+export const gain = (dt: number, tau: number) =>",
        "+  1 - Math.exp(-dt / tau);",
        " ",
        " export function smooth(series: Reading[]) {",
        "-  const size = 12;",
        "-  return series.map((_, i) => {",
        "-    const from = Math.max(0, i - size);",
        "+  let { level, at: last } = series[0];",
        "+  return series.map((r) => {",
      ),
    ],
  },
};

const SOURCE = `import { gain } from "../smooth";

/** The level of the river, with silences weighed by their length. */
export function gauge(series: Reading[], tau: number): number {
  let level = series[0].level;
  let last = series[0].at;
  for (const r of series) {
    level += gain(r.at - last, tau) * (r.level - level);
    last = r.at;
  }
  return level;
}
`;

const entry = (name: string, type: FileEntry["type"], ignored = false): FileEntry => ({
  name,
  path: name,
  absolute: joinWorkspacePath(directory, name),
  type,
  ...(ignored && { ignored }),
});

const FILES = [
  entry("bench", "directory"),
  entry("node_modules", "directory", true),
  entry("src", "directory"),
  entry("package.json", "file"),
  entry("README.md", "file"),
  entry("tidewatch.png", "file"),
];

const pathOf = ({ searchParams }: URL) => searchParams.get("path") ?? "";

function makeRuntime() {
  return pageRuntime({
    answers: {
      "/file/diff": (url: URL) => {
        const file = pathOf(url);
        const known = HUNKS[file] ?? { newLineCount: 1, hunks: [hunk(0, 1, '+{ "river": "Elbe" }')] };
        return { version: 1, file, truncated: false, ...known };
      },
      "/file": (url: URL) => (pathOf(url) === "" ? FILES : []),
      "/file/content": { content: SOURCE },
      "/file/status": CHANGES,
    },
    fill: ({ ensureInstance, store }) => {
      ensureInstance(directory);
      store.update(({ instances }) => {
        const instance = instances[directory];
        if (!instance) return;
        instance.fileStatus = [...CHANGES];
        instance.vcs = { branch: "main" };
        instance.todos[SESSION] = [
          { id: "1", content: "Find out why the gauge drifts", status: "completed", priority: "high" },
          { id: "2", content: "Weigh readings by time", status: "in_progress", priority: "high" },
          { id: "3", content: "Run the benchmark", status: "pending", priority: "medium" },
        ];
      });
    },
  });
}

interface Shown {
  readonly label: string;
  readonly width: number;
  readonly pane?: PaneRequest["pane"];
  readonly file?: string;
}

const nothing = () => {};

function Panel({ label, width, pane, file }: Shown) {
  const runtime = useMemo(makeRuntime, []);
  const [attempt, setAttempt] = useState<PreviewAttempt>({ requestID: 0, directory, workspaceGeneration: 1 });
  const sessionID = `${SESSION}${label === "plan" ? "" : `-${label}`}`;
  const [requests] = useState((): readonly PanelRequest[] => {
    const place = { id: 1, directory, sessionID };
    if (pane) return [{ ...place, kind: "pane", pane }];
    if (file === undefined) return [];
    const absolutePath = joinWorkspacePath(directory, file);
    return [{ ...place, kind: "detail", target: { kind: "file", scope: "workspace", absolutePath, name: file } }];
  });
  return (
    <TestWindow runtime={runtime} directory={directory}>
      <aside
        className="sheet"
        aria-label={label}
        style={{ container: "workbench / inline-size", display: "flex", width, height: 820, flex: "none" }}
      >
        <ContextPanel
          active
          sessionID={sessionID}
          requests={requests}
          workspacePreviewAttempt={attempt}
          onBeginPreviewRequest={() => {
            const next = { requestID: attempt.requestID + 1, directory, workspaceGeneration: 1 };
            setAttempt(next);
            return next;
          }}
          onOccupancyChange={nothing}
          onUserInteraction={nothing}
          onLayoutModeChange={nothing}
          onSubagentActiveChange={nothing}
          onRequestClose={nothing}
          onSubagentRequestHandled={nothing}
          onSubagentRequestResolved={nothing}
          onPreviewExpandedChange={nothing}
        />
      </aside>
    </TestWindow>
  );
}

export default function PanelPage() {
  return (
    <div style={{ display: "flex", flexWrap: "wrap", gap: 16, padding: 16 }}>
      <Panel label="changes" width={380} pane="diff" />
      <Panel label="wide" width={640} pane="diff" />
      <Panel label="files" width={320} pane="files" />
      <Panel label="file" width={640} file="src/river/gauge.ts" />
      <Panel label="plan" width={380} pane="todos" />
      <Panel label="home" width={380} />
    </div>
  );
}
