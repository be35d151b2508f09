import type { EngineStateEvent, OstrelBridge } from "@ostrel/protocol/bridge";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { DEV_ENGINE_CONNECTION, resolveEngineServer } from "../runtime/workspace/currentWorkspace";
import { EngineNotice } from "./EngineNotice";
import { createShellPage } from "./navigation/shellPage";

test("a window with open work tells of a stopped engine and of a new one, but not of the one that the page has", async () => {
  let engineUrl = "http://127.0.0.1:1";
  let listen = (_tell: (state: EngineStateEvent) => void) => {};
  const listening = new Promise<(state: EngineStateEvent) => void>((resolve) => {
    listen = resolve;
  });
  const bridge = {
    getServer: async () => ({ url: engineUrl, directory: "/" }),
    getVersion: async () => ({ engineUrl }),
    onEngineState(listener) {
      listen(listener);
      return () => {};
    },
  } as Partial<OstrelBridge> as OstrelBridge;
  vi.stubGlobal("ostrel", bridge);
  await resolveEngineServer({ bridge, fallback: DEV_ENGINE_CONNECTION, protocol: "file:", userAgent: "" });
  const shellPage = createShellPage();
  shellPage.shell = { navigateToSession: async () => true, follow() {} };
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  onTestFinished(() => {
    root.unmount();
    vi.unstubAllGlobals();
  });
  root.render(<EngineNotice page={shellPage} />);

  const tell = await listening;
  const dialog = page.getByTestId("engine-unavailable-dialog");
  tell({ status: "restarting", attempt: 1 });
  await expect.element(dialog).toBeVisible();
  tell({ status: "restarted" });
  await expect.element(dialog).not.toBeInTheDocument();
  engineUrl = "http://127.0.0.1:2";
  tell({ status: "restarted" });
  await expect.element(page.getByTestId("engine-reconnect")).toBeVisible();
});
