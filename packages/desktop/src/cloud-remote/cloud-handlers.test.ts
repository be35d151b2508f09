import { Dirent, mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { fakeShell, freshFolder, senderOf } from "../../test/fake-shell";
import { hostEvents } from "../ipc/host-events";
import { createTrustedSenders } from "../ipc/trusted-senders";
import { createWindowBindings } from "../ipc/window-binding";
import { discoverChildGitRepositories } from "./child-repositories";
import { createCloudHandlers } from "./cloud-handlers";
import { createCloudRemoteService } from "./cloud-remote";

function makeTree(root: string, ...files: string[]) {
  for (const file of files) {
    mkdirSync(path.join(root, path.dirname(file)), { recursive: true });
    writeFileSync(path.join(root, file), "");
  }
}

it("finds the repositories of two levels", async () => {
  using folder = freshFolder();
  makeTree(
    folder.path,
    "zeta/.git/HEAD",
    "app/.git/HEAD",
    "libs/core/.git",
    "libs/.dot/.git",
    "libs/deep/er/.git",
    ".tool.worktrees/feature/.git",
    ".hidden/x/.git",
    "node_modules/.git/HEAD",
    ".cache/x/.git",
  );
  const found = await discoverChildGitRepositories(folder.path);
  expect(found.map(({ relativePath }) => relativePath)).toEqual([
    "app",
    "libs/core",
    "zeta",
    ".tool.worktrees/feature",
  ]);
  expect(found[1]?.directory).toBe(path.join(folder.path, "libs/core"));
  makeTree(folder.path, "many/a/.git", "many/b/.git", "many/c/.git");
  expect(await discoverChildGitRepositories(path.join(folder.path, "many"), 2)).toHaveLength(2);
  expect(await discoverChildGitRepositories(path.join(folder.path, "none"))).toEqual([]);
  // As Windows lists what OneDrive has synchronised.
  onTestFinished(() => void vi.restoreAllMocks());
  vi.spyOn(Dirent.prototype, "isDirectory").mockReturnValue(false);
  vi.spyOn(Dirent.prototype, "isSymbolicLink").mockReturnValue(true);
  expect(await discoverChildGitRepositories(folder.path)).toHaveLength(7);
});

it("answers a window about its own workspace only", async () => {
  using folder = freshFolder();
  makeTree(folder.path, "app/.git/HEAD");
  const shell = fakeShell();
  const events = hostEvents();
  const trust = createTrustedSenders({ windows: shell.windows, assetDirectory: () => "/assets" });
  const bindings = createWindowBindings({ defaultWorkspace: folder.path, events });
  const service = createCloudRemoteService({
    state: () => ({ owned: false, ready: false, url: null, password: undefined }),
    credentialFile: () => "",
    maasFile: () => "",
    openExternal: async () => {},
  });
  const { mainFrame } = createCloudHandlers({ service, trust, bindings, events });
  const window = shell.windows.create({ width: 1, height: 1, title: "" });
  await window.page.load("file:///assets/index.html");
  bindings.bind(window.page.id, { directory: folder.path, bootstrap: false });
  const [opened] = shell.opened;
  if (!opened) throw new Error("no window");
  const request = { sender: senderOf(opened), window };

  expect(await mainFrame.listChildGitRepos(request, { directory: folder.path })).toMatchObject({ ok: true });
  expect(await mainFrame.listChildGitRepos(request, { directory: "/" })).toEqual({ ok: false, repositories: [] });
  const input = { directory: folder.path, action: "me", taskID: "" };
  expect(await mainFrame.cloudTaskOperation(request, input)).toMatchObject({ ok: false, code: "unavailable" });
  expect(await mainFrame.cloudTaskOperation(request, { ...input, directory: "/" })).toMatchObject({ code: "changed" });
  expect(mainFrame.cloudTaskStream(request, { ...input, taskID: "t" }, "a.b")).toEqual({
    ok: false,
    code: "invalid",
    message: "无法订阅云端实时记录",
  });
});
