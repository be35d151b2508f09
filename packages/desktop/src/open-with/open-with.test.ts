import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { fakeMenus, labelsOf } from "../../test/fake-menus";
import { fakeShell, freshFolder } from "../../test/fake-shell";
import { pageRig } from "../../test/page-rig";
import { wpsExecutableForFile } from "./file-applications";
import { copyFileReference, createOpenMenus } from "./open-menus";
import type { MachineProbes } from "./probes";

/** A machine with these files; `answers` holds what its tools print. */
function machine(platform: string, files: readonly string[], answers: Record<string, string> = {}): MachineProbes {
  return {
    platform,
    home: "/Users/me",
    env: { LOCALAPPDATA: "C:\\Local", ProgramFiles: "C:\\Programs", WINDIR: "C:\\Windows" },
    exists: async (file) => files.includes(file),
    list: async (folder) =>
      files.flatMap((file) => (file.startsWith(folder) ? [file.slice(folder.length + 1).split(/[\\/]/)[0] ?? ""] : [])),
    run: async (command, args) => {
      const key = Object.keys(answers).find((known) => command.endsWith(known) || args.includes(known));
      return key === undefined ? { status: 1, stdout: "" } : { status: 0, stdout: `${answers[key]}\n` };
    },
  };
}

function menusOn(probes: MachineProbes) {
  const launched: unknown[] = [];
  const icons = { applicationIcon: async () => "", fileIcon: async () => "" };
  const launch = (command: string, args: readonly string[]) => void launched.push([command, ...args]);
  return { launched, menus: createOpenMenus({ shell: fakeShell(), probes, icons, launch }) };
}

const word = "/Applications/Word.app";
const pages = "/Applications/Pages.app";

it.each<[string, MachineProbes, unknown[], unknown[]]>([
  ["Linux", machine("linux", []), ["默认应用", "—", "在文件管理器中显示"], ["默认应用", "—", "打开所在文件夹"]],
  [
    "Windows",
    machine("win32", ["C:\\Local\\Microsoft\\WindowsApps\\wt.exe", "C:\\Programs\\Microsoft VS Code\\Code.exe"]),
    ["文件资源管理器", "Terminal", "Visual Studio Code", "—", "在文件资源管理器中显示"],
    ["选择其他应用…", "—", "打开所在文件夹"],
  ],
  [
    "a Mac",
    machine(
      "darwin",
      ["/Applications/GoLand.app", "/Applications/PyCharm 2024.app", "/Applications/PyCharm 2025.app", word, pages],
      {
        osascript: JSON.stringify({
          defaultPath: "/gone.app",
          applicationPaths: [word, "/gone.app", word, "relative.app", pages],
        }),
        CFBundleDisplayName: "Named",
      },
    ),
    ["Finder", "GoLand", "PyCharm", "—", "在 Finder 中显示"],
    ["Named（默认）", "Named", "—", "打开所在文件夹"],
  ],
  [
    "a Mac whose script says nothing",
    machine("darwin", [], { osascript: "no" }),
    ["Finder", "—", "在 Finder 中显示"],
    ["默认应用", "—", "打开所在文件夹"],
  ],
])("offers the applications of %s", async (_name, probes, folderItems, fileItems) => {
  const { menus } = menusOn(probes);
  expect(labelsOf(await menus.workspaceOpenMenu("/work"))).toEqual(folderItems);
  expect(labelsOf(await menus.fileOpenMenu("/work/a.doc"))).toEqual(fileItems);
});

it("starts programs with the path as an argument of its own", async () => {
  const mac = menusOn(machine("darwin", ["/Applications/PyCharm 2024.app", "/Applications/PyCharm 2025.app"]));
  const windows = menusOn(machine("win32", ["C:\\Local\\Microsoft\\WindowsApps\\wt.exe"]));
  (await mac.menus.workspaceOpenMenu("/a b;c"))[1]?.click?.();
  (await windows.menus.workspaceOpenMenu("C:\\a & b;calc"))[1]?.click?.();
  (await windows.menus.fileOpenMenu("C:\\a & b.txt"))[0]?.click?.();
  expect(mac.launched).toEqual([["/usr/bin/open", "-a", "/Applications/PyCharm 2025.app", "/a b;c"]]);
  expect(windows.launched).toEqual([
    ["C:\\Local\\Microsoft\\WindowsApps\\wt.exe", "-d", "C:\\a & b\\;calc"],
    ["rundll32.exe", "shell32.dll,OpenAs_RunDLL", "C:\\a & b.txt"],
  ]);
});

it("finds the newest WPS Office with the program for the file", async () => {
  const root = "C:\\Local\\Kingsoft\\WPS Office";
  const probes = machine("win32", [
    `${root}\\11.1\\office6\\et.exe`,
    `${root}\\12.1\\office6\\et.exe`,
    `${root}\\12.1\\office6\\wps.exe`,
  ]);
  expect(await wpsExecutableForFile(probes, "C:\\a.XLSX")).toEqual({
    command: `${root}\\12.1\\office6\\et.exe`,
    args: ["C:\\a.XLSX"],
  });
  expect(await wpsExecutableForFile(probes, "C:\\a.pptx")).toBeNull();
});

it("shows the menu of a workspace file for the session on screen, and of one request at a time", async () => {
  using folder = freshFolder();
  const menus = fakeMenus();
  const clipboard = { read: async () => "", write: () => Promise.reject(new Error("held by another program")) };
  const rig = await pageRig(folder.path, { session: "ses_1", menus, clipboard });
  mkdirSync(path.join(rig.workspace, "docs"));
  const notes = path.join(rig.workspace, "notes.txt");
  const archive = path.join(rig.workspace, "a.zip");
  for (const file of [notes, archive]) writeFileSync(file, "");

  const first = rig.bridge.showFileContextMenu({ path: notes, sessionID: "ses_1", allowAddToChat: true });
  while (menus.shown.length === 0) await new Promise((resolve) => setImmediate(resolve));
  expect(labelsOf(menus.shown[0]?.items ?? [])).toEqual([
    "打开文件",
    "打开所在文件夹",
    ["打开方式", ["系统默认应用"]],
    "—",
    "复制路径",
    "添加到聊天",
    "复制文件内容",
    "在文件管理器中显示",
  ]);
  const second = rig.bridge.showFileContextMenu({ path: archive, sessionID: "ses_1" });
  expect(await first).toEqual({ shown: true });
  while (menus.shown.length === 1) await new Promise((resolve) => setImmediate(resolve));
  menus.shown[1]?.dismiss();
  expect(await second).toEqual({ shown: true });

  const third = rig.bridge.showFileContextMenu({ path: notes, sessionID: "ses_1", allowAddToChat: true });
  while (menus.shown.length === 2) await new Promise((resolve) => setImmediate(resolve));
  menus.shown[2]?.choose("添加到聊天");
  expect(await third).toEqual({ shown: true, action: "add-to-chat" });

  // Another program holds the clipboard here. After this answer the page copies the path itself.
  const fourth = rig.bridge.showFileContextMenu({ path: notes, sessionID: "ses_1", allowAddToChat: true });
  while (menus.shown.length === 3) await new Promise((resolve) => setImmediate(resolve));
  menus.shown[3]?.choose("复制路径");
  expect(await fourth).toEqual({ error: "open-failed" });
});

it("puts a file itself on a Mac's clipboard, beside its path", async () => {
  const written: unknown[] = [];
  const clipboard = { read: async () => "", write: async (...values: unknown[]) => void written.push(values) };
  await copyFileReference(clipboard, "/a/b & c.txt", "darwin");
  expect(written).toMatchObject([
    ["/a/b & c.txt", { title: "b & c.txt", types: { "public.file-url": "file:///a/b%20&%20c.txt" } }],
  ]);
  expect(JSON.stringify(written)).toContain("<array><string>/a/b &amp; c.txt</string></array>");
});
