import type { Locator, Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Application, newUser, openProject, sendPrompt, type User } from "./application";

let user: User;
let running: Application | undefined;

beforeEach(() => {
  user = newUser();
});
afterEach(async () => {
  await running?.stop();
  running = undefined;
  user.remove();
});

async function start(env?: Record<string, string>): Promise<{ app: Application; page: Page }> {
  running = await user.start(env);
  return { app: running, page: await running.window() };
}

async function quit(): Promise<void> {
  await running?.stop();
  running = undefined;
}

/** Adds a project from the home view, by the folder dialog. */
async function addProject(app: Application, page: Page, directory: string): Promise<void> {
  await app.run.shell.answer([directory]);
  await page.getByTestId("workspace-empty-add").or(page.getByTestId("galaxy-add-project")).first().click();
}

async function ask(page: Page, text: string, answer: string): Promise<void> {
  await sendPrompt(page, text);
  await page.getByText(answer).first().waitFor();
}

async function chooseEnglish(page: Page): Promise<void> {
  await page.getByTestId("account-menu").click();
  await page.getByTestId("account-settings").click();
  await page.getByRole("combobox", { name: "界面语言" }).selectOption("en");
}

/** As large as a real one: the browser stores it apart from the draft's other records. */
function pasteScreenshot(page: Page): Promise<void> {
  return page.evaluate(() => {
    const clipboardData = new DataTransfer();
    const bytes = crypto.getRandomValues(new Uint8Array(60_000));
    clipboardData.items.add(new File([bytes], "sky.png", { type: "image/png" }));
    const paste = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement?.dispatchEvent(paste);
  });
}

/** Which conversation the window shows. */
const route = (page: Page) => new URL(page.url()).hash;

const currentTab = (page: Page) =>
  page.locator('[role="tab"][data-dir][aria-selected="true"]').getAttribute("data-dir");

test("a first start leads to a project, and the next start brings all of it back", async () => {
  const tidewatch = user.project("tidewatch", { "README.md": "# Tidewatch\n" });
  const harbor = user.project("harbor-map", { "README.md": "# Harbor map\n" });
  const engine = user.holdEngine();
  const first = await start(engine.env);
  await first.page.locator(".startup-overlay").waitFor();
  engine.letGo();
  await addProject(first.app, first.page, tidewatch);
  await openProject(first.page, "tidewatch");
  await ask(first.page, "read README.md", "That is");
  const conversation = route(first.page);
  expect(conversation).toContain("/t/ses_");

  // Another project and back: the conversation is on show again.
  await first.page.getByTestId("tb-home").click();
  await addProject(first.app, first.page, harbor);
  await openProject(first.page, "harbor-map");
  await expect.poll(() => currentTab(first.page)).toBe(harbor);
  await first.page.locator(`[role="tab"][data-dir="${tidewatch}"]`).click();
  await expect.poll(() => route(first.page)).toBe(conversation);
  await first.page.getByTestId("transcript").getByText("read README.md").first().waitFor();
  await first.page.getByRole("textbox").click();
  await first.page.keyboard.type("half a thought");
  await pasteScreenshot(first.page);
  await first.page.getByTestId("attachment-row").waitFor();
  await chooseEnglish(first.page);
  await quit();

  const { page } = await start();
  await page.getByTestId("home-resume").click();
  await page.getByText("read README.md").first().waitFor();
  await page.getByText("That is").waitFor();
  await page.getByText("Recent conversations").waitFor();
  expect(route(page)).toBe(conversation);
  await expect.poll(() => page.getByRole("textbox").textContent()).toBe("half a thought");
  await page.getByTestId("attachment-row").waitFor();
  expect(await page.locator('[role="tab"][data-dir]').count()).toBe(2);
});

test("a project's tab opens it wherever one presses its name, and lists and keys know what is on show", async () => {
  const { app, page } = await start();
  for (const name of ["tidewatch", "harbor-map"]) {
    await addProject(app, page, user.project(name, { "README.md": "# Readme\n" }));
    await openProject(page, name);
    await page.getByTestId("tb-home").click();
  }
  await openProject(page, "harbor-map");
  const name = page.locator('[role="tab"][data-dir$="tidewatch"]').getByText("tidewatch");
  const { width = 0, height = 0 } = (await name.boundingBox()) ?? {};
  await name.click({ position: { x: width - 1, y: height / 2 } });
  await expect.poll(() => currentTab(page)).toContain("tidewatch");

  // Ctrl+F does nothing on the home view, and the other keys go on working there.
  await page.getByTestId("tb-home").click();
  await page.getByTestId("home-clock").waitFor();
  await page.keyboard.press("Control+f");
  await page.keyboard.press("Control+k");
  await page.getByTestId("palette").waitFor();
  await page.keyboard.press("Escape");
  await openProject(page, "tidewatch");

  // The list shows the open conversation, however many newer ones there are.
  const directory = (await currentTab(page)) ?? "";
  for (const title of ["Ebb", "Flood", "Gauge", "Harbour", "Island"]) {
    await app.engine("POST", "/session", { directory, body: { title } });
  }
  await page.getByTestId("session-item").filter({ hasText: "Island" }).waitFor();
  await page.getByTestId("session-navigation-search").click();
  await page.keyboard.type("Ebb");
  await page.getByTestId("session-search-result").click();
  const row = page.locator("[data-testid=session-item][aria-current]");
  await row.filter({ hasText: "Ebb" }).waitFor();

  // After a click on a conversation the composer has the focus. After Enter it stays in the list, until Enter is
  // pressed on the open conversation.
  const composer = page.locator("[data-testid=composer-input]:focus");
  await composer.waitFor();
  await page.getByTestId("session-item").filter({ hasText: "Gauge" }).first().click();
  await page.keyboard.type("3 tides");
  await composer.filter({ hasText: "3 tides" }).waitFor();
  await page.getByTestId("session-item").filter({ hasText: "Harbour" }).first().focus();
  await page.keyboard.press("Enter");
  await page.locator("[data-testid=session-item][aria-current]:focus").filter({ hasText: "Harbour" }).waitFor();
  await page.keyboard.press("Enter");
  await composer.waitFor();

  await row.focus();
  await page.keyboard.press("Control+j");
  await page.locator('.context-panel [role="tab"]:focus').waitFor();
  await page.keyboard.press("Control+j");
  await expect.poll(() => row.evaluate((element) => element.matches(":focus"))).toBe(true);
});

test("the right-click menu leaves the focus in its field, and closes with a click elsewhere", async () => {
  const { app, page } = await start();
  await addProject(app, page, user.project("tidewatch", { "README.md": "# Readme\n" }));
  await openProject(page, "tidewatch");
  await ask(page, "read README.md", "That is");
  const composer = page.locator("[data-testid=composer-input]:focus");
  await page.keyboard.type("low tide");
  const openMenu = async (field: Locator) => {
    await field.click({ button: "right" });
    await expect.poll(() => app.run.shell.menu()).toContain("全选");
    const { x, y, width, height } = (await field.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
    return { x: x + width / 2, y: y + height / 2 };
  };

  // The composer's menu ends at the lower edge of the window, and selects all with its last item.
  const { x } = await openMenu(composer);
  await page.mouse.click(x + 20, (await page.evaluate(() => innerHeight)) - 20);
  await expect.poll(() => page.evaluate(() => getSelection()?.toString())).toBe("low tide");
  await page.keyboard.type("high tide");
  await openMenu(composer);
  await page.getByText("That is").click();
  await expect.poll(() => app.run.shell.menu()).toEqual([]);
  await page.keyboard.type(" at noon");
  await composer.filter({ hasText: "high tide at noon" }).waitFor();

  // The list of models closes at a press beside it, but must stay open at one in the right-click menu.
  await page.getByTestId("pill-effort").click();
  const filter = page.getByTestId("composer-model-menu").getByRole("textbox");
  const corner = await openMenu(filter);
  await page.mouse.click(corner.x + 3, corner.y + 3);
  expect(await filter.evaluate((field) => field === document.activeElement)).toBe(true);
});

test("a conversation on show is there again after a reload, though the lists can't be read at first", async () => {
  const { app, page } = await start();
  await addProject(app, page, user.project("tidewatch", { "README.md": "# Tidewatch\n" }));
  await openProject(page, "tidewatch");
  await ask(page, "read README.md", "That is");
  await app.engine("POST", "/test/rules", { body: [{ route: "GET /session", status: 500 }] });
  await page.reload();
  // While the conversation can't be loaded there is no composer: it would be that of a new conversation.
  await page.locator(".thread-loading").waitFor();
  expect(await page.getByTestId("composer-input").count()).toBe(0);
  await app.engine("POST", "/test/rules", { body: [] });
  await page.getByTestId("transcript").getByText("That is").waitFor();
});

test("a first prompt that can't be sent comes back with the reason", async () => {
  const { app, page } = await start();
  await addProject(app, page, user.project("tidewatch", { "README.md": "# Tidewatch\n" }));
  await openProject(page, "tidewatch");
  await app.engine("POST", "/test/rules", { body: [{ route: "POST /session/*/command", status: 500 }] });
  await sendPrompt(page, "/spec a tide table");
  await page.getByTestId("send-error").waitFor();
  expect(await page.getByTestId("composer-input").textContent()).toBe("/spec a tide table");
});

test("without an account the sign-in comes first, and leads on to the home view", async () => {
  const first = await start();
  await first.page.getByTestId("workspace-empty-add").waitFor();
  await first.app.engine("POST", "/auth/logout");
  await quit();

  const { page } = await start();
  const [name, id] = [page.getByRole("textbox").nth(0), page.getByRole("textbox").nth(1)];
  await page.getByTestId("login-start").click();
  await name.fill("Lin Wei");
  await id.fill("0");
  await page.keyboard.press("Enter");
  await page.getByTestId("login-verify-error").waitFor();
  // The refused number can be written anew without a click.
  await id.and(page.locator(":focus")).waitFor();
  await page.keyboard.press("Control+A");
  await page.keyboard.type("1024");
  await page.keyboard.press("Enter");
  await page.getByTestId("workspace-empty-add").waitFor();
});

test("two windows work on two projects and share the language", async () => {
  const tidewatch = user.project("tidewatch", { "README.md": "# Tidewatch\n" });
  const harbor = user.project("harbor-map", { "README.md": "# Harbor map\n" });
  const { app, page } = await start();
  await addProject(app, page, tidewatch);
  await openProject(page, "tidewatch");
  await ask(page, "read README.md", "That is");
  await page.getByTestId("session-menu").click();
  await page.getByRole("menuitem", { name: "在新窗口" }).click();
  const second = await app.window(1);
  await second.getByText("read README.md").first().waitFor();

  await second.getByTestId("tb-home").click();
  await addProject(app, second, harbor);
  await openProject(second, "harbor-map");
  await ask(second, "read README.md", "That is");
  expect(await currentTab(page)).toBe(tidewatch);
  expect(await currentTab(second)).toBe(harbor);

  await chooseEnglish(page);
  for (const window of [page, second]) await window.getByText("Recent conversations").waitFor();
});
