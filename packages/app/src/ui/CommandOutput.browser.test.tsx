import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { CommandOutput } from "./CommandOutput";

test("a running command's output shows its end, and stands still where one reads or selects", async () => {
  const host = document.body.appendChild(document.createElement("div"));
  host.innerHTML = "<style>pre { height: 100px; overflow: auto; white-space: pre-wrap }</style><div></div>";
  const root = createRoot(host.lastElementChild as Element);
  onTestFinished(() => {
    root.unmount();
    host.remove();
  });
  const write = (lines: number, isRunning = true) => {
    const text = Array.from({ length: lines }, (_, index) => `line ${index + 1}`).join("\n");
    flushSync(() => root.render(<CommandOutput text={text} isRunning={isRunning} />));
  };
  write(50);
  const output = host.querySelector("pre") as HTMLPreElement;
  const end = () => output.scrollHeight - output.clientHeight - output.scrollTop;
  const last = () => output.textContent?.split("\n").at(-1);
  expect(end()).toBeLessThan(1);
  write(60);
  await expect.poll(last).toBe("line 60");
  expect(end()).toBeLessThan(1);
  host.style.width = "50px";
  write(65);
  await expect.poll(last).toBe("line 65");
  expect(end()).toBeLessThan(1);

  getSelection()?.selectAllChildren(output);
  write(70);
  await new Promise(requestAnimationFrame);
  expect(String(getSelection())).toContain("line 65");
  output.dispatchEvent(new ClipboardEvent("copy", { bubbles: true }));
  await expect.poll(last).toBe("line 70");

  output.scrollTop = 40;
  write(80);
  await new Promise(requestAnimationFrame);
  expect(last()).toBe("line 70");
  getSelection()?.selectAllChildren(output);
  write(90, false);
  expect(String(getSelection())).toContain("line 70");
  getSelection()?.removeAllRanges();
  await expect.poll(last).toBe("line 90");
  expect(output.scrollTop).toBe(40);
});
