import { translateCloudReason } from "../model/formats";
import { type CloudTaskRecord, isCloudResultPulledCurrent } from "../model/records";
import { hasPartialCloudResult, needsCloudReview } from "../model/status";
import { type CloudTraceEntry, firstLineExcerpt } from "../model/story";
import { toolCallFamily } from "../model/toolCalls";

export interface CloudDiffFile {
  readonly path: string;
  readonly add: number;
  readonly del: number;
  readonly lines: readonly { readonly t: "a" | "d" | "h" | "c"; readonly s: string }[];
}

const FILE_MARK = "diff --git ";
const HEADER_LINE = /^(?:index |--- |\+\+\+ |new file|deleted file|similarity|rename |old mode|new mode)/;
const KINDS = { "+": "a", "-": "d" } as const;
const HEADLINE_CHARS = 160;

/** The files of a unified diff, line by line. */
export function parseCloudDiff(text: string): CloudDiffFile[] {
  const files: { path: string; add: number; del: number; lines: CloudDiffFile["lines"][number][]; inHunk: boolean }[] =
    [];
  for (const line of text.split("\n")) {
    if (line.startsWith(FILE_MARK)) {
      files.push({ path: changedPath(line.slice(FILE_MARK.length)), add: 0, del: 0, lines: [], inHunk: false });
      continue;
    }
    const file = files.at(-1);
    if (!file) continue;
    if (line.startsWith("@@")) file.inHunk = true;
    // Inside a hunk, "--- " is a removed line like any other.
    else if (!file.inHunk && HEADER_LINE.test(line)) continue;
    const t = line.startsWith("@@") ? "h" : line[0] === "+" || line[0] === "-" ? KINDS[line[0]] : "c";
    if (t === "a") file.add += 1;
    if (t === "d") file.del += 1;
    file.lines.push({ t, s: line });
  }
  return files.map(({ inHunk: _, ...file }) => {
    // The text ends with a line feed, not with an empty line.
    const lines = file.lines.at(-1)?.s === "" ? file.lines.slice(0, -1) : file.lines;
    return { ...file, lines };
  });
}

const ESCAPES: Readonly<Record<string, string>> = { t: "\t", n: "\n", r: "\r", a: "\x07", b: "\b", f: "\f", v: "\v" };

/** The new name in "a/old b/new". Git quotes a name with unusual characters and writes their bytes as octal numbers. */
function changedPath(names: string): string {
  const quoted = /"((?:[^"\\]|\\.)*)"$/.exec(names)?.[1];
  if (quoted === undefined) {
    const middle = names.length >> 1;
    const name = names.slice(middle + 3);
    // Mostly both names are the same, and then " b/" may be a part of them.
    if (name !== "" && names.slice(2, middle) === name) return name;
    const at = names.indexOf(" b/");
    return at < 0 ? names : names.slice(at + 3);
  }
  const bytes = Array.from(quoted.matchAll(/\\([0-7]{3})|\\(.)|([^\\]+)/g), ([, octal, sign = "", text]) =>
    octal ? [Number.parseInt(octal, 8)] : [...new TextEncoder().encode(text ?? ESCAPES[sign] ?? sign)],
  );
  return new TextDecoder().decode(new Uint8Array(bytes.flat())).replace(/^b\//, "");
}

export interface CloudTestVerdict {
  /** Nothing when the outcome can't be told. */
  readonly ok: boolean | undefined;
  readonly runs: number;
  readonly label: string;
}

/** What the last finished run of tests said. */
export function cloudTestVerdict(entries: readonly CloudTraceEntry[]): CloudTestVerdict | undefined {
  const calls = entries.flatMap(({ tool }) => tool ?? []);
  const finished = calls.filter(
    (call) =>
      call.name === "bash" &&
      (call.status === "completed" || call.status === "error") &&
      toolCallFamily(call) === "test",
  );
  const last = finished.at(-1);
  if (!last) return undefined;
  const runs = finished.length;
  const text = `${last.output ?? ""}\n${last.error ?? ""}`;
  const failed = Number(/(\d+)\s+fail(?:ed|ing|ures?)?\b/i.exec(text)?.[1] ?? 0);
  const passed = /(\d+)\s+pass(?:ed|ing)?\b/i.exec(text)?.[1];
  if (failed > 0) return { ok: false, runs, label: `${failed} 个失败` };
  if (last.status === "error") return { ok: false, runs, label: "有报错" };
  if (passed !== undefined) return { ok: true, runs, label: `${passed} 个通过` };
  return { ok: undefined, runs, label: `已运行 ${runs} 次` };
}

/** The words of the result card. */
export function describeCloudResult(task: CloudTaskRecord) {
  const { status, summary = "", reason = "" } = task;
  const isReady = status === "ready";
  const needsReview = needsCloudReview(task);
  const isPartial = hasPartialCloudResult(task);
  const isCancelled = status === "cancelled";
  const showsSummary = summary !== "" && (isReady || needsReview || isPartial);
  return {
    tone: isReady ? "ready" : needsReview || isPartial ? "partial" : status,
    statusText: statusText(),
    headline: headline(),
    /** The whole summary, when the headline doesn't hold it. */
    fullSummary:
      summary !== "" && (!showsSummary || summary.includes("\n") || summary.length > HEADLINE_CHARS) ? summary : "",
    /** Only where the headline doesn't tell it already. */
    reason:
      reason !== "" && (needsReview || (isPartial && status === "failed" && showsSummary))
        ? translateCloudReason(reason)
        : "",
    pulledBranch: isCloudResultPulledCurrent(task) ? task.pulled?.branch : undefined,
    footer: footer(),
  };

  function statusText(): string {
    if (isReady) return "成果已就绪";
    if (needsReview) return "待你核对";
    if (isPartial) return isCancelled ? "已停止 · 可取回" : "部分完成 · 可取回";
    return status === "failed" ? "没有完成" : "已停止";
  }

  function headline(): string {
    if (showsSummary) return firstLineExcerpt(summary, HEADLINE_CHARS);
    if (isReady) return firstLineExcerpt(task.title ?? "", HEADLINE_CHARS);
    if (status === "failed") return translateCloudReason(reason || "Agent 没能完成目标");
    return isPartial ? "你停止了这个任务，已产生的代码改动仍可取回" : "你停止了这个任务，尚未产生可取回的代码改动";
  }

  function footer(): string {
    if (isReady || needsReview) return "选择本地对话后，Agent 会直接取回成果。";
    return isPartial
      ? "虽未全部跑完，已提交的代码改动仍可安全取回到独立分支。"
      : "本轮未产生可取回的代码改动，可在下方补充说明继续，或点右上角在本地接着做。";
  }
}
