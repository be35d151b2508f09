import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, newUser, openFirstProject, openProject, sendPrompt, type User } from "./application";

// On macOS and Windows the page reaches to the window's edge. Some of its areas move the window, others lie under the
// window's own buttons: a press there never reaches the page.

let user: User;
let app: Application;
let page: Page;

beforeAll(async () => {
  user = newUser();
  app = await user.start();
  page = await openFirstProject(app, user.project("harbour", { "old.doc": "Tides" }));
  await page.setViewportSize({ width: 1024, height: 640 });
});
afterAll(async () => {
  await app?.stop();
  user?.remove();
});

/** For the styles only: the views have asked for the system already. */
const imitate = (platform: string) =>
  page.evaluate((name) => document.documentElement.setAttribute("data-ostrel-platform", name), platform);

/** As Electron reckons it: in the order of the document, each marked box adds its area or takes it away. */
const readDragArea = () =>
  page.evaluate(() => {
    const boxes = [...document.querySelectorAll("*")]
      .flatMap((element) => {
        const box = element.getBoundingClientRect();
        const before = getComputedStyle(element, "::before");
        const [x = 0, y = 0, width, height] = [before.left, before.top, before.width, before.height].map(parseFloat);
        return [
          { box, style: getComputedStyle(element) },
          { box: new DOMRect(box.x + x, box.y + y, width, height), style: before },
        ];
      })
      .map(({ box, style }) => ({ box, region: style.getPropertyValue("app-region") }))
      .filter(({ region }) => region !== "none");
    const controls = new Set<string>();
    let free = 0;
    for (let y = 1; y < innerHeight; y += 4) {
      for (let x = 1; x < innerWidth; x += 4) {
        const last = boxes.findLast(({ box }) => x >= box.left && x < box.right && y >= box.top && y < box.bottom);
        if (last?.region !== "drag") continue;
        const control = document.elementFromPoint(x, y)?.closest("button,a,input,[role=tab],[role=separator]");
        if (control) controls.add(control.getAttribute("aria-label") ?? control.outerHTML);
        else free += 1;
      }
    }
    return { controls: [...controls], canMove: free > 100 };
  });

test("on macOS each view can move the window, and no control lies where a press does that", async () => {
  const expectMovable = async (view: string) =>
    expect.soft(await readDragArea(), view).toEqual({ controls: [], canMove: true });
  await imitate("darwin");
  await page.getByTestId("account-menu").click();
  await page.getByTestId("account-settings").click();
  await page.locator(".dialog").waitFor();
  await expectMovable("settings");
  await page.keyboard.press("Escape");

  await page.evaluate(() => dispatchEvent(new CustomEvent("ostrel:open-files")));
  await page.getByTestId("files-panel").getByText("old.doc").click();
  await page.getByRole("button", { name: "全屏预览", exact: true }).click();
  await page.locator(".office-frame[data-fullscreen]").waitFor();
  await expectMovable("an enlarged document");
  await page.keyboard.press("Escape");

  await page.getByTestId("tb-home").click();
  await page.getByTestId("home-clock").waitFor();
  await expectMovable("home");
  await openProject(page, "harbour");
});

test("on Windows a side question keeps its buttons below those of the window, moved or enlarged", async () => {
  await imitate("win32");
  await sendPrompt(page, "help");
  await page.getByTestId("msg-assistant").waitFor();
  await sendPrompt(page, "/btw Why?");
  const side = page.getByTestId("btw-window");
  const enlarge = side.getByRole("button").first();
  const readTop = async () => (await enlarge.boundingBox())?.y;
  await side.getByRole("heading").first().hover();
  await page.mouse.down();
  await page.mouse.move(1000, 1);
  await page.mouse.up();
  expect.soft(await readTop()).toBeGreaterThan(32);
  await enlarge.click();
  expect(await readTop()).toBeGreaterThan(32);
});
