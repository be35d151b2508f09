import type { EngineStateEvent } from "@ostrel/protocol/bridge";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import "../../ui/tokens.css";
import "../../ui/base.css";
import { translate } from "../../i18n/translate";
import { keepFocus } from "../../ui/keptFocus";
import { EngineUnavailableDialog } from "./EngineUnavailableDialog";
import { SideTools } from "./SideTools";
import type { SideQuestions } from "./sideQuestions";
import { WorkspacePathDialog } from "./WorkspacePathDialog";

function mount() {
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  onTestFinished(() => {
    root.unmount();
    host.remove();
  });
  return root;
}

test("whatever an engine that has stopped does next, Enter does what helps", async () => {
  const root = mount();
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

test("typing on in the field doesn't confirm that all questions are cleared", async () => {
  onTestFinished(keepFocus());
  const clear = vi.fn(async () => {});
  const questions = { entries: [{ id: "1" }], work: undefined, load: vi.fn(), clear } as unknown as SideQuestions;
  mount().render(
    <>
      <textarea />
      <SideTools questions={questions} onAnswered={() => {}} />
    </>,
  );
  const field = page.getByRole("textbox");
  await userEvent.click(field);
  await userEvent.keyboard("Half");
  await userEvent.click(page.getByRole("button", { name: translate("btw.clear") }));
  await userEvent.keyboard(" a question");
  await expect.element(field).toHaveValue("Half a question");
  expect(clear).not.toHaveBeenCalled();
});

test("a typed project folder may stand in quotes, as Windows copies paths, and must be a whole path", async () => {
  const onOpen = vi.fn(async () => true);
  mount().render(<WorkspacePathDialog returnFocus={null} onClose={() => {}} onOpen={onOpen} />);
  const field = page.getByRole("textbox");
  await userEvent.fill(field, "tidewatch");
  await userEvent.keyboard("{Enter}");
  await expect.element(field).toHaveAttribute("aria-invalid", "true");
  expect(onOpen).not.toHaveBeenCalled();
  await userEvent.fill(field, ' "C:\\我的 项目" ');
  await userEvent.keyboard("{Enter}");
  await expect.poll(() => onOpen.mock.calls).toEqual([["C:\\我的 项目"]]);
});
