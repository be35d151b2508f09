import { writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { describe, expect, it } from "vitest";
import { freshFolder } from "../../test/fake-shell";
import { fakeUpdater } from "../../test/fake-updater";
import { requestOstrelUpdateContext, validateBetaContext } from "./update-context";
import { configureFullAppUpdater, readStableUpdateFeed } from "./update-feed";

const INPUT = { platform: "darwin", arch: "arm64", currentVersion: "1.0.0", allowBeta: true };
const FILE = { path: "Ostrel.zip", sha256: "c".repeat(64), size: 10 };
const CANDIDATE = {
  version: "1.1.0-beta.1",
  platform: "darwin",
  arch: "arm64",
  channel: "beta",
  releaseId: "r",
  feedUrl: "https://feed.test/beta/beta-mac.yml",
  files: [FILE],
};
const REPLY = {
  status: "ready",
  schemaVersion: 1,
  revision: 1,
  eligible: true,
  account: "a".repeat(64),
  candidate: CANDIDATE,
  ticket: "t",
  expiresAt: 10_000,
};

describe("the engine's word on updates", () => {
  it("is taken when whole", () => {
    expect(validateBetaContext(REPLY, INPUT, 0)).toMatchObject({ ticket: "t", candidate: CANDIDATE });
    expect(validateBetaContext({ ...REPLY, candidate: null }, INPUT, 0).candidate).toBeUndefined();
  });

  it.each([
    ["a ticket at its end", { expiresAt: 5_000 }],
    ["no account", { account: "A".repeat(64) }],
    ["no right", { eligible: false }],
    ["another feed file", { candidate: { ...CANDIDATE, feedUrl: "https://feed.test/beta/latest-mac.yml" } }],
    ["a feed with a password", { candidate: { ...CANDIDATE, feedUrl: "https://a:b@feed.test/beta/beta-mac.yml" } }],
    ["a path upwards", { candidate: { ...CANDIDATE, files: [{ ...FILE, path: ".." }] } }],
    ["17 files", { candidate: { ...CANDIDATE, files: Array(17).fill(FILE) } }],
    ["another machine", { candidate: { ...CANDIDATE, arch: "x64" } }],
  ])("is refused with %s", (_name, change) => {
    expect(() => validateBetaContext({ ...REPLY, ...change }, INPUT, 0)).toThrow("Update authorization");
  });

  it("is asked for with the token of this run, and read with a limit", async () => {
    const replies: { status: number; body: string }[] = [
      { status: 200, body: '{"status":"ready"}' },
      { status: 404, body: "no" },
      { status: 200, body: JSON.stringify("x".repeat(131_072)) },
    ];
    let token: unknown;
    const server = createServer((request, response) => {
      const reply = replies.shift();
      token = request.headers["x-orvane-ostrel-update"];
      response.writeHead(reply?.status ?? 500).end(reply?.body);
    });
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const { port } = server.address() as AddressInfo;
    const ask = () =>
      requestOstrelUpdateContext(
        { url: `http://127.0.0.1:${port}`, password: "p", token: "run" },
        INPUT,
        new AbortController().signal,
      );
    expect([await ask(), token]).toEqual([{ status: "ready" }, "run"]);
    expect(await ask()).toEqual({ status: "unavailable", reason: "unsupported" });
    await expect(ask()).rejects.toThrow("too large");
    server.close();
  });
});

describe("the feed", () => {
  it.each([
    ["provider: generic\nurl: https://feed.test/beta\nchannel: beta\n", {}, "https://feed.test/latest", "latest"],
    ["provider: generic\nurl: 'https://feed.test/x'\npublisherName:\n  - A\n", {}, "https://feed.test/x", "latest"],
    [
      "",
      { OSTREL_FULL_OTA_BASE_URL: "http://127.0.0.1:8/a", OSTREL_FULL_OTA_ALLOW_INSECURE_HTTP: "1" },
      "http://127.0.0.1:8/a",
      "latest",
    ],
  ])("%j with %o", async (text, env, url, channel) => {
    using folder = freshFolder();
    const file = path.join(folder.path, "app-update.yml");
    writeFileSync(file, text);
    expect(await readStableUpdateFeed(file, env)).toEqual({ provider: "generic", url, channel });
  });

  it.each(["provider: github\nurl: https://feed.test", "provider: generic\nurl: http://feed.test", "#".repeat(65_537)])(
    "feed file %$ ends the start",
    async (text) => {
      using folder = freshFolder();
      const file = path.join(folder.path, "app-update.yml");
      writeFileSync(file, text);
      await expect(readStableUpdateFeed(file, {})).rejects.toThrow();
    },
  );

  it.each([
    [{ OSTREL_FULL_OTA_BASE_URL: "http://feed.test" }, "must use HTTPS"],
    [{ OSTREL_FULL_OTA_BASE_URL: "https://feed.test/?token=1" }, "invalid OSTREL_FULL_OTA_BASE_URL"],
    [{ OSTREL_FULL_OTA_CHANNEL: "pack.x" }, "invalid OSTREL_FULL_OTA_CHANNEL: pack.x"],
  ])("%o is refused: %s", (env, message) => {
    expect(() => configureFullAppUpdater(fakeUpdater(), env)).toThrow(message);
  });
});
