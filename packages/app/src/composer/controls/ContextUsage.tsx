import type { ModelRef } from "@ostrel/protocol/engine";
import { useEffect, useId, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useRuntime, useRuntimeBoot, useRuntimeSelector } from "../../runtime/provider/hooks";
import { Button } from "../../ui/Button";
import { Popover } from "../../ui/Popover";
import "./ContextUsage.css";
import { type ContextPressure, estimateContextPressure } from "../rules/contextPressure";
import {
  CONTEXT_CATEGORY_LABELS,
  type ContextUsage,
  cachedContextUsage,
  compactionState,
  contextUsageSegments,
  formatTokensCompact,
  formatTokensRounded,
  readContextUsage,
} from "../rules/contextUsage";
import { resolveSelectedModel } from "../rules/models";

function percentOf(ratio: number): number {
  return Math.round(ratio * 100);
}

/** "Context 41%", with the input limit where there is one. */
export function contextPercentText(pressure: ContextPressure): string {
  const context = percentOf(pressure.context.ratio);
  if (!pressure.input) return translate("conversation.contextPercent", { context });
  return translate("conversation.contextInputPercent", { context, input: percentOf(pressure.input.ratio) });
}

/** The estimate for a conversation; it follows the store. */
export function useContextPressure(
  directory: string,
  sessionID: string,
  selectedModel: ModelRef | undefined,
): ContextPressure | undefined {
  const { store } = useRuntime();
  const read = () => {
    const instance = store.get().instances[directory];
    return estimateContextPressure(instance?.messages[sessionID], instance?.providers, selectedModel);
  };
  // Drawn again only when a number changes.
  useRuntimeSelector(() => {
    const pressure = read();
    return pressure && `${pressure.context.used}:${pressure.context.limit}:${pressure.input?.limit}`;
  });
  return read();
}

function Compaction({ usage }: { usage: ContextUsage }) {
  const compaction = compactionState(usage);
  const { state } = compaction;
  return (
    <dl className="context-compaction" data-testid="context-compaction" data-state={state}>
      <dt>Auto-compaction</dt>
      <dd>{state === "disabled" ? "Off" : "On"}</dd>
      {state !== "disabled" && (
        <>
          <dt>Trigger threshold</dt>
          <dd>{"threshold" in compaction ? `${formatTokensCompact(compaction.threshold)} Tokens` : "Unavailable"}</dd>
        </>
      )}
      {state === "unreported" && <dt className="context-note">Awaiting reported usage</dt>}
      {(state === "ready" || state === "exceeded") && (
        <>
          <dt>Until threshold</dt>
          <dd>{state === "exceeded" ? "Threshold exceeded" : `${formatTokensCompact(compaction.remaining)} Tokens`}</dd>
        </>
      )}
    </dl>
  );
}

function Breakdown({ usage }: { usage: ContextUsage }) {
  const { total, model, categories } = usage;
  const limit = formatTokensRounded(model.limit.context);
  const used = formatTokensCompact(total);
  const percent = Math.min(100, Math.round((total / model.limit.context) * 100));
  const label = `Context usage: ~${used} of ${limit} tokens used; category shares are estimates`;
  return (
    <>
      <p className="context-total num">
        <b>{percent}% Full</b>
        <span className="muted">
          ~{used} / {limit} Tokens
        </span>
      </p>
      <div className="context-bar" role="img" aria-label={label}>
        {contextUsageSegments(usage).map(({ id, percent: width }) => (
          <span key={id ?? "all"} data-category={id} style={{ width: `${width}%` }} />
        ))}
      </div>
      <ul className="context-categories">
        {categories.map(({ id, tokens }) => (
          <li key={id} data-category={id}>
            <span>{CONTEXT_CATEGORY_LABELS[id]}</span>
            <span className="num muted">~{formatTokensCompact(tokens)}</span>
          </li>
        ))}
      </ul>
      <Compaction usage={usage} />
    </>
  );
}

interface ContextUsageBreakdownProps {
  readonly directory: string;
  readonly sessionID: string;
  readonly selectedModel: ModelRef | undefined;
  /** Why there is no model to ask for. */
  readonly modelStatus?: "loading" | "unavailable" | undefined;
}

/** The engine's own account of what fills the context; asked for while it is on show. */
function ContextUsageBreakdown(props: ContextUsageBreakdownProps) {
  const { directory, sessionID, selectedModel, modelStatus } = props;
  const { transport } = useRuntime();
  const { providerID, modelID } = selectedModel ?? {};
  const [attempt, setAttempt] = useState(0);
  const key = JSON.stringify([directory, sessionID, providerID, modelID, modelStatus]);
  const [result, setResult] = useState<{ key: string; usage?: ContextUsage; hasFailed?: boolean }>({ key });
  // `attempt` rises when the user tries again.
  useEffect(() => {
    if (modelStatus) return;
    const controller = new AbortController();
    const { signal } = controller;
    setResult((current) => (current.key === key && current.usage ? { key, usage: current.usage } : { key }));
    readContextUsage(transport, directory, sessionID, { providerID, modelID }, signal).then(
      (usage) => !signal.aborted && setResult({ key, usage }),
      () => !signal.aborted && setResult((current) => ({ ...current, key, hasFailed: true })),
    );
    return () => controller.abort();
  }, [transport, directory, sessionID, providerID, modelID, modelStatus, key, attempt]);

  const own = result.key === key ? result : undefined;
  const usage = own?.usage ?? cachedContextUsage(directory, sessionID, { providerID, modelID }, transport);
  return (
    <div className="context-usage" data-testid="context-usage-breakdown">
      {modelStatus === "loading" && <p className="muted">{translate("conversation.modelsLoading")}</p>}
      {modelStatus === "unavailable" && <p className="muted">{translate("conversation.contextModelRequired")}</p>}
      {!modelStatus && own?.hasFailed && (
        <p className="context-failed" role="status">
          Failed to load context usage
          <Button
            size="s"
            data-testid="context-usage-retry"
            aria-label={translate("conversation.contextRetry")}
            onClick={() => setAttempt(attempt + 1)}
          >
            {translate("conversation.retry")}
          </Button>
        </p>
      )}
      {!modelStatus && usage && <Breakdown usage={usage} />}
      {!modelStatus && !usage && !own?.hasFailed && <p className="muted">Loading context usage…</p>}
    </div>
  );
}

const STATUS_KEYS = {
  danger: "conversation.pressureHigh",
  warning: "conversation.pressureElevated",
  normal: "conversation.pressureLow",
} as const;

export interface ContextPressureIndicatorProps {
  readonly sessionID: string;
  readonly selectedModel: ModelRef | undefined;
}

/** A ring that fills with the context; it opens the breakdown. */
export function ContextPressureIndicator({ sessionID, selectedModel }: ContextPressureIndicatorProps) {
  const { directory } = useRuntimeBoot();
  const { store } = useRuntime();
  const providers = store.get().instances[directory]?.providers;
  const model = resolveSelectedModel(selectedModel, providers);
  const pressure = useContextPressure(directory, sessionID, model);
  const [openFor, setOpenFor] = useState<string>();
  const toggleRef = useRef<HTMLButtonElement>(null);
  const detailID = useId();
  const isOpen = openFor === sessionID;
  const ratio = pressure && (pressure.dominant === "input" ? pressure.input : pressure.context)?.ratio;
  const percent = percentOf(ratio ?? 0);
  const usage = pressure ? contextPercentText(pressure) : translate("conversation.contextUsage");
  const status = translate(pressure ? STATUS_KEYS[pressure.severity] : "conversation.loading");
  const modelStatus = providers ? (model ? undefined : "unavailable") : "loading";
  return (
    <>
      <button
        ref={toggleRef}
        type="button"
        className="tool context-toggle num"
        data-testid="context-pressure-toggle"
        data-severity={pressure?.severity ?? "normal"}
        aria-pressed={isOpen}
        aria-expanded={isOpen}
        aria-controls={detailID}
        aria-label={translate("conversation.contextDetailsAria", { usage, status })}
        onClick={() => setOpenFor(isOpen ? undefined : sessionID)}
      >
        <svg className="context-ring" data-testid="context-pressure-ring" viewBox="0 0 24 24" aria-hidden="true">
          <circle cx="12" cy="12" r="9" />
          <circle
            className="used"
            cx="12"
            cy="12"
            r="9"
            pathLength={100}
            strokeDasharray={100}
            strokeDashoffset={100 - Math.min(100, Math.max(0, percent))}
          />
          <circle className="dot" cx="12" cy="12" r="1.5" />
        </svg>
        {pressure ? `${percent}%` : translate("conversation.loading")}
      </button>
      {isOpen && (
        <Popover
          id={detailID}
          label={translate("conversation.contextUsage")}
          triggerRef={toggleRef}
          side="above"
          align="end"
          data-testid="context-pressure-detail"
          onClose={() => setOpenFor(undefined)}
        >
          <ContextUsageBreakdown
            directory={directory}
            sessionID={sessionID}
            selectedModel={model}
            modelStatus={modelStatus}
          />
        </Popover>
      )}
    </>
  );
}
