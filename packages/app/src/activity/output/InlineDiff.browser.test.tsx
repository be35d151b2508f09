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

test.each([
  ["an added file", [hunkAt(1)], []],
  ["a deleted file", [hunkAt(0, ["-a"])], []],
  ["a change further down", [hunkAt(10)], ["Near line 10"]],
  ["edits of one turn, the lower one first", [hunkAt(50), hunkAt(1)], ["Near line 50", "Near line 1"]],
])("%s says where its changes stand", async (_name, hunks, expected) => {
  setLocale("en");
  const place = document.createElement("div");
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
  });
  root.render(<InlineDiff files={[{ file: "a.ts", hunks }]} directory="" hunkHeader="compact" collapseUnchanged />);
  await expect.poll(() => place.querySelectorAll(".diff-row").length).toBe(hunks.length);
  expect([...place.querySelectorAll(".diff-hunk")].map(({ textContent }) => textContent)).toEqual(expected);
});
