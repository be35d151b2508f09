import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { StrictMode } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { testClock } from "../../test/clock";
import { testEngine, testStream } from "../../test/engine";
import { EMPTY_ENGINE } from "../../test/runtime";
import { resetAuthStatus } from "../runtime/account/authStatus";
import { useRuntime, useRuntimeBoot, useRuntimeSelector } from "../runtime/provider/hooks";
import { WorkspaceSwitchStatus } from "../runtime/provider/WorkspaceSwitchStatus";
import { unclaimedBootstrapFlag } from "../runtime/workspace/currentWorkspace";
import { keepFocus } from "../ui/keptFocus";
import { createOstrelRuntime } from "./createOstrelRuntime";
import { RuntimeProvider, type RuntimeProviderProps, type StartupScreenProps } from "./RuntimeProvider";

const server = {
  url: "http://127.0.0.1:1",
  password: "pw",
  directory: "/start",
  bootstrapDirectory: false,
  visualCompanionScripts: [],
};

const loadAtOnce = async () => ({ createOstrelRuntime });

let host: HTMLElement;
let root: Root;

/** Lets promises and React finish without the clock. */
async function settle(): Promise<void> {
  for (let count = 0; count < 30; count += 1) {
    await new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = resolve;
      port2.postMessage(0);
    });
  }
}

async function advance(ms: number): Promise<void> {
  await settle();
  await vi.advanceTimersByTimeAsync(ms);
  await settle();
}

function StartupScreen({ failed, reason, onRetry }: StartupScreenProps) {
  return (
    <button type="button" data-testid="startup" onClick={onRetry}>
      {failed ? reason : "connecting"}
    </button>
  );
}

function Application() {
  const { bootId, directory, changeDirectory } = useRuntimeBoot();
  useRuntime();
  const sessions = useRuntimeSelector(countSessions);
  return (
    <button type="button" data-testid="application" onClick={() => void changeDirectory("/next")}>
      {`${directory} ${bootId} ${sessions}`}
    </button>
  );
}
const countSessions = (state: { instances: object }) => Object.keys(state.instances).length;

const find = (id: string) => document.querySelector<HTMLElement>(`[data-testid="${id}"]`);

async function show(bridge: OstrelBridge, props: Partial<RuntimeProviderProps> = {}): Promise<void> {
  vi.stubGlobal("ostrel", bridge);
  root.render(
    <StrictMode>
      <RuntimeProvider StartupScreen={StartupScreen} loadFactory={loadAtOnce} {...props}>
        <Application />
        <WorkspaceSwitchStatus />
      </RuntimeProvider>
    </StrictMode>,
  );
  await settle();
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  vi.spyOn(console, "error").mockImplementation(() => {});
  const engine = testEngine([{ get: "/global/event", stream: testStream() }, ...EMPTY_ENGINE], testClock());
  vi.stubGlobal("fetch", engine.fetch);
  localStorage.clear();
  host = document.createElement("main");
  document.body.append(host);
  root = createRoot(host);
});

afterEach(() => {
  root.unmount();
  host.remove();
  resetAuthStatus();
  history.replaceState(null, "", location.pathname + location.search);
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

const later = <T,>(value: T, ms: number) => new Promise<T>((resolve) => setTimeout(() => resolve(value), ms));

test("an engine that takes 40 s: after 30 s the user may reconnect, and then the application shows", async () => {
  await show({ getServer: () => later(server, 40_000) });
  expect(find("startup")?.textContent).toBe("connecting");
  await advance(30_000);
  expect(find("startup")?.textContent).toBe("timeout");
  await advance(10_000);
  expect(find("startup")).toBeNull();
  expect(find("application")?.textContent).toContain("/start 0");
});

test("a failed start says what failed, and starts over", async () => {
  const getServer = vi
    .fn<() => Promise<typeof server>>()
    .mockRejectedValueOnce(new Error("no"))
    .mockRejectedValueOnce(new Error("no"));
  const loadFactory = vi.fn<NonNullable<RuntimeProviderProps["loadFactory"]>>().mockRejectedValue(new Error("offline"));
  getServer.mockResolvedValue(server);
  await show({ getServer }, { loadFactory });
  await advance(0);
  expect(find("startup")?.textContent).toBe("initialization");
  find("startup")?.click();
  await advance(0);
  expect(find("startup")?.textContent).toBe("resource");
  loadFactory.mockImplementation(loadAtOnce);
  find("startup")?.click();
  await advance(0);
  await expect.poll(() => find("application")).not.toBeNull();
});

test.each([
  { stored: '["/start"]', first: "/start", isUnclaimed: true, address: "", kept: "[]", last: '["/next"]' },
  {
    stored: '["/start","/old","/other"]',
    first: "/other",
    isUnclaimed: false,
    address: "#/d/%2Fother",
    kept: '["/old","/other"]',
    last: '["/old","/other","/next"]',
  },
])("from a start directory that nobody claimed the window goes to the workspace used last: $first", async (row) => {
  localStorage.setItem("ostrel.workspaces", row.stored);
  localStorage.setItem("ostrel.activeWorkspace.v1", "/other");
  const bound: string[] = [];
  const setDirectory = async (directory: string): Promise<true> => {
    bound.push(directory);
    return true;
  };
  await show({ getServer: async () => ({ ...server, bootstrapDirectory: true }), setDirectory });
  await advance(0);
  expect(find("application")?.textContent).toContain(`${row.first} 0`);
  expect([unclaimedBootstrapFlag, location.hash]).toEqual([row.isUnclaimed, row.address]);
  expect(localStorage.getItem("ostrel.workspaces")).toBe(row.kept);
  find("application")?.click();
  await advance(0);
  expect(find("application")?.textContent).toContain("/next 1");
  expect(unclaimedBootstrapFlag).toBe(false);
  expect(bound.at(-1)).toBe("/next");
  expect(localStorage.getItem("ostrel.workspaces")).toBe(row.last);
});

test("a host that binds a folder only after 12 s: the repair dialog at 10 s, gone at 12 s", async () => {
  const bound: string[] = [];
  const setDirectory = vi.fn(async (directory: string): Promise<true> => {
    if (directory === "/next") await later(true, 12_000);
    bound.push(directory);
    return true;
  });
  await show({ getServer: async () => server, setDirectory });
  await advance(0);
  find("application")?.click();
  await advance(9000);
  expect(find("workspace-switch-recovery")).toBeNull();
  expect(host.querySelector(".boot-root")?.hasAttribute("inert")).toBe(true);
  await advance(1000);
  expect(find("workspace-switch-recovery")?.textContent).toContain("工作区切换未完成");
  await advance(2000);
  expect(bound).toEqual(["/next", "/start"]);
  expect(find("workspace-switch-recovery")).toBeNull();
  expect(host.querySelector(".boot-root")?.hasAttribute("inert")).toBe(false);
  expect(find("application")?.textContent).toContain("/start 0");
});

test("a switch that fails leaves the focus where it was, also on the button that tries again", async () => {
  const setDirectory = async (directory: string): Promise<true> => {
    await later(true, 300);
    if (directory === "/next") throw new Error("refused");
    return true;
  };
  onTestFinished(keepFocus());
  await show({ getServer: async () => server, setDirectory });
  await advance(300);
  for (const id of ["application", "workspace-switch-retry", "workspace-switch-retry"]) {
    find(id)?.focus();
    find(id)?.click();
    await advance(200);
    // The browser takes the focus away with its next frame.
    await expect.poll(() => document.activeElement).toBe(document.body);
    await new Promise((resolve) => requestAnimationFrame(resolve));
    await advance(400);
    expect(find("workspace-switch-status")?.dataset["phase"]).toBe("failed");
    // The focus comes back within 100 ms.
    await advance(100);
    expect(document.activeElement).toBe(find(id));
  }
});

test("a start that fails after the runtime was made leaves no connection behind", async () => {
  const stream = testStream();
  vi.stubGlobal("fetch", testEngine([{ get: "/global/event", stream }], testClock()).fetch);
  // A copy lacks all that is registered for the runtime.
  const loadFactory: RuntimeProviderProps["loadFactory"] = async () => ({
    createOstrelRuntime: (parts) => ({ ...createOstrelRuntime(parts) }),
  });
  await show({ getServer: async () => server }, { loadFactory });
  await advance(0);
  expect(find("startup")?.textContent).toBe("initialization");
  expect(stream.connections).toBe(0);
});
