import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import { setLocale } from "../../i18n/translate";
import { GeneralSettings } from "./GeneralSettings";

let root: Root;

afterEach(() => {
  vi.restoreAllMocks();
  act(() => root.unmount());
  setLocale("zh-CN");
});

it("says so when the language can't be stored, and switches at once when it can", async () => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  const host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
  await act(() => root.render(<GeneralSettings />));
  const choose = (value: string) =>
    act(() => {
      const select = host.querySelector("select");
      if (!select) throw new Error("there is no choice of languages");
      select.value = value;
      select.dispatchEvent(new Event("change", { bubbles: true }));
    });

  const refusal = vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new DOMException("full", "QuotaExceededError");
  });
  await choose("en");
  expect(host.textContent).toContain("语言未切换：无法保存到本地存储，请重试。");
  expect(document.documentElement.lang).toBe("zh-CN");

  refusal.mockRestore();
  await choose("en");
  expect(host.textContent).toContain("Interface language");
  expect(host.textContent).not.toContain("Language unchanged");
});
