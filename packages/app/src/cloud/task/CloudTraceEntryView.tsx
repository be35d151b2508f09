import { Brain, Check } from "lucide-react";
import { memo, useState } from "react";
import { Button } from "../../ui/Button";
import { Disclosure } from "../../ui/Disclosure";
import { Spinner, StateMark } from "../../ui/StateMark";
import { stripAnsi } from "../../util/text";
import { failureText } from "../model/client";
import { type CloudTraceEntry, firstLineExcerpt, isRunningCall } from "../model/story";
import { type CloudToolCall, cloudToolLine } from "../model/toolCalls";
import { entryProse, formatToolDuration, toolInputText } from "./storyTexts";

/** Reads the texts of a tool call whole. */
export type ReadFullEntry = (entryID: string) => Promise<void>;

interface CloudTraceEntryViewProps {
  readonly entry: CloudTraceEntry;
  /** The task's folder; paths are shown from there. */
  readonly root: string | undefined;
  readonly onFull: ReadFullEntry;
}

/** One entry of a task's record. It doesn't render again when others arrive. */
export const CloudTraceEntryView = memo(function CloudTraceEntryView(props: CloudTraceEntryViewProps) {
  const { id, kind, text = "", tool } = props.entry;
  if (kind === "tool" && tool) return <ToolEntry {...props} call={tool} />;
  if (kind === "reasoning") {
    if (text.trim() === "") return null;
    return (
      <Disclosure
        className="cloud-entry"
        data-entry-id={id}
        summary={
          <>
            <Brain className="i" />
            <span className="grow cut">思考过程 · {firstLineExcerpt(text, 60)}</span>
          </>
        }
      >
        <p className="cloud-prose muted">{text}</p>
      </Disclosure>
    );
  }
  const prose = entryProse(props.entry);
  if (!prose) return null;
  return (
    <p className="cloud-prose" data-kind={kind} data-entry-id={id}>
      {prose.lead && <b>{prose.lead}</b>}
      {prose.text}
      {prose.note && <small>{prose.note}</small>}
    </p>
  );
});

function ToolEntry({ entry: { id }, root, onFull, call }: CloudTraceEntryViewProps & { readonly call: CloudToolCall }) {
  const [read, setRead] = useState<{ readonly isRunning?: boolean; readonly error?: string }>({});
  const line = cloudToolLine(call, root);
  const readFull = () => {
    setRead({ isRunning: true });
    onFull(id).then(
      () => setRead({}),
      (error) => setRead({ error: failureText(error, "完整输出暂不可用") }),
    );
  };
  return (
    <Disclosure
      className="cloud-entry"
      data-entry-id={id}
      data-status={call.status}
      summary={
        <>
          <CallState call={call} />
          <span className="grow cut" title={line}>
            {line}
          </span>
          <span className="num">{formatToolDuration(call.durationMs)}</span>
        </>
      }
    >
      <CallTexts call={call} />
      {(call.outputTruncated || call.errorTruncated) && (
        <Button size="s" data-testid="cloud-trace-full" disabled={read.isRunning} onClick={readFull}>
          {read.isRunning ? "正在读取…" : "加载完整输出"}
        </Button>
      )}
      {read.error && <p role="alert">{read.error}</p>}
    </Disclosure>
  );
}

function CallState({ call }: { readonly call: CloudToolCall }) {
  if (isRunningCall(call)) return <Spinner />;
  return call.status === "error" ? <StateMark state="error" label="出错" /> : <Check className="i" />;
}

function CallTexts({ call }: { readonly call: CloudToolCall }) {
  const { error, output } = call;
  const input = toolInputText(call);
  const result = error || output;
  return (
    <>
      {input && <TextBlock label="输入" text={input} />}
      {result && <TextBlock label={error ? "错误" : "输出"} text={result} />}
      {!result && isRunningCall(call) && <p className="muted">运行中…</p>}
    </>
  );
}

function TextBlock({ label, text }: { readonly label: string; readonly text: string }) {
  return (
    <figure>
      <figcaption>{label}</figcaption>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long text must scroll by keyboard too */}
      <pre tabIndex={0}>{stripAnsi(text)}</pre>
    </figure>
  );
}
