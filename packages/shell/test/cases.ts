import assert from "node:assert/strict";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { ShellTest } from "../src/chromium/test-channel";
import type { Download, Guest, Sender, Shell, Stop, Window, WindowOptions } from "../src/port";
import { openSite, type Site } from "./site";

// What every shell does, written against the port alone. The cases run inside a host; see `conformance.test.ts`.
interface Tools {
  shell: Shell;
  /** What no page and no host can do: choose in a menu, answer a dialog */
  user: ShellTest;
  /** With the pages and the bridge of these tests */
  folder: string;
}

/** For the few places where the two shells are meant to differ. */
const IN_ELECTRON = process.versions["electron"] !== undefined;
const GUEST_TAG = IN_ELECTRON ? "webview" : "shell-guest";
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

type Cases = Readonly<Record<string, (tools: Tools) => Promise<void>>>;

/** Each needs a host of its own: it counts windows, or takes long while it does nothing. */
export const lonelyCases: Cases = {
  async "windows open, tell their state, and close"(tools) {
    const { windows } = tools.shell;
    if (!IN_ELECTRON) await assert.rejects(tools.shell.clipboard.read());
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
    const underWay = assert.rejects(second.page.run("new Promise((resolve) => { globalThis.never = resolve; })"));
    second.close();
    await closed;
    if (!IN_ELECTRON) await underWay;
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

  async "a page that hangs is told, and its recovery too"(tools) {
    await withSite(async (site) => {
      const { page } = await openPage(tools);
      const hung = next(page, "hung");
      const responsive = next(page, "responsive");
      // The page hangs in a synchronous request until `site.release()`, without any load for the machine.
      const stuck = page.run(`const r = new XMLHttpRequest(); r.open("GET", "${site.url}/held", false); r.send(); 1`);
      // Electron notices that a page hangs only when the page doesn't take an input.
      page.press({ type: "keyDown", keyCode: "a", modifiers: [] });
      await hung;
      site.release();
      await Promise.all([responsive, stuck]);
    });
  },
};

/** These follow each other in one host, which closes their windows in between. */
export const cases: Cases = {
  async "a modal window without a frame shows its whole page, and closes with its parent"(tools) {
    const parent = await openPage(tools);
    const child = await openPage(tools, { parent, width: 380, height: 300, frame: "none" });
    await until(async () => (await child.page.run("innerHeight")) === 300);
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
      // The frame is known by the name that its page gave it, even if it renames itself.
      const frame = `const f = document.createElement("iframe"); f.name = "preview"; document.body.append(f); f.contentWindow.name = "other";`;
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
    const windows = tools.shell.windows.all();
    const wishes: string[] = [];
    await page.run("window.open('https://early.example/')");
    page.guard({ ...ANY_NAVIGATION, open: (url) => void wishes.push(url) });
    await page.run("window.open('https://one.example/a?b=c')");
    await page.run(`document.body.insertAdjacentHTML("beforeend", "<a id=link target=_blank href=https://two.example/>x</a>");
      document.body.insertAdjacentHTML("beforeend", "<form id=form target=_blank action=https://three.example/></form>")`);
    await page.run("link.focus()");
    page.press({ type: "keyDown", keyCode: "Enter", modifiers: [] });
    page.press({ type: "keyUp", keyCode: "Enter", modifiers: [] });
    await until(() => wishes.length === 2);
    await page.run("form.submit()");
    await until(() => wishes.length === 3);
    await page.run("link.href = 'mailto:four@example.com'; link.click()");
    await until(() => wishes.length === 4);
    assert.deepEqual(wishes, [
      "https://one.example/a?b=c",
      "https://two.example/",
      "https://three.example/?",
      "mailto:four@example.com",
    ]);
    assert.deepEqual(tools.shell.windows.all(), windows);
    assert.equal(await page.run("document.title"), "Page");
  },

  async "a frame opens no more than its sandbox allows"(tools) {
    const { page } = await openPage(tools);
    const wishes: string[] = [];
    page.guard({ ...ANY_NAVIGATION, open: (url) => void wishes.push(url) });
    for (const sandbox of ["allow-scripts", "allow-scripts allow-popups"]) {
      const address = (way: string) => `https://${way}.example/${sandbox.length}`;
      const html = `<a id=link target=_blank href=${address("link")}>x</a>
        <script>window.open("${address("open")}"); link.click()</script>`;
      await page.run(`new Promise((resolve) => { const f = document.createElement("iframe"); f.sandbox = "${sandbox}";
        f.srcdoc = ${JSON.stringify(html)}; f.onload = resolve; document.body.append(f); }).then(() => 1)`);
    }
    await until(() => wishes.length >= 2);
    assert.deepEqual(wishes, ["https://open.example/26", "https://link.example/26"]);
  },

  async "a crashed page comes back with its bridge"(tools) {
    const { page } = await openPage(tools);
    const gone = next(page, "gone");
    await tools.user.crash(page.id);
    await gone;
    assert.equal(page.alive, true);
    await page.load(pathToFileURL(join(tools.folder, "pages/index.html")).href);
    assert.deepEqual(await page.run("probe.data()"), { name: "data" });

    // The host can end it too, also in the middle of an endless loop.
    const killed = next(page, "gone");
    page.run("for (;;);").catch(() => {}); // it ends with the process
    page.kill();
    await killed;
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
    assert.match(String(await caught("probe.invoke('nobody')")), /^Error\|.*No handler registered for .nobody.\|true$/);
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
    assert.equal(await page.run("probe.invoke('size', 'x'.repeat(4 * 1024 * 1024))"), 4 * 1024 * 1024);
    await page.run("heard = []; probe.listen((text) => { heard.push(text); }); 1");
    // A short one doesn't overtake it, and no character is cut in half on the way.
    page.send("event", "y😀".repeat(1024 * 1024));
    page.send("event", "end");
    await until(async () => (await page.run("heard.length")) === 2);
    assert.equal(await page.run(`heard[1] + (heard[0] === "y😀".repeat(1024 * 1024))`), "endtrue");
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
      const windows = await Promise.all(Array.from({ length: 9 }, () => openPage(tools)));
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

  async "what a page of the application saves lands in the downloads folder, beside what is there"(tools) {
    if (IN_ELECTRON) return; // there the system's save dialog opens, which no test can answer
    const windows = [await openPage(tools), await openPage(tools)];
    for (const [index, { page }] of windows.entries()) {
      await page.run(`for (const text of ["${index}, first", "${index}, second"]) {
        const href = URL.createObjectURL(new Blob([text]));
        Object.assign(document.createElement("a"), { href, download: "export.md" }).click();
      }`);
    }
    const files = ["export.md", "export (1).md", "export (2).md", "export (3).md"];
    const paths = files.map((name) => join(tools.shell.app.folders.downloads, name));
    await until(() => paths.every(existsSync) && paths.every((path) => readFileSync(path).length > 0));
    const texts = paths.map((path) => readFileSync(path, "utf8")).sort();
    assert.deepEqual(texts, ["0, first", "0, second", "1, first", "1, second"]);
  },

  async "a page reads no file but its own assets"(tools) {
    const files = {
      "a.js": "1",
      "a.css": "p {}",
      "a.svg": '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>',
    };
    const { page } = await openPage(tools);
    page.guard(ANY_NAVIGATION);
    const readFrom = (folder: string) => {
      for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
      return page.run(
        `import(new URL("reading.js", location)).then((ways) => ways.tryAll("${pathToFileURL(folder).href}/"))`,
      );
    };
    // Each way works for the page's own files, so a refusal is no accident. Workers may be kept from all files.
    const own = await readFrom(join(tools.folder, "pages"));
    assert.ok(Array.isArray(own));
    assert.deepEqual(own.slice(0, 6), ["fetch", "request", "frame", "script", "style sheet", "picture on a canvas"]);
    assert.deepEqual(await readFrom(tools.folder), []);
    // Changing the document's address with `history.replaceState` doesn't open other files either.
    await page.run(`try { history.replaceState(null, "", "../index.html") } catch {} 1`);
    assert.equal(
      await page.run(`fetch("${pathToFileURL(tools.folder).href}/a.js").then(() => true, () => false)`),
      false,
    );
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
      const attached: Guest[] = [];
      const wishes: string[] = [];
      window.on("guest", (guest) => {
        attached.push(guest);
        guest.guard({ navigate: ({ url }) => url.startsWith("http"), open: (url) => void wishes.push(url) });
      });
      // One guest of an unwanted partition, and one whose element is removed at once: neither is ever attached.
      await window.page.run(`for (const partition of ["other", "${partition}"]) {
        const element = document.createElement("${GUEST_TAG}");
        element.setAttribute("partition", partition); element.src = "${site.url}/unwanted"; document.body.append(element);
        if (partition !== "other") element.remove();
      }`);
      await window.page.run(`events = []; guest = document.createElement("${GUEST_TAG}"); guest.style = "display:flex;width:500px;height:300px";
        for (const type of ["dom-ready", "did-navigate", "did-fail-load", "destroyed"]) guest.addEventListener(type, (e) => events.push(type + (e.url ?? e.errorDescription ?? "")));
        guest.setAttribute("partition", "${partition}"); guest.src = "${site.url}/login"; document.body.append(guest); 1`);
      await until(() => attached[0]?.url.endsWith("/login"));
      const [guest] = attached;
      assert.ok(guest);
      await until(() => guest.run("document.readyState === 'complete'"));
      assert.equal(await guest.run("top === self && document.title"), "Site /login");
      await until(async () => (await window.page.run("guest.getTitle()")) === "Site /login");
      assert.equal(await window.page.run("guest.getWebContentsId()"), guest.id);
      assert.equal(guest.url, `${site.url}/login`);

      // The guest has cookies of its own, and no permission, bridge or files.
      await guest.load(`${site.url}/two`);
      assert.equal(site.requests.find(({ path }) => path === "/two")?.cookie, "login=yes");
      await window.page.run(`fetch("${site.url}/outside", { credentials: "include", mode: "no-cors" }).then(() => 1)`);
      assert.equal(site.requests.find(({ path }) => path === "/outside")?.cookie, "");
      await until(() => window.page.run("guest.canGoBack() && !guest.canGoForward()"));
      assert.match(
        String(await guest.run("navigator.mediaDevices.getUserMedia({ video: true }).catch((e) => e.name)")),
        /NotAllowedError|NotFoundError/,
      );
      const film = "navigator.mediaDevices.getDisplayMedia({ video: true })";
      assert.match(String(await guest.run(`(async () => ${film})().catch((e) => e.name)`)), /Error$/);
      assert.equal(await guest.run("navigator.permissions.query({ name: 'camera' }).then((p) => p.state)"), "denied");
      assert.equal(await guest.run("typeof showSaveFilePicker"), "undefined"); // it would save nothing
      assert.equal(await guest.run("typeof probe + /Headless/.test(navigator.userAgent)"), "undefinedfalse");
      await guest.run("location = 'file:///etc/passwd'; 1").catch(() => {});
      await window.page.run("guest.src = 'file:///etc/passwd'; 1");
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
      await guest.run("onmousedown = ({ clientX, clientY }) => (document.title = [clientX, clientY]); 1");
      await guest.command("Input.dispatchMouseEvent", { type: "mousePressed", x: 40, y: 180, button: "left" });
      assert.equal(await guest.run("document.title"), "40,180");
      const clip = { x: 0, y: 0, width: 120, height: 60, scale: 1 };
      const picture = await guest.command("Page.captureScreenshot", { format: "png", clip });
      const { data } = picture as { data: string };
      assert.equal(Buffer.from(data, "base64").readUInt32BE(16), 120); // a PNG picture's width
      await window.page.run(`guest.src = "http://127.0.0.1:1/"; 1`);
      await until(() => window.page.run("events.some((e) => e.startsWith('did-fail-load'))"));

      assert.deepEqual(attached, [guest]);
      assert.ok(!site.requests.some(({ path }) => path === "/unwanted"));
      const destroyed = next(guest, "destroyed");
      await window.page.run("guest.remove()");
      await destroyed;
    });
  },
};
