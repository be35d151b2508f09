import type { EngineStateEvent } from "@ostrel/protocol/bridge";
import { Suspense, useEffect, useState } from "react";
import { hasGivenEngine } from "../runtime/workspace/currentWorkspace";
import { useQuiet } from "../ui/typing";
import { getDesktopBridge } from "../util/bridge";
import { EngineUnavailableDialog } from "./lazyViews";
import { carryTypedFields } from "./login/typedFields";
import type { ShellPage } from "./navigation/shellPage";

/**
 * The next engine has another address, and a page learns it only while it loads. The host starts an engine if there is
 * none.
 */
function reconnect(): void {
  carryTypedFields();
  location.reload();
}

/** Says that the engine has stopped, whatever the window shows. Where no work is open yet, it reconnects by itself. */
export function EngineNotice({ page }: { readonly page: ShellPage }) {
  const bridge = getDesktopBridge();
  const [state, setState] = useState<EngineStateEvent>();
  const isShown = useQuiet(state !== undefined);
  const isBack = state?.status === "restarted";
  const reconnectsAlone = isBack && !page.shell;
  useEffect(() => {
    let latest: EngineStateEvent | undefined;
    return bridge?.onEngineState?.(async (next) => {
      latest = next;
      // A page that was loaded while the engine was down may already know the new engine.
      const isConnected = next.status === "restarted" && (await hasGivenEngine(bridge));
      if (latest === next) setState(isConnected ? undefined : next);
    });
  }, [bridge]);
  useEffect(() => {
    if (isShown && reconnectsAlone) reconnect();
  }, [isShown, reconnectsAlone]);

  if (!state || !isShown || reconnectsAlone) return null;
  return (
    <Suspense fallback={null}>
      <EngineUnavailableDialog
        state={state}
        onClose={() => (isBack || !page.shell ? reconnect() : setState(undefined))}
        onRestartEngine={bridge?.restartEngine && (async () => (await bridge.restartEngine?.())?.ok === true)}
        onRestartApp={bridge?.restart && (async () => (await bridge.restart?.()) === true)}
        onReconnect={reconnect}
      />
    </Suspense>
  );
}
