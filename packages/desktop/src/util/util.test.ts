import { spawnSync } from "node:child_process";
import { mkdirSync, readdirSync, statSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import path from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { describe, expect, it, onTestFinished } from "vitest";
import { freshFolder } from "../../test/fake-shell";
import { areDiagnosticsEnabled, diagnosticsAddress, readHostSettings } from "./environment";
import { readSmallFile, writeFileAtomic } from "./files";
import { engineFetch, isAllowedExternalURL, loopbackOrigin, readLimited } from "./http";
import { dataPage } from "./pages";
import { firstConfiguredPath, firstExistingPath, isPathInside, localPath, parseDirectory, realPathOf } from "./paths";
import { runTool } from "./process";
import { makeTemporaryFolder, tendTemporaryFolders } from "./temporary-folders";

describe("paths", () => {
  it("takes absolute directories only, and folds them", () => {
    expect(parseDirectory("/a//b/../c")).toBe("/a/c");
    for (const value of ["a", "  ", "/a\0b", null, {}]) {
      expect(() => parseDirectory(value)).toThrow("directory must be a non-empty absolute path");
    }
  });

  it.each([
    ["/a", "/a", true],
    ["/a", "/a/..b", true],
    ["/a", "/ab", false],
    ["/a", "/a/../b", false],
    ["/a/b", "/a", false],
  ])("%s holds %s: %s", (parent, candidate, inside) => {
    expect(isPathInside(parent, candidate)).toBe(inside);
  });

  it("reads file addresses, and finds what is there", async () => {
    expect(["file:///a%20b?q#h", "https://a.test/b", "file://host/share", "x", null].map(localPath)).toEqual([
      "/a b",
      null,
      null,
      null,
      null,
    ]);
    expect(firstConfiguredPath(undefined, "  ", "x", "/y")).toBe(path.resolve("x"));
    expect(await firstExistingPath([null, "/nowhere", "/"])).toBe("/");
    expect(await realPathOf("/nowhere")).toEqual({ ok: false, reason: "missing" });
  });
});

describe("files", () => {
  it("writes whole files that only their owner can read, or none", async () => {
    using folder = freshFolder();
    const file = path.join(folder.path, "new", "file.json");
    await writeFileAtomic(file, "one");
    await writeFileAtomic(file, "two");
    expect((await readSmallFile(file, 3)).toString()).toBe("two");
    expect(statSync(file).mode & 0o777).toBe(0o600);
    const occupied = path.join(folder.path, "new", "folder");
    mkdirSync(path.join(occupied, "x"), { recursive: true });
    await expect(writeFileAtomic(occupied, "three")).rejects.toThrow();
    expect(readdirSync(path.join(folder.path, "new")).sort()).toEqual(["file.json", "folder"]);
  });

  it("removes the temporary folders of ended owners only, and renews its own", async () => {
    using root = freshFolder();
    const make = (owner: number) => {
      const folder = makeTemporaryFolder("orvane-renderer-", root.path);
      if (owner !== process.pid) writeFileSync(path.join(folder, "owner"), String(owner));
      return folder;
    };
    const ended = spawnSync(process.execPath, ["--version"]).pid;
    const [own, , living] = [make(process.pid), make(ended), make(process.ppid)];
    const other = path.join(root.path, "orvane-renderer-of-somebody");
    mkdirSync(other);
    const page = path.join(own, "page.js");
    writeFileSync(page, "");
    utimesSync(page, 0, 0);
    await tendTemporaryFolders(root.path);
    expect(readdirSync(root.path).sort()).toEqual([own, living, other].map((each) => path.basename(each)).sort());
    expect(Date.now() - statSync(page).mtimeMs).toBeLessThan(60_000);
  });

  it("reads neither links, nor folders, nor more than allowed", async () => {
    using folder = freshFolder();
    const file = path.join(folder.path, "file");
    writeFileSync(file, "1234");
    symlinkSync(file, path.join(folder.path, "link"));
    await expect(readSmallFile(file, 3)).rejects.toThrow("file too large");
    await expect(readSmallFile(path.join(folder.path, "link"), 9)).rejects.toThrow();
    await expect(readSmallFile(folder.path, 9)).rejects.toThrow();
  });
});

describe("requests", () => {
  it.each([
    ["http://127.0.0.1:8080/x", "http://127.0.0.1:8080"],
    ["http://[::1]:1", "http://[::1]:1"],
    ["http://localhost", null],
    ["https://127.0.0.1:8080", null],
    ["http://user@127.0.0.1:8080", null],
    ["http://127.0.0.1.evil.test:80", null],
    ["http://0.0.0.0:8080", null],
  ])("%s is on this machine: %s", (url, origin) => {
    expect(loopbackOrigin(url)).toBe(origin);
  });

  it("reach the engine with its password and directory, and follow no redirect", async () => {
    const server = createServer((request, response) => {
      if (request.url === "/away") response.writeHead(302, { location: "http://example.org/" }).end();
      else response.end(JSON.stringify([request.headers.authorization, request.headers["x-orvane-directory"]]));
    });
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const address = server.address();
    const port = typeof address === "object" ? address?.port : 0;
    const engine = { url: `http://127.0.0.1:${port}`, password: "p" };
    try {
      const reply = await engineFetch(engine, "/x", { directory: "/ü", timeoutMs: 30_000 });
      const body = JSON.parse((await readLimited(reply, 100)).toString());
      expect(body).toEqual([`Basic ${btoa("orvane:p")}`, "%2F%C3%BC"]);
      await expect(engineFetch(engine, "/away", { timeoutMs: 30_000 })).rejects.toThrow();
      await expect(readLimited(await engineFetch(engine, "/x", { timeoutMs: 30_000 }), 5)).rejects.toThrow("too large");
      await expect(engineFetch({ url: "http://example.org:80" }, "/", { timeoutMs: 1 })).rejects.toThrow("loopback");
    } finally {
      server.close();
    }
  });

  it("end at their time limit, also when memory is collected while they wait", async () => {
    setFlagsFromString("--expose-gc");
    const collecting = setInterval(runInNewContext("gc"), 20);
    onTestFinished(() => clearInterval(collecting));
    const silent: typeof fetch = (_url, init) =>
      new Promise((_resolve, reject) => init?.signal?.addEventListener("abort", () => reject(init.signal?.reason)));
    const request = { signal: new AbortController().signal, timeoutMs: 300, fetch: silent };
    await expect(engineFetch({ url: "http://127.0.0.1:9" }, "/", request)).rejects.toMatchObject({
      name: "TimeoutError",
    });
  });

  it("open web addresses outside, and nothing else", () => {
    const urls = ["HTTPS://a.test", "http://a", "mailto:a@b", "file:///x", "javascript:0", "a.test", "", 1];
    expect(urls.map(isAllowedExternalURL)).toEqual([true, true, false, false, false, false, false, false]);
  });
});

it("runs tools without a shell, and ends what takes too long", async () => {
  const node = (code: string, options = {}) =>
    runTool(process.execPath, ["-e", code], { timeoutMs: 30_000, ...options });
  expect(await node('console.log("a b; $HOME"); process.exitCode = 3')).toEqual({ status: 3, stdout: "a b; $HOME\n" });
  expect(await runTool("/nowhere", [])).toEqual({ status: null, stdout: "" });
  const deaf = 'process.on("SIGTERM", () => {}); setInterval(() => {}, 1000)';
  expect(await node(deaf, { timeoutMs: 300, killGraceMs: 50 })).toEqual({ status: null, stdout: "" });
});

it("puts text into pages as text", () => {
  expect(dataPage("<p>#ü</p>")).toBe("data:text/html;charset=utf-8,%3Cp%3E%23%C3%BC%3C%2Fp%3E");
});

it("reads settings", () => {
  expect(
    readHostSettings({ OSTREL_ENGINE_BINARY: " ", ORVANE_BINARY: "/b", OSTREL_ALLOW_INSTALLED_ENGINE: "yes" }),
  ).toMatchObject({ engineBinary: "/b", engineWorktree: null, allowInstalledEngine: false, testDataRoot: null });
  expect(
    ["OFF", "0", "false", "true", undefined].map((ORVANE_TRACING_ENABLED) =>
      areDiagnosticsEnabled({ ORVANE_TRACING_ENABLED }),
    ),
  ).toEqual([false, false, false, true, true]);
  const packaged = "https://b.test/";
  expect(diagnosticsAddress(packaged, {})).toBe(packaged);
  expect(diagnosticsAddress(packaged, { ORVANE_ENTERPRISE_URL: "https://a.test" })).toBe("https://a.test");
  expect(diagnosticsAddress(packaged, { ORVANE_DIAGNOSTICS_URL: "", ORVANE_ENTERPRISE_URL: "https://a.test" })).toBe(
    "",
  );
});
