import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { setLocale } from "../../i18n/translate";
import { keepFocus } from "../../ui/keptFocus";
import { UpdateCenter } from "./UpdateCenter";

test("two quick Enters on the installation neither restart nor send the question away unread", async () => {
  setLocale("en");
  const installUpdate = vi.fn<NonNullable<OstrelBridge["installUpdate"]>>();
  const bridge: Partial<OstrelBridge> = {
    getUpdateState: async () => ({ status: "downloaded", version: "2.0.0" }),
    checkForUpdate: async () => {},
    downloadUpdate: async () => {},
    installUpdate,
    onUpdateState: () => () => {},
  };
  vi.stubGlobal("ostrel", bridge);
  const place = document.createElement("div");
  document.body.append(place);
  const root = createRoot(place);
  const stopKeeping = keepFocus();
  onTestFinished(() => {
    root.unmount();
    place.remove();
    stopKeeping();
    vi.unstubAllGlobals();
  });
  root.render(<UpdateCenter />);
  await page.getByRole("button", { name: /2\.0\.0/ }).click();
  const install = page.getByTestId("update-action");
  await expect.element(install).toHaveTextContent("Restart and install");
  install.element().focus();
  await userEvent.keyboard("{Enter}");
  const keep = page.getByRole("button", { name: "Keep working" });
  await expect.element(keep).toHaveFocus();
  const again = new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
  expect(keep.element().dispatchEvent(again)).toBe(false);
  expect(installUpdate).not.toHaveBeenCalled();
});
