import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it } from "vitest";
import { setLocale, translate } from "./translate";
import { useLocale } from "./useLocale";

function Greeting() {
  return <p lang={useLocale()}>{translate("session.new")}</p>;
}

it("renders a view again when the language changes", async () => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  const host = document.createElement("div");
  const root = createRoot(host);
  setLocale("zh-CN");
  await act(() => root.render(<Greeting />));
  expect(host.innerHTML).toBe('<p lang="zh-CN">新会话</p>');
  await act(() => void setLocale("en"));
  expect(host.innerHTML).toBe('<p lang="en">New conversation</p>');
  expect(document.documentElement.lang).toBe("en");
  act(() => root.unmount());
});
