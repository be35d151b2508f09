import "../../ui/tokens.css";
import "../../ui/base.css";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { RichMarkdownSection } from "../RichSection";

test.each<[string, (index: number) => string, boolean]>([
  ["narrow", (at) => `gauge **${at ** 3}** | ${at}.5 m`, true],
  ["wrapping", (at) => `${"river level ".repeat(at / 9)} | \`a\` ${"tide ".repeat(at % 17)}`, true],
  ["too wide", (at) => `${"w".repeat(at / 3)} | ${"m".repeat(at / 3)} b`, true],
  ["illustrated", (at) => `${at} | ${at === 80 ? '<img width="90" height="9">' : "b"}`, false],
])("a long %s table keeps its look and the selection when the stream ends", (_name, row, isGrid) => {
  const host = document.body.appendChild(document.createElement("div"));
  host.style.width = "400px";
  const root = createRoot(host);
  onTestFinished(() => {
    root.unmount();
    host.remove();
  });
  let text = "| a | b |\n|---|--:|\n";
  const show = (streaming: boolean) =>
    flushSync(() =>
      root.render(<RichMarkdownSection {...{ text, streaming }} textKey="part" inert={false} preserveStructure />),
    );
  const edges = () =>
    [...host.querySelectorAll("td")].flatMap((cell) => {
      const { right, bottom } = cell.getBoundingClientRect();
      return [right, bottom];
    });
  for (let at = 0; at < 100; at += 1) {
    text += `| ${row(at)} |\n`;
    show(true);
    if (at === 9) getSelection()?.selectAllChildren(host.querySelectorAll("td").item(19));
  }
  text += "\nBelow.";
  show(true);
  expect(host.querySelector("[data-markdown-growing-table]") !== null).toBe(isGrid);
  const before = edges();
  show(false);
  expect(host.querySelector("[data-markdown-growing-table]")).toBeNull();
  expect(Math.max(...edges().map((edge, index) => Math.abs(edge - (before[index] ?? 0))))).toBeLessThanOrEqual(1);
  expect(getSelection()?.toString().trim()).toBe(host.querySelectorAll("td").item(19).textContent);
});
