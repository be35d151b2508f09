import { expect, test } from "vitest";
import { toolEntry, traceEntry } from "../../../test/cloudService";
import { formatClock, formatCloudCost, formatSpan, formatTokenCount, translateCloudReason } from "./formats";
import {
  type CloudTaskRecord,
  cloudQueueText,
  cloudTaskTitleFromText,
  cloudTaskWebUrl,
  isSameCloudPath,
  partitionCloudTasks,
} from "./records";
import { cloudSignalRows } from "./signals";
import { cloudActivityGlyph, cloudPhaseLabel, cloudStatusClass, cloudStatusKey } from "./status";

const task = (fields: Partial<CloudTaskRecord>): CloudTaskRecord => ({ id: "t", status: "running", ...fields });
const pulled = { branch: "cloud/t", head: "b", time: 5 };
const TURNS_USED = "supervisor paused the goal: Goal paused - 8/8 turns used";

test.each<[Partial<CloudTaskRecord>, string, string, string]>([
  [{ paused: true }, "paused", "running", "已暂停"],
  [{ status: "ready", paused: true }, "ready", "ready", "成果就绪"],
  [{ status: "cancelled", head: "a", base: "a" }, "cancelled", "cancelled", "已停止"],
  [{ status: "cancelled", hasDiff: true }, "partial", "cancelledPartial", "已停·可取回"],
  [{ status: "cancelled", hasDiff: true, pulled }, "cancelled", "pulled", "已停·可取回"],
  [{ status: "failed", head: "b", base: "a" }, "partial", "partial", "部分完成"],
  [{ status: "failed", head: "b", base: "a", hasDiff: false }, "failed", "failed", "未完成"],
  [{ status: "failed", reason: TURNS_USED }, "failed", "failed", "待核对"],
  // A newer commit, or a later run, outdates what was retrieved.
  [{ status: "ready", head: "c", pulled }, "ready", "ready", "成果就绪"],
  [{ status: "ready", runs: 2, time: { finished: 6 }, pulled }, "ready", "ready", "成果就绪"],
])("the state of %j", (fields, chip, key, phase) => {
  const record = task(fields);
  expect([cloudStatusClass(record), cloudStatusKey(record), cloudPhaseLabel(record)]).toEqual([
    chip,
    `cloud.status.${key}`,
    phase,
  ]);
});

test.each([
  [{}, toolEntry(1, "bash", { command: "npm test" }), "在思考"],
  [{}, toolEntry(1, "bash", { command: "npm test" }, { status: "running" }), "在跑测试"],
  [{}, traceEntry(1, "assistant"), "在汇报进展"],
  [{ step: "bash: make all" }, undefined, "在跑测试"],
  [{ step: "started" }, undefined, "在思考"],
])("what the agent does: %j, %j", (fields, last, label) => {
  expect(cloudActivityGlyph(task(fields), last).label).toBe(label);
});

test("what needs the user comes first", () => {
  const { shown, folded } = partitionCloudTasks([
    task({ id: "stopped", status: "cancelled" }),
    task({ id: "pulled", status: "ready", pulled }),
    task({ id: "older", time: { updated: 1 } }),
    task({ id: "newer", time: { updated: 2 } }),
    task({ id: "partial", status: "failed", hasDiff: true }),
    task({ id: "asks", status: "waiting-question" }),
  ]);
  expect(shown.map(({ id }) => id)).toEqual(["asks", "partial", "newer", "older", "pulled"]);
  expect(folded.map(({ id }) => id)).toEqual(["stopped"]);
});

test.each([
  [formatSpan(29_000), "不到 1 分钟"],
  [formatSpan(90_000), "2 分钟"],
  [formatSpan(9.5 * 3_600_000), "9.5 小时"],
  [formatSpan(30 * 3_600_000), "1 天"],
  [formatClock(3_725_000), "1:02:05"],
  [formatClock(65_000), "1:05"],
  [formatCloudCost(0.004), "<¥0.01"],
  [formatCloudCost(12_345.6), "¥12,346"],
  [formatTokenCount(12_345), "1.2 万"],
  [formatTokenCount(9_999), "9999"],
  [translateCloudReason(TURNS_USED), "监督轮次用完了，请核对成果或继续对话"],
  [translateCloudReason("supervisor paused the goal: no key"), "监督者暂停了目标：no key"],
  [cloudQueueText({ status: "queued", queue: { ahead: 1, etaMs: 61_000 } }), "排队中 · 前面还有 1 个 · 预计 2 分钟"],
  [cloudTaskTitleFromText(`${"x".repeat(61)}\nmore`), `${"x".repeat(59)}…`],
  [cloudTaskWebUrl("https://c.example/app?x=1", "t 1"), "https://c.example/app/#task=t%201"],
  [cloudTaskWebUrl("https://me:secret@c.example", "t"), undefined],
  [cloudTaskWebUrl("javascript:alert(1)", "t"), undefined],
  [isSameCloudPath("C:\\Work\\", "c:/work"), true],
  [isSameCloudPath("/Work", "/work"), false],
  [isSameCloudPath("", ""), false],
])("%s is %s", (actual, expected) => {
  expect(actual).toBe(expected);
});

test("signals warn of a quiet sandbox and a near deadline, but not of a request that was given up", () => {
  const signals = {
    sandbox: { state: "up", seen: 79_000 },
    model: { lastStatus: 499, requests: 3, budget: 9 },
    clock: { started: 35_000, deadline: 160_000 },
  };
  expect(cloudSignalRows(task({}), signals, 100_000, true).map((row) => Object.values(row).join("|"))).toEqual([
    "sandbox|warn|沙箱在线|最后信号 21 秒前",
    "model|dim|模型空闲|3 / 9 次请求",
    "clock|warn|已运行 1:05|剩余 1:00",
    "sync|ok|面板已同步|实时流已连接",
  ]);
});
