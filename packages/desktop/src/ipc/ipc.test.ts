import path from "node:path";
import { pathToFileURL } from "node:url";
import { describe, expect, it, vi } from "vitest";
import { type FakeWindow, fakeGuest, fakeShell, senderOf } from "../../test/fake-shell";
import { type HostEventMap, hostEvents } from "./host-events";
import { installPageRelease } from "./page-release";
import { takeOwnership } from "./request-origin";
import { registerIpc } from "./router";
import { createTrustedSenders } from "./trusted-senders";
import { createWindowBindings } from "./window-binding";

const ASSETS = "/app/renderer";
const entry = (hash = "") => `${pathToFileURL(path.join(ASSETS, "index.html")).href}${hash}`;

function setUp() {
  const shell = fakeShell();
  const events = hostEvents();
  const trust = createTrustedSenders({ windows: shell.windows, assetDirectory: () => ASSETS });
  const bindings = createWindowBindings({ defaultWorkspace: "/home", events });
  const open = (url = entry()) => {
    shell.windows.create({ width: 1, height: 1, title: "" });
    const window = shell.opened.at(-1) as FakeWindow;
    window.page.url = url;
    bindings.bind(window.page.id, { directory: "/space", bootstrap: true });
    events.emit("windowOpened", { window });
    return window;
  };
  return { shell, events, trust, bindings, open };
}

describe("who may ask", () => {
  const UNTRUSTED = "IPC requested by an untrusted renderer";
  const NOT_MAIN = "IPC requires the owning Ostrel main frame";
  it.each<[string, Parameters<typeof senderOf>[1], string, string]>([
    ["the page itself", {}, "yes", "yes"],
    ["with a route and a query", { url: entry("?a#/d/%2Fspace") }, "yes", "yes"],
    ["an inline frame", { url: "about:srcdoc", mainFrame: false }, UNTRUSTED, UNTRUSTED],
    ["a frame with one of the application's files", { mainFrame: false }, "yes", NOT_MAIN],
    ["a file beside the assets", { url: "file:///app/renderer-2/index.html" }, UNTRUSTED, UNTRUSTED],
    ["a way out of the assets", { url: "file:///app/renderer/%2e%2e/x.html" }, UNTRUSTED, UNTRUSTED],
    ["the recovery page", { url: "data:text/html,x" }, UNTRUSTED, UNTRUSTED],
    [
      "a guest of the window",
      { page: fakeGuest("https://example.org"), url: "https://example.org" },
      UNTRUSTED,
      UNTRUSTED,
    ],
    ["a window that has gone", { window: null }, UNTRUSTED, UNTRUSTED],
    ["a document that was replaced", { current: false }, "yes", NOT_MAIN],
  ])("%s", async (_name, change, any, main) => {
    const { shell, trust, open } = setUp();
    const handler = vi.fn(() => "yes");
    registerIpc(shell.messages, trust, [
      { channel: "any", gate: "window", handler },
      { channel: "main", gate: "main-frame", handler },
    ]);
    const sender = senderOf(open(), change);
    const ask = (channel: string) => shell.invokeAs(sender, channel).catch((error: Error) => error.message);
    expect([await ask("any"), await ask("main")]).toEqual([any, main]);
    expect(handler).toHaveBeenCalledTimes([any, main].filter((answer) => answer === "yes").length);
  });

  it("tells only trusted windows, and goes on when one has just died", () => {
    const { trust, open } = setUp();
    const [dying, other, foreign] = [open(), open(), open("https://example.org")];
    dying.page.send = () => {
      throw new Error("gone");
    };
    trust.broadcast("news", 1);
    expect([other.page.sent, foreign.page.sent]).toEqual([[["news", 1]], []]);
  });
});

it("notices after a wait that the window has moved on", () => {
  const changes: [string, (window: FakeWindow, parts: ReturnType<typeof setUp>) => void][] = [
    ["another workspace", ({ page }, { bindings }) => bindings.setDirectory(page.id, "/other")],
    ["another conversation", ({ page }, { bindings }) => bindings.setSession(page.id, "ses_2")],
    ["another page", (window) => (window.page.url = "https://example.org")],
    ["a closed window", (window) => window.destroy()],
  ];
  for (const [name, change] of changes) {
    const parts = setUp();
    const window = parts.open();
    const owner = takeOwnership(parts, senderOf(window), { session: true });
    expect(owner.isCurrent()).toBe(true);
    change(window, parts);
    expect(owner.isCurrent(), name).toBe(false);
    expect(() => owner.check("stale"), name).toThrow();
  }
});

describe("the workspace of a window", () => {
  /** What each change ends, in order. */
  function recorded(run: (bindings: ReturnType<typeof setUp>["bindings"], id: number) => void): string[] {
    const { events, bindings, open } = setUp();
    const { id } = open().page;
    bindings.setSession(id, "ses_1");
    const ends: string[] = [];
    events.on("workspaceChanged", (change) => ends.push(...change.ends));
    try {
      run(bindings, id);
    } catch (error) {
      ends.push(error instanceof Error ? error.message : "");
    }
    return ends;
  }
  const CHECKS = "attachment-checks";
  const MENUS = "context-menus";
  const PREVIEWS = "read-previews";
  it.each<[string, Parameters<typeof recorded>[0], string[]]>([
    ["a new directory", (b, id) => b.setDirectory(id, "/new"), [CHECKS, MENUS, PREVIEWS, "knowledge"]],
    ["the same directory", (b, id) => b.setDirectory(id, "/space/./"), [CHECKS, MENUS, PREVIEWS, "knowledge"]],
    ["exactly the same directory", (b, id) => b.setDirectory(id, "/space"), ["knowledge"]],
    ["a relative one", (b, id) => b.setDirectory(id, "here"), ["directory must be a non-empty absolute path"]],
    ["a picked folder", (b, id) => b.setPickedDirectory(id, "/new"), [CHECKS, PREVIEWS, "knowledge"]],
    ["another session", (b, id) => b.setSession(id, "ses_2"), [CHECKS, MENUS, PREVIEWS]],
    ["the same session", (b, id) => b.setSession(id, "ses_1"), []],
    ["no session", (b, id) => b.setSession(id, null), [CHECKS, MENUS, PREVIEWS]],
    ["an invalid session", (b, id) => b.setSession(id, "a b"), [CHECKS, MENUS, "invalid active session"]],
  ])("%s", (_name, change, ends) => {
    expect(recorded(change)).toEqual(ends);
  });

  it("is chosen once the page sets it, and goes with the window", () => {
    const { events, bindings, open } = setUp();
    const window = open();
    const { id } = window.page;
    bindings.setPickedDirectory(id, "/a//b/../c");
    expect(bindings.get(id)).toEqual({ directory: "/a/c", bootstrap: true, session: null });
    bindings.setDirectory(id, "/d");
    expect(bindings.get(id)).toEqual({ directory: "/d", bootstrap: false, session: null });
    events.emit("windowForgotten", { window, pageId: id });
    expect([bindings.get(id), bindings.dirForEvent(senderOf(window))]).toEqual([undefined, "/home"]);
  });
});

it("releases a page's work when it moves on", () => {
  const { events, open } = setUp();
  installPageRelease(events);
  const released: HostEventMap["pageReleased"][] = [];
  events.on("pageReleased", (event) => released.push(event));
  const window = open();
  const { page } = window;
  page.emit("navigating", { url: entry("#/x"), mainFrame: true, sameDocument: true });
  page.emit("navigating", { url: entry(), mainFrame: false, sameDocument: false });
  page.emit("navigating", { url: entry(), mainFrame: true, sameDocument: false });
  const guest = fakeGuest("https://example.org");
  window.emit("guest", guest);
  guest.emit("destroyed", undefined);
  expect(released).toEqual([
    { pageId: page.id, replaced: false },
    { pageId: page.id, replaced: true },
    { pageId: guest.id, replaced: true },
  ]);
});
