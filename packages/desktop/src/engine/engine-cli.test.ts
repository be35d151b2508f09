import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { describe, expect, it } from "vitest";
import { freshFolder } from "../../test/fake-shell";
import { createEngineCliEnvironment } from "./engine-cli";
import type { EngineLaunch } from "./engine-launch";

const launch = (change: Partial<EngineLaunch>): EngineLaunch => ({
  kind: "explicit",
  cmd: process.execPath,
  args: ["serve"],
  cwd: "/",
  ...change,
});

describe("the engine's own command", () => {
  it("stands first on the search path, for its owner only, and goes with the engine", () => {
    using folder = freshFolder();
    const cli = createEngineCliEnvironment(launch({}), { PATH: "/usr/bin" }, { tmpRoot: folder.path });
    expect(cli.env.PATH).toBe(`${cli.directory}:/usr/bin`);
    expect(statSync(cli.directory).mode & 0o777).toBe(0o700);
    expect(createEngineCliEnvironment(launch({}), {}, { tmpRoot: folder.path }).env.PATH).not.toContain(":");
    cli.dispose();
    cli.dispose();
    expect(readdirSync(folder.path)).toHaveLength(1);
  });

  it.each<[string, Partial<EngineLaunch>, string]>([
    ["a relative working folder", { cwd: "here" }, "The Ostrel Engine working directory must be absolute"],
    ["a missing program", { cmd: "/nowhere" }, "The selected Ostrel Engine CLI executable is unavailable"],
    ["a line break", { cmd: "/a\nb" }, "Invalid executable for the Ostrel Engine CLI"],
    [
      "a source checkout without its configuration",
      { kind: "source", args: ["run", "--conditions=browser", "./src/index.ts", "serve"] },
      "The Ostrel Engine CLI source configuration is unavailable",
    ],
  ])("refuses %s and leaves nothing behind", (_name, change, message) => {
    using folder = freshFolder();
    expect(() => createEngineCliEnvironment(launch(change), {}, { tmpRoot: folder.path })).toThrow(message);
    expect(readdirSync(folder.path)).toEqual([]);
  });

  it("writes a batch file on Windows", () => {
    using folder = freshFolder();
    const file = path.join(folder.path, "100%.exe");
    writeFileSync(file, "");
    const options = { platform: "win32", tmpRoot: folder.path } as const;
    const cli = createEngineCliEnvironment(launch({ cmd: file }), { Path: "C:\\b", PATH: "C:\\a" }, options);
    expect(readFileSync(path.join(cli.directory, "orvane.cmd"), "utf8")).toBe(
      `@echo off\r\nsetlocal DisableDelayedExpansion\r\n"${file.replace("%", "%%")}" %*\r\nexit /b %errorlevel%\r\n`,
    );
    expect(cli.env).toEqual({ PATH: `${cli.directory};C:\\a` });
    cli.dispose();

    const script = createEngineCliEnvironment(launch({ cmd: file, args: ["张三.mjs", "serve"] }), {}, options);
    expect(readFileSync(path.join(script.directory, "orvane.cmd"), "utf8")).toContain(
      `\r\nchcp 65001 >nul\r\n"${file.replace("%", "%%")}" "张三.mjs" %*`,
    );
    script.dispose();

    const quoted = path.join(folder.path, 'a"b.exe');
    writeFileSync(quoted, "");
    expect(() => createEngineCliEnvironment(launch({ cmd: quoted }), {}, options)).toThrow("Unsupported quote");
    expect(readdirSync(folder.path).filter((name) => name.startsWith("orvane"))).toEqual([]);
  });
});
