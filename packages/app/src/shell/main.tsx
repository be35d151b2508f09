import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import "../ui/tokens.css";
import "../ui/base.css";
import { keepStorageCopied, promptStorageReady } from "../state/promptStorage";
import { FeatureErrorBoundary } from "../ui/FeatureErrorBoundary";
import { keepFocus } from "../ui/keptFocus";
import { Tooltips } from "../ui/Tooltip";
import { installRendererDiagnostics, reportClientError } from "../util/diagnostics";
import { paceAnimations } from "../util/frames";
import { AppRoot } from "./AppRoot";
import { EntryBootMarker } from "./start/EntryBootMarker";
import { StartupOverlay } from "./start/StartupOverlay";
import { ThemeApplier } from "./start/ThemeApplier";

installRendererDiagnostics();
keepFocus();
paceAnimations();
if (await promptStorageReady) keepStorageCopied();
try {
  const root = document.getElementById("root");
  if (!root) throw new Error("Ostrel root element is missing");
  createRoot(root).render(
    <StrictMode>
      <EntryBootMarker />
      <FeatureErrorBoundary name="Orvane" reloadOnRetry>
        <ThemeApplier />
        <StartupOverlay>
          <AppRoot />
        </StartupOverlay>
        <Tooltips />
      </FeatureErrorBoundary>
    </StrictMode>,
  );
} catch (error) {
  console.error("[Ostrel] renderer entry failed before the interface mounted", error);
  reportClientError("client.startup");
  globalThis.__ORVANE_ENTRY_BOOT__?.showFailure();
  throw error;
}
