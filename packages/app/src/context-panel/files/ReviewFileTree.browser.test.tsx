import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { userEvent } from "vitest/browser";
import { buildChangedFileTree } from "../../thread/models/fileChanges";
import { ReviewFileTree } from "./ReviewFileTree";
import "../../ui/tokens.css";
import "../../ui/base.css";

const FILES = Array.from({ length: 3000 }, (_, index) => ({
  path: `src/part${index % 20}/file${index}.ts`,
  status: "modified" as const,
}));

function show(files: typeof FILES, onSelect = (_path: string) => {}): HTMLElement {
  const place = document.createElement("div");
  place.style.cssText = "display: flex; flex-direction: column; height: 400px; width: 208px";
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
  });
  root.render(
    <ReviewFileTree
      label="Files"
      testID="tree"
      fileTestID="file"
      nodes={buildChangedFileTree(files)}
      activePath={undefined}
      checked={new Set()}
      onToggleChecked={() => {}}
      queryActive={false}
      collapsed={new Set()}
      onToggleDirectory={() => {}}
      onSelect={onSelect}
    />,
  );
  return place;
}

test("a long name deep in folders shows how it begins", async () => {
  const paths = ["a/1", "a/b/1", "a/b/c/1", "a/b/c/d/1", "a/b/c/d/e/1", "a/b/c/d/e/f/CapacityPerimeter.tsx"];
  const place = show(paths.map((path) => ({ path, status: "modified" })));
  const partAt = (px: number) => {
    const name = place.querySelector(".tree-name")?.parentElement?.getBoundingClientRect();
    return name && document.elementFromPoint(name.left + px, name.top + name.height / 2)?.className;
  };
  await expect.poll(() => partAt(40)).toBe("tree-name-start");
});

test("of thousands of files only those in view are rendered, and the keyboard reaches all", async () => {
  let selected = "";
  const place = show(FILES, (path) => {
    selected = path;
  });
  const rows = () => place.querySelectorAll('[role="treeitem"]');
  const focused = () => document.activeElement?.getAttribute("data-tree-row");
  await expect.poll(() => rows().length).toBeGreaterThan(15);
  expect(rows().length).toBeLessThan(60);

  await userEvent.tab();
  expect(focused()).toBe("src/");
  await userEvent.keyboard("{End}");
  expect(focused()).toMatch(/^src\/part\d+\/file\d+\.ts$/);
  const last = focused();
  await userEvent.keyboard("{ArrowUp}{ArrowDown}{Enter}");
  expect(selected).toBe(last);
  // Scrolled away, the row keeps the focus.
  place.querySelector('[role="tree"]')?.scrollTo(0, 0);
  await expect.poll(() => place.querySelector('[data-tree-row="src/"]')).not.toBeNull();
  expect(focused()).toBe(last);
  expect(rows().length).toBeLessThan(60);
});
