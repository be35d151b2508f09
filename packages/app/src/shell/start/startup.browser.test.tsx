import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import "../../ui/tokens.css";
import "../../ui/base.css";
import { updateSettings } from "../../state/settings";
import { SETTLE_MS } from "../../ui/keptFocus";
import { StartupOverlay, StartupPlaceholder } from "./StartupOverlay";
import { ThemeApplier } from "./ThemeApplier";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a start that failed lets the user update", async () => {
  let reveal: Parameters<NonNullable<OstrelBridge["onUpdateOpenRequested"]>>[0] = () => {};
  let state: object = { status: "idle" };
  const installUpdate = vi.fn(async () => {});
  vi.stubGlobal("ostrel", {
    getUpdateState: async () => state,
    async checkForUpdate() {
      state = { status: "downloaded", version: "1.1.0" };
    },
    downloadUpdate: async () => {},
    installUpdate,
    onUpdateState: () => () => {},
    onUpdateOpenRequested(listener: typeof reveal) {
      reveal = listener;
      return () => {};
    },
  });
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(
    <StartupOverlay>
      <StartupPlaceholder failed reason="initialization" onRetry={() => {}} />
    </StartupOverlay>,
  );
  await expect.element(page.getByTestId("startup-retry")).toBeVisible();
  reveal({ check: true });
  const dialog = page.getByTestId("update-dialog");
  await expect.element(dialog).toHaveAttribute("data-phase", "downloaded");
  // Nothing lies over the dialog, and the second half of a double click doesn't answer the question that the first has
  // raised. The question stays new until the clock moves.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  await dialog.getByTestId("update-action").dblClick();
  await expect.element(dialog).toHaveAttribute("data-phase", "confirm");
  await userEvent.click(document.documentElement, { position: { x: 2, y: 2 }, force: true });
  await expect.element(dialog.getByRole("button", { name: "继续工作" })).toHaveFocus();
  vi.advanceTimersByTime(SETTLE_MS);
  vi.useRealTimers();
  await userEvent.keyboard("{Enter}");
  await expect.element(dialog).toHaveAttribute("data-phase", "downloaded");
  expect(installUpdate).not.toHaveBeenCalled();
  await dialog.getByTestId("update-action").click();
  await dialog.getByTestId("update-restart").click();
  expect(installUpdate).toHaveBeenCalledOnce();
  root.unmount();
});

test("a dark page's colours aren't copied with its text", async () => {
  updateSettings(localStorage, { theme: "dark" });
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  const code = '<code class="shiki"><span style="color:#fa8791">let</span> a</code>';
  root.render(
    <>
      <ThemeApplier />
      <div style={{ userSelect: "text" }}>
        {/* biome-ignore lint/security/noDangerouslySetInnerHtml: as answers come */}
        <div data-testid="answer" dangerouslySetInnerHTML={{ __html: `Why ${code}` }} />
      </div>
      <div data-testid="mail" contentEditable />
    </>,
  );
  await expect.element(page.getByTestId("answer")).toHaveTextContent("Why let a");
  const { outerHTML } = page.getByTestId("answer").element();
  getSelection()?.selectAllChildren(page.getByTestId("answer").element());
  await userEvent.copy();
  await userEvent.click(page.getByTestId("mail"));
  await userEvent.paste();
  await expect.element(page.getByTestId("mail")).toHaveTextContent("Why let a");
  const pasted = [...page.getByTestId("mail").element().querySelectorAll<HTMLElement>("*")];
  expect(new Set(pasted.map(({ style }) => style.color))).toEqual(new Set(["rgb(26, 28, 31)", ""]));
  expect(page.getByTestId("answer").element().outerHTML).toBe(outerHTML);
  root.unmount();
  localStorage.clear();
});
