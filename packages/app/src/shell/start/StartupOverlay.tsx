import { createContext, type ReactNode, useContext, useLayoutEffect, useRef, useState } from "react";
import { UpdateCenter } from "../../account/updates/UpdateCenter";
import { useStoreValue } from "../../ui/hooks";
import { StartupScreen } from "./StartupScreen";
import { createStartupGate, type StartupGate } from "./startupGate";
import "./startup.css";

const StartupGateContext = createContext<StartupGate | null>(null);

/**
 * Covers the application with the start-up screen as long as a view holds it. The application already works underneath.
 */
export function StartupOverlay({ children }: { readonly children: ReactNode }) {
  const [gate] = useState(createStartupGate);
  const shown = useStoreValue(gate);
  // Effects of children run first: views that need the screen already hold it.
  useLayoutEffect(() => gate.finishInitialCommit(), [gate]);
  return (
    <StartupGateContext value={gate}>
      <div
        className="startup-content"
        data-covered={shown ? "" : undefined}
        inert={Boolean(shown)}
        aria-hidden={shown ? true : undefined}
      >
        {children}
      </div>
      {shown && (
        <div className="startup-overlay" data-failed={shown.failed ? "" : undefined}>
          <StartupScreen {...shown} />
          {/* An update may mend the fault that stops the start. */}
          {shown.failed && <UpdateCenter showEntry={false} />}
        </div>
      )}
    </StartupGateContext>
  );
}

/** False while the application starts, behind its start-up screen. */
export function useHasStarted(): boolean {
  return useContext(StartupGateContext)?.hasCompleted() ?? true;
}

export interface StartupPlaceholderProps {
  readonly failed?: boolean;
  readonly reason?: string | undefined;
  readonly onRetry?: (() => void) | undefined;
  /** Never brings the start-up screen back once it has gone. */
  readonly initialOnly?: boolean;
  /** Stands in place when the start-up screen is gone. */
  readonly warmFallback?: ReactNode;
}

/** Stands for a view that isn't ready, and keeps the start-up screen up meanwhile. */
export function StartupPlaceholder({
  failed = false,
  reason,
  onRetry,
  initialOnly = false,
  warmFallback,
}: StartupPlaceholderProps) {
  const gate = useContext(StartupGateContext);
  const latestRetry = useRef(onRetry);
  latestRetry.current = onRetry;
  const canRetry = onRetry !== undefined;
  useLayoutEffect(
    () => gate?.acquire({ failed, reason, onRetry: canRetry ? () => latestRetry.current?.() : undefined }, initialOnly),
    [gate, failed, reason, canRetry, initialOnly],
  );
  if (!gate) return <StartupScreen failed={failed} reason={reason} onRetry={onRetry} />;
  if (!initialOnly) return null;
  return warmFallback ?? <div className="view-loading" aria-hidden="true" />;
}
