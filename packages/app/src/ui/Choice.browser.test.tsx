import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { Select } from "./Choice";

test("after a change of language the chosen row shows its new text", async () => {
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  onTestFinished(() => {
    root.unmount();
    host.remove();
  });
  const show = (...labels: string[]) =>
    root.render(
      <Select
        label="When"
        value="1"
        options={labels.map((label, index) => ({ value: String(index), label }))}
        onChange={() => {}}
      />,
    );
  const shown = () => host.querySelector("selectedcontent")?.textContent;
  show("Never", "Always");
  await expect.poll(shown).toBe("Always");
  show("从不", "总是");
  await expect.poll(shown).toBe("总是");
});
