import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import "../ui/tokens.css";
import "../ui/base.css";
import { Activity, type ReactNode } from "react";
import { textPart, toolPart } from "../../test/records";
import { setLocale } from "../i18n/translate";
import { focusBackgroundTask, peekFocusedTask } from "../state/paneRequests";
import { groupPartsForDisplay, groupTerminalActivity } from "../thread/models/displayItems";
import { keepFocus } from "../ui/keptFocus";
import { sessionToolCallKey } from "../util/ids";
import { type ActivityItem, buildActivityItems } from "./model/items";
import { ActivityHistoryViewport } from "./rows/ActivityHistoryViewport";
import { ActivityListRow, ActivityTimeline } from "./rows/ActivityRows";
import { ContinuousTurnActivity } from "./rows/ContinuousTurnActivity";
import { AssistantPartView } from "./tools/AssistantPart";
import { BatchedProcessItems, RoutineActivityGroup } from "./tools/RoutineGroup";

function mount() {
  setLocale("en");
  const place = document.createElement("div");
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
  });
  return { place, show: (children: ReactNode) => root.render(children) };
}

test("a turn's steps stand open while it runs and behind one line when it is over", async () => {
  const { show } = mount();
  const turn = (completed: boolean) => (
    <ContinuousTurnActivity completed={completed} start={1000} end={completed ? 3000 : undefined}>
      <p>Read the filter</p>
    </ContinuousTurnActivity>
  );
  show(turn(false));
  const step = page.getByText("Read the filter");
  await expect.element(step).toBeVisible();
  show(turn(true));
  await expect.element(step).not.toBeInTheDocument();
  await page.getByRole("button").click();
  await expect.element(step).toBeVisible();
});

test("a running call's output leaves the other rows alone", async () => {
  const { place, show } = mount();
  const command = (id: string, state: object) =>
    toolPart("bash", { input: { command: id }, ...state }, { id: `prt_${id}`, callID: `call_${id}` });
  const done = command("lint", { output: "clean" });
  const group = (output: string) => {
    const parts = [done, command("build", { status: "running", output: "", metadata: { output } })];
    const views = groupPartsForDisplay(parts, "/work").flatMap((view) => groupTerminalActivity([view]));
    return <RoutineActivityGroup id="rows" inline views={views} directory="/work" sessionID="ses_1" turnID="msg_u" />;
  };
  show(group("Bundling 1 of 9\n"));
  await expect.poll(() => place.textContent).toContain("lint");
  await page.getByRole("button", { name: "build" }).click();
  await expect.poll(() => place.textContent).toContain("1 of 9");

  const changed = new Set<string>();
  const observer = new MutationObserver((records) => {
    for (const { target } of records) {
      const row = (target instanceof Element ? target : target.parentElement)?.closest(
        "section, .activity-content-row",
      );
      changed.add(row?.textContent ?? "");
    }
  });
  observer.observe(place, { subtree: true, childList: true, characterData: true, attributes: true });
  for (const step of [2, 3, 4]) show(group(`Bundling ${step} of 9\n`));
  await expect.poll(() => place.textContent).toContain("4 of 9");
  observer.disconnect();
  expect(changed.size).toBeGreaterThan(0);
  expect([...changed].filter((text) => text.includes("lint"))).toEqual([]);
});

test("of a long output only the lines near the view are laid out, and all of it can be copied", async () => {
  const { place, show } = mount();
  const output = Array.from({ length: 9_999 }, (_, index) => (index % 3 === 0 ? "" : `\t${index} passed`)).join("\n");
  const views = groupTerminalActivity(groupPartsForDisplay([toolPart("bash", { output })], "/work"));
  show(<RoutineActivityGroup id="rows" inline views={views} directory="/work" />);
  await page.getByRole("button").click();
  const result = () => place.querySelector('[data-testid="terminal-command-result"] pre');
  await expect.poll(() => result()?.textContent).toBe(output);
  const far = result()?.children[9]?.appendChild(document.createElement("i"));
  await expect.poll(() => far?.checkVisibility({ contentVisibilityAuto: true })).toBe(false);
  getSelection()?.selectAllChildren(result() ?? place);
  expect(getSelection()?.toString()).toBe(output);
});

test.each([
  ["Tool execution aborted", "closed"],
  ["Timed out", "open"],
])("a command that was cut off shows how far it got: %s", async (error, row) => {
  const { place, show } = mount();
  const stopped = toolPart("bash", { status: "error", error, metadata: { output: "Tide table 3 of 9\n" } });
  const views = groupTerminalActivity(groupPartsForDisplay([stopped], "/work"));
  show(<RoutineActivityGroup id="rows" inline views={views} directory="/work" />);
  if (row === "closed") await page.getByRole("button").click();
  const result = () => place.querySelector('[data-testid="terminal-command-result"] pre')?.textContent;
  await expect.poll(result).toBe(`Tide table 3 of 9\n\n${error}`);
});

test("of a turn's steps only those render again that show something new", () => {
  const { show } = mount();
  const parts = [textPart("Read it", { id: "prt_1" }), textPart("Then", { id: "prt_2" })];
  let drawn: string[] = [];
  const renderItem = (item: ActivityItem) => {
    drawn.push(item.id);
    return null;
  };
  const rendered = (mark = "") => {
    drawn = [];
    const { items } = buildActivityItems(groupPartsForDisplay(parts));
    flushSync(() =>
      show(<BatchedProcessItems items={items} renderItem={renderItem} inputsOf={() => [mark]} directory="/work" />),
    );
    return drawn;
  };
  expect(rendered()).toHaveLength(2);
  expect(rendered()).toEqual([]);
  Object.assign(parts[1] ?? {}, { text: "Then change it" });
  expect(rendered()).toEqual(["prt_2"]);
  parts.push(textPart("Done", { id: "prt_3" }));
  expect(rendered()).toEqual(["prt_3"]);
  expect(rendered("another")).toHaveLength(3);
  drawn = [];
  flushSync(() => setLocale("zh-CN"));
  expect(drawn).toHaveLength(3);
});

const gauge = { filePath: "/work/gauge.ts" };
const cutOff = { status: "error", error: "Tool execution aborted" };
const patchText = "*** Update File: a.ts\n-a\n+b\n*** Add File: b.ts\n+b\n";

test.each([
  ["a read", "read", [{ input: gauge }], "Read gauge.ts"],
  ["a failure", "webfetch", [{ input: { url: "https://tides.example" }, error: "404" }], "Failed: Visit webpage"],
  ["a call that was cut off", "read", [{ input: gauge, ...cutOff }], "unconfirmed · /work/gauge.ts"],
  ["a patch", "apply_patch", [{ input: { patchText } }], "Apply patch a.ts and others (2 files)"],
  ["a page", "webfetch", [{ input: { url: "https://a:tide@b.example" } }], "https://a:[REDACTED]@b.example"],
  ["a task", "task", [{ input: { description: "Survey apiKey=tide" } }], "Delegate Survey apiKey=[REDACTED]"],
  ["reads of one file", "read", [{ input: gauge }, { input: { filePath: "gauge.ts" } }], "Read gauge.ts"],
  ["clicks", "ostrel_browser_click", [{}, {}], "Completed 2 browser operations"],
])("beside a thought, the line tells of %s", async (_, tool, states, name) => {
  const { show } = mount();
  const time = { start: 1, end: 2 };
  const thought = { ...textPart("Which gauge?"), type: "reasoning", time } as const;
  const calls = states.map((state, id) => toolPart(tool, state, { id: `${id}` }));
  const views = groupPartsForDisplay([thought, ...calls], "/work");
  show(<RoutineActivityGroup id="steps" batch views={views} directory="/work" />);
  await expect.element(page.getByRole("button", { name })).toBeVisible();
});

test.each([
  ["a failed read", [toolPart("read", { status: "error", error: "gone" }, { id: "a" })], "Waiting for approval"],
  ["an edit", [toolPart("edit", { input: { filePath: "/work/gauge.ts" } }, { id: "a" })], "Edit gauge.ts"],
])("a call that waits after %s doesn't pass for one that runs", async (_, done, title) => {
  const { show } = mount();
  const waiting = toolPart("bash", { status: "running", input: { command: "rm -rf tiles" } }, { id: "b", callID: "b" });
  const views = groupTerminalActivity(groupPartsForDisplay([...done, waiting], "/work"));
  const calls = new Set([sessionToolCallKey(waiting)]);
  show(<RoutineActivityGroup id="steps" batch views={views} directory="/work" waitingToolReferences={calls} />);
  await expect.element(page.getByRole("button", { name: title })).toBeVisible();
});

test("beside the longest command its warning is read whole", async () => {
  const { place, show } = mount();
  place.style.width = "400px";
  const command = `rsync ${"--exclude build ".repeat(20)}`;
  const interruption = { phase: "execution", outcome: "unknown" };
  const parts = [
    toolPart("bash", { status: "error", input: { command }, metadata: { interruption } }, { id: "a" }),
    toolPart("bash", { input: { command }, metadata: { outputOmitted: 9, outputPath: "/tmp/out" } }, { id: "b" }),
  ];
  const views = groupTerminalActivity(groupPartsForDisplay(parts, "/work"));
  show(<RoutineActivityGroup id="rows" inline views={views} directory="/work" />);
  await expect.element(page.getByText("Incomplete output")).toBeInTheDocument();
  for (const text of ["Verify the actual outcome before rerunning", "Incomplete output"]) {
    const warning = page.getByText(text).element();
    const frame = warning.closest(".activity-row-subtitle")?.getBoundingClientRect();
    const { left, right } = warning.getBoundingClientRect();
    expect([left >= (frame?.left ?? 0), right <= (frame?.right ?? 0), right <= 400 + place.offsetLeft]).toEqual([
      true,
      true,
      true,
    ]);
  }
});

test("over a list that has no need to scroll, the wheel moves the conversation", async () => {
  const { place, show } = mount();
  place.style.cssText = "height: 200px; overflow: auto";
  show(
    <>
      <ActivityHistoryViewport label="Calls">Read the filter</ActivityHistoryViewport>
      <div style={{ height: 2000 }} />
    </>,
  );
  const list = page.getByRole("region", { name: "Calls" });
  const turnWheel = async () => {
    await userEvent.wheel(list, { delta: { y: 50 } });
    return place.scrollTop;
  };
  await expect.poll(turnWheel).toBeGreaterThan(0);
});

test("a closed group opens when one of its tasks is to be shown", async () => {
  const { show } = mount();
  const launch = toolPart("task", { input: { background: true }, metadata: { taskId: "task_1" } });
  const views = groupPartsForDisplay([toolPart("skill", {}, { id: "a" }), launch], "/work");
  show(
    <RoutineActivityGroup id="steps" batch views={views} directory="/work">
      <li>Survey the gauges</li>
    </RoutineActivityGroup>,
  );
  const card = page.getByText("Survey the gauges");
  await expect.element(page.getByRole("button")).toBeVisible();
  focusBackgroundTask("task_2");
  await expect.element(card).not.toBeInTheDocument();
  focusBackgroundTask("task_1");
  await expect.element(card).toBeVisible();
  await page.getByRole("button").click();
  await expect.element(card).not.toBeInTheDocument();
});

test("an edit keeps its row and the row its height, from the first letter to a failure, which a press explains", async () => {
  const { place, show } = mount();
  const edit = (state: object) => {
    const views = groupPartsForDisplay([toolPart("edit", state)], "/work");
    flushSync(() =>
      show(
        <ContinuousTurnActivity completed={false}>
          <RoutineActivityGroup id="steps" batch views={views} directory="/work">
            {views.map((view) => (
              <AssistantPartView key={view.id} view={view} directory="/work" compactMutation />
            ))}
          </RoutineActivityGroup>
        </ContinuousTurnActivity>,
      ),
    );
    return { text: place.textContent, height: place.offsetHeight };
  };
  const input = { ...gauge, oldString: "a", newString: "b" };
  const { text, height } = edit({ status: "pending" });
  expect(text).toContain("Edit files");
  expect(edit({ status: "running", input })).toEqual({ text: expect.stringContaining("gauge.ts"), height });
  expect(edit({ input, ...cutOff }).text).toContain("unconfirmed · /work/gauge.ts");
  const failed = edit({ status: "error", input, error: "No such text" });
  expect(failed).toEqual({ text: expect.stringContaining("Failed: Edit gauge.ts"), height });
  await page.getByRole("button", { name: "gauge.ts" }).click();
  await expect.element(page.getByText("No such text")).toBeVisible();
});

test("an opened read stays open when others join it, also out of sight, one that failed says why, and all fold once they are closed", async () => {
  const { place, show } = mount();
  const read = (id: string, state: object = {}) => toolPart("read", { input: { filePath: id }, ...state }, { id });
  const parts = [read("a.ts", { output: "let a;" })];
  const draw = (mode: "visible" | "hidden" = "visible") =>
    show(
      <Activity mode={mode}>
        <ContinuousTurnActivity completed={false}>
          <RoutineActivityGroup id="steps" batch inspectable views={groupPartsForDisplay(parts)} directory="/work" />
        </ContinuousTurnActivity>
      </Activity>,
    );
  draw();
  await page.getByRole("button", { name: "a.ts" }).click();
  parts.push(read("b.ts"));
  draw("hidden");
  await expect.poll(() => place.textContent).toContain("b.ts");
  parts.push(read("c.ts", { status: "error", error: "No such file" }));
  draw();
  await page.getByRole("button", { name: "c.ts" }).click();
  for (const text of ["let a;", "No such file"]) await expect.element(page.getByText(text)).toBeVisible();
  await page.getByRole("button", { name: "a.ts" }).click();
  await page.getByRole("button", { name: "c.ts" }).click();
  await expect.element(page.getByRole("button", { name: "Read 2 files, 1 failed" })).toBeVisible();
});

test("steps that fold leave the focus of the keyboard among them, also once a card was closed with an open row in it", async () => {
  onTestFinished(keepFocus());
  const { show } = mount();
  const turn = (count: number, completed = false) => {
    const calls = Array.from({ length: count }, (_, id) => toolPart("skill", {}, { id: `${id}` }));
    const views = groupPartsForDisplay(calls, "/work");
    show(
      <main>
        <ContinuousTurnActivity completed={completed}>
          <RoutineActivityGroup id="steps" batch views={views} directory="/work">
            <ActivityListRow status="completed" title="Survey">
              <ActivityTimeline>
                <ActivityListRow status="completed" title="Look">
                  Low tide
                </ActivityListRow>
              </ActivityTimeline>
            </ActivityListRow>
          </RoutineActivityGroup>
          <ActivityListRow status="completed" title="Ask">
            High tide
          </ActivityListRow>
        </ContinuousTurnActivity>
        <button type="button">Send</button>
      </main>,
    );
  };
  const press = async (name: string) => {
    const row = page.getByRole("button", { name });
    await expect.element(row).toBeVisible();
    (row.element() as HTMLElement).focus();
    await userEvent.keyboard("{Enter}");
  };
  turn(1);
  await press("Survey");
  await press("Look");
  await expect.element(page.getByText("Low tide")).toBeVisible();
  turn(2);
  await press("Survey");
  await expect.element(page.getByRole("button", { name: "2 tool operations" })).toHaveFocus();
  turn(2, true);
  await expect.element(page.getByRole("button", { name: "Thinking and actions" })).toHaveFocus();
});

const scope = { header: "Scope", question: "Which cookies?" };
const token = { header: "Token", question: "Which token?", secret: true };

test.each([
  ["one answer", [scope], { metadata: { answers: [["All, also old ones"]] } }, "Scope All, also old ones", ""],
  ["several", [scope, token], { metadata: { answers: [["A", "B"], ["tide"]] } }, "Scope · Token A, B · [REDACTED]", ""],
  ["none", [token], { metadata: { answers: [[]] } }, "Token Unanswered", ""],
  ["one in its output", [scope], { output: "All" }, "Scope", "All"],
  ["a secret one in its output", [token], { output: "tide" }, "Token", ""],
  ["a refusal", [scope], { status: "error", error: "Dismissed" }, "Scope Failed", "Dismissed"],
  ["none yet", [scope], { status: "running" }, "Waiting for your answer", ""],
])("a question keeps its row, and opens with its text: %s", async (_, questions, state, name, detail) => {
  const { place, show } = mount();
  const views = groupPartsForDisplay([toolPart("question", { input: { questions }, ...state })], "/work");
  show(
    <ContinuousTurnActivity completed={false}>
      {views.map((view) => (
        <AssistantPartView key={view.id} view={view} directory="/work" />
      ))}
    </ContinuousTurnActivity>,
  );
  await page.getByRole("button", { name }).click();
  const texts = [...questions.map(({ question }) => question), detail];
  for (const text of texts) await expect.poll(() => place.textContent).toContain(text);
  expect(place.textContent).not.toContain("tide");
});

test("a command in the background leads to its task", async () => {
  const { show } = mount();
  const server = toolPart("bash", {
    input: { command: "npm run dev" },
    metadata: { background: true, shellId: "sh_1" },
  });
  const views = groupTerminalActivity(groupPartsForDisplay([server], "/work"));
  show(<RoutineActivityGroup id="rows" inline views={views} directory="/work" />);
  await page.getByRole("button", { name: "View background task" }).click();
  expect(peekFocusedTask()).toBe("sh_1");
});
