import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { rmSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { startForTest } from "@ostrel/shell/chromium/testing";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, describe, expect, it } from "vitest";
import { fakeDesktop } from "./fake-desktop";
import { freshFolder } from "./fake-shell";
import { applicationPage, type HostInstall, installHost, type RunningHost, runHost, stopHosts } from "./run-host";

// Windows as users and hostile pages meet them: the built host in a real browser.

const folder = freshFolder("ostrel windows ");
let install: HostInstall;

beforeAll(async () => {
  install = await installHost(folder.path);
  writeFileSync(path.join(folder.path, "secret.js"), "globalThis.secret = 1");
});
afterAll(async () => {
  await stopHosts();
  folder[Symbol.dispose]();
});

const pagesOf = (browser: Browser) => browser.contexts().flatMap((context) => context.pages());

/** The page that shows a text, once one does. */
async function pageWith(browser: Browser, text: string): Promise<Page> {
  for (;;) {
    for (const page of pagesOf(browser)) {
      const content = await page.content().catch(() => ""); // between two documents
      if (content.includes(text)) return page;
    }
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}

describe("a run", () => {
  afterEach(stopHosts);

  it("keeps a page on its own documents and away from the disk", async () => {
    const desktop = fakeDesktop(folder.path);
    const host = await runHost(install, { OSTREL_WORKSPACE: "/tmp/a b#ä", ...desktop.env });
    const { page } = host;
    const address = page.url();
    expect(address).toMatch(/\/renderer\/index\.html#\/d\/%2Ftmp%2Fa%20b%23%C3%A4$/);
    const secret = `file://${encodeURI(path.join(folder.path, "secret.js"))}`;
    const outcomes = await page.evaluate(async (file) => {
      const load = (element: HTMLElement & { src: string }) =>
        new Promise((resolve) => {
          element.onload = () => resolve("loaded");
          element.onerror = () => resolve("refused");
          element.src = file;
          document.body.append(element);
        });
      const worker = new Worker(
        URL.createObjectURL(
          new Blob([`fetch(${JSON.stringify(file)}).then(() => postMessage("read"), () => postMessage("refused"))`]),
        ),
      );
      const workerAnswer = new Promise((resolve) => {
        worker.onmessage = ({ data }) => resolve(data);
      });
      const frame = document.createElement("iframe");
      frame.src = file;
      document.body.append(frame);
      window.open("https://example.invalid/window");
      window.open("mailto:somebody");
      Object.assign(document.createElement("a"), { href: "mailto:somebody" }).click();
      location.href = "https://example.invalid/page";
      const refusal = (request: Promise<unknown> | undefined) =>
        request?.then(
          () => "read",
          (error: Error) => error.message,
        );
      return {
        fetch: await fetch(file).then(
          () => "read",
          () => "refused",
        ),
        script: await load(document.createElement("script")),
        worker: await workerAnswer,
        frame: frame.contentDocument?.body?.textContent ?? "",
        bridge: await refusal(ostrel?.readDocFile?.({ path: "/etc/hostname" })),
        external: await refusal(ostrel?.readExternalFile?.({ path: "/etc/hostname" })),
        closed: Object.isFrozen(ostrel) && !("require" in globalThis) && !("process" in globalThis),
      };
    }, secret);
    expect(outcomes).toEqual({
      fetch: "refused",
      script: "refused",
      worker: "refused",
      frame: "",
      bridge: "doc preview refused: not-granted",
      external: "external file preview refused: not-granted",
      closed: true,
    });
    await expect
      .poll(() => desktop.opened().sort())
      .toEqual(["https://example.invalid/page", "https://example.invalid/window"]);
    expect(page.url()).toBe(address);
    await page.reload();
    expect(page.url()).toBe(address);
    await host.stop();
  });

  it("shows the pages that it started with, and doesn't start with a link among them", async () => {
    const built = (name: string) => path.join(folder.path, "packages", "app", "dist", name);
    const host = await runHost(install);
    writeFileSync(built("index.html"), "<!doctype html><title>newer</title>");
    await host.page.reload();
    expect(await host.page.title()).toBe("page");
    await host.stop();

    symlinkSync(built("index.html"), built("link.html"));
    try {
      const run = startForTest(install.entry, { ...install.env, DISPLAY: "" });
      expect(await run.ended).toBe(1);
      expect(run.output()).toContain("Renderer assets must not contain symbolic links");
    } finally {
      rmSync(built("link.html"));
    }
  });

  it("brings a crashing page back three times, without its session, then offers a button that works", async () => {
    const host = await runHost(install);
    const address = host.page.url().replace(/#.*/, "#/p/%2Fproject");
    const recovered = address.replace("#", "?recovered#");
    await host.page.goto(`${address}/t/ses_1`);
    await host.browser.close();
    /** Connects anew until a page answers: a connection doesn't see the page that replaces a crashed one. */
    const visit = async (): Promise<{ browser: Browser; page: Page }> => {
      const browser = await chromium.connectOverCDP(await host.address(), { timeout: 1_000 }).catch(() => null);
      const page = browser && pagesOf(browser)[0];
      const answer = page?.evaluate(() => document.readyState).catch(() => "");
      const late = new Promise((resolve) => setTimeout(resolve, 500, "late"));
      if (browser && page && (await Promise.race([answer, late])) === "complete") return { browser, page };
      await browser?.close();
      return visit();
    };
    for (let index = 0; index < 4; index += 1) {
      const { browser, page } = await visit();
      expect(page.url()).toBe(index === 0 ? `${address}/t/ses_1` : recovered);
      const session = await page.context().newCDPSession(page);
      session.send("Page.crash").catch(() => {}); // the crashed page can't answer
      await expect.poll(host.output).toContain(index < 3 ? `attempt ${index + 1}` : "recovery page shown");
      await browser.close();
    }
    const { browser, page } = await visit();
    expect(await page.locator("h1").textContent()).toBe("界面暂时无法显示");
    expect(await page.locator("dd").first().textContent()).toMatch(/^process-gone:/);
    const refusal = await page.evaluate(() => ostrel?.getVersion?.().catch((error: Error) => error.message));
    expect(refusal).toBe("IPC requested by an untrusted renderer");
    await page.getByTestId("renderer-recovery-reload").click();
    expect((await applicationPage(browser)).url()).toBe(recovered);
    await browser.close();
    await host.stop();
  });
});

const DISPLAY_SERVER = "Xvfb";
const hasDisplay = spawnSync(DISPLAY_SERVER, ["-version"]).error === undefined;

describe.skipIf(!hasDisplay)("on a display", () => {
  afterEach(stopHosts);

  it("each further window has its own size, and stands on the screen as a whole", async () => {
    const screen = { width: 1366, height: 768 };
    const display = spawn(DISPLAY_SERVER, ["-displayfd", "1", "-screen", "0", `${screen.width}x${screen.height}x24`]);
    try {
      const [number] = await once(display.stdout, "data");
      const { browser, page } = await runHost(install, { DISPLAY: `:${String(number).trim()}` });
      for (let count = 0; count < 3; count += 1) await page.evaluate(() => ostrel?.newWindow?.());
      await page.evaluate(() => ostrel?.openAbout?.());
      await page.evaluate(() => ostrel?.openEngineDetails?.());
      const boxes = () =>
        Promise.all(
          pagesOf(browser).map((each) =>
            each.evaluate(() => ({ x: screenX, y: screenY, width: outerWidth, height: outerHeight })),
          ),
        );
      const sizes = async () => (await boxes()).slice(-2).map(({ width, height }) => `${width} x ${height}`);
      await expect.poll(sizes).toEqual(["360 x 320", "380 x 300"]);
      const isOnScreen = async () =>
        (await boxes())
          .slice(1)
          .every(
            ({ x, y, width, height }) => x >= 0 && y >= 0 && x + width <= screen.width && y + height <= screen.height,
          );
      await expect.poll(isOnScreen).toBe(true);
    } finally {
      await stopHosts();
      display.kill();
    }
  });
});

describe("an open window", () => {
  let host: RunningHost;
  beforeAll(async () => {
    host = await runHost(install);
  });
  afterAll(() => host?.stop());

  /**
   * Drops files or a text at the height `y` of the page, as the desktop does. The drag last moved at the height `from`.
   */
  async function drop(
    { files = [], text = "" }: { files?: string[]; text?: string },
    y: number,
    from = y,
  ): Promise<void> {
    const items = text ? ["text/plain", "text/uri-list"].map((mimeType) => ({ mimeType, data: text })) : [];
    const session = await host.page.context().newCDPSession(host.page);
    const data = { items, files, dragOperationsMask: 1 };
    for (const type of ["dragEnter", "dragOver", "drop"] as const) {
      await session.send("Input.dispatchDragEvent", { type, x: 50, y: type === "drop" ? y : from, data });
    }
  }

  it("opens nothing that the user drops, and a field takes what it can hold", async () => {
    const { page, browser } = host;
    const [dropped, link] = [path.join(folder.path, "dropped.html"), "http://127.0.0.1:9/"];
    writeFileSync(dropped, "<script>localStorage.opened = 'yes'</script>");
    // This frame's page stops the drag's events before other listeners get them, and doesn't accept the drop.
    const silent = `<script>for (const type of ["dragenter", "dragover"])
      addEventListener(type, (event) => event.stopImmediatePropagation(), true);</script>`;
    await page.evaluate((html) => {
      document.body.innerHTML = `<div style="height: 100px"></div><input style="display: block; height: 100px">
        <iframe sandbox="allow-scripts" style="height: 100px"></iframe>`;
      const frame = document.querySelector("iframe");
      return new Promise<void>((resolve) => {
        frame?.addEventListener("load", () => resolve());
        frame?.setAttribute("srcdoc", html);
      });
    }, silent);
    const opened: string[] = [];
    const closed: string[] = [];
    const session = await browser.newBrowserCDPSession();
    session.on("Target.targetCreated", ({ targetInfo }) => opened.push(targetInfo.targetId));
    session.on("Target.targetDestroyed", ({ targetId }) => closed.push(targetId));
    await session.send("Target.setDiscoverTargets", { discover: true, filter: [{ type: "page" }] });
    const before = [...opened];

    const files = [dropped, dropped];
    for (const y of [50, 150]) await drop({ files }, y);
    await drop({ files }, 50, 150);
    for (const y of [50, 150]) await drop({ text: link }, y);
    await expect.poll(() => page.locator("input").inputValue()).toBe(link);
    expect(opened).toEqual(before);
    await drop({ files: [dropped] }, 250);
    await expect.poll(() => closed).toHaveLength(1);
    expect(await page.evaluate(() => localStorage.getItem("opened"))).toBeNull();
  });

  it("grants a document that the user drops, and none that only calls itself one", async () => {
    const [pdf, link] = [path.join(folder.path, "report.pdf"), path.join(folder.path, "x.pdf")];
    writeFileSync(pdf, "%PDF");
    writeFileSync(path.join(folder.path, "notes.txt"), "notes");
    symlinkSync(path.join(folder.path, "notes.txt"), link);
    const taken = await host.page.evaluateHandle(() => {
      addEventListener("dragover", (event) => event.preventDefault());
      const files = new Promise<File[]>((resolve) =>
        addEventListener("drop", (event) => {
          event.preventDefault();
          resolve([...(event.dataTransfer?.files ?? [])]);
        }),
      );
      return { files };
    });
    await drop({ files: [pdf, link] }, 50);
    const answers = await taken.evaluate(
      async ({ files }, file) =>
        Promise.all([...(await files), new File(["%PDF"], file)].map((each) => ostrel?.resolveLocalDocFile?.(each))),
      pdf,
    );
    expect(answers).toEqual([{ path: pdf, name: "report.pdf", mime: "application/pdf", size: 4 }, null, null]);
    expect(await host.page.evaluate((file) => ostrel?.readDocFile?.({ path: file }), pdf)).toMatchObject({ size: 4 });
  });

  it("opens one small window about the application, and Escape closes it", async () => {
    await host.page.evaluate(() => Promise.all([ostrel?.openAbout?.(), ostrel?.openAbout?.()]));
    const about = await pageWith(host.browser, "Orvane Ostrel");
    expect(pagesOf(host.browser)).toHaveLength(2);
    expect(await about.locator("body").textContent()).toContain("版本 0.1.0");
    expect(await about.evaluate(() => "ostrel" in globalThis)).toBe(false);
    await about.keyboard.press("Escape").catch(() => {}); // it closes before the key is up
    await expect.poll(() => pagesOf(host.browser).length).toBe(1);
  });

  it("copies and pastes while another window is open", async () => {
    const { page, shell, browser } = host;
    await page.evaluate(() => ostrel?.openAbout?.());
    const about = await pageWith(browser, "Orvane Ostrel");
    const choose = async (label: string) => {
      const chosen = page.evaluate(() => ostrel?.showTerminalContextMenu?.({ selectionText: "tide", canPaste: true }));
      await expect.poll(() => shell.menu().catch(() => [])).toContain(label);
      await shell.choose(label);
      return chosen;
    };
    expect(await choose("复制")).toEqual({ action: "copied" });
    expect(await choose("粘贴")).toEqual({ action: "paste", text: "tide" });
    await about.close();
  });

  it("keeps a menu open when the hand moves a little during the click that asks for it", async () => {
    const { page, shell } = host;
    const field = await page.evaluateHandle(() => {
      const area = document.createElement("textarea");
      area.value = "tide";
      document.body.append(area);
      area.select();
      return area;
    });
    const box = await field.boundingBox();
    const [x, y] = [(box?.x ?? 0) + 10, (box?.y ?? 0) + 10];
    await page.mouse.move(x, y);
    await page.mouse.down({ button: "right" });
    await expect.poll(() => shell.menu().catch(() => [])).toContain("剪切");
    await page.mouse.move(x + 8, y + 8);
    await page.mouse.up({ button: "right" });
    await shell.choose("剪切");
    await expect.poll(() => field.evaluate((area) => area.value)).toBe("");
    await field.evaluate((area) => area.remove());
  });

  it("answers the user's choice in a dialog, in a menu and in a notice", async () => {
    const { page, shell } = host;
    const file = path.join(install.env["HOME"] ?? "", "notes.md");
    writeFileSync(file, "# Notes");
    await shell.answer([file]);
    expect(await page.evaluate(() => ostrel?.pickDocFiles?.())).toMatchObject([{ path: file, mime: "text/markdown" }]);

    await page.evaluate(() => ostrel?.setActiveSession?.("ses_1"));
    const chosen = page.evaluate(
      (wanted) => ostrel?.showFileContextMenu?.({ path: wanted, sessionID: "ses_1", allowAddToChat: true }),
      file,
    );
    await expect.poll(() => shell.menu().catch(() => [])).toContain("添加到聊天");
    await shell.choose("添加到聊天");
    expect(await chosen).toEqual({ shown: true, action: "add-to-chat" });

    await shell.focus(null);
    const opened = page.evaluate(
      (directory) =>
        new Promise((resolve) => {
          ostrel?.onTaskNotificationOpen?.(resolve);
          void ostrel?.notifyTaskComplete?.({ completionID: "1", directory, sessionID: "ses_1", title: "Done" });
        }),
      install.env["HOME"] ?? "",
    );
    await expect.poll(() => shell.notes()).toEqual([{ title: "Done", body: "" }]);
    await shell.clickNote(0);
    expect(await opened).toEqual({ directory: install.env["HOME"], sessionID: "ses_1" });
  });
});
