import { useEffect, useRef, useState } from "react";
import { translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime } from "../../runtime/provider/hooks";
import { createTerminalSession, type TerminalSession } from "./terminalSession";
import "@xterm/xterm/css/xterm.css";
import "./TerminalPanel.css";

export interface TerminalPanelProps {
  readonly directory: string;
  readonly ptyID: string;
  /** On show. */
  readonly active: boolean;
  /** Called when the terminal is on show and takes keys. */
  readonly onShown: () => void;
}

export default function TerminalPanel(props: TerminalPanelProps) {
  return (
    <div className="terminal-panel" data-testid="terminal-panel" data-pty-id={props.ptyID}>
      <TerminalView {...props} />
    </div>
  );
}

function TerminalView({ directory, ptyID, active, onShown }: TerminalPanelProps) {
  useLocale();
  const runtime = useRuntime();
  const host = useRef<HTMLDivElement>(null);
  const [session, setSession] = useState<TerminalSession>();
  const [menuError, setMenuError] = useState<string>();
  useEffect(() => {
    if (!host.current) return undefined;
    const made = createTerminalSession({
      host: host.current,
      runtime,
      directory,
      ptyID,
      onMenuError: setMenuError,
    });
    setSession(made);
    return made.dispose;
  }, [runtime, directory, ptyID]);
  useEffect(() => {
    session?.setActive(active);
    if (session && active) onShown();
  }, [session, active, onShown]);
  return (
    <>
      <div ref={host} className="terminal-host" />
      {menuError && (
        <p className="terminal-error" role="alert">
          {translatePhrase(menuError)}
        </p>
      )}
    </>
  );
}
