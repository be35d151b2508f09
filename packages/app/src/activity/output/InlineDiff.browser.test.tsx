import type { DiffHunk } from "@ostrel/protocol/engine";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { setLocale } from "../../i18n/translate";
import { InlineDiff } from "./InlineDiff";

const hunkAt = (start: number, lines = ["+a"]) => ({
  oldStart: start,
  oldLines: 0,
  newStart: start,
  newLines: lines.length,
  lines,
});

function mount() {
  const place = document.createElement("div");
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
  });
  return { place, root };
}

test.each([
  ["an added file", [hunkAt(1)], []],
  ["a deleted file", [hunkAt(0, ["-a"])], []],
  ["a change further down", [hunkAt(10)], ["Near line 10"]],
  ["edits of one turn, the lower one first", [hunkAt(50), hunkAt(1)], ["Near line 50", "Near line 1"]],
])("%s says where its changes stand", async (_name, hunks, expected) => {
  setLocale("en");
  const { place, root } = mount();
  root.render(<InlineDiff files={[{ file: "a.ts", hunks }]} directory="" hunkHeader="compact" collapseUnchanged />);
  await expect.poll(() => place.querySelectorAll(".diff-row").length).toBe(hunks.length);
  expect([...place.querySelectorAll(".diff-hunk")].map(({ textContent }) => textContent)).toEqual(expected);
});

test("empty lines are copied", async () => {
  const { place, root } = mount();
  root.render(<InlineDiff files={[{ file: "a.ts", hunks: [hunkAt(1, ["+a", "+", " b"])] }]} directory="" />);
  await expect.poll(() => place.querySelectorAll(".diff-row").length).toBe(3);
  document.getSelection()?.selectAllChildren(place);
  expect(document.getSelection()?.toString()).toContain("a\n\nb");
});

test("a paragraph in one long line can be read without scrolling sideways, code keeps its lines", async () => {
  const { place, root } = mount();
  place.style.width = "400px";
  const files = ["a.md", "a.ts", "a.ipynb"].map((file) => ({ file, hunks: [hunkAt(1, [`+${"word ".repeat(100)}`])] }));
  root.render(<InlineDiff files={files} directory="" />);
  await expect.poll(() => place.querySelectorAll(".diff-row").length).toBe(3);
  const isNarrow = [...place.querySelectorAll(".diff-row")].map(({ clientWidth }) => clientWidth <= 400);
  expect(isNarrow).toEqual([true, false, false]);
});

test("a line is the same element when others come above or below it: by it the browser keeps the reader's place", async () => {
  const { place, root } = mount();
  const show = (...hunks: DiffHunk[]) => root.render(<InlineDiff files={[{ file: "a.ts", hunks }]} directory="" />);
  const rows = () => [...place.querySelectorAll(".diff-row")];
  show(hunkAt(50));
  await expect.poll(rows).toHaveLength(1);
  const [line] = rows();
  show(hunkAt(1), { ...hunkAt(50, ["+b", "+", "+a"]), newStart: 51 });
  await expect.poll(rows).toHaveLength(4);
  expect(rows()[3]).toBe(line);
  show(hunkAt(1, ["+}", "+}"]));
  await expect.poll(rows).toHaveLength(2);
  const [, brace] = rows();
  show(hunkAt(1, ["+}", "+}", "+}"]));
  await expect.poll(rows).toHaveLength(3);
  expect(rows()[1]).toBe(brace);
});
