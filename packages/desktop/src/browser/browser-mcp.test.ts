import { request } from "node:http";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type FakeShell, type FakeWindow, fakeShell } from "../../test/fake-shell";
import { hostEvents } from "../ipc/host-events";
import { createTrustedSenders } from "../ipc/trusted-senders";
import { createWindowBindings, type WindowBindings } from "../ipc/window-binding";
import { createBrowserMcpIntegration } from "./browser-mcp-readiness";

interface Registration {
  readonly name: string;
  readonly url: string;
  readonly token: string;
}

const page = {
  url: "https://example.com/",
  title: "Example",
  text: "Hello",
  width: 800,
  height: 600,
  scrollY: 0,
  scrollHeight: 600,
};
const button = { ref: "e1", role: "button", name: "Send", x: 40, y: 20, visible: true };

let shell: FakeShell;
let bindings: WindowBindings;
let browser: ReturnType<typeof createBrowserMcpIntegration>;
let server: Registration;
let used: unknown[];
let opened: FakeWindow[];
let tabs: Set<string>;
/** The browser answers only when this has resolved. */
let held: Promise<void> | undefined;

const open = () => {
  const window = shell.windows.create({ width: 1, height: 1, title: "" }) as FakeWindow;
  window.page.url = "file:///assets/index.html";
  bindings.bind(window.page.id, { directory: "/a", bootstrap: false });
  bindings.setSession(window.page.id, "ses_1");
  // The page says whether it shows the session.
  window.page.send = (channel, ...values) => {
    window.page.sent.push([channel, ...values]);
    if (channel !== "ostrel:browser-use-session-check") return;
    const { requestID, sessionID } = values[0] as { requestID: string; sessionID: string };
    const answer = { requestID, active: sessionID === "ses_1" };
    setImmediate(() => browser.handlers.browserSessionCheckResult({ window, sender: undefined as never }, answer));
  };
  opened.push(window);
  return window;
};

beforeEach(async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  shell = fakeShell();
  opened = [];
  used = [];
  tabs = new Set();
  held = undefined;
  const events = hostEvents();
  bindings = createWindowBindings({ defaultWorkspace: "/a", events });
  browser = createBrowserMcpIntegration({
    shell,
    events,
    bindings,
    trust: createTrustedSenders({ windows: shell.windows, assetDirectory: () => "/assets" }),
    guests: {
      activeBrowserID: () => undefined,
      sessionOf: (_owner, browserID) => (tabs.has(browserID) ? "ses_1" : undefined),
      waitForBrowserGuest: async (_owner, browserID) => void tabs.add(browserID),
      async executeBrowserUse(_owner, input) {
        used.push(input);
        await held;
        await new Promise((resolve) => setTimeout(resolve, 5)); // room for another call to get in between
        return { ...page, elements: [button] };
      },
    },
    version: "1",
    ownedEngine: () => null,
    isEngineOwned: () => true,
    platform: "linux",
  });
  const env = await browser.engineSupport.prepare({ PATH: "/bin" });
  server = JSON.parse(env.ORVANE_BROWSER_MCP ?? "");
  open();
});
afterEach(async () => {
  await browser.engineSupport.stop();
  vi.restoreAllMocks();
});

const source = { sessionID: "ses_1", messageID: "msg_1", callID: "call_1" };
async function post(body: unknown, headers: Record<string, string> = {}) {
  const response = await fetch(server.url, {
    method: "POST",
    headers: { authorization: `Bearer ${server.token}`, ...headers },
    body: JSON.stringify(body),
  });
  return { status: response.status, body: response.status === 200 ? await response.json() : null };
}
async function callTool(name: string, input: object = {}, meta: object = source) {
  const { body } = await post({
    jsonrpc: "2.0",
    id: 1,
    method: "tools/call",
    params: { name, arguments: input, _meta: meta },
  });
  return { isError: body.result.isError ?? false, text: body.result.content[0].text };
}

it("answers only requests with this run's token", async () => {
  const list = { jsonrpc: "2.0", id: 7, method: "tools/list" };
  expect((await post(list, { authorization: "Bearer guess" })).status).toBe(401);
  // A site may point its own domain at this machine: its pages' requests then have its name as their host.
  const headers = { authorization: `Bearer ${server.token}`, host: "example.com" };
  const status = new Promise((resolve) =>
    request(server.url, { method: "POST", headers }, (response) => resolve(response.resume().statusCode)).end(),
  );
  expect(await status).toBe(403);
  const { body } = await post(list);
  expect(body.id).toBe(7);
  expect(body.result.tools.map((tool: { name: string }) => tool.name)).toEqual([
    "navigate",
    "snapshot",
    "click",
    "type",
    "press",
    "scroll",
    "screenshot",
  ]);
  expect((await post({ jsonrpc: "2.0", method: "notifications/initialized" })).status).toBe(202);
});

it("opens a tab for the agent and clicks what it has seen", async () => {
  const answer = await callTool("ostrel_browser_click", { ref: "e1" });
  expect(answer.text).toContain('[e1] button "Send"');
  const browserID = expect.stringMatching(/^browser:agent-\d+-[0-9a-f]{24}$/);
  expect(opened[0]?.page.sent).toContainEqual(["ostrel:browser-use-open-requested", { browserID, sessionID: "ses_1" }]);
  expect(used).toMatchObject([{ action: "inspect" }, { action: "click", x: 40, y: 20 }, { action: "inspect" }]);
});

it("goes on in its own tab when the user has looked at something else, until that tab is gone", async () => {
  await callTool("snapshot");
  await callTool("snapshot");
  expect(tabs.size).toBe(1);
  const [first] = tabs;
  tabs.clear();
  expect(await callTool("snapshot")).toMatchObject({ isError: false });
  expect([...tabs]).not.toEqual([first]);
});

it("takes calls that come together one after the other", async () => {
  await Promise.all([callTool("click", { ref: "e1" }), callTool("click", { ref: "e1" })]);
  const click = [{ action: "inspect" }, { action: "click" }, { action: "inspect" }];
  expect(used).toMatchObject([...click, ...click]);
});

it.each<[string, (stop: AbortController) => unknown]>([
  ["ends its request", (stop) => stop.abort()],
  ["cancels it", () => post({ jsonrpc: "2.0", method: "notifications/cancelled", params: { requestId: 5 } })],
])("does nothing more for an agent that was stopped and %s", async (_name, giveUp) => {
  let release = () => {};
  held = new Promise((resolve) => {
    release = resolve;
  });
  const stop = new AbortController();
  const call = (name: string, input: object) =>
    fetch(server.url, {
      method: "POST",
      headers: { authorization: `Bearer ${server.token}` },
      body: JSON.stringify({ id: 5, method: "tools/call", params: { name, arguments: input, _meta: source } }),
      signal: stop.signal,
    }).catch(() => {});
  const calls = [call("type", { ref: "e1", text: "rm", submit: true }), call("click", { ref: "e1" })];
  await expect.poll(() => used).toHaveLength(1);
  await giveUp(stop);
  await post({ id: 6, method: "ping" }); // answered only after the host has noticed the stop
  release();
  await Promise.all(calls);
  await callTool("screenshot");
  expect(used).toMatchObject([{ action: "inspect" }, { action: "screenshot" }]);
});

it.each<[string, () => Promise<{ isError: boolean; text: string }>, string]>([
  [
    "another session",
    () => callTool("snapshot", {}, { ...source, sessionID: "ses_2" }),
    "Browser Use requires its source conversation to be active",
  ],
  ["no conversation", () => callTool("snapshot", {}, {}), "Browser Use source conversation is missing"],
  ["an unknown tool", () => callTool("evaluate"), "Unknown browser tool: evaluate"],
  [
    "an element that is gone",
    () => callTool("click", { ref: "e9" }),
    "The page has no element e9 any more. Take a new snapshot.",
  ],
  [
    "a second window",
    () => {
      open();
      return callTool("snapshot");
    },
    "Browser Use currently requires a single Orvane window",
  ],
])("refuses %s", async (_name, call, text) => {
  expect(await call()).toEqual({ isError: true, text });
});

it("takes a session check's answer only from the page that was asked, and once", async () => {
  const [asked] = opened as [FakeWindow];
  const question = new Promise<unknown>((resolve) => {
    asked.page.send = (_channel, value) => resolve(value);
  });
  const call = callTool("snapshot");
  const { requestID } = (await question) as { requestID: string };
  const answer = (window: FakeWindow, active: boolean) =>
    browser.handlers.browserSessionCheckResult({ window, sender: undefined as never }, { requestID, active });
  expect([answer(open(), true), answer(asked, false), answer(asked, true)]).toEqual([false, true, false]);
  expect((await call).text).toBe("Browser Use requires its source conversation to be active");
});
