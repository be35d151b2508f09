import type { ToolPart } from "@ostrel/protocol/engine";
import { Brain, FileText, TriangleAlert } from "lucide-react";
import { memo, type ReactNode, useMemo } from "react";
import { translate } from "../../i18n/translate";
import { describeToolFailure } from "../../thread/models/activityVisibility";
import { memoryToolAction, memoryToolActivityLabel } from "../../thread/models/memoryLabels";
import { toolFields } from "../../thread/models/records";
import { redactKeyValueSecrets } from "../../thread/models/redaction";
import { normalizeToolName } from "../../thread/models/toolFamilies";
import { describeToolInterruption } from "../../thread/models/toolStatus";
import { redactToolInput } from "../../thread/models/toolView";
import { LongText } from "../../ui/LongText";
import { stripAnsi } from "../../util/text";
import {
  backgroundOutputReadTitle,
  type CombinedOutputCoverage,
  hasOutputSummary,
  readToolOutputCoverage,
  type ToolOutputCoverage,
} from "../model/outputCoverage";
import { classifySearchToolError } from "../model/searchErrors";
import { type ActivityStatus, isLiveActivityStatus } from "../model/status";
import { ActivityListRow, ActivityPayload } from "../rows/ActivityRows";
import "./ToolOutput.css";

/** What a call was given and what came back, without secrets, and with a note where something is missing. */

const PROCESS_KEYS = {
  running: "toolOutput.processRunning",
  exited: "toolOutput.processExited",
  killed: "toolOutput.processKilled",
} as const;

/** A few words beside a title; nothing when there is nothing to add. */
export function ToolOutputSummary(props: {
  readonly output?: ToolOutputCoverage | undefined;
  readonly coverage?: CombinedOutputCoverage | undefined;
}) {
  const { output, coverage } = props;
  const omitted = output?.omittedCodeUnits;
  const isIncomplete = omitted !== undefined || coverage?.omitted === true;
  if (!isIncomplete && !hasOutputSummary(output)) return null;
  const { process, outputState, outputPath } = output ?? {};
  return (
    <span className="tool-output-summary" data-testid="tool-output-summary">
      {process && (
        <span data-testid="tool-output-process" data-process-status={process.status}>
          {translate(PROCESS_KEYS[process.status])}
          {typeof process.exitCode === "number" && ` · ${translate("toolOutput.exitCode", { code: process.exitCode })}`}
        </span>
      )}
      {isIncomplete && (
        <span
          className="tool-output-notice"
          data-testid="tool-output-omitted"
          data-omitted-code-units={omitted}
          data-tip={
            omitted === undefined
              ? translate("toolOutput.incompleteHint")
              : translate("toolOutput.omittedHint", { count: omitted })
          }
        >
          <TriangleAlert className="i i-s" />
          {translate("toolOutput.incomplete")}
        </span>
      )}
      {(outputState === "empty" || outputState === "no_match") && (
        <span data-testid="tool-output-read-state" data-output-state={outputState}>
          {translate(outputState === "empty" ? "toolOutput.noNew" : "toolOutput.noMatch")}
        </span>
      )}
      {outputPath && (
        <span data-testid="tool-output-saved" data-tip={redactKeyValueSecrets(outputPath)}>
          {translate(isIncomplete ? "toolOutput.savedRetained" : "toolOutput.saved")}
        </span>
      )}
    </span>
  );
}

/** Below an output: that it is a part, and where the rest is. */
export function ToolOutputDetails({ output }: { readonly output?: ToolOutputCoverage | undefined }) {
  if (!output || (!output.truncated && !output.outputPath)) return null;
  return (
    <>
      {output.truncated && (
        <p className="tool-output-partial-detail" data-testid="tool-output-truncated">
          {translate("toolOutput.truncated")}
        </p>
      )}
      {output.outputPath && (
        <div className="tool-output-file" data-testid="tool-output-file">
          <FileText className="i i-s" />
          <span>{translate(output.omittedCodeUnits ? "toolOutput.savedRetained" : "toolOutput.saved")}</span>
          <code>{redactKeyValueSecrets(output.outputPath)}</code>
        </div>
      )}
    </>
  );
}

function toolOutputText(output: unknown): string {
  if (typeof output === "string") return redactKeyValueSecrets(stripAnsi(output));
  return output === undefined || output === null ? "" : JSON.stringify(redactToolInput(output), null, 2);
}

/** An output may be long: it is redacted once. */
export const ToolOutputText = memo(function ToolOutputText(props: {
  readonly output: unknown;
  readonly testId?: string | undefined;
  /** Stands in place of an empty output. */
  readonly empty?: string | undefined;
}) {
  const text = useMemo(() => toolOutputText(props.output), [props.output]);
  return (
    <pre className="output" data-testid={props.testId}>
      <LongText text={text || (props.empty ?? "")} />
    </pre>
  );
});

// Failures

export interface ToolErrorViewProps {
  readonly tool: string;
  /** Without secrets. */
  readonly error: string;
  readonly status: string;
}

export function ToolErrorView({ tool, error, status }: ToolErrorViewProps) {
  if (status === "interrupted") {
    return (
      <pre className="output" data-testid="tool-interruption-detail">
        <LongText text={error} />
      </pre>
    );
  }
  const known = classifySearchToolError(tool, error);
  if (!known) {
    return (
      <pre className="output output-error">
        <LongText text={error} />
      </pre>
    );
  }
  return (
    <div className="tool-error-presentation" data-testid="tool-error-presentation" data-error-kind={known.kind}>
      <b>{known.summary}</b>
      <p>{known.explanation}</p>
      <details>
        <summary>{translate("toolError.rawDetails")}</summary>
        <pre className="output output-error" data-testid="tool-error-raw">
          {known.detail}
        </pre>
      </details>
    </div>
  );
}

/** Nothing when the call has given its result, whatever came after. */
function failureText(part: ToolPart): string | undefined {
  return describeToolInterruption(part)?.outcome === "completed" ? undefined : describeToolFailure(part);
}

// One call

const WAITING_RESULT_KEYS: Partial<Record<ActivityStatus, Parameters<typeof translate>[0]>> = {
  "waiting-approval": "conversation.executeAfterApproval",
  running: "conversation.noResultYet",
  pending: "conversation.noResultYet",
};

/** Everything about a call: parameters, then result or failure. */
export function ToolInspector({ part, status }: { readonly part: ToolPart; readonly status: ActivityStatus }) {
  const { input, status: stateStatus, output } = toolFields(part);
  const parameters = useMemo(() => JSON.stringify(redactToolInput(input), null, 2), [input]);
  const interruption = describeToolInterruption(part);
  const failure = failureText(part);
  return (
    <ActivityPayload error={status === "error"}>
      {interruption && <p data-testid="tool-interruption-notice">{interruption.label}</p>}
      <section className="terminal-command-panel" data-testid="tool-input-body">
        <h4>{translate("conversation.toolInput")}</h4>
        <pre>{parameters}</pre>
      </section>
      {failure ? (
        <ToolErrorView tool={part.tool} error={failure} status={status} />
      ) : (
        <section className="terminal-command-panel" data-testid="tool-output-body">
          <h4>{translate("conversation.toolResult")}</h4>
          <ToolOutputText
            output={stateStatus === "completed" ? output : undefined}
            empty={translate(WAITING_RESULT_KEYS[status] ?? "conversation.noOutput")}
          />
        </section>
      )}
      <ToolOutputDetails output={readToolOutputCoverage(part)} />
    </ActivityPayload>
  );
}

export interface ToolOutputRowProps {
  readonly part?: ToolPart | undefined;
  readonly status: ActivityStatus;
  readonly title: ReactNode;
  readonly className?: string | undefined;
  readonly testId?: string | undefined;
  readonly sourceMessageIDs?: readonly string[] | undefined;
  /** Parameters too, not only what came back. */
  readonly inspectable?: boolean | undefined;
}

export function ToolOutputRow(props: ToolOutputRowProps) {
  const { part, status, title, sourceMessageIDs = [], inspectable = false } = props;
  const coverage = part && readToolOutputCoverage(part);
  const isOutputRead = part !== undefined && normalizeToolName(part.tool) === "bash_output";
  const ownTitle =
    (part && memoryToolActivityLabel(part, status)) ?? (isOutputRead ? backgroundOutputReadTitle(status) : undefined);
  return (
    <ActivityListRow
      status={status}
      title={ownTitle ?? title}
      className={props.className}
      testId={props.testId}
      leadingIcon={part && memoryToolAction(part.tool) && <Brain className="i" />}
      subtitle={hasOutputSummary(coverage) && <ToolOutputSummary output={coverage} />}
      data-source-message-id={sourceMessageIDs[0]}
      data-source-message-ids={sourceMessageIDs.length > 0 ? sourceMessageIDs.join(" ") : undefined}
      autoOpenPolicy="manual"
      titleLive={isLiveActivityStatus(status)}
    >
      {part && rowDetail(part, status, inspectable, coverage, isOutputRead)}
    </ActivityListRow>
  );
}

function rowDetail(
  part: ToolPart,
  status: ActivityStatus,
  inspectable: boolean,
  coverage: ToolOutputCoverage | undefined,
  isOutputRead: boolean,
): ReactNode {
  if (inspectable) return <ToolInspector part={part} status={status} />;
  const failure = failureText(part);
  if (failure) {
    return (
      <ActivityPayload>
        <pre className="output" data-testid="doc-operation-error">
          {failure}
        </pre>
      </ActivityPayload>
    );
  }
  const { output } = toolFields(part);
  if (!output || (!coverage && !isOutputRead)) return undefined;
  return <ToolOutputPayload output={output} coverage={coverage} />;
}

export function ToolOutputPayload(props: {
  readonly output: unknown;
  readonly coverage: ToolOutputCoverage | undefined;
}) {
  return (
    <ActivityPayload>
      <ToolOutputText output={props.output} testId="tool-output-body" />
      <ToolOutputDetails output={props.coverage} />
    </ActivityPayload>
  );
}
