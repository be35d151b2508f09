import type { MessageInfo, MessagePart, TurnFileDiff } from "@ostrel/protocol/engine";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { testClock } from "../../../test/clock";
import { type EngineAnswer, type TestEngine, testEngine, testStream } from "../../../test/engine";
import { answerMessage, textPart, userMessage } from "../../../test/records";
import { DIRECTORY, EMPTY_ENGINE } from "../../../test/runtime";
import { TEST_RUNTIME_PARTS } from "../../../test/runtimeParts";
import { TestWindow } from "../../../test/TestWindow";
import { createOstrelRuntime } from "../../connection/createOstrelRuntime";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { onPageEvent } from "../../util/pageEvents";
import { RollingDigits } from "./RollingDigits";
import { TurnChangeSummary } from "./TurnChangeSummary";
import { isLatestTurn } from "./useTurnUndo";
import { WorkingChangesChip } from "./WorkingChangesChip";

let host: HTMLElement;
let root: Root;
let engine: TestEngine;
let runtime: EngineRuntime;

const find = (id: string) => host.querySelector<HTMLElement>(`[data-testid="${id}"]`);
const files = (...names: string[]) => names.map((file) => ({ file, additions: 2, deletions: 1 }));

beforeEach(() => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  engine = testEngine([{ get: "/global/event", stream: testStream() }, ...EMPTY_ENGINE], testClock());
  vi.stubGlobal("fetch", engine.fetch);
  runtime = createOstrelRuntime({
    ...TEST_RUNTIME_PARTS,
    baseUrl: engine.baseUrl,
    storage: localStorage,
    timers: engine.timers,
  });
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
});

afterEach(() => {
  root.unmount();
  host.remove();
  runtime.dispose();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function hold(messages: MessageInfo[]): void {
  runtime.actions.ensureInstance(DIRECTORY);
  runtime.store.update(({ instances }) => {
    const instance = instances[DIRECTORY];
    if (instance) instance.messages["ses_1"] = messages;
  });
}

/** A turn whose record holds the whole texts. */
const recordedTurn = (diffs: TurnFileDiff[]) => [
  userMessage("msg_u", 1, { summary: { diffs } }),
  answerMessage("msg_a", 2),
];

async function showCard(names: string[], diffs: TurnFileDiff[] = files(...names)): Promise<void> {
  root.render(
    <TestWindow runtime={runtime} directory={DIRECTORY}>
      <TurnChangeSummary diffs={diffs} sessionID="ses_1" turnID="msg_u" />
    </TestWindow>,
  );
  await expect.poll(() => find("turn-change-summary")).not.toBeNull();
}

test("only the latest turn can be taken back from its card", async () => {
  hold([userMessage("msg_u", 1), answerMessage("msg_a", 2)]);
  engine.answer({ post: "/session/ses_1/revert", status: 500, times: 1 });
  await showCard(["a.ts"]);
  find("turn-change-summary-undo")?.click();
  await expect.poll(() => host.querySelector('[role="alert"]')).not.toBeNull();
  const sent = engine.requests.find(({ path }) => path.startsWith("/session/ses_1/revert"));
  expect(sent?.body).toEqual({ messageID: "msg_u" });

  // A message that the system adds belongs to the turn; a prompt begins another one.
  const report = { ...userMessage("msg_v", 3), turn: "continuation" } as const;
  hold([userMessage("msg_u", 1), answerMessage("msg_a", 2), report]);
  await new Promise(requestAnimationFrame);
  expect(find("turn-change-summary-undo")).not.toBeNull();
  hold([userMessage("msg_u", 1), answerMessage("msg_a", 2), userMessage("msg_w", 4)]);
  runtime.store.update(({ instances }) => {
    const instance = instances[DIRECTORY];
    if (instance) instance.parts["msg_w"] = [textPart("next", { messageID: "msg_w" })];
  });
  await expect.poll(() => find("turn-change-summary-undo")).toBeNull();
});

test("before a turn is taken back, the user is asked about what was written later", async () => {
  engine.answer({ post: "/session/ses_1/revert", reply: {} });
  const texts: Record<string, string> = { "a.ts": "agent\n", "b.ts": "agent\nand I\n" };
  engine.answer({
    get: "/file/content",
    reply: ({ path }: { path: string }) => ({
      content: texts[new URLSearchParams(path.split("?")[1]).get("path") ?? ""],
    }),
  });
  const diffs = Object.keys(texts).map((file) => ({ file, before: "", after: "agent\n", additions: 1, deletions: 0 }));
  hold(recordedTurn(diffs));
  await showCard([], diffs);
  const sent = () => engine.requests.filter(({ path }) => path.startsWith("/session/ses_1/revert")).length;
  find("turn-change-summary-undo")?.focus();
  find("turn-change-summary-undo")?.click();
  await expect.poll(() => host.querySelector('[role="group"]')?.textContent).toMatch(/b\.ts(?!.*a\.ts)/);
  expect(document.activeElement).toBe(find("later-changes-confirm")?.nextElementSibling);
  await userEvent.keyboard("{Escape}");
  await expect.poll(() => find("later-changes-confirm")).toBeNull();
  expect(document.activeElement).toBe(find("turn-change-summary-undo"));
  expect(sent()).toBe(0);
  // A press on a button leaves the focus in a text field, but this Enter isn't meant for the text.
  const field = document.createElement("textarea");
  document.body.append(field);
  onTestFinished(() => field.remove());
  field.focus();
  find("turn-change-summary-undo")?.click();
  await expect.poll(() => find("later-changes-confirm")).not.toBeNull();
  expect(document.activeElement).toBe(find("later-changes-confirm")?.nextElementSibling);
  find("later-changes-confirm")?.click();
  await expect.poll(sent).toBe(1);
});

test.each<[string, EngineAnswer]>([
  [
    "another turn has begun",
    {
      reply: () => {
        hold([userMessage("msg_u", 1), userMessage("msg_v", 2)]);
        return { content: "agent\n" };
      },
    },
  ],
  ["the engine can't be reached", { cut: "before" }],
])("nothing is taken back when %s while the files are compared", async (_, answer) => {
  const diffs = [{ file: "a.ts", before: "", after: "agent\n", additions: 1, deletions: 0 }];
  hold(recordedTurn(diffs));
  engine.answer({ post: "/session/ses_1/revert", reply: {} }, { get: "/file/content", ...answer });
  await showCard([], diffs);
  find("turn-change-summary-undo")?.click();
  const asked = () => engine.requests.map(({ path }) => path.split("?")[0]);
  await expect.poll(asked).toContain("/file/content");
  for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame);
  expect(asked()).not.toContain("/session/ses_1/revert");
});

test("a letter from another conversation ends the turn before it, a result of its own task or a compaction doesn't", () => {
  const messages = [userMessage("msg_u", 1), answerMessage("msg_a", 2), userMessage("msg_v", 3)];
  const isLatestAfter = (part: MessagePart) => isLatestTurn(messages, { msg_v: [part] }, "msg_u");
  const metadata = { kind: "peer-message", body: "Please rename it" };
  expect(isLatestAfter(textPart("result", { synthetic: true, metadata: {} }))).toBe(true);
  expect(isLatestAfter({ ...textPart(""), type: "compaction" })).toBe(true);
  expect(isLatestAfter(textPart("letter", { synthetic: true, metadata }))).toBe(false);
});

test("three files are listed at first, and each leads to its review", async () => {
  const asked: unknown[] = [];
  onTestFinished(onPageEvent("ostrel:open-diff", (detail) => asked.push(detail)));
  await showCard(["a.ts", "b.ts", "src/c.ts", "d.ts"]);
  const rows = () => [...host.querySelectorAll<HTMLElement>("[data-path-tooltip]")];
  expect(rows()).toHaveLength(3);
  find("turn-change-summary-more")?.click();
  await expect.poll(() => rows().length).toBe(4);
  rows()
    .find((row) => row.dataset["pathTooltip"] === "src/c.ts")
    ?.click();
  find("turn-change-summary-review")?.click();
  expect(asked).toEqual([
    { scope: "lastTurn", turnID: "msg_u", path: "src/c.ts" },
    { scope: "lastTurn", turnID: "msg_u" },
  ]);
});

test("the chip counts while the turn runs", async () => {
  root.render(<WorkingChangesChip running diffs={files("a.ts", "b.ts")} turnID="msg_u" />);
  await expect.poll(() => find("composer-working-changes")?.dataset["changeCount"]).toBe("2");
  root.render(<WorkingChangesChip running={false} diffs={files("a.ts")} />);
  await expect.poll(() => find("composer-working-changes")).toBeNull();
});

test.each([
  [12.9, "12"],
  [-3, "0"],
  [Number.NaN, "0"],
  [907, "907"],
])("rolling digits show %d as %s", async (value, shown) => {
  root.render(
    <div style={{ whiteSpace: "nowrap" }}>
      <RollingDigits value={value} />
    </div>,
  );
  await expect.poll(() => host.querySelector(".rolling-number")).not.toBeNull();
  // What really stands in the window of each column, once it has rolled there.
  const readDigit = (viewport: Element): string => {
    const { top, height } = viewport.getBoundingClientRect();
    const text = viewport.querySelector(".rolling-number-stack")?.firstChild;
    if (!text) return "?";
    const range = document.createRange();
    const index = [..."0123456789"].findIndex((_, at) => {
      range.setStart(text, at);
      range.setEnd(text, at + 1);
      const digit = range.getBoundingClientRect();
      return Math.abs(digit.top + digit.height / 2 - (top + height / 2)) < height / 4;
    });
    return String(index);
  };
  await expect.poll(() => [...host.querySelectorAll(".rolling-number-viewport")].map(readDigit).join("")).toBe(shown);
});
