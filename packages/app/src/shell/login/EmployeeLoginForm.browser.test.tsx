import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { EmployeeLoginForm } from "./EmployeeLoginForm";

test("the sign-in takes the focus, but not from a field that the user is writing in", async () => {
  const place = document.body.appendChild(document.createElement("div"));
  onTestFinished(() => place.remove());
  const show = () => {
    const root = createRoot(place);
    onTestFinished(() => root.unmount());
    flushSync(() => root.render(<EmployeeLoginForm disabled={false} error={undefined} submit={() => {}} />));
    return { root, fields: [...place.getElementsByTagName("input")] };
  };
  const first = show();
  await expect.poll(() => document.activeElement).toBe(first.fields[0]);
  first.root.unmount();

  const { fields } = show();
  fields[1]?.focus();
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(document.activeElement).toBe(fields[1]);
});
