import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { describe, expect, it } from "vitest";
import { freshFolder } from "../../test/fake-shell";
import { resolveVisualCompanionScripts } from "./companion-scripts";
import {
  installedCandidates,
  isNativeExecutablePrefix,
  type LaunchOptions,
  resolveEngineLaunch,
} from "./engine-launch";

const ELF = Buffer.from([0x7f, 0x45, 0x4c, 0x46, 0, 0]);

function put(file: string, content: string | Buffer, mode = 0o755): string {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, content);
  chmodSync(file, mode);
  return file;
}

describe("which engine runs", () => {
  const all = (folder: string): LaunchOptions => ({
    bundledEngine: put(path.join(folder, "bundled", "orvane"), ELF),
    explicitBinary: put(path.join(folder, "explicit", "orvane"), ELF),
    sourceDir: folder,
    sourceExplicit: true,
    env: { PATH: path.dirname(put(path.join(folder, "bin", "orvane"), ELF)) },
  });
  it.each<[string, (options: LaunchOptions) => LaunchOptions, string | undefined]>([
    ["packaged: its own, whatever else there is", (all) => ({ ...all, packaged: true }), "bundled"],
    ["packaged without its own: none", (all) => ({ ...all, packaged: true, bundledEngine: "/nowhere" }), undefined],
    ["a worktree first", (all) => all, "source"],
    ["a missing worktree is passed over", (all) => ({ ...all, sourceDir: "/nowhere" }), "explicit"],
    [
      "the staged engine before an installed one",
      (all) => ({ ...all, sourceDir: null, explicitBinary: null }),
      "bundled",
    ],
    [
      "an installed one last",
      (all) => ({ ...all, sourceDir: null, explicitBinary: null, bundledEngine: null }),
      "installed",
    ],
    [
      "and only if allowed",
      (all) => ({ ...all, sourceDir: null, explicitBinary: null, bundledEngine: null, allowInstalledFallback: false }),
      undefined,
    ],
  ])("%s", (_name, change, kind) => {
    using folder = freshFolder();
    expect(resolveEngineLaunch(change(all(folder.path)))?.kind).toBe(kind);
  });

  it("has Node.js run a script where the system doesn't", () => {
    using folder = freshFolder();
    const explicitBinary = put(path.join(folder.path, "engine.mjs"), "#!/usr/bin/env node\n");
    const launched = (platform: NodeJS.Platform) => {
      const { cmd, args = [] } = resolveEngineLaunch({ explicitBinary, platform }) ?? {};
      return [cmd, ...args].slice(0, 3);
    };
    expect(launched("linux")).toEqual([explicitBinary, "serve", "--port"]);
    expect(launched("win32")).toEqual(["node", explicitBinary, "serve"]);
  });

  it("starts the program behind npm's batch file", () => {
    using folder = freshFolder();
    const explicitBinary = put(path.join(folder.path, "orvane.cmd"), "@ECHO off\r\n");
    const native = put(path.join(folder.path, "node_modules", "orvane-windows-x64", "bin", "orvane.exe"), "MZ  ");
    const options = { explicitBinary, platform: "win32", arch: "x64" } as const;
    expect(resolveEngineLaunch(options)).toMatchObject({ kind: "explicit", cmd: native, cwd: folder.path });
  });

  it("finds the native program behind a launcher script", () => {
    using folder = freshFolder();
    const modules = path.join(folder.path, "lib", "node_modules");
    const launcher = put(path.join(modules, "orvane", "bin", "orvane"), "#!/usr/bin/env node\n");
    const native = put(path.join(modules, "orvane", "node_modules", "orvane-linux-x64", "bin", "orvane"), ELF);
    const bin = path.join(folder.path, "bin");
    mkdirSync(bin);
    symlinkSync(launcher, path.join(bin, "orvane"));
    const lonely = path.dirname(put(path.join(folder.path, "lonely", "orvane"), "#!/bin/sh\n"));
    const options = { env: { PATH: `${lonely}:${bin}` }, platform: "linux", arch: "x64" } as const;
    expect(resolveEngineLaunch(options)).toEqual({
      kind: "installed",
      cmd: native,
      args: ["serve", "--port", "0", "--hostname", "127.0.0.1"],
      cwd: bin,
    });
  });

  it("looks where each system installs programs", () => {
    expect(installedCandidates({ PATH: "C:\\a;;C:\\b" }, "win32").slice(0, 5)).toEqual([
      "C:\\a\\orvane.exe",
      "C:\\a\\orvane.cmd",
      "C:\\a\\orvane.bat",
      "C:\\a\\orvane",
      "C:\\b\\orvane.exe",
    ]);
    expect(installedCandidates({ PATH: "/usr/local/bin" }, "darwin")).toEqual([
      "/usr/local/bin/orvane",
      "/opt/homebrew/bin/orvane",
    ]);
  });

  it("knows native programs by their first bytes", () => {
    const bytes = (text: string) => isNativeExecutablePrefix(Buffer.from(text, "hex"));
    expect([bytes("4d5a"), bytes("7f454c46"), bytes("cafebabe"), bytes("cffaedfe")]).toEqual([true, true, true, true]);
    expect([bytes("7f45"), bytes("23212f62"), bytes("")]).toEqual([false, false, false]);
  });
});

it("lists companion scripts inside the engine's folder only", () => {
  using folder = freshFolder();
  const relative = "skill/builtin/superpowers/brainstorming/scripts/start-server.sh";
  const inside = put(path.join(folder.path, "good", relative), "");
  mkdirSync(path.join(folder.path, "bad"));
  symlinkSync(path.join(folder.path, "good", "skill"), path.join(folder.path, "bad", "skill"));
  const launch = (name: string) => ({
    kind: "bundled" as const,
    cmd: path.join(folder.path, name, "orvane"),
    args: [],
    cwd: folder.path,
  });
  expect(resolveVisualCompanionScripts(launch("good"))).toEqual([inside]);
  expect(resolveVisualCompanionScripts(launch("bad"))).toEqual([]);
});
