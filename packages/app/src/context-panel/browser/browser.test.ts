import { expect, test } from "vitest";
import { settle, testClock } from "../../../test/clock";
import { normalizeBrowserAddress, WEB_SEARCH_HOST } from "./address";
import { agentPointerTarget, createAgentOverlay } from "./agentPointer";
import { placeNoteCard } from "./annotationLayout";
import { createBrowserSession } from "./browserSession";
import type { GuestElement } from "./guestElement";
import { nextZoomIn, nextZoomOut } from "./zoom";

const search = (words: string) => `https://${WEB_SEARCH_HOST}/search?q=${words}`;
test.each([
  ["  ", ""],
  ["HTTPS://Example.com", "https://example.com/"],
  ["localhost:3000/a", "http://localhost:3000/a"],
  ["127.0.0.1", "http://127.0.0.1/"],
  ["[::1]:8080", "http://[::1]:8080/"],
  ["example.com/a?b", "https://example.com/a?b"],
  ["tide", search("tide")],
  ["tide tables 2024.", search("tide%20tables%202024.")],
  ["javascript:alert(1)", search("javascript%3Aalert(1)")],
])("%j opens %s", (entry, url) => expect(normalizeBrowserAddress(entry)).toBe(url));

test.each([
  [1, 0.9, 1.1],
  [0.3, 0.25, 0.33],
  [0.67, 0.5, 0.75],
  [3, 2.5, 3],
])("from %d the zoom goes to %d and %d", (factor, out, into) => {
  expect([nextZoomOut(factor), nextZoomIn(factor)]).toEqual([out, into]);
});

/** A web view that does nothing by itself. */
function fakeGuest() {
  const target = new EventTarget();
  const page = { url: "about:blank", reloads: 0 };
  const members = {
    page,
    addEventListener: target.addEventListener.bind(target),
    dispatch: (type: string, fields: object = {}) => target.dispatchEvent(Object.assign(new Event(type), fields)),
    setAttribute: (_: string, url: string) => {
      page.url = url;
    },
    getURL: () => page.url,
    getTitle: () => "",
    canGoBack: () => false,
    canGoForward: () => false,
    reloadIgnoringCache: () => {
      page.reloads += 1;
    },
    getWebContentsId: () => 7,
  };
  return { ...members, element: members as unknown as GuestElement };
}

function setUp({ sessionID = "ses", refusals = 0 } = {}) {
  let refused = 0;
  const clock = testClock();
  const calls: string[] = [];
  const browserID = "browser:1";
  const session = createBrowserSession({
    browserID,
    sessionID,
    hasGuests: true,
    firstURL: "",
    onURLChange: () => {},
    timers: clock,
    bridge: {
      browserRegisterGuest: async () => {
        calls.push("register");
        refused += 1;
        if (refused <= refusals) throw new Error("browser guest session is not active");
        return { browserID };
      },
      browserUnregisterGuest: async () => {
        calls.push("unregister");
        return { ok: true, removed: true };
      },
      browserSetGuestActive: async ({ active }) => {
        calls.push(`active ${active}`);
        return { ok: true, browserID, active };
      },
    },
  });
  return { clock, calls, session };
}

test("a page that stops answering is given up after eight seconds and opened in a new web view", async () => {
  const { clock, calls, session } = setUp();
  session.setActive(true);
  const guest = fakeGuest();
  const detach = session.attach(guest.element);
  await settle();
  expect(session.state.getSnapshot()).toMatchObject({ isRegistered: true, isActiveConfirmed: true });
  session.navigate("example.com");
  expect(guest.page.url).toBe("https://example.com/");
  session.navigate("example.com");
  expect(guest.page.reloads).toBe(1);

  guest.dispatch("unresponsive");
  await clock.advance(7999);
  guest.dispatch("responsive");
  await clock.advance(1000);
  expect(session.state.getSnapshot().guestFailure).toBeUndefined();
  guest.dispatch("unresponsive");
  await clock.advance(8000);
  expect(session.state.getSnapshot()).toMatchObject({
    guestFailure: { key: "wb.browser.unresponsive" },
    isRegistered: false,
  });
  session.retry();
  expect(session.state.getSnapshot()).toMatchObject({ generation: 1, guestFailure: undefined, isLoading: true });
  detach();
  const next = fakeGuest();
  session.attach(next.element);
  next.dispatch("dom-ready");
  expect(next.page.url).toBe("https://example.com/");
  await settle();
  expect(calls).toEqual(["register", "active true", "active false", "unregister", "register", "active true"]);
});

test("the agent gets the page that stood beside a new conversation, once the host knows the session", async () => {
  const { clock, calls, session } = setUp({ sessionID: "", refusals: 1 });
  session.setActive(true);
  session.attach(fakeGuest().element);
  await settle();
  expect(calls).toEqual([]);
  session.setSessionID("ses");
  await settle();
  expect(session.state.getSnapshot().isRegistered).toBe(false);
  await clock.advance(1000);
  await settle();
  expect(session.state.getSnapshot()).toMatchObject({ isRegistered: true, isActiveConfirmed: true, generation: 0 });
});

test("the address bar keeps what the user types, and else shows the page that was asked for last", async () => {
  const { session } = setUp();
  session.setActive(true);
  const guest = fakeGuest();
  session.attach(guest.element);
  const address = () => session.state.getSnapshot().address;
  const arrive = (url: string) => {
    guest.page.url = url;
    guest.dispatch("did-navigate", { url });
  };
  session.navigate("old.example");
  // A web view begins with an empty page, which is soon ready.
  guest.page.url = "about:blank";
  guest.dispatch("dom-ready");
  guest.page.url = "about:blank";
  guest.dispatch("did-stop-loading");
  expect(session.state.getSnapshot().isLoading).toBe(true);
  arrive("https://old.example/");
  session.navigate("new.example");
  // The old page stays until the new one comes, and its load ends only now.
  guest.page.url = "https://old.example/";
  guest.dispatch("did-fail-load", { errorCode: -3, validatedURL: "https://old.example/" });
  guest.dispatch("did-stop-loading");
  expect(address()).toBe("https://new.example/");
  session.setAddress("thi");
  arrive("https://new.example/");
  expect(address()).toBe("thi");
  expect(session.state.getSnapshot().pageURL).toBe("https://new.example/");
  session.leaveAddress();
  arrive("https://new.example/next");
  expect(address()).toBe("https://new.example/next");
  // The history begins with the empty page that a web view starts with.
  guest.element.canGoForward = () => true;
  guest.page.url = "about:blank";
  guest.dispatch("did-stop-loading");
  expect(session.state.getSnapshot()).toMatchObject({ address: "", hasPage: false, canGoForward: true });
});

test("an aborted load is no failure, any other of the page itself is", () => {
  const { session } = setUp();
  session.setActive(true);
  const guest = fakeGuest();
  session.attach(guest.element);
  const fail = (fields: object) => {
    guest.dispatch("did-fail-load", { errorDescription: "ERR", ...fields });
    return session.state.getSnapshot().pageError;
  };
  expect(fail({ errorCode: -3, isMainFrame: true })).toBeUndefined();
  expect(fail({ errorCode: -105, isMainFrame: false })).toBeUndefined();
  expect(fail({ errorCode: -105, isMainFrame: true })).toBe("ERR");
});

test("a page that is asked for again stays as it is, unless it couldn't be loaded", () => {
  const { session } = setUp();
  session.setActive(true);
  const guest = fakeGuest();
  session.attach(guest.element);
  const open = () => {
    session.open("https://tide.example/");
    return guest.page;
  };
  expect(open().url).toBe("https://tide.example/");
  expect(open().reloads).toBe(0);
  guest.dispatch("did-fail-load", { errorCode: -102, errorDescription: "ERR" });
  expect(open().reloads).toBe(1);
});

test("how a load ended behind another tab is known when the tab comes back", () => {
  const { session } = setUp();
  session.setActive(true);
  const guest = fakeGuest();
  session.attach(guest.element);
  session.navigate("tide.example");
  session.setActive(false);
  guest.dispatch("dom-ready");
  guest.dispatch("did-stop-loading");
  session.setActive(true);
  expect(session.state.getSnapshot()).toMatchObject({ isLoading: false, address: "https://tide.example/" });
  session.setActive(false);
  guest.dispatch("did-start-loading");
  guest.dispatch("did-fail-load", { errorCode: -105, errorDescription: "ERR" });
  session.setActive(true);
  expect(session.state.getSnapshot()).toMatchObject({ isLoading: false, pageError: "ERR" });
});

test("the agent's pointer glides to its click, rings there, and goes after a moment", async () => {
  const clock = testClock();
  const overlay = createAgentOverlay({
    stageSize: () => ({ width: 400, height: 300 }),
    timers: clock,
    nextFrame: (step) => clock.after(20, () => step(clock.now())),
  });
  const request = { browserID: "b", action: "click", x: 500, y: 100 } as const;
  expect(agentPointerTarget(request, { width: 400, height: 300 })).toEqual({ x: 392, y: 100 });
  overlay.show({ phase: "start", request });
  await clock.advance(140);
  const middle = overlay.state.getSnapshot().pointer.x;
  expect(middle).toBeGreaterThan(24);
  expect(middle).toBeLessThan(392);
  await clock.advance(200);
  expect(overlay.state.getSnapshot().pointer).toEqual({ x: 392, y: 100, visible: true, ripples: 0 });
  expect(overlay.state.getSnapshot().trail.length).toBeLessThanOrEqual(8);
  overlay.show({ phase: "finish", request });
  expect(overlay.state.getSnapshot().pointer.ripples).toBe(1);
  await clock.advance(900);
  expect(overlay.state.getSnapshot().activity).toBeUndefined();
  await clock.advance(1500);
  expect(overlay.state.getSnapshot().pointer.visible).toBe(false);
});

test.each([
  ["below the element", { x: 0.1, y: 0.1, height: 0.1 }, { left: 80, top: 132 }],
  ["above it when there is no room below", { x: 0.1, y: 0.7, height: 0.1 }, { left: 80, top: 208 }],
  ["inside the stage when there is none at all", { x: 0.9, y: 0.1, height: 0.8 }, { left: 488, top: 388 }],
])("the note stands %s", (_, rect, place) => {
  expect(placeNoteCard({ width: 800, height: 600 }, 200, rect)).toEqual({ width: 300, ...place });
});
