import type { BrowserUseActivity } from "@ostrel/protocol/bridge";
import { type Browser, type CDPSession, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { findBrowser } from "../../../shell/src/chromium/find.mjs";
import { fakeGuest } from "../../test/fake-shell";
import { type Site, serveSite } from "../../test/site";
import { executeBrowserMcpRequest } from "./browser-mcp-adapter";
import { type BrowserUseController, createBrowserUseController } from "./browser-use";

// A real page, driven as the shell drives a guest: by the debugging protocol.
const HTML = `<!doctype html><title>Form</title><style>html{scroll-behavior:smooth}body{margin:0}</style>
<h1 id=head>Welcome</h1>
<form onsubmit="event.preventDefault(); out.textContent = 'sent ' + name.value">
<label>Name <input id=name value=old></label><input type=password value=hidden placeholder=Password>
<button id=send style="display:block">Send</button></form><p id=out></p>
<div style="height:3000px"></div><button id=far onclick="out.textContent = 'far'">Far</button>
<script>Element.prototype.getBoundingClientRect = () => { throw new Error("the page's own") }</script>`;

let site: Site;
let browser: Browser;
let page: Page;
let session: CDPSession;
let controller: BrowserUseController;
let activities: BrowserUseActivity[];
let address: string;
let isCurrent = true;

beforeAll(async () => {
  site = await serveSite(() => HTML);
  address = site.url;
  browser = await chromium.launch({ executablePath: findBrowser() ?? "chromium" });
});
afterAll(async () => {
  await browser.close();
  await site[Symbol.asyncDispose]();
});

beforeEach(async () => {
  await page?.close();
  page = await browser.newPage({ viewport: { width: 800, height: 600 }, deviceScaleFactor: 1.5 });
  session = await page.context().newCDPSession(page);
  activities = [];
  isCurrent = true;
  controller = createBrowserUseController({
    onActivity: (_owner, activity) => activities.push(activity),
    onDetach() {},
    platform: "linux",
  });
  const guest = Object.assign(fakeGuest("about:blank"), {
    command: (method: string, params?: object) => session.send(method as never, params as never) as Promise<unknown>,
    async load(url: string) {
      await page.goto(url);
      guest.url = page.url();
    },
  });
  controller.attach(1, guest);
  controller.register(1, { browserID: "a", guestID: guest.id, sessionID: "ses_1" });
  await controller.use(1, { browserID: "a", action: "navigate", url: address }, () => true);
});

const tool = async (name: string, input: Record<string, unknown> = {}) => {
  const { content } = await executeBrowserMcpRequest({
    ownerID: 1,
    browserID: "a",
    request: { tool: name, input },
    platform: "linux",
    use: (owner, action) => controller.use(owner, action as never, () => isCurrent),
  });
  return content;
};
const refOf = async (name: string) => {
  const [snapshot] = await tool("snapshot");
  const text = snapshot?.type === "text" ? snapshot.text : "";
  return new RegExp(`\\[(e\\d+)\\] \\S+ "${name}"`).exec(text)?.[1] ?? text;
};
const result = () => page.locator("#out").textContent();

it("reads a page that has replaced built-in functions, and leaves out passwords", async () => {
  const [snapshot] = await tool("snapshot");
  const text = snapshot?.type === "text" ? snapshot.text : "";
  expect(text).toContain("Page: Form");
  expect(text).toContain('text "Name" (value "old")');
  expect(text).toContain('"Far" (outside the view)');
  expect(text).not.toContain("hidden");
});

it("fills a form and sends it by its key", async () => {
  await tool("type", { ref: await refOf("Name"), text: "neu ä", clear: true, submit: true });
  expect(await result()).toBe("sent neu ä");
  expect(JSON.stringify(activities)).not.toContain("neu");
});

it("presses a plus sign like any other key, and no key that doesn't exist", async () => {
  await tool("type", { ref: await refOf("Name"), text: "1", clear: true });
  await tool("press", { key: "+" });
  await tool("press", { key: "Shift++" });
  expect(await page.locator("#name").inputValue()).toBe("1++");
  await expect(tool("press", { key: "constructor" })).rejects.toThrow("invalid browser key");
});

it("scrolls to what it is to click", async () => {
  await tool("click", { ref: await refOf("Far") });
  expect(await result()).toBe("far");
});

it("takes pictures no larger than asked", async () => {
  const picture = await controller.use(1, { browserID: "a", action: "screenshot", maxWidth: 400 }, () => true);
  expect(picture).toMatchObject({ width: 400, height: 300, mimeType: "image/jpeg" });
  const taken = await page.evaluate(async (data) => {
    const { width, height } = await createImageBitmap(await (await fetch(`data:image/jpeg;base64,${data}`)).blob());
    return { width, height };
  }, String(picture["data"]));
  expect(taken).toEqual({ width: 400, height: 300 });
  expect(activities.at(-1)?.result).toMatchObject({ width: 400, url: address });
  expect(activities.at(-1)?.result).not.toHaveProperty("data");
});

it("describes what is under a point, but not what somebody has typed there", async () => {
  const annotationOf = async (selector: string, preview?: boolean) => {
    const box = await page.evaluate((wanted) => {
      const { offsetLeft: x, offsetTop: y } = document.querySelector<HTMLElement>(wanted) as HTMLElement;
      return { x: (x + 5) / innerWidth, y: (y + 5) / innerHeight };
    }, selector);
    const input = { browserID: "a", url: address, ...box, ...(preview === undefined ? {} : { preview }) };
    return controller.annotate(1, input, () => true);
  };
  const heading = await annotationOf("#head");
  expect(heading).toMatchObject({
    title: "Form",
    tag: "h1",
    text: "Welcome",
    selector: "#head",
    viewport: { width: 800, height: 600 },
  });
  expect(heading.screenshot?.dataURL).toMatch(/^data:image\/jpeg;base64,/);
  expect((await annotationOf("#head", true)).screenshot).toBeUndefined();
  const field = await annotationOf("#name");
  expect(field.privateInput).toBe(true);
  expect(JSON.stringify(field)).not.toContain("old");
  await expect(
    controller.annotate(1, { browserID: "a", url: "https://example.com/", x: 0, y: 0 }, () => true),
  ).rejects.toThrow("browser page changed");
});

it("stops as soon as its tab is no longer the one on screen", async () => {
  isCurrent = false;
  await expect(tool("click", { x: 1, y: 1 })).rejects.toThrow("browser target is no longer active");
  await expect(
    controller.use(1, { browserID: "a", action: "navigate", url: "file:///etc/hostname" }, () => true),
  ).rejects.toThrow("invalid browser URL");
});
