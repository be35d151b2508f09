import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { freshFolder } from "../../test/fake-shell";
import { readUserEnvironment } from "./user-environment";

it("has the search path of the user's shell where there is only the Dock's", async () => {
  using home = freshFolder();
  const SHELL = path.join(home.path, "shell");
  writeFileSync(SHELL, '#!/bin/sh\necho Welcome\nPATH="/nvm:$PATH" exec sh -c "$2"\n', { mode: 0o755 });
  const { PATH } = await readUserEnvironment({ SHELL, PATH: "/usr/bin:/bin:/usr/sbin:/sbin" });
  expect(PATH).toMatch(/^\/nvm:/);
  expect(await readUserEnvironment({ SHELL, PATH: "/mine:/usr/bin:/bin" })).toEqual({});
});

it("has the user's NODE_OPTIONS on Windows, which Electron has emptied", async () => {
  const line =
    "\r\nHKEY_CURRENT_USER\\Environment\r\n    NODE_OPTIONS    REG_SZ    --openssl-legacy-provider --a=b\r\n\r\n";
  const answer = async (_tool: string, [, key]: readonly string[]) =>
    key?.startsWith("HKLM") ? { status: 0, stdout: line } : { status: 1, stdout: "" };
  const found = await readUserEnvironment({ NODE_OPTIONS: "" }, "win32", answer);
  expect(found).toEqual({ NODE_OPTIONS: "--openssl-legacy-provider --a=b" });
});
