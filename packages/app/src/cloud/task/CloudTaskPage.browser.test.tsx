import { beforeEach, expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { testCloud, toolEntry, traceEntry } from "../../../test/cloudService";
import { showWithCloud } from "../../../test/cloudView";
import { DIRECTORY, prompt, SESSION, sessionRecord } from "../../../test/thread";
import { sendQueue } from "../../state/sendQueue";
import { ThreadView } from "../../transcript/view/ThreadView";
import type { CloudTaskRecord } from "../model/records";
import type { CloudTraceEntry } from "../model/story";
import { cloudSlots } from "../slots";
import { CloudLocalSource } from "./CloudLocalSource";
import { CloudSessionTasks } from "./CloudSessionTasks";
import { CloudTaskPage } from "./CloudTaskPage";

beforeEach(() => page.viewport(900, 700));

const id = (name: string) => page.getByTestId(name);
const button = (name: string) => page.getByRole("button", { name, exact: true });
const words = (cursor: number, text = `Line ${cursor}`) => traceEntry(cursor, "assistant", { text });
const cloudWith = (task: Partial<CloudTaskRecord>, trace: readonly CloudTraceEntry[] = []) =>
  testCloud({ tasks: [{ id: "t", title: "Gauges", status: "running", ...task }], trace });
const TASK_PAGE = <CloudTaskPage taskID="t" onBack={() => {}} />;

test("a question is answered once; a refusal keeps the answer, and a new question starts empty", async () => {
  // High enough for the question alone, so that only the record could push it out of sight.
  await page.viewport(900, 1000);
  const options = [{ label: "A" }, { label: "B" }];
  const questions = [
    { question: "One?", options: [{ label: "Yes" }] },
    { question: "Many?", options, multiple: true },
  ];
  const cloud = cloudWith({ status: "waiting-question", question: { requestID: "q1", questions } });
  let refuse = (_: Error) => {};
  cloud.replies["engine-answer"] = () =>
    new Promise((_, reject) => {
      refuse = reject;
    });
  await showWithCloud(cloud, TASK_PAGE);
  await expect.element(id("cloud-task-question")).toBeInTheDocument();
  for (let cursor = 1; cursor <= 50; cursor++) cloud.send({ event: "trace", data: words(cursor) });
  await expect.element(id("cloud-trace-list")).toHaveTextContent("Line 50");
  expect(id("cloud-conversation-scroll").element().scrollTop).toBe(0);
  const submit = id("cloud-task-submit-answers");
  await button("Yes").click();
  await id("cloud-task-answer-0").fill("Rather not");
  await expect.element(submit).toBeDisabled();
  await button("A").click();
  await button("B").click();
  await id("cloud-task-answer-1").fill("A");
  await submit.click();
  await expect.element(submit).toHaveTextContent("正在发送…");
  await expect.element(id("cloud-dock-pause")).toBeDisabled();
  expect(cloud.asked("engine-answer")).toEqual([{ requestID: "q1", answers: [["Rather not"], ["B", "A"]] }]);

  refuse(new Error("Not now"));
  await expect.element(id("cloud-task-dock")).toHaveTextContent("Not now");
  await expect.element(submit).toBeEnabled();
  cloud.change("t", { question: { requestID: "q2", questions } });
  cloud.send({ event: "trace", data: traceEntry(51, "question") });
  await expect.element(id("cloud-task-answer-0")).toHaveValue("");
});

test("what is written to a task waits there while another one is on show", async () => {
  const question = { requestID: "q1", questions: [{ question: "One?" }] };
  const tasks = ["t", "u"].map((task): CloudTaskRecord => ({ id: task, status: "waiting-question", question }));
  const { show } = await showWithCloud(testCloud({ tasks }), TASK_PAGE);
  const fields = [id("cloud-task-answer-0"), id("cloud-task-steer")];
  for (const field of fields) await field.fill("For t");
  show(<CloudTaskPage taskID="u" onBack={() => {}} />);
  for (const field of fields) await expect.element(field).toHaveValue("");
  show(TASK_PAGE);
  for (const field of fields) await expect.element(field).toHaveValue("For t");
});

test("a task is steered, stopped, and its result taken into a new conversation", async () => {
  const cloud = cloudWith({ hasDiff: true });
  cloud.replies["diff"] = () => ({});
  const created = sessionRecord("ses_new");
  const level = { active: false, optIn: true, trust: false, trustOptIn: false };
  const { engine, sent } = await showWithCloud(
    cloud,
    <>
      <CloudLocalSource directory={DIRECTORY} sessionID="ses_new" />
      {TASK_PAGE}
    </>,
    {
      entries: [],
      answers: [
        { post: "/session", reply: created },
        { get: "/session/*/auto-mode", reply: level },
        { post: "/session/*/auto-mode", reply: level },
      ],
    },
  );
  await id("cloud-task-steer").click();
  await userEvent.keyboard("Mind{Shift>}{Enter}{/Shift}gaps {Enter}");
  await expect.element(id("cloud-task-steer")).toHaveValue("");
  expect(cloud.asked("engine-steer")).toEqual(["Mind\ngaps"]);
  await expect.element(id("cloud-task-steer")).toHaveFocus();

  await button("停止云端任务").click();
  await id("cloud-task-confirm-stop").click();
  await expect.element(id("cloud-result-status")).toHaveTextContent("已停止 · 可取回");
  expect(cloud.openStreams()).toEqual([]);
  await expect.element(id("cloud-result-files")).toHaveTextContent("暂时无法读取代码预览");
  cloud.replies["diff"] = () => ({ diff: `diff --git a/a.ts b/a.ts\n${"+x\n".repeat(2500)}` });
  await button("重试").click();
  await page.getByTitle("a.ts").click();
  await expect.element(id("cloud-result-files")).toHaveTextContent("… 还有 500 行");

  await id("cloud-task-pull").click();
  await expect.element(id("cloud-retrieve-existing")).toBeDisabled();
  await id("cloud-retrieve-new").click();
  await expect.poll(() => sent("ostrel:cloud-open-session")).toEqual([{ directory: DIRECTORY, sessionID: "ses_new" }]);
  expect(engine.requests).toContainEqual(
    expect.objectContaining({ path: "/session", body: { title: "接续：Gauges" } }),
  );
  expect(sendQueue.getSnapshot()).toMatchObject([
    { sessionID: "ses_new", request: { parts: [{ metadata: { ostrelCloudRetrieval: { taskID: "t" } } }] } },
  ]);
  await expect.element(id("cloud-local-source")).toHaveTextContent("云端来源 · Gauges");
  await expect.element(button("打开本地对话")).toBeInTheDocument();
});

test("settings are checked before they are sent, and outlive their dialog", async () => {
  const cloud = cloudWith({});
  cloud.replies["env"] = () => cloud.change("t", { envKeys: ["_A1"] });
  await showWithCloud(cloud, TASK_PAGE);
  const open = async () => {
    await id("cloud-task-more-actions").click();
    await id("cloud-task-settings-toggle").click();
  };
  await open();
  await page.getByLabelText("间隔（分钟）").fill("7.5");
  await expect.element(id("cloud-schedule-save")).toBeDisabled();
  await page.getByLabelText("间隔（分钟）").fill("5");
  await userEvent.keyboard("{Escape}");
  await open();
  await id("cloud-schedule-save").click();
  expect(cloud.asked("schedule")).toEqual([{ body: { enabled: true, intervalMinutes: 5, prompt: null } }]);

  await page.getByLabelText("变量值").fill("secret");
  await page.getByLabelText("变量名").fill("1A");
  await expect.element(id("cloud-env-save")).toBeDisabled();
  await page.getByLabelText("变量名").fill("_A1");
  await id("cloud-env-save").click();
  await expect.element(button("移除变量 _A1")).toBeInTheDocument();
  await expect.element(page.getByLabelText("变量值")).toHaveValue("");
});

test("the record is followed at its end, and stays still while the user reads or opens something", async () => {
  const cloud = cloudWith({});
  await showWithCloud(cloud, TASK_PAGE);
  await expect.poll(cloud.openStreams).toHaveLength(1);
  await expect.element(id("cloud-conversation-scroll")).toBeInTheDocument();
  const scroller = id("cloud-conversation-scroll").element();
  const below = () => Math.round(scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop);
  const arrive = async (entry: CloudTraceEntry, text: string) => {
    cloud.send({ event: "trace", data: entry });
    await expect.element(id("cloud-trace-list")).toHaveTextContent(text);
  };
  for (let cursor = 1; cursor < 50; cursor++) cloud.send({ event: "trace", data: words(cursor) });
  await arrive(toolEntry(50, "bash", { command: "ls" }, { output: "file\n".repeat(40) }), "运行 ls");
  await expect.poll(below).toBe(0);

  const bottom = scroller.scrollTop;
  await page.getByRole("button", { name: "运行 ls" }).click({ delay: 150 });
  await expect.element(page.getByText("输出", { exact: true })).toBeInTheDocument();
  await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(() => requestAnimationFrame(drawn))));
  expect([bottom > 0, scroller.scrollTop]).toEqual([true, bottom]);

  scroller.dispatchEvent(new WheelEvent("wheel", { deltaY: -1 }));
  const scrolled = new Promise((done) => scroller.addEventListener("scroll", done, { once: true }));
  scroller.scrollTop = 600;
  await scrolled;
  const topOfLine = () => page.getByText("Line 25", { exact: true }).element().getBoundingClientRect().top;
  const place = topOfLine();
  await arrive(words(1, `${"More\n".repeat(9)}Grown`), "Grown");
  await arrive(words(51), "Line 51");
  expect(Math.abs(topOfLine() - place)).toBeLessThan(1);
});

test("a result comes into view and stays there while its files are read, until the task goes on", async () => {
  const cloud = cloudWith({ hasDiff: true });
  let answer = (_: unknown) => {};
  cloud.replies["diff"] = () =>
    new Promise((resolve) => {
      answer = resolve;
    });
  await showWithCloud(cloud, TASK_PAGE);
  await expect.poll(cloud.openStreams).toHaveLength(1);
  for (let cursor = 1; cursor <= 50; cursor++) cloud.send({ event: "trace", data: words(cursor) });
  await expect.element(id("cloud-trace-list")).toHaveTextContent("Line 50");
  const scroller = id("cloud-conversation-scroll").element();
  await expect.poll(() => scroller.scrollTop).toBeGreaterThan(0);

  cloud.change("t", { status: "ready" });
  cloud.send({ event: "trace", data: traceEntry(51, "status", { text: "ready" }) });
  const top = () =>
    Math.round(id("cloud-task-result").element().getBoundingClientRect().top - scroller.getBoundingClientRect().top);
  await expect.poll(top).toBe(12);
  await expect.poll(() => cloud.asked("diff")).toHaveLength(1);
  const files = Array.from({ length: 20 }, (_, at) => `diff --git a/f${at}.ts b/f${at}.ts\n@@ -0,0 +1 @@\n+x\n`);
  answer({ diff: files.join("") });
  await expect.element(id("cloud-result-files")).toHaveTextContent("f19.ts");
  expect(top()).toBe(12);

  await id("cloud-task-steer").click();
  await userEvent.keyboard("Go on{Enter}");
  const below = () => Math.round(scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop);
  await expect.poll(below).toBe(0);
});

test("a long chapter shows its end first, and a cut output is fetched whole", async () => {
  const cut = toolEntry(75, "bash", { command: "ls" }, { output: "a", outputTruncated: true });
  const cloud = cloudWith({}, [...Array.from({ length: 74 }, (_, index) => words(index + 1)), cut]);
  cloud.replies["trace-full"] = () => Promise.reject(new Error(""));
  await showWithCloud(cloud, TASK_PAGE);
  await button("显示更早的 15 条").click();
  expect(document.querySelectorAll("[data-entry-id]")).toHaveLength(75);
  await page.getByRole("button", { name: "运行 ls" }).click();
  await id("cloud-trace-full").click();
  await expect.element(page.getByRole("alert")).toHaveTextContent("完整输出暂不可用");
  cloud.replies["trace-full"] = () => ({ id: cut.id, tool: { output: "all of it" } });
  await id("cloud-trace-full").click();
  await expect.element(page.getByText("all of it")).toBeInTheDocument();
  await expect.element(id("cloud-trace-full")).not.toBeInTheDocument();
});

test("a task that can't be read, and a stream that has stopped, start over on request", async () => {
  const cloud = testCloud();
  await showWithCloud(cloud, TASK_PAGE);
  await expect.element(page.getByRole("alert")).toHaveTextContent("此云端记录暂不可用");
  cloud.state.tasks = [{ id: "t", status: "running" }];
  await id("cloud-task-refresh").click();
  await expect.poll(cloud.openStreams).toHaveLength(1);
  cloud.send({ event: "connection", connected: false, retry: "stop", message: "Too large" });
  await expect.element(id("cloud-sync-status")).toHaveTextContent("同步中断，已停止自动重连");
  await id("cloud-task-refresh").click();
  await expect.poll(cloud.openStreams).toHaveLength(1);
  await expect.element(id("cloud-sync-status")).not.toBeInTheDocument();
});

test("the list shows twenty tasks at a time, the most urgent first", async () => {
  const tasks = Array.from({ length: 44 }, (_, index): CloudTaskRecord => ({ id: `t${index}`, status: "running" }));
  const cloud = testCloud({ tasks: [...tasks, { id: "partial", status: "failed", hasDiff: true }] });
  const { sent } = await showWithCloud(cloud, <CloudTaskPage onBack={() => {}} />);
  const rows = () => document.querySelectorAll(".cloud-list-row");
  await expect.poll(rows).toHaveLength(20);
  await button("显示更多任务").click();
  await button("显示更多任务").click();
  expect([rows().length, rows()[0]?.textContent]).toEqual([45, "Partial"]);
  await button("Partial").click();
  expect(sent("ostrel:open-cloud-task")).toEqual([{ directory: DIRECTORY, taskID: "partial" }]);
});

test("a conversation has cards for its own tasks alone, the newest first", async () => {
  const task = (title: string, created: number, fields: Partial<CloudTaskRecord> = {}): CloudTaskRecord => {
    return {
      id: title,
      title,
      status: "ready",
      directory: DIRECTORY,
      sessionID: SESSION,
      time: { created },
      ...fields,
    };
  };
  const others = [task("there", 3, { directory: "/other" }), task("theirs", 4, { sessionID: "ses_other" })];
  const cloud = testCloud({ tasks: [task("old", 1, { hasDiff: true }), task("new", 2), ...others] });
  await showWithCloud(cloud, <CloudSessionTasks directory={DIRECTORY} sessionID={SESSION} />);
  const titles = () => [...document.querySelectorAll(".cloud-session-task > header > b")].map((b) => b.textContent);
  await expect.poll(titles).toEqual(["new", "old"]);
  expect(cloud.asked("diff")).toEqual([]);
});

test("switched off, a conversation shows and asks nothing of the cloud; a retrieval is still folded", async () => {
  const cloud = cloudWith({ directory: DIRECTORY, sessionID: SESSION });
  const { info } = prompt("");
  const key = { id: "prt_1", sessionID: SESSION, messageID: info.id };
  const part = {
    ...key,
    type: "text",
    text: "Fetch t1",
    metadata: { ostrelCloudRetrieval: { taskID: "t1" } },
  } as const;
  await showWithCloud(cloud, <ThreadView sessionID={SESSION} />, { entries: [{ info, parts: [part] }] });
  await expect.element(id("cloud-retrieval-toggle")).toHaveTextContent("Retrieve cloud task t1 results and continue");
  await expect.element(id("composer-toolbar")).toBeInTheDocument();
  expect(document.querySelector('[data-testid="composer-cloud-dispatch"], .cloud-session-task')).toBeNull();
  expect([cloudSlots, cloud.asked("engine-status")]).toEqual([undefined, []]);
});
