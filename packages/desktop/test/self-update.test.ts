import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { type ClientRequest, createServer, type IncomingMessage, request, type Server } from "node:http";
import { createRequire } from "node:module";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { completeUpdater } from "../../shell/src/electron/updater";
import { createUpdaterController } from "../src/update/updater";
import { createBetaUpdateCoordinator } from "../src/update/updater-beta";
import { freshFolder } from "./fake-shell";

/** The real updater with a feed on this machine; only the desktop shell's network is replaced by Node's. */

const load = createRequire(new URL("../../shell/src/electron/updater.ts", import.meta.url));
const { NsisUpdater, CancellationToken }: typeof import("electron-updater") = load("electron-updater");
const { HttpExecutor }: typeof import("builder-util-runtime") = load("builder-util-runtime");

class NodeExecutor extends HttpExecutor<ClientRequest> {
  createRequest(options: Parameters<typeof request>[1], callback: (response: IncomingMessage) => void) {
    return request(options, callback);
  }
  download(url: URL, destination: string, options: Parameters<typeof this.downloadToBuffer>[1]): Promise<string> {
    return options.cancellationToken.createPromise((resolve, reject, onCancel) => {
      const callback = (error: Error | null) => (error ? reject(error) : resolve(destination));
      const target = { hostname: url.hostname, port: url.port, path: url.pathname, headers: {} };
      this.doDownload(target, { destination, options, onCancel, callback, responseHandler: null }, 0);
    });
  }
}

const INSTALLER = Buffer.alloc(300_000, "x");
let server: Server;
let served = INSTALLER;

beforeEach(async () => {
  const sha512 = createHash("sha512").update(INSTALLER).digest("base64");
  const feed = `version: 1.1.0\nfiles:\n  - url: Ostrel.exe\n    sha512: ${sha512}\n    size: ${INSTALLER.length}\npath: Ostrel.exe\nsha512: ${sha512}\n`;
  server = createServer(({ url }, response) => response.end(url?.includes(".yml") ? feed : served));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
});

afterEach(() => void server.close());

function coordinator(folder: string) {
  const { port } = server.address() as AddressInfo;
  const native = new NsisUpdater(null, {
    version: "1.0.0",
    name: "Ostrel",
    isPackaged: true,
    appUpdateConfigPath: path.join(folder, "none.yml"),
    userDataPath: folder,
    baseCachePath: folder,
    whenReady: async () => {},
    relaunch() {},
    quit() {},
    onQuit() {},
  });
  const updater = Object.assign(
    completeUpdater(native, {
      config: path.join(folder, "none.yml"),
      dataFolder: () => path.join(folder, "data"),
      createToken: () => new CancellationToken(),
    }),
    { httpExecutor: new NodeExecutor(), filterRequests() {} },
  );
  const files: string[] = [];
  updater.on("update-downloaded", ({ downloadedFile }: { downloadedFile: string }) => files.push(downloadedFile));
  const owner = createBetaUpdateCoordinator({
    updater,
    createController: (adapter, onState, installDownloadedUpdate) =>
      createUpdaterController({
        updater: adapter,
        packaged: true,
        platform: "win32",
        env: {},
        acceptPrerelease: true,
        installDownloadedUpdate,
        onInstallFailure() {},
        createCancellationToken: updater.createToken,
        onState,
        logger() {},
      }),
    context: async () => ({ status: "unavailable" }),
    input: { platform: "win32", arch: "x64", currentVersion: "1.0.0" },
    configureStable: (target) => target.setFeedURL({ provider: "generic", url: `http://127.0.0.1:${port}/` }),
    initialEnabled: false,
    initialAccount: undefined,
    saveEnabled: async () => {},
    onState() {},
    onBetaState() {},
  });
  return { owner, files, native };
}

it("loads an update whole", async () => {
  using folder = freshFolder();
  const { owner, files } = coordinator(folder.path);
  await owner.checkForUpdates();
  expect(owner.getState()).toEqual({ status: "available", version: "1.1.0" });
  await owner.downloadUpdate();
  expect(owner.getState()).toEqual({ status: "downloaded", version: "1.1.0" });
  expect(files.map((file) => readFileSync(file).equals(INSTALLER))).toEqual([true]);
});

it("never takes a file whose hash is not the feed's", async () => {
  using folder = freshFolder();
  served = Buffer.alloc(INSTALLER.length, "y");
  const { owner, files } = coordinator(folder.path);
  await owner.checkForUpdates();
  await expect(owner.downloadUpdate()).rejects.toMatchObject({ code: "UPDATER_DOWNLOAD_FAILED" });
  expect(owner.getState()).toEqual({ status: "error", message: "Update download failed" });
  await expect(owner.installUpdate()).rejects.toMatchObject({ code: "UPDATER_NOT_DOWNLOADED" });
  expect(files).toEqual([]);
});

it("leaves a proxy's question for a password unanswered, but not open", () => {
  using folder = freshFolder();
  const answer = vi.fn();
  coordinator(folder.path).native.emit(
    "login",
    { isProxy: true, scheme: "basic", host: "", port: 1, realm: "" },
    answer,
  );
  expect(answer.mock.calls).toEqual([[]]);
});
