import { useEffect, useState } from "react";
import { translate } from "../../i18n/translate";
import type { EngineTransport } from "../../runtime/wire/transport";
import { RefreshButton } from "../RefreshButton";
import { type PersonalMemory, readPersonalMemory } from "./requests";

type Result = { readonly key: string } & (
  | { readonly kind: "ready"; readonly memory: PersonalMemory }
  | { readonly kind: "unsupported" }
  | { readonly kind: "error" }
);

export interface PersonalMemorySummaryProps {
  readonly transport: EngineTransport;
  readonly directory: string;
  /** When this changes, the summary is read again. */
  readonly revision?: number;
}

/** What the engine remembers across all projects of this computer. */
export function PersonalMemorySummary({ transport, directory, revision = 0 }: PersonalMemorySummaryProps) {
  const [refreshes, setRefreshes] = useState(0);
  const [result, setResult] = useState<Result>();
  const key = JSON.stringify([directory, revision, refreshes]);

  useEffect(() => {
    const controller = new AbortController();
    const { signal } = controller;
    readPersonalMemory({ transport, directory, signal }).then(
      (memory) => {
        if (!signal.aborted) setResult(memory ? { key, kind: "ready", memory } : { key, kind: "unsupported" });
      },
      () => {
        if (!signal.aborted) setResult({ key, kind: "error" });
      },
    );
    return () => controller.abort();
  }, [transport, directory, key]);

  const shown = result?.key === key ? result : undefined;
  return (
    <section aria-busy={!shown}>
      <header>
        <h3>{translate("conversation.personalMemory")}</h3>
        <RefreshButton
          label={translate("conversation.memoryRefresh")}
          disabled={!shown}
          onClick={() => setRefreshes((count) => count + 1)}
        />
      </header>
      <p className="muted">{translate("conversation.personalMemoryHint")}</p>
      <MemoryContent result={shown} />
    </section>
  );
}

function MemoryContent({ result }: { readonly result: Result | undefined }) {
  if (!result) return <p className="muted">{translate("memory.loading")}</p>;
  if (result.kind === "unsupported") return <p>{translate("conversation.personalMemoryUnsupported")}</p>;
  if (result.kind === "error") {
    return (
      <p role="alert" className="memory-error">
        {translate("conversation.personalMemoryError")}
      </p>
    );
  }
  const { enabled, sourceCount, summary } = result.memory;
  if (!enabled) return <p>{translate("conversation.personalMemoryDisabled")}</p>;
  return (
    <>
      {sourceCount !== undefined && <p>{translate("conversation.personalMemorySources", { n: sourceCount })}</p>}
      {summary.trim() ? <pre>{summary}</pre> : <p>{translate("conversation.personalMemoryEmpty")}</p>}
    </>
  );
}
