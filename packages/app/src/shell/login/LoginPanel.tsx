import { useEffect, useRef } from "react";
import { useLatest } from "../../ui/hooks";
import { LoginPanelView } from "./LoginPanelView";
import { useLoginController } from "./useLoginController";

export interface LoginPanelProps {
  readonly onClose?: (() => void) | undefined;
  readonly directory?: string | undefined;
  readonly onReady?: (() => void) | undefined;
}

/** A sign-in that the user opened, for this workspace or another one. */
export function LoginPanel({ onClose, directory, onReady }: LoginPanelProps) {
  const login = useLoginController(true, directory);
  const { controller, state } = login;
  const ready = useLatest(onReady);
  const wasDone = useRef(false);

  useEffect(() => {
    void controller.check();
    return () => controller.close();
  }, [controller]);

  useEffect(() => {
    const isDone = state.phase === "done";
    if (isDone && !wasDone.current) ready.current?.();
    wasDone.current = isDone;
  }, [state.phase, ready]);

  return <LoginPanelView login={login} onClose={onClose} />;
}
