import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { type BetaUpdateState, sanitizeBetaState } from "@ostrel/protocol/update";
import { useEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { Switch } from "../../ui/Choice";
import { getDesktopBridge } from "../../util/bridge";

type BetaMember = "getUpdateBetaState" | "setUpdateBetaEnabled" | "onUpdateBetaState";
export type BetaUpdateBridge = { readonly [Key in BetaMember]-?: NonNullable<OstrelBridge[Key]> };

function getBetaUpdateBridge(bridge = getDesktopBridge()): BetaUpdateBridge | undefined {
  const { getUpdateBetaState, setUpdateBetaEnabled, onUpdateBetaState } = bridge ?? {};
  if (!getUpdateBetaState || !setUpdateBetaEnabled || !onUpdateBetaState) return undefined;
  return { getUpdateBetaState, setUpdateBetaEnabled, onUpdateBetaState };
}

const UNKNOWN: BetaUpdateState = { enabled: false, eligible: false, status: "unknown" };

export interface BetaUpdateSwitchProps {
  readonly bridge?: BetaUpdateBridge | undefined;
  readonly installing?: boolean;
}

/** Lets accounts that may do so take test versions; others see nothing. */
export function BetaUpdateSwitch({ bridge: given, installing = false }: BetaUpdateSwitchProps) {
  const [bridge] = useState(() => given ?? getBetaUpdateBridge());
  const [state, setState] = useState(UNKNOWN);
  const [isSaving, setSaving] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const events = useRef(0);

  useEffect(() => {
    if (!bridge) return;
    let isWanted = true;
    const stop = bridge.onUpdateBetaState((next) => {
      events.current += 1;
      setState(sanitizeBetaState(next));
    });
    const seen = events.current;
    const take = (next: BetaUpdateState) => {
      if (isWanted && events.current === seen) setState(next);
    };
    bridge.getUpdateBetaState().then(
      (next) => take(sanitizeBetaState(next)),
      () => take({ enabled: false, eligible: false, status: "unavailable" }),
    );
    return () => {
      isWanted = false;
      stop();
    };
  }, [bridge]);

  if (!bridge || !state.eligible) return null;

  const change = async (enabled: boolean) => {
    setFailed(false);
    setSaving(true);
    const seen = events.current;
    try {
      const next = await bridge.setUpdateBetaEnabled(enabled);
      if (events.current === seen) setState(sanitizeBetaState(next));
    } catch {
      setFailed(true);
    }
    setSaving(false);
  };
  const hint = hasFailed ? "ws.update.betaFailed" : state.enabled ? "ws.update.betaEnabled" : "ws.update.betaHint";
  return (
    <div className="update-beta">
      <div className="grow">
        {translate("ws.update.beta")}
        <small role="status">{translate(hint)}</small>
      </div>
      <Switch
        label={translate("ws.update.beta")}
        data-testid="update-beta"
        checked={state.enabled}
        disabled={isSaving || installing}
        onChange={(enabled) => void change(enabled)}
      />
    </div>
  );
}
