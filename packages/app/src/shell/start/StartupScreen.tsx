import { useEffect, useState } from "react";
import { translate, translateDynamic } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { BrandMark } from "../../ui/brand/BrandMark";
import markGlyph from "../../ui/brand/mark-glyph.svg";
import { LoginHeroBackdrop } from "./LoginHeroBackdrop";
import { useLoginWindowMaterial } from "./loginMaterial";
import type { StartupDescriptor } from "./startupGate";
import "./startup.css";

/** Most starts are over sooner. Until then the document's still cover goes on: what glows and moves takes time itself. */
const STILL_MS = 1_000;

function useIsLong(): boolean {
  const [isLong, setIsLong] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsLong(true), STILL_MS);
    return () => clearTimeout(timer);
  }, []);
  return isLong;
}

/** The whole window while the application starts, or why it doesn't. */
export function StartupScreen({ failed, reason, onRetry }: StartupDescriptor) {
  useLocale();
  useLoginWindowMaterial();
  const isLong = useIsLong();
  const reasonText = reason && translateDynamic(`ws.startup.${reason}`);
  return (
    <main
      className="login-startup startup-screen"
      data-testid="startup-screen"
      role="status"
      aria-busy={!failed}
      aria-label={translate(failed ? "ws.startup.failed" : "ws.startup.connecting")}
    >
      {isLong && <LoginHeroBackdrop />}
      <div className="login-drag" aria-hidden="true" />
      {isLong ? <BrandMark size={96} busy={!failed} /> : <img src={markGlyph} width="96" height="96" alt="" />}
      <p>{failed ? reasonText || translate("ws.startup.failed") : translate("ws.startup.connecting")}</p>
      {failed && (
        <>
          <Button tone="primary" data-testid="startup-retry" onClick={() => onRetry?.()}>
            {translate("ws.startup.retry")}
          </Button>
          <details>
            <summary>{translate("ws.startup.diagnostics")}</summary>
            <p>{reasonText || translate("ws.startup.diagnosticHint")}</p>
          </details>
        </>
      )}
    </main>
  );
}
