import { spawn } from "node:child_process";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { readlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, it, onTestFinished, vi } from "vitest";
import { findBrowser } from "../src/chromium/find.mjs";
import { createTargetBook, openBrowser } from "../src/chromium/targets";

vi.mock("node:fs/promises", async (load) => {
  const real = await load<typeof import("node:fs/promises")>();
  return { ...real, readlink: vi.fn(real.readlink) };
});

it("waits until the last run's browser has gone, which gives up its lock before its storage", async () => {
  const profile = mkdtempSync(join(tmpdir(), "ostrel-test-"));
  const last = spawn("cat"); // runs until its input ends
  try {
    const lock = join(profile, "SingletonLock");
    symlinkSync(`host-${last.pid}`, lock);
    const program = join(profile, "browser.sh");
    writeFileSync(program, `#!/bin/sh\nkill -0 ${last.pid} && touch "${profile}/early"\nexit 1\n`, { mode: 0o700 });
    const opening = openBrowser(program, [], profile, createTargetBook({ application: true }));
    opening.catch(() => {}); // heard below
    const looks = vi.mocked(readlink).mock.settledResults;
    await expect.poll(() => looks.some(({ type }) => type === "fulfilled")).toBe(true);
    rmSync(lock);
    await expect.poll(() => looks.filter(({ type }) => type === "rejected").length).toBeGreaterThan(1);
    last.stdin.end();
    await expect(opening).rejects.toThrow();
    expect(existsSync(join(profile, "early"))).toBe(false);
  } finally {
    last.kill();
    rmSync(profile, { recursive: true, force: true });
  }
});

it.runIf(process.platform !== "win32")("lets a slow browser store what its pages have kept", async () => {
  const folder = mkdtempSync(join(tmpdir(), "ostrel-test-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  const page = join(folder, "page.html");
  // Not inline: a document's storage that is opened before the browser has noted the document keeps nothing.
  writeFileSync(page, "<script src='page.js'></script>");
  writeFileSync(join(folder, "page.js"), "localStorage.draft = 'begun words'; document.title = 'stored'");
  const args = ["--headless=new", "--no-sandbox", "--no-first-run", "--remote-debugging-pipe"];
  const book = createTargetBook({ application: true });
  const address = `--app=${pathToFileURL(page)}#w1`;
  const opening = openBrowser(findBrowser() ?? "", [...args, address], join(folder, "profile"), book);
  const { session } = await book.expect("w1", opening);
  session.tell("Runtime.runIfWaitingForDebugger");
  const title = () => session.send("Runtime.evaluate", { expression: "document.title" });
  await expect.poll(title).toMatchObject({ result: { value: "stored" } });

  const browser = await opening;
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const closing = browser.close();
  process.kill(browser.pid ?? 0, "SIGSTOP");
  vi.advanceTimersByTime(25_000);
  process.kill(browser.pid ?? 0, "SIGCONT");
  await closing;
  const storage = join(folder, "profile", "Default", "Local Storage", "leveldb");
  const files = readdirSync(storage).map((name) => readFileSync(join(storage, name), "latin1"));
  expect(files.some((text) => text.includes("begun words"))).toBe(true);
});
