import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLocale } from "../../i18n/translate";
import { MISSING_ERROR_DETAIL } from "../models/errorPresentation";
import { BackgroundTurnContext } from "./backgroundTurns";
import { TranscriptErrorBanner, type TranscriptErrorBannerProps } from "./TranscriptErrorBanner";
import { TranscriptErrorList } from "./TranscriptErrorList";

let host: HTMLElement;
let root: Root;

const find = (id: string) => host.querySelector<HTMLElement>(`[data-testid="${id}"]`);
const TRACE_ID = "a1".repeat(16);

beforeEach(() => {
  setLocale("en");
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
});

afterEach(() => {
  root.unmount();
  host.remove();
  vi.restoreAllMocks();
  setLocale("zh-CN");
});

async function show(props: TranscriptErrorBannerProps): Promise<HTMLElement> {
  root.render(<TranscriptErrorBanner {...props} />);
  await expect.poll(() => find("error-banner")).not.toBeNull();
  const banner = find("error-banner");
  if (!banner) throw new Error("no banner");
  return banner;
}

test("a failure is an alert, hides its secrets and shows the rest on request", async () => {
  const action = { label: "Retry", onClick: () => {}, testId: "retry" };
  const banner = await show({ message: "No such model: x\ntoken=hunter2", action });
  expect(banner.getAttribute("role")).toBe("alert");
  expect(banner.textContent).toContain("This model is unavailable");
  expect(find("retry")).not.toBeNull();
  find("error-details")?.querySelector("button")?.click();
  await expect.poll(() => banner.querySelector("pre")?.textContent).toBe("No such model: x\ntoken=[REDACTED]");
});

test("an error without a text is shown in the language of the page", async () => {
  const banner = await show({ message: MISSING_ERROR_DETAIL, publicError: { action: "retry" } });
  expect(banner.querySelector("b")?.textContent).toMatch(/^This reply did not complete/);
  expect(find("error-details")).toBeNull();
});

test("only a failure of this moment is an alert", async () => {
  expect((await show({ message: "x", time: Date.now() - 60_000 })).role).toBeNull();
  root.render(null);
  await expect.poll(() => find("error-banner")).toBeNull();
  expect((await show({ message: "x", time: Date.now() })).role).toBe("alert");
});

test("while the engine recovers nothing alarms and nothing can be pressed", async () => {
  const banner = await show({
    message: "closed early",
    publicError: { recovery: "continuing", recoveryAction: "check_result", requestID: "req_1" },
    action: { label: "Retry", onClick: () => {}, testId: "retry" },
  });
  expect(banner.getAttribute("role")).toBe("status");
  expect(banner.dataset["errorState"]).toBe("continuing");
  expect(find("retry")).toBeNull();
  expect(find("error-request-id")?.textContent).toBe("Request ID: req_1");
});

test("the trace id can be copied, and the request id stands behind it", async () => {
  const writeText = vi.spyOn(navigator.clipboard, "writeText").mockResolvedValue();
  const banner = await show({ message: "x", traceID: TRACE_ID, publicError: { action: "retry", requestID: "req_1" } });
  expect(find("error-request-id")).toBeNull();
  find("copy-trace-id")?.click();
  await expect.poll(() => banner.querySelector('[role="status"]')?.textContent).toBe("Copied");
  expect(writeText).toHaveBeenCalledWith(TRACE_ID);
  await show({ message: "x", traceID: "0".repeat(32) });
  await expect.poll(() => find("error-trace-id")).toBeNull();
});

test("an error tells what its own turn's background tasks do", async () => {
  const publicError = { action: "stop" } as const;
  const errors = [
    { id: "1", turnID: "t1", message: "a", publicError, disposition: "retrying" as const },
    { id: "2", turnID: "t2", message: "b", publicError },
  ];
  root.render(
    <BackgroundTurnContext value={{ turnIDs: new Set(["t1"]), state: "running" }}>
      <TranscriptErrorList errors={errors} mode="code" />
    </BackgroundTurnContext>,
  );
  await expect.poll(() => host.querySelectorAll('[data-testid="error-banner"]').length).toBe(2);
  const [first, second] = host.querySelectorAll("[data-error-turn-id]");
  expect(first?.textContent).toContain("background tasks are still running");
  expect(second?.textContent).toContain("This task has stopped");
  expect(find("turn-diagnostic-state")?.textContent).toBe("The last attempt was interrupted. Retrying");
});
