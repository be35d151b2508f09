import { isPlainRecord } from "@ostrel/protocol/records";
import { CircleCheck, CircleStop } from "lucide-react";
import { type ReactNode, useEffect, useMemo, useState } from "react";
import { Button } from "../../ui/Button";
import { DiffCounts } from "../../ui/DiffCounts";
import { Disclosure } from "../../ui/Disclosure";
import { cloudElapsedMs, formatCloudCost, formatSpan, formatTokenCount, usageTokens } from "../model/formats";
import type { CloudTaskRecord } from "../model/records";
import { useCloudServices } from "../model/services";
import type { CloudTraceEntry } from "../model/story";
import "./ResultCard.css";
import { type CloudDiffFile, cloudTestVerdict, describeCloudResult, parseCloudDiff } from "./resultModel";

const SHOWN_LINES = 2000;
const LINE_KINDS = { a: "add", d: "remove", h: "hunk", c: undefined } as const;

export interface CloudResultCardProps {
  readonly task: CloudTaskRecord;
  readonly directory: string;
  readonly compact?: boolean | undefined;
  readonly actions?: ReactNode;
  readonly trace?: readonly CloudTraceEntry[] | undefined;
}

/** What a finished task has left, and how to get it. */
export function CloudResultCard({ task, directory, compact = false, actions, trace = [] }: CloudResultCardProps) {
  const result = describeCloudResult(task);
  const { diffstat, hasDiff } = task;
  const Icon = result.tone === "ready" ? CircleCheck : CircleStop;
  return (
    <section
      aria-label="云端结果"
      className={`card cloud-result${compact ? " cloud-result-compact" : ""}`}
      data-tone={result.tone}
      data-testid="cloud-task-result"
    >
      <header>
        <Icon className="i" />
        <b data-testid="cloud-result-status">{result.statusText}</b>
        {diffstat && (
          <>
            <span className="muted">{diffstat.files} 个文件</span>
            <DiffCounts
              role="group"
              aria-label="代码变更行数"
              additions={diffstat.additions}
              deletions={diffstat.deletions}
            />
          </>
        )}
      </header>
      {!compact && (
        <div className="cloud-result-body">
          <p className="cloud-result-headline">{result.headline}</p>
          <ResultFacts task={task} trace={trace} reason={result.reason} />
          {result.fullSummary && (
            <p className="cloud-result-summary" data-testid="cloud-result-summary">
              {result.fullSummary}
            </p>
          )}
          {hasDiff === true && <ResultFiles task={task} directory={directory} />}
          {hasDiff === false && <p className="muted">没有代码改动</p>}
        </div>
      )}
      <footer>
        <p className="muted">
          {result.pulledBranch === undefined ? (
            result.footer
          ) : (
            <>
              本地分支 <code>{result.pulledBranch}</code>
            </>
          )}
        </p>
        {actions && <span className="cloud-result-actions">{actions}</span>}
      </footer>
    </section>
  );
}

function ResultFacts({
  task,
  trace,
  reason,
}: Pick<CloudResultCardProps, "task"> & { trace: readonly CloudTraceEntry[]; reason: string }) {
  const verdict = useMemo(() => cloudTestVerdict(trace), [trace]);
  const { usage, estimatedCost } = task;
  const cost = formatCloudCost(estimatedCost);
  const spent =
    usage && usage.requests > 0
      ? ` · ${usage.requests} 次模型请求 · ${formatTokenCount(usageTokens(usage))} tokens`
      : "";
  return (
    <>
      {verdict && (
        <p data-testid="cloud-test-verdict" data-ok={verdict.ok}>
          测试 · {verdict.label}
        </p>
      )}
      <p className="muted num" data-testid="cloud-result-usage">
        {formatSpan(cloudElapsedMs(task)) + spent + (cost ? ` · 估算 ${cost}` : " · 未计价")}
      </p>
      {reason && <p data-testid="cloud-result-reason">停止原因：{reason}</p>}
    </>
  );
}

type Preview = { readonly diff: string } | { readonly error: string } | undefined;

function ResultFiles({ task, directory }: Pick<CloudResultCardProps, "task" | "directory">) {
  const { operate } = useCloudServices();
  const { id, head, runs, status } = task;
  const [attempt, setAttempt] = useState(0);
  const [preview, setPreview] = useState<Preview>();
  const files = useMemo(() => (preview && "diff" in preview ? parseCloudDiff(preview.diff) : []), [preview]);

  // A new run, commit or status has another result; a retry asks again.
  useEffect(() => {
    let isWanted = true;
    const show = (next: Preview) => {
      if (isWanted) setPreview(next);
    };
    setPreview(undefined);
    operate(directory, id, "diff").then(
      (reply) => {
        const diff = isPlainRecord(reply) ? reply["diff"] : undefined;
        show(typeof diff === "string" ? { diff } : { error: UNREADABLE });
      },
      () => show({ error: UNREADABLE }),
    );
    return () => {
      isWanted = false;
    };
  }, [operate, directory, id, head, runs, status, attempt]);

  return (
    <div className="cloud-result-files" data-testid="cloud-result-files">
      {!preview && <p className="muted">正在读取变更预览…</p>}
      {preview && "error" in preview && (
        <p role="alert">
          {preview.error}{" "}
          <Button size="s" onClick={() => setAttempt(attempt + 1)}>
            重试
          </Button>
        </p>
      )}
      {files.map((file) => (
        <CloudResultFile key={file.path} file={file} />
      ))}
      {preview && "diff" in preview && files.length === 0 && <p className="muted">没有代码改动（预览已被清理）</p>}
    </div>
  );
}

const UNREADABLE = "暂时无法读取代码预览，仍可取回成果。";

function CloudResultFile({ file }: { readonly file: CloudDiffFile }) {
  const { path, add, del, lines } = file;
  const hidden = lines.length - SHOWN_LINES;
  return (
    <Disclosure
      className="cloud-result-file"
      toggle={{ title: path }}
      summary={
        <>
          <span className="grow cut mono">{path}</span>
          <DiffCounts additions={add} deletions={del} />
        </>
      }
    >
      <pre>
        {lines.slice(0, SHOWN_LINES).map(({ t, s }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a diff never move
          <span key={index} data-kind={LINE_KINDS[t]}>
            {s || " "}
            {"\n"}
          </span>
        ))}
      </pre>
      {hidden > 0 && <p className="muted">… 还有 {hidden} 行，取回后查看</p>}
    </Disclosure>
  );
}
