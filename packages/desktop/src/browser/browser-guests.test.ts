import type { Download, Guests } from "@ostrel/shell/port";
import { beforeEach, describe, expect, it } from "vitest";
import { type TestClock, testClock } from "../../../app/test/clock";
import { type FakeShell, type FakeWindow, fakeGuest, fakeShell } from "../../test/fake-shell";
import { type HostEvents, hostEvents } from "../ipc/host-events";
import { createTrustedSenders } from "../ipc/trusted-senders";
import { createWindowBindings, type WindowBindings } from "../ipc/window-binding";
import { type BrowserGuests, createBrowserGuests } from "./browser-guests";
import { browserDownloadFilename } from "./guest-downloads";

let shell: FakeShell;
let window: FakeWindow;
let events: HostEvents;
let bindings: WindowBindings;
let guests: BrowserGuests;
let clock: TestClock;
let rules: Parameters<Guests["setRules"]>[1];
let owner: number;

beforeEach(() => {
  shell = fakeShell({
    guests: {
      setRules: (_partition, given) => {
        rules = given;
      },
    },
  });
  events = hostEvents();
  clock = testClock();
  const trust = createTrustedSenders({ windows: shell.windows, assetDirectory: () => "/assets" });
  bindings = createWindowBindings({ defaultWorkspace: "/a", events });
  const contextMenus = { install: () => () => {} };
  guests = createBrowserGuests({ shell, events, trust, bindings, contextMenus, timers: clock });
  window = shell.windows.create({ width: 1, height: 1, title: "" }) as FakeWindow;
  window.page.url = "file:///assets/index.html";
  owner = window.page.id;
  bindings.bind(owner, { directory: "/a", bootstrap: false });
  bindings.setSession(owner, "ses_1");
  guests.installBrowserWebviewGuards(window);
});

const ask = (name: keyof BrowserGuests["handlers"], input: unknown) =>
  guests.handlers[name]({ window, sender: undefined as never }, input);
function attach(browserID: string, sessionID = "ses_1") {
  const guest = fakeGuest("https://example.com/");
  window.emit("guest", guest);
  ask("browserRegisterGuest", { browserID, guestID: guest.id, sessionID });
  return guest;
}

describe("a tab", () => {
  it("belongs to the session on screen, and to no other afterwards", () => {
    const guest = fakeGuest("about:blank");
    const register =
      (sessionID: string, guestID = guest.id) =>
      () =>
        ask("browserRegisterGuest", { browserID: "a", guestID, sessionID });
    expect(register("ses_1")).toThrow("browser guest is not attached");
    window.emit("guest", guest);
    expect(register("ses_2")).toThrow("browser guest session is not active");
    register("ses_1")();
    bindings.setSession(owner, "ses_2");
    expect(register("ses_2")).toThrow("browser guest session mismatch");
  });

  it("survives the clean-up of its predecessor", () => {
    const old = attach("a");
    const next = attach("a");
    const stale = { browserID: "a", guestID: old.id, sessionID: "ses_1" };
    expect(ask("browserUnregisterGuest", stale)).toEqual({ ok: true, removed: false });
    expect(ask("browserUnregisterGuest", { ...stale, sessionID: "ses_2" })).toEqual({ ok: true, removed: false });
    expect(guests.sessionOf(owner, "a")).toBe("ses_1");
    expect(ask("browserUnregisterGuest", { ...stale, guestID: next.id })).toEqual({ ok: true, removed: true });
    expect(ask("browserSetGuestActive", { browserID: "a", active: false })).toMatchObject({ ok: true });
    expect(() => ask("browserSetGuestActive", { browserID: "a", active: true })).toThrow(
      "browser guest session is not active",
    );
  });

  it("is driven only while it is the visible one", async () => {
    attach("a");
    attach("b");
    ask("browserSetGuestActive", { browserID: "a", active: true });
    window.setState({ minimized: true });
    const hidden = guests.executeBrowserUse(owner, { browserID: "a", action: "type", text: "x" });
    const refused = expect(hidden).rejects.toThrow("browser target is hidden or inactive");
    await clock.advance(2_000);
    await refused;

    const late = guests.executeBrowserUse(owner, { browserID: "a", action: "type", text: "secret" });
    await clock.advance(1_000);
    window.setState({ minimized: false });
    await clock.advance(25);
    expect(await late).toEqual({ length: 6 });
    expect(JSON.stringify(window.page.sent)).not.toContain("secret");

    ask("browserSetGuestActive", { browserID: "b", active: true });
    await expect(async () => ask("browserAnnotate", { browserID: "a", url: "", x: 0, y: 0 })).rejects.toThrow(
      "browser annotation session is not active",
    );
  });

  it("is waited for by all who want it, until it comes or its window goes", async () => {
    const waits = [guests.waitForBrowserGuest(owner, "a"), guests.waitForBrowserGuest(owner, "a")];
    expect(clock.pending).toBe(1);
    attach("a");
    await Promise.all(waits);
    expect(clock.pending).toBe(0);
    const never = expect(guests.waitForBrowserGuest(owner, "b")).rejects.toThrow("browser tab did not become ready");
    await clock.advance(30_000);
    await never;
    const closed = expect(guests.waitForBrowserGuest(owner, "b")).rejects.toThrow("Ostrel window was closed");
    events.emit("windowForgotten", { window, pageId: owner });
    await closed;
  });
});

describe("a guest", () => {
  it("reaches the web and nothing else", () => {
    const guest = attach("a");
    const navigate = (url: string) => guest.rules?.navigate({ url, mainFrame: true, redirect: false, frameName: "" });
    expect(["about:blank", "https://example.com/", "file:///etc/hostname", "data:text/html,"].map(navigate)).toEqual([
      true,
      true,
      false,
      false,
    ]);
    const inFrame = (url: string) => guest.rules?.navigate({ url, mainFrame: false, redirect: false, frameName: "" });
    const framed = [
      "about:srcdoc",
      "blob:https://example.com/1",
      "chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/1",
    ];
    const kept = ["chrome-extension://abcdefghijklmnopabcdefghijklmnop/", "file:///"];
    expect([...framed, ...kept].map(inFrame)).toEqual([true, true, true, false, false]);
    guest.rules?.open("https://example.com/new");
    expect(guest.url).toBe("https://example.com/new");
    const wanted = (partition: string, url: string) => guests.isGuestAllowed({ partition, url });
    expect([
      wanted("persist:ostrel-browser", "about:blank"),
      wanted("persist:ostrel-browser", "file:///"),
      wanted("other", "about:blank"),
    ]).toEqual([true, false, false]);
  });

  it("is given up when its page stays silent", async () => {
    attach("a").command = () => new Promise(() => {});
    ask("browserSetGuestActive", { browserID: "a", active: true });
    const refusal = expect(ask("browserUse", { browserID: "a", action: "inspect" })).rejects.toThrow("does not answer");
    await clock.advance(0);
    await clock.advance(25_000);
    await refusal;
  });

  it("saves only what was asked for on the visible tab", () => {
    const guest = attach("a");
    const download = (gesture: boolean): Download => ({
      guest: guest.id,
      url: "",
      name: "a\\b:c?.txt",
      gesture,
      done: Promise.resolve({ completed: true, cancelled: false, path: "" }),
    });
    expect(rules.download(download(true))).toBeNull();
    ask("browserSetGuestActive", { browserID: "a", active: true });
    expect(rules.download(download(false))).toBeNull();
    expect(rules.download(download(true))).toMatchObject({
      title: "保存下载文件",
      path: "/nowhere/Downloads/b_c_.txt",
    });
    bindings.setSession(owner, "ses_2");
    expect(rules.download(download(true))).toBeNull();
    bindings.setSession(owner, null);
    expect(rules.download(download(true))).toBeNull();
  });

  it("saves what the user clicks in a new conversation, which has no session, and is out of the agent's reach", async () => {
    const guest = fakeGuest("https://example.com/");
    window.emit("guest", guest);
    const done = Promise.resolve({ completed: true, cancelled: false, path: "" });
    const download = (gesture = true) => rules.download({ guest: guest.id, url: "", name: "a.txt", gesture, done });
    expect(download()).toBeNull();
    bindings.setSession(owner, null);
    expect(download()).toMatchObject({ title: "保存下载文件" });
    expect(download(false)).toBeNull();
    window.setState({ minimized: true });
    expect(download()).toBeNull();
    const action = guests.executeBrowserUse(owner, { browserID: "a", action: "inspect" });
    await expect(action).rejects.toThrow("browser guest session is not active");
  });
});

it.each([
  ["", "download"],
  ["..", "download"],
  ["a/../b.txt", "b.txt"],
  ["a".repeat(200), "a".repeat(180)],
  [`${"潮汐表".repeat(40)}.pdf`, `${"潮汐表".repeat(26)}.pdf`],
])("offers a download under a safe name (case %$)", (name, safe) => {
  expect(browserDownloadFilename(name)).toBe(safe);
});
