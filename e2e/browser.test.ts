import { chmodSync } from "node:fs";
import { createServer, type Server } from "node:http";
import { chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { fakeDesktop } from "../packages/desktop/test/fake-desktop";
import { type Application, newUser, openFirstProject, sendPrompt, type User } from "./application";

/** Each page has a colour of its own, by which its picture is known in the window. */
const PAGES: Record<string, string> = {
  "/": `<title>Tide tables</title><body style="background:#00f"><a href="/harbour" style="position:fixed;inset:0">Next</a>`,
  "/harbour": `<title>Harbour</title><body style="background:#0f0"><input style="position:fixed;inset:0 0 80%;width:100%">`,
  "/painted": `<title>Painted</title><link rel="stylesheet" href="paint.css">`,
  "/worker.js": "onfetch = () => {};",
};
const requested = new Set<string | undefined>();
const server = createServer(({ url }, response) => {
  requested.add(url);
  const type = { css: "text/css", js: "text/javascript" }[url?.split(".")[1] ?? ""] ?? "text/html";
  response.writeHead(200, { "content-type": type, "cache-control": "max-age=3600" }).end(PAGES[url ?? ""] ?? "");
});

/** A document that opens a window at once, and shows "Clicked" when the user clicks its link. */
const report = (address: string) => `<a href="mailto:report@example.com">Write</a>
  <a download href="${address}report">Save</a>
  <a id="link" target="_blank" href="https://example.invalid/?report">More</a>
  <script>
    onclick = ({ isTrusted, target }) => { if (isTrusted && target === link) document.title = link.textContent = "Clicked"; };
    window.open("https://example.invalid/?" + document.body.textContent);
    link.click();
  </script>`;

let user: User;
let desktop: ReturnType<typeof fakeDesktop>;
let app: Application;
let page: Page;
let site: string;

async function listen(server: Server): Promise<string> {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();
  return `http://127.0.0.1:${typeof address === "object" ? address?.port : 0}/`;
}

beforeAll(async () => {
  site = await listen(server);
  user = newUser();
  chmodSync(user.folder, 0o755); // as root, the guests' browser runs as another user
  desktop = fakeDesktop(user.folder);
  const project = user.project("tidewatch", { "README.md": "# Tidewatch\n", "report.html": report(site) });
  app = await user.start(desktop.env);
  page = await openFirstProject(app, project);
});

afterAll(async () => {
  await app?.stop();
  user?.remove();
  server.close();
});

const view = () => page.locator("shell-guest:visible");
const addressField = () => page.getByTestId("browser-pane").locator("input").filter({ visible: true });

/** Has the agent open an address, and gives what the browser has answered. */
async function browse(url: string): Promise<string> {
  const turns = await page.getByTestId("msg-user").count();
  await sendPrompt(page, `browse ${url}`);
  await page.getByTestId("msg-user").nth(turns).waitFor();
  await expect.poll(async () => (await toolAnswers())[turns]).toBeDefined();
  return (await toolAnswers())[turns] ?? "";
}

async function toolAnswers(): Promise<(string | undefined)[]> {
  const [, , directory = "", , session] = new URL(page.url()).hash.split("/");
  if (!session) return [];
  const messages = (await app.engine("GET", `/session/${session}/message`, {
    directory: decodeURIComponent(directory),
  })) as { parts: { state?: { output?: string; error?: string } }[] }[];
  return messages.flatMap(({ parts }) => parts.flatMap(({ state }) => (state ? [state.output ?? state.error] : [])));
}

/** The hint on the tab: it is there while the page or the terminal gets all keys. */
const leavingKey = () => page.locator("kbd:visible", { hasText: "Ctrl+F6" });
const focusedTab = () => page.evaluate(() => document.activeElement?.getAttribute("data-right-tab-id"));

/** What the user sees in the middle of the pane: red, green and blue, each as on or off. */
async function shownColour(): Promise<string> {
  const picture = (await view().screenshot()).toString("base64");
  return page.evaluate(async (png) => {
    const image = await createImageBitmap(await (await fetch(`data:image/png;base64,${png}`)).blob());
    const context = new OffscreenCanvas(1, 1).getContext("2d");
    context?.drawImage(image, -image.width / 2, -image.height / 2);
    return [...(context?.getImageData(0, 0, 1, 1).data ?? [])]
      .slice(0, 3)
      .map((part) => Number(part > 127))
      .join("");
  }, picture);
}

test("the agent opens a page beside the conversation, and the user goes on from there", async () => {
  expect(await browse(site)).toContain("Page: Tide tables");
  await expect.poll(() => addressField().inputValue()).toBe(site);
  await expect.poll(shownColour).toBe("001");

  await view().click();
  await expect.poll(() => addressField().inputValue()).toBe(`${site}harbour`);
  await expect.poll(shownColour).toBe("010");
  await view().click({ position: { x: 40, y: 20 } });
  await page.keyboard.type("north pier");
  const guests = await chromium.connectOverCDP(await app.run.guestsAddress());
  const guestPage = () => guests.contexts()[0]?.pages()[0];
  await expect.poll(() => guestPage()?.locator("input").inputValue()).toBe("north pier");
  await page.locator('shell-guest[aria-label^="Harbour"]').waitFor();
  await leavingKey().waitFor();
  await page.keyboard.press("Control+F6");
  expect(await focusedTab()).toBe(await page.getByRole("tab", { name: "Harbour" }).getAttribute("data-right-tab-id"));

  // The agent gets the same tab again, and can't open files of the disk in it.
  expect(await browse("file:///etc/hostname")).toBe("invalid browser URL");
  expect(await browse(site)).toContain("Page: Tide tables");
  expect(await page.locator("shell-guest").count()).toBe(1);

  // Enter leads into the page, and the next address takes the place of the last one.
  const enter = async (address: string) => {
    await addressField().click();
    await page.keyboard.type(address);
    await page.keyboard.press("Enter");
    expect(await addressField().inputValue()).toBe(address);
    await leavingKey().waitFor();
  };
  await enter(`${site}harbour`);

  // What is being written about a place goes on while the page changes by itself.
  const pane = page.getByTestId("browser-pane");
  await pane.getByRole("button", { name: "添加网页标注" }).click();
  await pane.locator(".annotation-picker").click();
  const note = pane.locator(".annotation-card textarea");
  await note.and(page.locator(":focus")).waitFor();
  await page.keyboard.type("A wider");
  await guestPage()?.goto(site);
  await page.locator('shell-guest[aria-label^="Tide tables"]').waitFor();
  await page.keyboard.type(" field");
  await page.getByTestId("composer-input").press("Escape");
  expect(await note.inputValue()).toBe("A wider field");
  await guests.close();

  // The error for an unreachable address stays: the browser doesn't load it again by itself.
  const closed = createServer();
  const unreachable = await listen(closed);
  closed.close();
  await enter(unreachable);
  const retry = pane.getByRole("button", { name: "重试" });
  await retry.click();
  await note.press("Escape");
  await retry.waitFor();
  expect(await browse("file:///etc/hostname")).toBe("invalid browser URL");
  expect(await retry.isVisible()).toBe(true);
});

test("a page that is loaded again has its new styles and its worker, for the user and for the agent", async () => {
  const paint = (colour: string) => {
    PAGES["/paint.css"] = `body { background: ${colour} }`;
  };
  paint("#f00");
  await browse(`${site}painted`);
  await expect.poll(shownColour).toBe("100");
  const guests = await chromium.connectOverCDP(await app.run.guestsAddress());
  const guest = guests.contexts()[0]?.pages()[0];
  await guest?.evaluate(
    "navigator.serviceWorker.register('worker.js').then(() => navigator.serviceWorker.ready).then(String)",
  );
  paint("#0f0");
  await page.getByTestId("browser-pane").getByRole("button", { name: "重新加载" }).click();
  await expect.poll(shownColour).toBe("010");
  expect(await guest?.evaluate("Boolean(navigator.serviceWorker.controller)")).toBe(true);
  await guests.close();
  paint("#00f");
  await browse(`${site}painted`);
  await expect.poll(shownColour).toBe("001");
});

test("a previewed document opens nothing outside, neither by itself nor by a click", async () => {
  await sendPrompt(page, "read report.html");
  await page.getByTestId("msg-assistant").last().locator("[data-workspace-path]", { hasText: "report.html" }).click();
  const preview = page.frameLocator("iframe[name=ostrel-html-preview]");
  await preview.getByText("Write").click();
  await preview.getByText("Save").click({ button: "middle" });
  await preview.getByText("More").click();
  await preview.getByText("Clicked").waitFor();
  // Of all addresses only this one, opened by the application itself, reaches the desktop.
  await page.evaluate(() => window.open("https://example.invalid/own"));
  await expect.poll(desktop.opened).toEqual(["https://example.invalid/own"]);
  expect(requested).not.toContain("/report");
});

test("a paste in the terminal stays one paste, keys copy from it, a link opens, and a key leads out", async () => {
  const lines = () => page.locator(".xterm-rows > div").allTextContents();
  await page.getByTestId("composer-input").click(); // the preview had the focus
  await page.getByTestId("composer-input").blur();
  await page.keyboard.press("Control+Backquote");
  await page.locator("[data-testid=terminal-panel] textarea:focus").waitFor();
  const link = String.raw`\033]8;;https://example.invalid/marked\033\\Marked\033]8;;\033\\`;
  await page.keyboard.type(`clear; printf '${link}\\n\\033[?2004h'; cat -v\n`);
  await expect.poll(lines).toContain("Marked");
  await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", "ls \u001b[201~; touch x\n");
    const paste = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement?.dispatchEvent(paste);
  });
  const pasted = "^[[200~ls [201~; touch x";
  await expect.poll(lines).toContain(pasted);
  await page.locator(".xterm-rows > div", { hasText: pasted }).last().click({ clickCount: 3, force: true });
  await page.keyboard.press("Control+Shift+C");
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toContain(pasted);

  const row = (await lines()).indexOf("Marked");
  const { height = 0 } = (await page.locator(".xterm-rows > div").first().boundingBox()) ?? {};
  await page.locator(".xterm-screen").hover({ position: { x: 10, y: (row + 0.5) * height } });
  const marked = { position: { x: 14, y: (row + 0.5) * height } };
  // A double click marks it, to copy it.
  await page.locator(".xterm-screen").dblclick(marked);
  await page.locator(".xterm-screen").click(marked);
  await expect.poll(desktop.opened).toContain("https://example.invalid/marked");

  await leavingKey().waitFor();
  await page.keyboard.press("Control+F6");
  expect(await focusedTab()).toMatch(/^terminal:/);
  expect(await leavingKey().count()).toBe(0);

  // A click on its tab focuses the terminal, even while the user writes in the composer: what is typed next is a
  // command. With the arrow keys the focus stays on the tabs.
  const tab = page.locator('[data-right-tab-id^="terminal:"]');
  const terminal = page.locator("[data-testid=terminal-panel] textarea:focus");
  await page.keyboard.press("ArrowLeft");
  await page.keyboard.press("ArrowRight");
  await tab.and(page.locator(":focus")).waitFor();
  await page.getByTestId("composer-input").click();
  await page.keyboard.type("half a thought");
  await tab.click();
  await terminal.waitFor();
  expect(desktop.opened().filter((address) => address.endsWith("marked"))).toHaveLength(1);
});

test("the application's own page reads no file of the disk", async () => {
  const outcome = await page.evaluate(() =>
    fetch("file:///etc/hostname").then(
      () => "read",
      () => "refused",
    ),
  );
  expect(outcome).toBe("refused");
});
