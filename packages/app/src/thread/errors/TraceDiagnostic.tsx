import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { copyTraceId, validTraceId } from "../models/errorPresentation";
import "./TranscriptErrorBanner.css";

const SHOWN_MS = 2000;

/** The id by which support finds an error, with a button that copies it. */
export function TraceDiagnostic({ traceID }: { traceID: string | undefined }) {
  const [result, setResult] = useState<{ readonly traceID: string; readonly copied: boolean }>();
  useEffect(() => {
    if (!result) return;
    const timer = setTimeout(() => setResult(undefined), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [result]);
  const valid = validTraceId(traceID);
  if (!valid) return null;
  const shown = result?.traceID === valid ? result : undefined;
  const label = translate("conversation.copyTrace");
  return (
    <div className="error-trace" data-testid="error-trace-id">
      <span>Trace ID：</span>
      <code>{valid}</code>
      <Button
        tone="quiet"
        size="s"
        icon
        data-testid="copy-trace-id"
        aria-label={label}
        tip={label}
        onClick={async () => {
          const copied = await copyTraceId(valid, navigator.clipboard);
          setResult({ traceID: valid, copied });
        }}
      >
        {shown?.copied ? <Check className="i i-s" /> : <Copy className="i i-s" />}
      </Button>
      {shown && (
        <span role="status">{translate(shown.copied ? "conversation.copied" : "conversation.copyTraceFailed")}</span>
      )}
    </div>
  );
}
