import { useEffect, useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test } from "vitest";
import { DeferredDiffSection, VirtualDiffFeed } from "./DiffFeed";
import { useReviewScrollAlignment } from "./useReviewScrollAlignment";

const PATHS = Array.from({ length: 200 }, (_, index) => `file${index}.ts`);

let place: HTMLElement;
let root: Root;
let select: (path: string) => void;
let list: (paths: readonly string[]) => void;
let bodyHeight: number;

/** Bodies that find their height late, as diffs do. */
function Body() {
  const [height, setHeight] = useState(40);
  useEffect(() => {
    const timer = setTimeout(() => setHeight(bodyHeight), 60);
    return () => clearTimeout(timer);
  }, []);
  return <div style={{ height }} />;
}

function Feed() {
  const [activePath, setActivePath] = useState(PATHS[0]);
  const [paths, setPaths] = useState<readonly string[]>(PATHS);
  list = setPaths;
  const { sectionRef, selectPath } = useReviewScrollAlignment(setActivePath);
  select = selectPath;
  return (
    <div data-review-scroll="" style={{ height: 400, overflow: "auto" }}>
      <VirtualDiffFeed>
        {paths.map((path) => (
          <DeferredDiffSection
            key={path}
            path={path}
            active={path === activePath}
            sectionRef={sectionRef}
            header={<b style={{ display: "block", height: 30 }}>{path}</b>}
          >
            <Body />
          </DeferredDiffSection>
        ))}
      </VirtualDiffFeed>
    </div>
  );
}

const scroller = () => place.querySelector<HTMLElement>("[data-review-scroll]");
const sections = () => place.querySelectorAll("[data-review-file-path]");
const offsetOf = (path: string) => {
  const section = place.querySelector(`[data-review-file-path="${path}"]`)?.getBoundingClientRect();
  return section && Math.round(section.top - (scroller()?.getBoundingClientRect().top ?? 0));
};
const pass = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

beforeEach(() => {
  bodyHeight = 300;
  place = document.createElement("div");
  document.body.append(place);
  root = createRoot(place);
  root.render(<Feed />);
});
afterEach(() => {
  root.unmount();
  place.remove();
});

test("a file far below is brought to the top and stays there while others find their height", async () => {
  await expect.poll(() => sections().length).toBeGreaterThan(0);
  expect(sections().length).toBeLessThanOrEqual(20);
  select("file100.ts");
  await expect.poll(() => offsetOf("file100.ts")).toBe(0);
  await pass(400);
  expect(offsetOf("file100.ts")).toBe(0);
  expect(sections().length).toBeLessThanOrEqual(20);

  // The reader scrolls: the file isn't held at the top any more.
  scroller()?.dispatchEvent(new WheelEvent("wheel"));
  scroller()?.scrollBy(0, 200);
  await pass(300);
  expect(offsetOf("file100.ts")).not.toBe(0);
});

test("when one file becomes many, they stand there at once, though that file is held at the top", async () => {
  await expect.poll(() => sections().length).toBeGreaterThan(0);
  list(PATHS.slice(0, 1));
  await expect.poll(() => sections().length).toBe(1);
  select("file0.ts");
  await pass(100);
  list(PATHS);
  await expect.poll(() => sections().length).toBe(20);
});

test("scrolled past the end, the feed shows the last files", async () => {
  await expect.poll(() => sections().length).toBeGreaterThan(0);
  scroller()?.scrollTo(0, 10_000_000);
  await expect.poll(() => place.textContent).toContain("file199.ts");
});

test("after a jump there are files in view, though they turn out smaller than was assumed", async () => {
  bodyHeight = 10;
  await expect.poll(() => sections().length).toBeGreaterThan(0);
  scroller()?.scrollTo(0, 20_000);
  const isFileAt = (y: number) => {
    const { left = 0, top = 0 } = scroller()?.getBoundingClientRect() ?? {};
    return document.elementFromPoint(left + 5, top + y)?.closest("[data-review-file-path]") != null;
  };
  const hasSettled = () => [...sections()].every(({ clientHeight }) => clientHeight <= 41);
  await expect.poll(() => hasSettled() && [5, 200, 395].every(isFileAt)).toBe(true);
});
