import { mkdirSync, symlinkSync } from "node:fs";
import path from "node:path";
import { describe, expect, it } from "vitest";
import { freshFolder } from "../../test/fake-shell";
import {
  desktopEngineEnvironment,
  engineSpawnEnv,
  mergeExecutablePath,
  ostrelReleasePermissions,
} from "./engine-environment";

describe("permission policy", () => {
  const parsed = (policy?: string) => JSON.parse(ostrelReleasePermissions(policy));
  it("denies cloud agents after every inherited rule", () => {
    expect(parsed()).toEqual({ skill: { "cloud-ombrix": "deny" }, handoff_package: "deny" });
    expect(parsed('{"bash":"ask","skill":"allow"}')).toEqual({
      bash: "ask",
      skill: { "*": "allow", "cloud-ombrix": "deny" },
      handoff_package: "deny",
    });
    const rules = parsed('{"skill":{"cloud-ombrix":"allow","*":"allow"}}').skill;
    expect(Object.keys(rules)).toEqual(["*", "cloud-ombrix"]);
  });
  it("refuses what is no policy", () => {
    expect(() => ostrelReleasePermissions("[]")).toThrow("Invalid inherited Engine permission configuration");
  });
});

describe("environment of an owned engine", () => {
  it("replaces inherited marks of another owner", () => {
    const inherited = {
      ORVANE_OWNER_PID: "1",
      ORVANE_OWNER_LABEL: "other",
      ORVANE_OSTREL_UPDATE_TOKEN: "b".repeat(64),
    };
    const none = engineSpawnEnv(inherited, { ownerPid: 0, updateToken: "short", platform: "linux" });
    expect(Object.keys(none).filter((key) => /OWNER|TOKEN|MIMALLOC/.test(key))).toEqual([]);
    const own = engineSpawnEnv(inherited, { ownerPid: 7, ownerStart: 12.6, password: "p", platform: "linux" });
    expect(own).toMatchObject({
      ORVANE_OWNER_PID: "7",
      ORVANE_OWNER_START: "13",
      ORVANE_OWNER_LABEL: "ostrel-desktop",
      ORVANE_SERVER_PASSWORD: "p",
      ORVANE_CLIENT: "desktop",
      ORVANE_TRACING_ENABLED: "true",
    });
  });

  it("keeps the user's value on Windows, whatever its spelling", () => {
    const { ORVANE_PERMISSION, ...env } = engineSpawnEnv(
      { Mimalloc_Purge_Delay: "", bun_jsc_usejit: "1" },
      { platform: "win32" },
    );
    expect(env).toMatchObject({ MIMALLOC_PURGE_DELAY: "", BUN_JSC_useJIT: "1" });
    expect(env).not.toHaveProperty("Mimalloc_Purge_Delay");
    expect(env).not.toHaveProperty("ORVANE_RUNTIME_DEFAULTS");
  });

  it("names its own defaults", () => {
    const env = engineSpawnEnv({ ORVANE_RUNTIME_DEFAULTS: "A" }, { platform: "darwin" });
    expect(env).toMatchObject({ MIMALLOC_PURGE_DELAY: "0", ORVANE_RUNTIME_DEFAULTS: "A,MIMALLOC_PURGE_DELAY" });
  });
});

it("adds the usual tool folders to a packaged application on macOS, and a locale where there is none", () => {
  const base = { PATH: "/mine:/bin", LANG: "zh_CN.UTF-8", ORVANE_BYPASS_ENTERPRISE_LOGIN: "1" };
  const isDirectory = (folder: string) => ["/bin", "/opt/homebrew/bin", "/Users/a/.cargo/bin"].includes(folder);
  const options = { packaged: true, platform: "darwin", home: "/Users/a", isDirectory } as const;
  const PATH = "/mine:/bin:/opt/homebrew/bin:/Users/a/.cargo/bin";
  expect(desktopEngineEnvironment(base, options)).toEqual({ PATH, LANG: base.LANG });
  expect(desktopEngineEnvironment({ PATH: base.PATH }, options)).toEqual({ PATH, LC_CTYPE: "en_US.UTF-8" });
  expect(desktopEngineEnvironment(base, { ...options, packaged: false })).toEqual(base);
  expect(mergeExecutablePath("/a: /b :rel::/a", undefined, "/c\r")).toBe("/a:/b:/c");
});

it("passes over a tool folder that can't be looked at", () => {
  using home = freshFolder();
  symlinkSync(".local", path.join(home.path, ".local"));
  mkdirSync(path.join(home.path, ".cargo", "bin"), { recursive: true });
  const { PATH = "" } = desktopEngineEnvironment({}, { packaged: true, platform: "darwin", home: home.path });
  expect(PATH.split(":").filter((folder) => folder.startsWith(home.path))).toEqual([`${home.path}/.cargo/bin`]);
});
