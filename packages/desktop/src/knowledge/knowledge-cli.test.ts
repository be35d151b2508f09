import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { freshFolder } from "../../test/fake-shell";
import { createKnowledgeCliBridge } from "./knowledge-cli";

/** A made-up engine whose `knowledge` command runs the given script. */
function engine(folder: string, script: string) {
  const file = path.join(folder, "engine.mjs");
  writeFileSync(file, script);
  return createKnowledgeCliBridge({
    env: process.env,
    getLaunch: async () => ({
      kind: "explicit",
      cmd: process.execPath,
      args: [file, "serve", "--port", "0"],
      cwd: folder,
    }),
  });
}

const ECHO = `
  let input = ""; for await (const chunk of process.stdin) input += chunk;
  console.log(JSON.stringify({ ok: true, result: { args: process.argv.slice(2), env: JSON.stringify(process.env).includes("secret"), input: JSON.parse(input) } }));`;

it("hands the request over where no other program sees it", async () => {
  using folder = freshFolder();
  const cli = engine(folder.path, ECHO);
  expect(await cli.credential("save", { token: "secret" }, { directory: "/w" })).toEqual({
    args: ["knowledge"],
    env: false,
    input: { op: "credential", directory: "/w", action: "save", token: "secret" },
  });
});

it.each([
  [`console.log('{"ok":false,"error":{"code":"nexil_forbidden"}}')`, "nexil_forbidden", false],
  [
    `console.log('{"ok":false,"error":{"code":"credential_store_timeout","uncertain":true}}')`,
    "credential_store_timeout",
    true,
  ],
  [`console.log('{"ok":false,"error":{"code":"odd"}}')`, "request_failed", false],
  [`console.log("[]")`, "invalid_response", true],
  [`console.error("usage"); process.exit(2)`, "invalid_response", true],
])("a write that is answered with %s", async (script, code, uncertain) => {
  using folder = freshFolder();
  const cli = engine(folder.path, script);
  await expect(cli.connect("prj_1", { directory: "/w" })).rejects.toMatchObject({ code, uncertain });
});

it("tells an engine without the command from a failure", async () => {
  using folder = freshFolder();
  const cli = engine(folder.path, `console.error("usage"); process.exit(2)`);
  await expect(cli.projects({ directory: "/w" })).rejects.toMatchObject({ code: "unsupported" });
});

it("ends the process of a cancelled request before it answers", async () => {
  using folder = freshFolder();
  const cli = engine(folder.path, `setInterval(() => {}, 1000)`);
  const controller = new AbortController();
  const saving = cli.credential("save", { token: "secret" }, { directory: "/w", signal: controller.signal });
  const disposed = cli.projects({ directory: "/w" });
  setTimeout(() => controller.abort(), 100);
  await expect(saving).rejects.toMatchObject({ code: "cancelled", uncertain: true });
  cli.assertCancellationConfirmed();
  await Promise.all([cli.dispose(), expect(disposed).rejects.toMatchObject({ code: "cancelled", uncertain: false })]);
});
