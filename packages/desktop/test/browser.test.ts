import { chmodSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, afterEach, beforeAll, expect, it } from "vitest";
import { buildEngine } from "../../engine/scripts/build.mjs";
import type { PageSnapshot } from "../src/browser/guest-page";
import { freshFolder } from "./fake-shell";
import { type HostInstall, installHost, runHost, stopHosts } from "./run-host";
import { type Site, serveSite } from "./site";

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
const SITE = `<!doctype html><title>Site</title><h1>Hello agent</h1>
<a href="file:///etc/hostname">Disk</a> <a href="/window" target="_blank">Window</a> <a href="/report.txt" download>Save</a>
<a href="/slow">Slow</a>`;

const folder = freshFolder("ostrel browser ");
let install: HostInstall;
let site: Site;

beforeAll(async () => {
  chmodSync(folder.path, 0o755); // as root, the guests' browser runs as another user
  install = await installHost(folder.path, { engine: await buildEngine(path.join(folder.path, "engine.mjs")) });
  writeFileSync(path.join(folder.path, "packages", "app", "dist", "index.html"), PANE);
  site = await serveSite(async (route) => {
    if (route === "/slow") return '<script src="/late"></script><h1>At last</h1>';
    if (route !== "/late") return SITE;
    await new Promise((resolve) => setTimeout(resolve, 1_000)); // longer than a click takes
    return "";
  });
});
afterEach(stopHosts);
afterAll(async () => {
  await site[Symbol.asyncDispose]();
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
  // On a busy machine the guests' browser takes longer to start than the host waits for a tab.
  await page.evaluate(
    () =>
      new Promise((resolve) => {
        const first = document.createElement("shell-guest");
        first.setAttribute("partition", "persist:ostrel-browser");
        first.setAttribute("src", "about:blank");
        first.addEventListener("dom-ready", () => resolve(null));
        document.body.append(first);
      }),
  );
  expect(await ask(`browse ${site.url}`)).toContain("Hello agent");

  // The same tab, driven by the page.
  const browserID = (await page.locator("shell-guest[id]").getAttribute("id")) ?? "";
  const use = (action: object) =>
    page.evaluate((input) => ostrel?.browserUse?.(input as never), { browserID, ...action }) as Promise<PageSnapshot>;
  const click = async (name: string) => {
    const element = (await use({ action: "inspect" })).elements.find((each) => each.name === name);
    await use({ action: "click", x: element?.x, y: element?.y });
  };
  await click("Disk");
  expect((await use({ action: "inspect" })).url).toBe(site.url);
  await click("Window");
  await expect.poll(async () => (await use({ action: "inspect" })).url).toBe(`${site.url}window`);
  expect(
    await page.evaluate((id) => ostrel?.browserZoom?.({ browserID: id, url: "", factor: 1.5 }), browserID),
  ).toEqual({ factor: 1.5 });

  const saved = path.join(folder.path, "saved.txt");
  await host.shell.answer(saved);
  await click("Save");
  await expect.poll(() => host.shell.notes()).toEqual([{ title: "下载完成", body: "saved.txt" }]);
  expect(readFileSync(saved, "utf8")).toBe(SITE);

  await click("Slow");
  expect((await use({ action: "inspect" })).text).toBe("At last");

  await page.evaluate(() => ostrel?.newWindow?.());
  expect(await ask(`browse ${site.url}`)).toBe("Browser Use currently requires a single Orvane window");
  await host.stop();
});
