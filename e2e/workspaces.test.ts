import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Application, newUser, openFirstProject, openProject, sendPrompt, type User } from "./application";

let user: User;
let app: Application;

beforeEach(async () => {
  user = newUser();
  app = await user.start();
});
afterEach(async () => {
  await app.stop();
  user.remove();
});

const README = { "README.md": "# Read me\n" };
const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNk+A8AAQUBAScY42YAAAAASUVORK5CYII=",
  "base64",
);

const shownDirectory = (page: Page) =>
  page.locator('[role="tab"][data-dir][aria-selected="true"]').getAttribute("data-dir");

test("a goal reached in one window is marked in the other, and a move into a worktree leaves the other alone", async () => {
  const directory = user.project("tidewatch", { "README.md": "# Tidewatch\n" });
  const first = await openFirstProject(app, directory);
  await sendPrompt(first, "read README.md");
  await first.getByText("That is").first().waitFor();
  await first.getByTestId("session-menu").click();
  await first.getByRole("menuitem", { name: "在新窗口" }).click();
  const second = await app.window(1);
  await second.getByText("That is").first().waitFor();

  await sendPrompt(first, "/goal Know the project");
  await first.getByTestId("goal-bar").waitFor();
  await sendPrompt(first, "read README.md");
  for (const page of [first, second]) await page.getByTestId("goal-completion-status").waitFor();

  const openMenu = async () => {
    const output = second.getByTestId("tb-toggle-output");
    if ((await output.getAttribute("aria-pressed")) === "false") await output.click();
    await second.getByTestId("composer-environment-trigger").click();
  };
  await openMenu();
  await second.getByTestId("composer-environment-create").click();
  await expect.poll(() => shownDirectory(second)).not.toBe(directory);
  const worktree = await shownDirectory(second);
  expect(await app.engine("GET", "/experimental/worktree", { directory })).toEqual([worktree]);
  await sendPrompt(second, "read README.md");
  await second.getByText("That is").first().waitFor();

  await openMenu();
  const checked = second.getByRole("menu").locator('[aria-checked="true"]');
  await checked.filter({ hasText: worktree ?? "" }).waitFor();
  expect(await checked.count()).toBe(1);
  await second.getByRole("menuitemradio", { name: "本地工作区" }).click();
  await expect.poll(() => shownDirectory(second)).toBe(directory);

  expect(await shownDirectory(first)).toBe(directory);
  await first.getByTestId("goal-completion-status").waitFor();
});

const attach = (page: Page, name: string) =>
  page.getByTestId("composer-attach-doc").setInputFiles({ name, mimeType: "image/png", buffer: PICTURE });
const attached = (page: Page) =>
  page
    .getByTestId("attachment-row")
    .locator("img")
    .evaluateAll((pictures) => pictures.map((picture) => picture.getAttribute("title")));

test("a draft stays in the window that shows it, and what a closed one has left is found in the other", async () => {
  const directory = user.project("tidewatch", README);
  const first = await openFirstProject(app, directory);
  await sendPrompt(first, "read README.md");
  await first.getByText("That is").first().waitFor();
  await attach(first, "ebb.png");
  await expect.poll(() => attached(first)).toHaveLength(1);
  await first.getByTestId("session-menu").click();
  await first.getByRole("menuitem", { name: "在新窗口" }).click();
  const second = await app.window(1);
  await second.getByText("That is").first().waitFor();

  await sendPrompt(second, "read it again");
  for (const page of [first, second]) await page.getByTestId("assistant-copy-action").nth(1).waitFor();
  expect([await attached(first), await attached(second)]).toEqual([["ebb.png"], []]);
  await attach(second, "flood.png");
  await expect.poll(() => attached(second)).toHaveLength(1);
  for (const page of [first, second]) await page.reload();
  await expect.poll(() => attached(first)).toEqual(["ebb.png"]);
  await expect.poll(() => attached(second)).toEqual(["flood.png"]);

  await second.close();
  await sendPrompt(first, "read it once more");
  await first.reload();
  await expect.poll(() => attached(first)).toEqual(["flood.png"]);
});

/** The browser writes the list of projects to the disk a second late, or when it ends. */
async function openStoredProject(): Promise<Page> {
  await openFirstProject(app, user.project("tidewatch", README));
  await app.stop();
  app = await user.start();
  const page = await app.window();
  await openProject(page, "tidewatch");
  return page;
}

/** A conversation in two windows. */
async function openTwice(): Promise<[Page, Page]> {
  const first = await openStoredProject();
  await sendPrompt(first, "read README.md");
  await first.getByText("That is").first().waitFor();
  await first.getByTestId("session-menu").click();
  await first.getByRole("menuitem", { name: "在新窗口" }).click();
  return [first, await app.window(1)];
}

test("a draft goes on in the window that opens it, unless that one has its own", async () => {
  const [first, second] = await openTwice();
  const field = (page: Page) => page.getByTestId("composer-input");
  await second.getByText("That is").first().waitFor();
  const write = async (page: Page, text: string) => {
    await field(page).click();
    await page.keyboard.type(text);
  };
  await write(first, "ebb");
  await first.getByTestId("session-new").click();
  await expect.poll(() => field(first).textContent()).toBe("");
  await write(second, "flood");
  await attach(first, "gauge.png");
  await write(first, "look at this");
  await first.getByTestId("session-item").first().click();
  await expect.poll(() => field(first).textContent()).toBe("ebb");
  expect(await field(second).textContent()).toBe("flood");

  await second.getByTestId("session-new").click();
  await expect.poll(() => attached(second)).toEqual(["gauge.png"]);
  await field(second).click();
  await second.keyboard.press("Enter");
  await second.getByTestId("msg-user").filter({ hasText: "look at this" }).waitFor();
  await first.getByTestId("session-new").click();
  await expect.poll(() => field(first).textContent()).toBe("");
  expect(await attached(first)).toEqual([]);
});

/** Ends all processes in one moment, once the last change is on the disk, which takes some milliseconds. */
async function killEverything(page: Page): Promise<Page> {
  const isStored = () =>
    page.evaluate(async () => {
      const ask = <T>(request: IDBRequest<T>) =>
        new Promise<T>((resolve) => {
          request.onsuccess = () => resolve(request.result);
        });
      const database = await ask(indexedDB.open("ostrel.prompt-changes.v1"));
      const changes = await ask(database.transaction("changes").objectStore("changes").getAll());
      database.close();
      return changes.some(({ time }) => String(time) === localStorage.getItem("ostrel.lastPromptChange.v1"));
    });
  const browser = await page.context().browser()?.newBrowserCDPSession();
  await expect.poll(isStored).toBe(true);
  browser?.send("Browser.crash").catch(() => {});
  app.run.process.kill("SIGKILL");
  await app.stop();
  app = await user.start();
  const next = await app.window();
  await openProject(next, "tidewatch");
  return next;
}

test("when everything is killed, what was written in its windows is there again", async () => {
  const [first, second] = await openTwice();
  const field = (page: Page) => page.getByTestId("composer-input");
  for (const [page, text] of [
    [first, "ebb"],
    [second, "flood"],
  ] as const) {
    await field(page).click();
    await page.keyboard.type(text);
  }
  await second.getByTestId("msg-user").hover();
  await second.getByTestId("last-message-edit").click();
  await second.keyboard.press("ControlOrMeta+a");
  await second.keyboard.type("list");

  const next = await killEverything(second);
  const look = async () => {
    await next.getByTestId("session-new").click();
    await next.getByTestId("session-item").first().click();
  };
  await look();
  await expect.poll(() => field(next).textContent()).toBe("flood");
  expect(await next.getByTestId("last-message-edit-input").inputValue()).toBe("list");
  await field(next).click();
  await next.keyboard.press("Enter");
  await next.getByTestId("msg-user").filter({ hasText: "flood" }).waitFor();
  await look();
  await expect.poll(() => field(next).textContent()).toBe("ebb");
});

test("when everything is killed, a picture is there once, in the composer or in its message", async () => {
  const first = await openStoredProject();
  const directory = (await shownDirectory(first)) ?? "";
  await attach(first, "ebb.png");
  await expect.poll(() => attached(first)).toEqual(["ebb.png"]);
  const second = await killEverything(first);
  await expect.poll(() => attached(second)).toEqual(["ebb.png"]);

  await sendPrompt(second, "read README.md");
  const readPrompts = async () => {
    const [session] = (await app.engine("GET", "/session", { directory })) as { id: string }[];
    const messages = session ? await app.engine("GET", `/session/${session.id}/message`, { directory }) : [];
    return (messages as { info: { role: string } }[]).filter(({ info }) => info.role === "user").length;
  };
  await expect.poll(readPrompts).toBe(1);
  const third = await killEverything(second);
  await third.getByTestId("composer-input").waitFor();
  expect([await third.getByTestId("composer-input").textContent(), ...(await attached(third))]).toEqual([""]);
  await third.getByTestId("session-item").first().click();
  await expect.poll(() => third.getByTestId("user-image-thumbnail").count()).toBe(1);
  expect([await third.getByTestId("composer-input").textContent(), ...(await attached(third))]).toEqual([""]);
});

test("a project that is opened while its models can't be read takes work as soon as they can", async () => {
  const [tidewatch, harbor] = [user.project("tidewatch", README), user.project("harbor-map", README)];
  const rules = (...items: object[]) => app.engine("POST", "/test/rules", { body: items });
  const page = await openFirstProject(app, harbor);
  await page.getByTestId("tb-home").click();
  await rules({ route: "GET /provider", status: 503 });
  await app.run.shell.answer([tidewatch]);
  await page.getByTestId("galaxy-add-project").click();
  await openProject(page, "tidewatch");
  const notice = page.getByTestId("workspace-readiness-error").filter({ hasText: "暂时没有可用模型" });
  await notice.waitFor();
  await page.getByTestId("session-new").first().click();
  await rules();
  await notice.waitFor({ state: "detached" });
  await page.getByTestId("composer-input").click();
  await page.keyboard.insertText("read README.md");
  await page.keyboard.press("Enter");
  await page.getByText("That is").first().waitFor();

  // A sign-in status that can't be read for a moment doesn't lead back to the sign-in.
  await rules({ route: "GET /auth/status", status: 503 });
  const asked = page.waitForResponse((response) => response.url().endsWith("/auth/status"));
  await page.getByTestId("account-menu").click();
  await asked;
  await page.keyboard.press("Escape");
  await sendPrompt(page, "read README.md");
});

test("a folder that is too broad for a workspace is pointed out", async () => {
  const page = await openFirstProject(app, join(user.folder, "home"));
  const notice = page.getByTestId("workspace-scope-notice");
  await notice.getByTestId("workspace-scope-dismiss").click();
  await notice.waitFor({ state: "detached" });
});

test("an answer that nobody has read keeps its mark over a start until it is seen", async () => {
  const first = await openFirstProject(app, user.project("tidewatch", README));
  const news = (page: Page) => page.locator('[data-testid="session-item"][data-state="done"]').first();
  const badge = (page: Page) => page.getByTestId("notification-badge");
  await sendPrompt(first, "read README.md");
  await first.getByText("That is").first().waitFor();
  await sendPrompt(first, "wait 2");
  await first.getByTestId("session-new").click();
  await news(first).waitFor();
  // Only the second turn counts as news: the user watched the first one.
  expect(await badge(first).textContent()).toBe("1");

  await app.stop();
  app = await user.start();
  const next = await app.window();
  await openProject(next, "tidewatch");
  await next.getByTestId("session-new").click();
  await news(next).waitFor();
  await news(next).click();
  await badge(next).waitFor({ state: "detached" });
  await next.locator('[data-testid="session-item"][data-state="idle"]').first().waitFor();
  expect(await news(next).count()).toBe(0);
});
