import { chmodSync, readFileSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import path from "node:path";
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { buildEngine } from "../../engine/scripts/build.mjs";
import type { PageSnapshot } from "../src/browser/guest-page";
import { freshFolder } from "./fake-shell";
import { type HostInstall, installHost, runHost, stopHosts } from "./run-host";

// The agent drives the built-in browser: engine, host, page and guest are the real ones, but for a small pane.
const PANE = `<!doctype html><title>page</title><script>
globalThis.shown = "";
globalThis.failures = [];
ostrel.onBrowserUseSessionCheck(({ sessionID }) => sessionID === shown);
ostrel.onBrowserUseOpenRequested(({ browserID, sessionID }) => {
  if (document.getElementById(browserID)) return;
  const guest = document.createElement("shell-guest");
  guest.id = browserID;
  guest.setAttribute("partition", "persist:ostrel-browser");
  guest.setAttribute("src", "about:blank");
  guest.style.cssText = "display:block;width:800px;height:600px";
  guest.addEventListener("dom-ready", async () => {
    try {
      await ostrel.browserRegisterGuest({ browserID, sessionID, guestID: guest.getWebContentsId() });
      await ostrel.browserSetGuestActive({ browserID, active: true });
    } catch (error) { failures.push(error.message); }
  }, { once: true });
  document.body.append(guest);
});
</script><body>`;
const SITE = `<!doctype html><title>Site</title><h1>Hello agent</h1><button onclick="
Promise.all(['camera', 'geolocation', 'notifications'].map((name) => navigator.permissions.query({ name })))
  .then((all) => out.textContent = all.map(({ state }) => state).join())">Permissions</button>
<a href="file:///etc/hostname">Disk</a> <a href="/window" target="_blank">Window</a> <a href="/report.txt" download>Save</a><p id=out></p><script>out.textContent = "bridge " + typeof ostrel</script>`;

// Two browsers take their time on a busy machine.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

const folder = freshFolder("ostrel browser ");
let install: HostInstall;
let server: Server;
let site: string;

beforeAll(async () => {
  chmodSync(folder.path, 0o755); // root's guests run as somebody else
  install = await installHost(folder.path, { engine: await buildEngine(path.join(folder.path, "engine.mjs")) });
  writeFileSync(path.join(folder.path, "packages", "app", "dist", "index.html"), PANE);
  server = createServer((_request, response) => response.writeHead(200, { "content-type": "text/html" }).end(SITE));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();
  site = `http://127.0.0.1:${typeof address === "object" ? address?.port : 0}/`;
});
afterEach(stopHosts);
afterAll(() => {
  server.close();
  folder[Symbol.dispose]();
});

it("drives a real page for the agent, and keeps that page away from everything else", async () => {
  const host = await runHost(install);
  const { page } = host;
  const address = await page.evaluate(() => ostrel?.getServer?.());
  const engine = async (method: string, route: string, body?: unknown) => {
    const response = await fetch(`${address?.url}${route}`, {
      method,
      headers: {
        authorization: `Basic ${btoa(`orvane:${address?.password}`)}`,
        "x-orvane-directory": encodeURIComponent(address?.directory ?? ""),
        "content-type": "application/json",
      },
      ...(body === undefined ? {} : { body: JSON.stringify(body) }),
    });
    const text = await response.text();
    return text ? JSON.parse(text) : null;
  };
  const { id } = await engine("POST", "/session", {});
  await page.evaluate((session) => {
    Object.assign(globalThis, { shown: session });
    return ostrel?.setActiveSession?.(session);
  }, id);

  /** Has the agent play a line, and gives what its last tool has said. */
  const ask = async (line: string): Promise<string> => {
    await engine("POST", `/session/${id}/prompt_async`, { parts: [{ type: "text", text: line }], agent: "build" });
    for (;;) {
      const messages = await engine("GET", `/session/${id}/message`);
      const tool = messages
        .at(-1)
        ?.parts.concat(messages.at(-2)?.parts ?? [])
        .find((part: { type: string }) => part.type === "tool");
      if (tool?.state.status === "completed") return tool.state.output;
      if (tool?.state.status === "error") return tool.state.error;
      for (const request of (await engine("GET", "/permission")) ?? []) {
        await engine("POST", `/permission/${request.id}/reply`, { reply: "once" });
      }
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  };
  await expect.poll(() => page.evaluate(() => ostrel?.getBrowserMcpState?.())).toEqual({ status: "ready" });
  const snapshot = await ask(`browse ${site}`);
  expect(snapshot).toContain("Hello agent");
  expect(snapshot).toContain("bridge undefined");

  // The user's own way to the same tab.
  const browserID = (await page.locator("shell-guest").getAttribute("id")) ?? "";
  const use = (action: object) =>
    page.evaluate((input) => ostrel?.browserUse?.(input as never), { browserID, ...action }) as Promise<PageSnapshot>;
  const click = async (name: string) => {
    const element = (await use({ action: "inspect" })).elements.find((each) => each.name === name);
    await use({ action: "click", x: element?.x, y: element?.y });
  };
  const textOfPage = async () => (await use({ action: "inspect" })).text;
  await click("Permissions");
  await expect.poll(textOfPage).toContain("denied,denied,denied");
  await click("Disk");
  expect((await use({ action: "inspect" })).url).toBe(site);
  await click("Window");
  await expect.poll(async () => (await use({ action: "inspect" })).url).toBe(`${site}window`);
  expect(
    await page.evaluate((id) => ostrel?.browserZoom?.({ browserID: id, url: "", factor: 1.5 }), browserID),
  ).toEqual({ factor: 1.5 });

  const saved = path.join(folder.path, "saved.txt");
  await host.shell.answer(saved);
  await click("Save");
  await expect.poll(() => host.shell.notes()).toEqual([{ title: "下载完成", body: "saved.txt" }]);
  expect(readFileSync(saved, "utf8")).toBe(SITE);

  await page.evaluate(() => ostrel?.newWindow?.());
  expect(await ask(`browse ${site}`)).toBe("Browser Use currently requires a single Orvane window");
  await host.stop();
});
