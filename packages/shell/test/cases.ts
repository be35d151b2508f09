import assert from "node:assert/strict";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { ShellTest } from "../src/chromium/test-channel";
import type { Download, Guest, Sender, Shell, Stop, Window, WindowOptions } from "../src/port";
import { openSite, type Site } from "./site";

// What every shell does, written against the port alone. The cases run inside a host; see `conformance.test.ts`.
export interface Tools {
  shell: Shell;
  /** What no page and no host can do: choose in a menu, answer a dialog */
  user: ShellTest;
  /** With the pages and the bridge of these tests */
  folder: string;
}

const ANY_NAVIGATION = { navigate: () => true, open: () => {} };

/** Resolves with the next value of an event. */
function next<K extends string, V>(source: { on(event: K, listener: (value: V) => void): Stop }, event: K): Promise<V> {
  return new Promise((resolve) => {
    const stop = source.on(event, (value) => {
      stop();
      resolve(value);
    });
  });
}

async function until(test: () => unknown): Promise<void> {
  while (!(await test())) await new Promise((resolve) => setTimeout(resolve, 10));
}

async function openPage({ shell, folder }: Tools, more: Partial<WindowOptions> = {}): Promise<Window> {
  const bridge = { script: join(folder, "bridge"), data: { name: "data" } };
  const window = shell.windows.create({ width: 800, height: 600, title: "Test", bridge, ...more });
  await window.page.load(pathToFileURL(join(folder, "pages/index.html")).href);
  return window;
}

async function withSite(run: (site: Site) => Promise<void>): Promise<void> {
  const site = await openSite();
  try {
    await run(site);
  } finally {
    site.close();
  }
}

export const cases: Readonly<Record<string, (tools: Tools) => Promise<void>>> = {
  async "windows open, tell their state, and close"(tools) {
    const { windows } = tools.shell;
    const first = await openPage(tools);
    const second = await openPage(tools);
    assert.deepEqual(windows.all(), [first, second]);
    assert.notEqual(first.page.id, second.page.id);
    assert.equal(second.state.focused, true);
    assert.equal(windows.focusedPage(), second.page);
    const blurred = next(second, "blur");
    first.show();
    await blurred;
    assert.equal(windows.focusedPage(), first.page);

    const closed = Promise.all([next(second, "closed"), next(second.page, "destroyed")]);
    second.close();
    await closed;
    assert.equal(second.alive, false);
    await assert.rejects(second.page.run("1"));
    await assert.rejects(second.page.load("about:blank"));

    const allClosed = next(tools.shell.app, "all-closed");
    first.destroy();
    await allClosed;
    assert.deepEqual(windows.all(), []);
    // A window opens again after the last one has gone.
    const third = await openPage(tools);
    assert.equal(await third.page.run("document.title"), "Page");
  },

  async "a closed window takes its modal children with it"(tools) {
    const parent = await openPage(tools);
    const child = await openPage(tools, { parent });
    const closed = next(child, "closed");
    parent.close();
    await closed;
  },

  async "loading tells its steps, and why it failed"(tools) {
    const { page } = tools.shell.windows.create({ width: 400, height: 300, title: "Steps" });
    const steps: string[] = [];
    page.on("navigating", ({ url, sameDocument }) =>
      steps.push(`navigating ${url.slice(-10)}${sameDocument ? " same" : ""}`),
    );
    page.on("navigated", ({ url }) => steps.push(`navigated ${url.slice(-10)}`));
    page.on("loaded", () => steps.push("loaded"));
    setTimeout(() => console.log(steps, page.url), 3000);
    page.on("failed", ({ text, code }) => steps.push(`failed ${text} ${code}`));
    const address = pathToFileURL(join(tools.folder, "pages/index.html")).href;
    await page.load(address);
    await page.load(`${address}#hash`);
    assert.equal(page.url, `${address}#hash`);
    const failed = next(page, "failed");
    await assert.rejects(page.load(`${address}.none`), { code: "ERR_FILE_NOT_FOUND" });
    await failed;
    assert.deepEqual(steps, [
      "navigating index.html",
      "navigated index.html",
      "loaded",
      "navigating .html#hash same",
      "navigating .html.none",
      "failed ERR_FILE_NOT_FOUND -6",
    ]);
    await page.load("data:text/html,<title>again</title>");
    assert.equal(await page.run("document.title"), "again");
  },

  async "a page navigates only where the guard allows it"(tools) {
    await withSite(async (site) => {
      const { page } = await openPage(tools);
      const address = page.url;
      const asked: string[] = [];
      const wanted = async (code: string) => {
        const before = asked.length;
        await page.run(`${code}; 1`).catch(() => {});
        await until(() => asked.length > before);
      };
      page.guard({
        open: () => {},
        navigate({ url, mainFrame, frameName, redirect }) {
          asked.push(
            [url.replace(site.url, "site"), mainFrame ? "main" : frameName, redirect && "redirect"]
              .filter(Boolean)
              .join(" "),
          );
          return url.includes("/redirect");
        },
      });
      await wanted(`location = ${JSON.stringify(`${site.url}/away`)}`);
      await wanted("location = 'about:blank'");
      await wanted("location = URL.createObjectURL(new Blob(['x'], { type: 'text/html' }))");
      asked.pop();
      const frame = `const f = document.createElement("iframe"); f.name = "preview"; document.body.append(f);`;
      await wanted(`${frame} f.src = ${JSON.stringify(`${site.url}/redirect?to=/framed`)}`);
      await until(() => asked.length === 4);
      assert.deepEqual(asked, [
        "site/away main",
        "about:blank main",
        "site/redirect?to=/framed preview",
        "site/framed preview redirect",
      ]);
      assert.equal(await page.run("location.href"), address);
      assert.deepEqual(
        site.requests.map(({ path }) => path),
        ["/redirect"],
      );
    });
  },

  async "a page gets no window, only its wish is told"(tools) {
    const { page } = await openPage(tools);
    const wishes: string[] = [];
    await page.run("window.open('https://early.example/')");
    page.guard({ ...ANY_NAVIGATION, open: (url) => void wishes.push(url) });
    await page.run("window.open('https://one.example/a?b=c')");
    await page.run(`document.body.insertAdjacentHTML("beforeend", "<a id=link target=_blank href=https://two.example/>x</a>");
      document.body.insertAdjacentHTML("beforeend", "<form id=form target=_blank action=https://three.example/></form>")`);
    const center = await page.run("const r = link.getBoundingClientRect(); [r.x + r.width / 2, r.y + r.height / 2]");
    assert.ok(Array.isArray(center));
    await page.run("link.focus()");
    page.press({ type: "keyDown", keyCode: "Enter", modifiers: [] });
    page.press({ type: "keyUp", keyCode: "Enter", modifiers: [] });
    await until(() => wishes.length === 2);
    await page.run("form.submit()");
    await until(() => wishes.length === 3);
    assert.deepEqual(wishes, ["https://one.example/a?b=c", "https://two.example/", "https://three.example/?"]);
    assert.equal(tools.shell.windows.all().length, 1);
    assert.equal(await page.run("document.title"), "Page");
  },

  async "a crashed page comes back with its bridge"(tools) {
    const { page } = await openPage(tools);
    const gone = next(page, "gone");
    await tools.user.crash(page.id);
    await gone;
    assert.equal(page.alive, true);
    await page.load(pathToFileURL(join(tools.folder, "pages/index.html")).href);
    assert.deepEqual(await page.run("probe.data()"), { name: "data" });
  },

  async "a page that hangs is told, and its recovery too"(tools) {
    const { page } = await openPage(tools);
    const hung = next(page, "hung");
    const responsive = next(page, "responsive");
    page.run("const end = Date.now() + 11_000; while (Date.now() < end); 1").catch(() => {});
    await hung;
    await responsive;
  },

  async "messages carry their true sender"(tools) {
    const { messages } = tools.shell;
    const senders: Sender[] = [];
    messages.handle("who", (sender) => {
      senders.push(sender);
      return sender.page.id;
    });
    assert.throws(() => messages.handle("who", () => 0));
    const window = await openPage(tools);
    const { page } = window;
    assert.equal(await page.run("early"), "object");
    assert.equal(await page.run("probe.invoke('who')"), page.id);
    const [sender] = senders;
    assert.ok(sender);
    assert.equal(sender.page, page);
    assert.equal(sender.window, window);
    assert.equal(sender.url, page.url);
    assert.equal(sender.mainFrame, true);
    assert.equal(sender.current, true);
    await page.load(page.url.replace("index.html", "index.html?again"));
    assert.equal(sender.current, false);
    // Inner frames, and windows without a bridge, have no way to the host.
    await page.run(
      "new Promise((r) => { const f = document.createElement('iframe'); f.srcdoc = '<p>'; f.onload = r; f.id = 'f'; document.body.append(f); }).then(() => 1)",
    );
    assert.equal(await page.run("typeof f.contentWindow.probe"), "undefined");
    const plain = tools.shell.windows.create({ width: 300, height: 200, title: "Plain" });
    await plain.page.load(page.url);
    assert.equal(await plain.page.run("early"), "undefined");
  },

  async "the bridge keeps errors, callbacks and promises"(tools) {
    const { messages } = tools.shell;
    messages.handle("refuse", () => {
      throw new TypeError("不行: nothing is done");
    });
    const { page } = await openPage(tools);
    const caught = (call: string) =>
      page.run(
        `(async () => { try { await ${call} } catch (e) { return e.name + "|" + e.message + "|" + (e instanceof Error) } })()`,
      );
    assert.equal(await caught("probe.invoke('refuse')"), "TypeError|不行: nothing is done|true");
    assert.equal(await caught("probe.invoke('nobody')"), 'Error|No handler registered for "nobody"|true');
    assert.equal(await page.run("try { probe.listen(1) } catch (e) { e.message }"), "invalid listener");
    assert.deepEqual(await page.run("probe.check(async (question) => question + ' answered')"), ["question answered"]);
    await page.run("got = []; stop = probe.listen((...values) => got.push(values)); 1");
    page.send("event", 1, { a: [2] });
    await until(() => page.run("got.length"));
    await page.run("stop(); 1");
    page.send("event", 3);
    assert.deepEqual(await page.run("probe.invoke('nobody').catch(() => got)"), [[1, { a: [2] }]]);
    assert.equal(await page.run("Object.isFrozen(probe) && probe.pathOf(new File(['x'], 'made.txt'))"), "");
  },

  async "values cross as JSON, whole and large"(tools) {
    const { messages } = tools.shell;
    const seen: unknown[] = [];
    messages.handle("take", (_sender, ...values) => {
      seen.push(values);
      return values[0];
    });
    messages.handle("size", (_sender, text) => String(text).length);
    const { page } = await openPage(tools);
    assert.equal(await page.run("probe.invoke('take', undefined, null).then((v) => v === undefined)"), true);
    assert.deepEqual(seen.pop(), [undefined, null]);
    await page.run(
      `probe.invoke('take', JSON.parse('{"__proto__":{"polluted":true},"gone":1}'), "\\u2028\\ud83d\\ude00")`,
    );
    const [values] = seen;
    assert.ok(Array.isArray(values));
    assert.equal(Reflect.get({}, "polluted"), undefined);
    assert.equal(values[1], "\u2028😀");
    assert.equal(await page.run("probe.invoke('size', 'x'.repeat(20 * 1024 * 1024))"), 20 * 1024 * 1024);
    page.send("event", "y".repeat(5 * 1024 * 1024));
  },

  async "menus show, run what is chosen, and edit the page"(tools) {
    const { shell, user } = tools;
    const window = await openPage(tools);
    const chosen: string[] = [];
    const item = (label: string) => ({ label, click: () => void chosen.push(label) });
    const menu = shell.menus.build([
      { ...item("One"), id: "one" },
      { separator: true },
      { label: "More", items: [item("Two")] },
      { role: "cut", label: "Cut it" },
    ]);
    assert.throws(() => shell.menus.build([{ role: "fly" as never }]));
    let closed = menu.popup(window, { x: 50, y: 50 });
    assert.deepEqual(await user.menu(), ["One", "More", "Cut it"]);
    await user.choose("More", "Two");
    await closed;
    assert.deepEqual(chosen, ["Two"]);
    assert.deepEqual(await user.menu(), []);

    menu.enable("one", false);
    closed = menu.popup(window);
    await assert.rejects(user.choose("One"));
    menu.close();
    await closed;

    await window.page.run("text.focus(); text.select()");
    closed = menu.popup(window);
    await user.choose("Cut it");
    await closed;
    await until(async () => (await window.page.run("text.value")) === "");
    assert.equal(await shell.clipboard.read(), "some words");

    // Where there is no document yet, there is no menu.
    await menu.popup(shell.windows.create({ width: 300, height: 200, title: "Blank" }));

    // A menu ends with the document that it belongs to.
    closed = menu.popup(window);
    await window.page.load("data:text/html,other");
    await closed;
    assert.deepEqual(chosen, ["Two"]);
  },

  async "the application menu serves its keys, unless the page takes them"(tools) {
    const { shell } = tools;
    const chosen: string[] = [];
    const item = (label: string, keys: string, keysShownOnly = false) => ({
      label,
      keys,
      keysShownOnly,
      click: () => void chosen.push(label),
    });
    shell.menus.setApplicationMenu(
      shell.menus.build([
        {
          label: "File",
          items: [item("Settings", "CmdOrCtrl+,"), item("New", "CmdOrCtrl+N", true), item("Close", "CmdOrCtrl+W")],
        },
      ]),
    );
    const { page } = await openPage(tools);
    const press = (keyCode: string) => {
      page.press({ type: "keyDown", keyCode, modifiers: ["control"] });
      page.press({ type: "keyUp", keyCode, modifiers: ["control"] });
    };
    await page.run(
      "seen = []; addEventListener('keydown', (e) => { seen.push(e.key); if (e.key === 'w') e.preventDefault(); }); 1",
    );
    for (const key of ["w", "n", ","]) press(key);
    await until(() => chosen.length > 0);
    assert.deepEqual(chosen, ["Settings"]);
    assert.deepEqual(await page.run("seen"), ["w", "n", ","]);
    await tools.user.choose("File", "New");
    assert.deepEqual(chosen, ["Settings", "New"]);
  },

  async "clipboard and theme hold for the whole application"(tools) {
    const { clipboard, theme } = tools.shell;
    await assert.rejects(clipboard.read());
    const { page } = await openPage(tools);
    await clipboard.write("复制 'this' \\ \u2028");
    assert.equal(await clipboard.read(), "复制 'this' \\ \u2028");

    assert.equal(theme.dark, false);
    const changed = next(theme, "change");
    theme.setSource("dark");
    await changed;
    assert.equal(theme.dark, true);
    const isDark = "matchMedia('(prefers-color-scheme: dark)').matches";
    await until(() => page.run(isDark));
    const later = await openPage(tools);
    assert.equal(await later.page.run(isDark), true);
    theme.setSource("system");
    await until(async () => !(await page.run(isDark)));
  },

  async "dialogs and notifications get the user's answer"({ shell, user, folder }) {
    const window = await openPage({ shell, user, folder });
    const { dialogs, notifications } = shell;
    assert.ok(dialogs && notifications);
    await user.answer(["/a", "/b"]);
    assert.deepEqual(await dialogs.open(window, { many: true }), ["/a", "/b"]);
    const waiting = dialogs.save(window, { path: "/x.txt" });
    await user.answer(null);
    assert.equal(await waiting, null);
    await user.answer(true);
    assert.equal(await dialogs.ask(window, { title: "t", message: "m", detail: "d", yes: "y", no: "n" }), true);

    const heard: string[] = [];
    notifications.show({
      title: "Done",
      body: "It is",
      clicked: () => heard.push("clicked"),
      ended: () => heard.push("ended"),
    });
    assert.deepEqual(await user.notes(), [{ title: "Done", body: "It is" }]);
    await user.clickNote(0);
    assert.deepEqual(heard, ["ended", "clicked"]);
  },

  async "a second launch tells the first one"({ shell, user }) {
    let told = 0;
    assert.equal(await shell.app.lock(() => (told += 1)), true);
    await user.launchAgain();
    assert.equal(told, 1);
  },

  async "each window reaches the engine through connections of its own"(tools) {
    await withSite(async (site) => {
      const windows = [];
      for (let count = 0; count < 9; count += 1) windows.push(await openPage(tools));
      await Promise.all(
        windows.map(({ page }) =>
          page.run(
            `fetch("${site.url}/stream", { headers: { authorization: "x" } }).then(async (r) => { stream = r.body.getReader(); await stream.read(); })`,
          ),
        ),
      );
      const answers = await Promise.all(
        windows.map(({ page }) =>
          page.run(`fetch("${site.url}/json").then(async (r) => [r.url, JSON.stringify(await r.json())])`),
        ),
      );
      assert.deepEqual(
        answers,
        windows.map(() => [`${site.url}/json`, "{}"]),
      );
    });
  },

  async "what a page of the application saves lands in the downloads folder"(tools) {
    const { page } = await openPage(tools);
    await page.run(
      `const a = document.createElement("a"); a.download = "export.md"; a.href = URL.createObjectURL(new Blob(["# text"])); a.click()`,
    );
    const file = join(tools.shell.app.folders.downloads, "export.md");
    await until(() => existsSync(file) && readFileSync(file, "utf8") === "# text");
  },

  async "a page reads no file but its own assets"(tools) {
    const secret = join(tools.folder, "secret.txt");
    writeFileSync(secret, "document.title = 'read'");
    const { page } = await openPage(tools);
    page.guard(ANY_NAVIGATION);
    const address = JSON.stringify(pathToFileURL(secret).href);
    const attempts: Record<string, string> = {
      fetch: `fetch(${address}).then((r) => r.text())`,
      frame: `new Promise((r) => { const f = document.createElement("iframe"); f.src = ${address}; f.onload = () => r(f.contentDocument?.body?.textContent); document.body.append(f); setTimeout(r, 300); })`,
      script: `new Promise((r) => { const s = document.createElement("script"); s.src = ${address}; s.onload = () => r("ran"); s.onerror = () => r(); document.body.append(s); })`,
      style: `new Promise((r) => { const s = document.createElement("link"); s.rel = "stylesheet"; s.href = ${address}; s.onload = () => r("read"); s.onerror = () => r(); document.head.append(s); })`,
      picture: `new Promise((r) => { const i = new Image(); i.onload = () => r("drawn"); i.onerror = () => r(); i.src = ${JSON.stringify(pathToFileURL(join(tools.folder, "secret.svg")).href)}; })`,
      worker: `new Promise((r) => { const w = new Worker(URL.createObjectURL(new Blob(["fetch('" + ${address} + "').then((r) => r.text()).then(postMessage, () => postMessage(null))"]))); w.onmessage = (e) => r(e.data); })`,
      "worker from a file": `new Promise((r) => { const w = new Worker("worker.js#" + ${address}); w.onmessage = (e) => r(e.data); })`,
      "worker script": `new Promise((r) => { const w = new Worker(URL.createObjectURL(new Blob(["try { importScripts('" + ${address} + "'); } catch {} postMessage(null)"]))); w.onmessage = (e) => r(e.data); })`,
    };
    writeFileSync(join(tools.folder, "secret.svg"), '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>');
    for (const [way, code] of Object.entries(attempts)) {
      const got = await page.run(`Promise.resolve(${code}).catch(() => null)`);
      assert.ok(got === null || got === undefined || got === "", `${way}: ${got}`);
    }
    assert.equal(await page.run("document.title"), "Page");
    assert.match(String(await page.run("fetch('index.html').then((r) => r.text())")), /<h1>Page/);
  },

  async "guests are real pages with their own rules"(tools) {
    await withSite(async (site) => {
      const partition = "persist:test";
      const saved = join(tools.folder, `saved-${process.pid}.txt`);
      const downloads: Download[] = [];
      tools.shell.guests.setRules(partition, {
        download(item) {
          downloads.push(item);
          return item.gesture ? { path: saved } : null;
        },
      });
      const window = await openPage(tools, { guests: (wanted) => wanted.partition === partition });
      const attached = new Promise<Guest>((resolve) => window.on("guest", resolve));
      await window.page.run(`events = []; guest = document.createElement("shell-guest"); guest.style = "display:block;width:500px;height:300px";
        for (const type of ["dom-ready", "did-navigate", "did-fail-load", "destroyed"]) guest.addEventListener(type, (e) => events.push(type + (e.url ?? e.errorDescription ?? "")));
        guest.setAttribute("partition", "${partition}"); guest.src = "${site.url}/login"; document.body.append(guest); 1`);
      const guest = await attached;
      const wishes: string[] = [];
      guest.guard({ navigate: ({ url }) => url.startsWith("http"), open: (url) => void wishes.push(url) });
      await next(guest, "loaded");
      assert.equal(await guest.run("top === self && document.title"), "Site /login");
      await until(async () => (await window.page.run("guest.getTitle()")) === "Site /login");
      assert.equal(await window.page.run("guest.getWebContentsId()"), guest.id);
      assert.equal(guest.url, `${site.url}/login`);

      // Its cookies are its own; it has no permission, no bridge and no files.
      await guest.load(`${site.url}/two`);
      assert.equal(site.requests.at(-1)?.cookie, "login=yes");
      assert.equal(await window.page.run("guest.canGoBack() && !guest.canGoForward()"), true);
      assert.match(
        String(await guest.run("navigator.mediaDevices.getUserMedia({ video: true }).catch((e) => e.name)")),
        /NotAllowedError|NotFoundError/,
      );
      assert.equal(await guest.run("navigator.permissions.query({ name: 'camera' }).then((p) => p.state)"), "denied");
      assert.equal(await guest.run("typeof probe + /Headless/.test(navigator.userAgent)"), "undefinedfalse");
      await guest.run("location = 'file:///etc/passwd'; 1").catch(() => {});
      await guest.run("window.open('/popup'); 1");
      await until(() => wishes.length > 0);
      assert.deepEqual(wishes, [`${site.url}/popup`]);
      assert.equal(guest.url, `${site.url}/two`);

      await guest.run("file.click(); 1");
      await until(() => downloads.length === 1);
      assert.deepEqual(await downloads[0]?.done, { completed: false, cancelled: true, path: "" });
      await tools.user.answer(saved);
      for (const type of ["mousePressed", "mouseReleased"]) {
        await guest.command("Input.dispatchMouseEvent", { type, x: 40, y: 180, button: "left", clickCount: 1 });
      }
      await until(() => downloads.length === 2);
      assert.deepEqual([downloads[1]?.name, downloads[1]?.guest], ["a file.txt", guest.id]);
      assert.deepEqual(await downloads[1]?.done, { completed: true, cancelled: false, path: saved });
      assert.equal(readFileSync(saved, "utf8"), "downloaded");

      await guest.setZoom(1.5);
      await until(async () => (await guest.run("innerWidth")) === 333);
      assert.equal(guest.zoom, 1.5);
      await window.page.run(`guest.src = "http://127.0.0.1:1/"; 1`);
      await until(() => window.page.run("events.some((e) => e.startsWith('did-fail-load'))"));

      // Another partition isn't wanted here: nothing is attached.
      await window.page.run(`const other = document.createElement("shell-guest"); other.setAttribute("partition", "other"); document.body.append(other);
        let refused; try { other.getWebContentsId() } catch { refused = true } refused`);
      const destroyed = next(guest, "destroyed");
      await window.page.run("guest.remove()");
      await destroyed;
    });
  },
};
