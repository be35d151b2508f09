import { GitFork, RotateCcw, Unplug } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { SessionOwnershipController, SessionOwnershipSnapshot } from "../../composer/queue/sessionDriver";
import { translate } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { forkSession } from "../../session/actions/capabilityClient";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { useStoreValue } from "../../ui/hooks";
import { Notice } from "../../ui/Notice";
import { buildHashRoute } from "../../util/route";

export interface SessionOwnershipNoticeProps {
  readonly controller: SessionOwnershipController;
  readonly runtime: EngineRuntime;
  readonly directory: string;
  readonly sessionID: string;
}

/** Says why the conversation can only be read, and how to get on. */
export function SessionOwnershipNotice({ controller, runtime, directory, sessionID }: SessionOwnershipNoticeProps) {
  const state = useStoreValue(controller);
  const [isForking, setForking] = useState(false);
  const [hasForkError, setForkError] = useState(false);
  const [takeoverEpoch, setTakeoverEpoch] = useState<number>();
  const isMounted = useRef(true);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  const { phase, value, busy } = state;
  const isForeign = phase === "ready" && value !== undefined && !value.owned && !value.available;

  const fork = async () => {
    if (isForking) return;
    setForking(true);
    setForkError(false);
    try {
      const { id } = await forkSession(runtime.transport, directory, sessionID);
      if (!isMounted.current) return;
      if (!id || id === sessionID) throw new Error("Invalid fork response");
      location.hash = buildHashRoute("work", directory, id);
    } catch {
      setForkError(true);
    }
    setForking(false);
  };
  const retry = () => {
    controller.attach();
    // Also when the session stays with the other process: its messages come with no event.
    runtime.actions.hydrateSession(directory, sessionID).catch(() => {});
  };
  const takeOver = (epoch: number) => {
    setTakeoverEpoch(undefined);
    controller.takeover(epoch);
  };

  return (
    <>
      <Notice
        className="session-ownership"
        role="status"
        data-testid="session-ownership-notice"
        title={ownershipText(state)}
        action={
          <>
            <Button
              size="s"
              disabled={busy || isForking}
              data-testid="ownership-retry"
              tip={translate("ownership.retry")}
              onClick={retry}
            >
              <RotateCcw className="i i-s" />
              {translate("ownership.retry")}
            </Button>
            <Button size="s" busy={isForking} disabled={busy} data-testid="ownership-fork" onClick={fork}>
              <GitFork className="i i-s" />
              {translate("ownership.fork")}
            </Button>
            {isForeign && (
              <Button
                size="s"
                disabled={busy || isForking}
                data-testid="ownership-takeover"
                onClick={() => setTakeoverEpoch(value.epoch)}
              >
                <Unplug className="i i-s" />
                {translate("ownership.takeover")}
              </Button>
            )}
          </>
        }
      >
        {hasForkError && <span role="alert">{translate("ownership.forkError")}</span>}
      </Notice>
      {takeoverEpoch !== undefined && (
        <OwnershipTakeoverDialog accept={() => takeOver(takeoverEpoch)} close={() => setTakeoverEpoch(undefined)} />
      )}
    </>
  );
}

function ownershipText({ phase, error, value }: SessionOwnershipSnapshot): string {
  if (phase === "checking") return translate("ownership.checking");
  if (phase === "error") return translate(error ? `ownership.error.${error}` : "ownership.error");
  if (value?.available) return translate("ownership.available");
  return translate("ownership.readOnly", { pid: value?.pid ?? "?" });
}

function OwnershipTakeoverDialog({ accept, close }: { readonly accept: () => void; readonly close: () => void }) {
  const cancelRef = useRef<HTMLButtonElement>(null);
  return (
    <Dialog
      title={translate("ownership.takeover")}
      data-testid="ownership-confirm"
      onClose={close}
      initialFocusRef={cancelRef}
      actions={
        <>
          <Button ref={cancelRef} data-testid="ownership-confirm-cancel" onClick={close}>
            {translate("ws.cancel")}
          </Button>
          <Button tone="primary" data-testid="ownership-confirm-accept" onClick={accept}>
            {translate("ownership.takeover")}
          </Button>
        </>
      }
    >
      <p>{translate("ownership.confirm")}</p>
    </Dialog>
  );
}
