import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { FeatureErrorBoundary, type FeatureErrorBoundaryProps, isChunkLoadError } from "./FeatureErrorBoundary";

let host: HTMLElement;
let root: Root;
let failure: unknown;

function Area() {
  if (failure !== undefined) throw failure;
  return <p data-testid="content">fine</p>;
}

beforeEach(() => {
  document.documentElement.lang = "zh-CN";
  vi.spyOn(console, "error").mockImplementation(() => {});
  host = document.createElement("div");
  document.body.append(host);
  // React reports what the boundary caught; here that is expected.
  root = createRoot(host, { onCaughtError: () => {} });
});

afterEach(() => {
  root.unmount();
  host.remove();
  vi.restoreAllMocks();
});

const find = (id: string): HTMLElement | null => host.querySelector(`[data-testid="${id}"]`);
const click = (id: string): void => find(`feature-error-boundary-${id}`)?.click();
const show = async (props: Partial<FeatureErrorBoundaryProps> = {}): Promise<void> => {
  root.render(
    <FeatureErrorBoundary {...props}>
      <Area />
    </FeatureErrorBoundary>,
  );
  await expect.poll(() => host.childElementCount).toBeGreaterThan(0);
};

test("an area that can't be drawn offers to retry, to go back, and starts afresh with another key", async () => {
  failure = new Error("no");
  const onDismiss = vi.fn();
  const onRetry = vi.fn(() => {
    throw new Error("recovery fails too");
  });
  await show({ name: "Changes", onDismiss, onRetry, resetKey: 1 });
  await expect.poll(() => host.textContent).toContain("Changes暂时无法显示");
  document.documentElement.lang = "en";
  await expect.poll(() => host.textContent).toContain("Changes is temporarily unavailable");

  click("retry");
  await expect.poll(() => onRetry.mock.calls.length).toBe(1);
  await expect.poll(() => find("feature-error-boundary")).not.toBeNull();
  failure = undefined;
  click("dismiss");
  await expect.poll(() => find("content")).not.toBeNull();
  expect(onDismiss).toHaveBeenCalledOnce();

  failure = "just a text";
  await show({ resetKey: 2 });
  await expect.poll(() => find("feature-error-boundary")).not.toBeNull();
  failure = undefined;
  await show({ resetKey: 3 });
  await expect.poll(() => find("content")).not.toBeNull();
});

test("missing code asks before it reloads the window", async () => {
  failure = new TypeError("Failed to fetch dynamically imported module: app://x.js");
  const onRetry = vi.fn();
  await show({ onRetry });
  await expect.poll(() => host.textContent).toContain("界面资源未加载");
  click("retry");
  await expect.poll(() => find("feature-error-boundary-confirm-reload")).not.toBeNull();
  expect(find("feature-error-boundary-retry")).toBeNull();
  click("cancel-reload");
  await expect.poll(() => find("feature-error-boundary-retry")).not.toBeNull();
  expect(onRetry).not.toHaveBeenCalled();
});

test("which errors mean missing code", () => {
  const cases: [message: string, expected: boolean][] = [
    ["Loading chunk 17 failed.", true],
    ["Loading chunk 17 failed\n(error)", true],
    ["Loading chunk 1 7 failed.", false],
    ["Failed to fetch dynamically imported module", true],
    ["Failed to fetch", false],
    ["Importing a module script failed.", true],
    ["Unable to preload CSS for /a.css", true],
  ];
  for (const [message, expected] of cases) expect(isChunkLoadError(new Error(message)), message).toBe(expected);
  expect(isChunkLoadError(Object.assign(new Error(""), { name: "ChunkLoadError" }))).toBe(true);
});
