import { expect, test, vi } from "vitest";
import { testPage } from "../../test/page";
import {
  currentDiagnosticOwner,
  installRendererDiagnostics,
  refreshDiagnosticOwner,
  reportClientDiagnostic,
  reportClientError,
} from "./diagnostics";

const OWNER = "a".repeat(64);

test("a report belongs to the account under which its operation began", async () => {
  const reportDiagnostic = vi.fn(async (_event: unknown) => true);
  let owner: string | null = null;
  testPage({ bridge: { reportDiagnostic, diagnosticContext: async () => ({ enabled: true, owner }) } });
  await refreshDiagnosticOwner();
  const began = currentDiagnosticOwner();
  owner = OWNER;
  await refreshDiagnosticOwner();
  reportClientDiagnostic({ id: "1", occurredAt: 1, operation: "login.submit", result: "slow", code: "NONE" }, began);
  reportClientError("renderer.error");
  expect(reportDiagnostic.mock.calls.map(([event]) => event)).toMatchObject([
    { operation: "login.submit", owner: null },
    { operation: "renderer.error", code: "JS_ERROR", result: "error", owner: OWNER },
  ]);
});

test("uncaught errors are reported until the end, and a failing host changes nothing", async () => {
  const reportDiagnostic = vi.fn(() => Promise.reject(new Error("gone")));
  const diagnosticContext = vi.fn(() => Promise.reject(new Error("gone")));
  const { clock } = testPage({ bridge: { reportDiagnostic, diagnosticContext } });
  const stop = installRendererDiagnostics(clock);
  window.dispatchEvent(new Event("error"));
  window.dispatchEvent(new Event("unhandledrejection"));
  await clock.advance(30_000);
  stop();
  window.dispatchEvent(new Event("error"));
  expect([reportDiagnostic.mock.calls.length, diagnosticContext.mock.calls.length, clock.pending]).toEqual([2, 2, 0]);
});

test("without the host's operation nothing is installed", () => {
  const { clock } = testPage({ bridge: {} });
  installRendererDiagnostics(clock)();
  reportClientError("renderer.error");
  expect(clock.pending).toBe(0);
});
