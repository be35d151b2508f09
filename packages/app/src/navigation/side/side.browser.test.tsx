import type { EngineStateEvent } from "@ostrel/protocol/bridge";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import "../../ui/tokens.css";
import "../../ui/base.css";
import { EngineUnavailableDialog } from "./EngineUnavailableDialog";

test("whatever an engine that has stopped does next, Enter does what helps", async () => {
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  onTestFinished(() => {
    root.unmount();
    host.remove();
  });
  const [onRestartEngine, onReconnect, onClose] = [vi.fn(async () => true), vi.fn(), vi.fn()];
  const tell = (status: EngineStateEvent["status"]) =>
    root.render(<EngineUnavailableDialog state={{ status }} {...{ onRestartEngine, onReconnect, onClose }} />);
  const focused = () => document.activeElement?.getAttribute("data-testid");

  tell("restarting");
  await expect.poll(() => document.activeElement?.closest("[role=dialog]")).toBeTruthy();
  for (const restarts of [1, 2]) {
    tell("unavailable");
    await expect.poll(focused).toBe("engine-restart");
    await userEvent.keyboard("{Enter}");
    expect(onRestartEngine).toHaveBeenCalledTimes(restarts);
    tell("restarted");
    await expect.poll(focused).toBe("engine-reconnect");
  }
  await userEvent.keyboard("{Enter}");
  expect([onReconnect.mock.calls.length, onClose.mock.calls.length]).toEqual([1, 0]);
});
