import { useCallback, useEffect, useRef, useState } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import type { EngineTransport } from "../../runtime/wire/transport";
import { Switch } from "../../ui/Choice";
import { getDesktopBridge } from "../../util/bridge";
import { RefreshButton } from "../RefreshButton";
import { type MemorySwitchState, readMemorySwitch, writeMemorySwitch } from "./requests";

interface ControlsState {
  readonly shown?: MemorySwitchState | undefined;
  readonly checking: boolean;
  readonly error?: MessageKey | undefined;
}

function statusKey({ shown, checking, error }: ControlsState): MessageKey {
  if (checking) return "conversation.checking";
  if (error || !shown) return "conversation.unknown";
  if (shown.support === "unsupported") return "conversation.memoryUnsupported";
  if (shown.support === "blocked") return "conversation.memoryBlocked";
  return shown.enabled ? "conversation.enabled" : "conversation.disabled";
}

/**
 * The writes under way, by project. A board that is opened meanwhile waits for them: else it would show the old state.
 */
const writes = new Map<string, Promise<unknown>>();

export interface MemoryControlsProps {
  readonly transport: EngineTransport;
  readonly directory: string;
  /** The memory may read differently now. */
  readonly onRefresh: () => void;
}

/** The project's switch for memory across conversations. */
export function MemoryControls({ transport, directory, onRefresh }: MemoryControlsProps) {
  const [state, setState] = useState<ControlsState>({ checking: true });
  const running = useRef<AbortController>(undefined);

  const run = useCallback(
    async (enabled?: boolean): Promise<void> => {
      running.current?.abort();
      const controller = new AbortController();
      running.current = controller;
      const { signal } = controller;
      setState(({ shown }) => ({ shown, checking: true }));
      const support = getDesktopBridge()?.memorySupport;
      const fallback = support && (() => support({ directory }));
      // A write isn't aborted when the board is closed.
      const request = { transport, directory, signal: enabled === undefined ? signal : undefined };
      const write = async (isOn: boolean) => {
        const written = writeMemorySwitch(request, isOn, fallback);
        writes.set(directory, written);
        return written.finally(() => writes.get(directory) === written && writes.delete(directory));
      };
      const read = async () => {
        // Its failure is shown by the call that began it.
        await writes.get(directory)?.catch(() => {});
        return readMemorySwitch(request, fallback);
      };
      try {
        const shown = await (enabled === undefined ? read() : write(enabled));
        if (signal.aborted) return;
        setState({ shown, checking: false });
        if (enabled !== undefined) onRefresh();
      } catch {
        const error = enabled === undefined ? "conversation.memoryReadFailed" : "conversation.memoryWriteUnconfirmed";
        if (!signal.aborted) setState({ checking: false, error });
      }
    },
    [transport, directory, onRefresh],
  );

  useEffect(() => {
    void run();
    return () => running.current?.abort();
  }, [run]);

  const { shown, checking, error } = state;
  return (
    <section>
      <header>
        <h3>{translate("conversation.memory")}</h3>
        <span className="muted" role="status">
          {translate(statusKey(state))}
        </span>
        <RefreshButton
          label={translate("conversation.memoryRefresh")}
          disabled={checking}
          onClick={() => {
            void run();
            onRefresh();
          }}
        />
      </header>
      <div className="memory-switch">
        <span className="grow">{translate("conversation.memoryEnable")}</span>
        <Switch
          label={translate("conversation.memoryEnableProject")}
          checked={shown?.enabled ?? false}
          disabled={checking || shown?.support !== "ready"}
          onChange={(enabled) => void run(enabled)}
        />
      </div>
      {error && (
        <p role="alert" className="memory-error">
          {translate(error)}
        </p>
      )}
    </section>
  );
}
