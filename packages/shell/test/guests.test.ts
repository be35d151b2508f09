import { chmodSync, chownSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { expect, test } from "vitest";
import { findBrowser } from "../src/chromium/find.mjs";
import { startForTest } from "../src/chromium/testing";
import { STARTING, shareGuestHost } from "./guest-fixture";

// What a user sees and does in a guest: through the picture in the application's page, not through the guest itself.
const built = shareGuestHost();
const NOBODY = { uid: 65534, gid: 65534 };

/** A profile of guests is kept for every user but root. */
function ordinaryUser(data: string) {
  mkdirSync(data);
  if (process.getuid?.() !== 0) return {};
  chmodSync(built.folder, 0o755);
  chownSync(data, NOBODY.uid, NOBODY.gid);
  return NOBODY;
}

async function pageAt(address: string, part: string): Promise<Page> {
  const browser = await chromium.connectOverCDP(address);
  const [context] = browser.contexts();
  if (!context) throw new Error("The browser has no pages");
  const found = () => context.pages().find((page) => page.url().includes(part));
  await expect.poll(found, STARTING).toBeTruthy();
  return found() ?? Promise.reject(new Error("The page has gone"));
}

/** A row of the guest's picture as the user sees it: red, green, blue and opacity of each pixel of the display. */
async function rowAt(page: Page, x: number, y: number, width = 1): Promise<number[]> {
  const picture = (await page.screenshot({ clip: { x, y, width, height: 1 } })).toString("base64");
  return page.evaluate(async (data) => {
    const image = new Image();
    image.src = `data:image/png;base64,${data}`;
    await image.decode();
    const context = new OffscreenCanvas(image.width, 1).getContext("2d");
    context?.drawImage(image, 0, 0);
    return [...(context?.getImageData(0, 0, image.width, 1).data ?? [])];
  }, picture);
}

async function colourAt(page: Page, x: number, y: number): Promise<string> {
  const pixel = await rowAt(page, x, y);
  return pixel
    .slice(0, 3)
    .map((part) => Math.round(part / 64))
    .join();
}

/** The smallest step between neighbours: large while lines as thin as a pixel of the display are sharp everywhere. */
async function smallestStep(page: Page): Promise<number> {
  const reds = (await rowAt(page, 0, 300, 560)).filter((_part, index) => index % 4 === 0);
  return Math.min(...reds.slice(1).map((red, index) => Math.abs(red - (reds[index] ?? 0))));
}

test("a user clicks, types Chinese, scrolls and stays logged in, also on another display", async () => {
  const data = join(built.folder, "data");
  const user = ordinaryUser(data);
  const env = { CASE_DATA: data, HOME: data, CASE_OPEN: `${built.site.url}/login` };
  const run = startForTest(built.main, env, user);
  try {
    const page = await pageAt(await run.address(), "browser.html");
    const guest = await pageAt(await run.guestsAddress(), "/login");
    expect(await guest.evaluate("matchMedia('(hover) and (pointer: fine)').matches")).toBe(true);
    // The site's button is grey on white in the picture.
    await expect.poll(() => colourAt(page, 300, 300)).toBe("4,4,4");
    await page.mouse.click(80, 40);
    await expect.poll(() => guest.textContent("#button")).toBe("clicked");

    await page.mouse.click(100, 95);
    await page.keyboard.type("ab ");
    await page.keyboard.insertText("你好");
    await page.keyboard.press("Backspace");
    // An input method at work, then what it has made of it
    const keyboard = await page.context().newCDPSession(page);
    await keyboard.send("Input.imeSetComposition", { text: "hao", selectionStart: 3, selectionEnd: 3 });
    await expect.poll(() => guest.inputValue("#field")).toBe("ab 你hao");
    await keyboard.send("Input.insertText", { text: "好" });
    await expect.poll(() => guest.inputValue("#field")).toBe("ab 你好");
    await keyboard.send("Input.imeSetComposition", { text: "shi", selectionStart: 3, selectionEnd: 3 });
    await keyboard.send("Input.insertText", { text: "世界" });
    await expect.poll(() => guest.inputValue("#field")).toBe("ab 你好世界");
    await guest.evaluate("document.body.style.background = 'rgb(255, 0, 0)'");
    await expect.poll(() => colourAt(page, 300, 300)).toBe("4,0,0");

    // A select looks as its site wants it. Only its open list is drawn by the page, so that the picture shows it.
    await guest.evaluate(`document.body.insertAdjacentHTML("beforeend",
      "<select id=list style='position: fixed; left: 300px; top: 100px'><option>one<option>two</select>" +
      "<select id=many multiple style='position: fixed; left: 400px; top: 100px'><option>one<option>two</select>")`);
    const look = () => guest.evaluate("[list.matches(':open'), getComputedStyle(list).appearance, list.value]");
    expect(await look()).toEqual([false, "auto", "one"]);
    await page.mouse.click(310, 105);
    await expect.poll(look).toEqual([true, "base-select", "one"]);
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Enter");
    await expect.poll(look).toEqual([false, "auto", "two"]);
    await page.mouse.click(410, 110);
    await expect.poll(() => guest.inputValue("#many")).toBe("one");
    // The keys leave the look of the next one alone, too.
    await guest.focus("#list");
    await page.keyboard.press("Tab");
    const next = () => guest.evaluate("[document.activeElement.id, getComputedStyle(many).appearance]");
    await expect.poll(next).toEqual(["many", "auto"]);

    // The guest notices when the mouse leaves it, and when a drag is let go outside.
    await guest.evaluate("onpointerup = () => { button.textContent = 'let go'; }");
    const button = () => guest.evaluate("[button.matches(':hover'), button.textContent]");
    await page.mouse.move(80, 40);
    await expect.poll(button).toEqual([true, "clicked"]);
    await page.mouse.move(650, 40);
    await expect.poll(button).toEqual([false, "clicked"]);
    await page.mouse.move(80, 40);
    await page.mouse.down();
    await page.mouse.move(650, 40);
    await page.mouse.up();
    await expect.poll(button).toEqual([false, "let go"]);

    await page.mouse.move(300, 300);
    await page.mouse.wheel(0, 500);
    await expect.poll(() => guest.evaluate("scrollY")).toBe(500);
    await guest.evaluate("scrollTo(0, 0); localStorage.note = 'kept'");
    expect(await page.evaluate("document.querySelector('shell-guest').shadowRoot")).toBe(null);

    // The guest's process dies, and the page loads the guest again.
    await page.evaluate("guest.addEventListener('render-process-gone', () => { document.title = 'gone'; })");
    void (await guest.context().newCDPSession(guest)).send("Page.crash").catch(() => {});
    await expect.poll(() => page.title()).toBe("gone");
    await page.evaluate("guest.src = guest.src");
    await expect.poll(() => colourAt(page, 300, 300)).toBe("4,4,4");
  } finally {
    await run.stop();
  }

  // On a display of 125 %, where sizes have fractions.
  const scaled = join(built.folder, "scaled");
  writeFileSync(scaled, `#!/bin/sh\nexec "${findBrowser()}" --force-device-scale-factor=1.25 "$@"\n`, { mode: 0o755 });
  const next = { ...env, CASE_OPEN: `${built.site.url}/after`, OSTREL_BROWSER: scaled };
  const again = startForTest(built.main, next, user);
  try {
    const guest = await pageAt(await again.guestsAddress(), "/after");
    expect(await guest.evaluate("document.cookie + localStorage.note")).toBe("login=yeskept");
    const page = await pageAt(await again.address(), "browser.html");
    await page.evaluate("guest.style.width = '601px'");
    await expect.poll(() => guest.evaluate("[innerWidth, devicePixelRatio]")).toEqual([601, 1.25]);
    await guest.evaluate(
      "document.body.style.background = 'repeating-linear-gradient(90deg, #000 0 .8px, #fff 0 1.6px)'",
    );
    await expect.poll(() => smallestStep(page)).toBeGreaterThan(150);
    await page.mouse.click(80, 40);
    await expect.poll(() => guest.textContent("#button")).toBe("clicked");
  } finally {
    await again.stop();
  }
});

test("the bridge learns the path of a file that the user gives to a page", async () => {
  const run = startForTest(built.main, { CASE_DATA: join(built.folder, "files") });
  try {
    const page = await pageAt(await run.address(), "browser.html");
    await page.evaluate("document.body.insertAdjacentHTML('beforeend', '<input type=file id=file>')");
    const session = await page.context().newCDPSession(page);
    const { result } = await session.send("Runtime.evaluate", { expression: "file" });
    const path = join(built.folder, "pages", "index.html");
    await session.send("DOM.setFileInputFiles", { files: [path], objectId: result.objectId ?? "" });
    expect(await page.evaluate("probe.pathOf(file.files[0])")).toBe(path);
  } finally {
    await run.stop();
  }
});
