import { useEffect, useRef } from "react";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { TurnOutcome } from "../../session/turns/outcome";

const MAX_REMEMBERED = 32;

/** Asks the engine once for each failure that may not be the end of the turn. */
export function useDiagnosis(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  { outcome, key }: TurnOutcome,
): void {
  const asked = useRef<readonly string[]>([]);
  useEffect(() => {
    if (outcome !== "confirming" || key === undefined || asked.current.includes(key)) return;
    asked.current = [...asked.current, key].slice(-MAX_REMEMBERED);
    runtime.actions.refreshSessionDiagnostic(directory, sessionID).catch(() => {});
  }, [runtime, directory, sessionID, outcome, key]);
}
