// Runs every check and ends with one line, "N passed, N failed".
// `npm test -- unit` (or types, lint, imports, browser, e2e) runs only the named ones.
import { spawn } from "node:child_process";
import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { ensureInstalled, ensureShell, ROOT } from "./setup.mjs";

const node = process.execPath;
const only = process.argv.slice(2);
const failures = [];
const failedTests = [];
let passed = 0;
let failed = 0;

const CHECKS = ["build", "types", "lint", "imports", "unit", "browser", "e2e"];
const unknown = only.find((name) => !CHECKS.includes(name));
if (unknown !== undefined) {
  console.error(`There is no check "${unknown}", only ${CHECKS.join(", ")}. One test file: npx vitest run FILE`);
  process.exit(1);
}

/** Runs one check with its output kept back, so that checks side by side don't mix their lines. */
function check(name, args) {
  const started = Date.now();
  return new Promise((resolve) => {
    const child = spawn(node, args, { cwd: ROOT, stdio: ["ignore", "pipe", "pipe"] });
    let output = "";
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding("utf8").on("data", (text) => {
        output += text;
      });
    }
    child.on("close", (code) => {
      const ok = code === 0;
      console.log(`${ok ? "ok    " : "FAILED"} ${name} (${((Date.now() - started) / 1000).toFixed(1)} s)`);
      if (!ok) failures.push(`── ${name} ──\n${output.trim()}`);
      resolve(ok);
    });
  });
}

async function tool(name, args) {
  if (only.length > 0 && !only.includes(name)) return;
  if (await check(name, args)) passed += 1;
  else failed += 1;
}

/** A vitest project: its tests are counted one by one, a run that ends without a report as one failure. */
async function tests(project) {
  if (only.length > 0 && !only.includes(project)) return;
  const folder = join(ROOT, "node_modules", ".cache", "ostrel");
  const report = join(folder, `${project}.json`);
  mkdirSync(folder, { recursive: true });
  rmSync(report, { force: true });
  const vitest = join(ROOT, "node_modules", "vitest", "vitest.mjs");
  const ok = await check(project, [
    vitest,
    "run",
    "--project",
    project,
    "--reporter=default",
    "--reporter=json",
    `--outputFile.json=${report}`,
  ]);
  let counted = { numPassedTests: 0, numFailedTests: 0, testResults: [] };
  try {
    counted = JSON.parse(readFileSync(report, "utf8"));
  } catch {
    // no report: counted as one failure below
  }
  for (const each of counted.testResults.flatMap((file) => file.assertionResults)) {
    if (each.status !== "failed") continue;
    const shown = (each.meta?.windows ?? []).map((text) => `\n  ${text.replaceAll("\n", "\n  ")}`);
    failedTests.push(`${project}: ${each.fullName}\n  ${each.failureMessages[0]?.split("\n", 1)}${shown.join("")}`);
  }
  passed += counted.numPassedTests;
  failed += counted.numFailedTests + (ok || counted.numFailedTests > 0 ? 0 : 1);
}

await ensureInstalled();
await ensureShell({ browser: true });

await Promise.all([
  tool("build", ["scripts/build.mjs"]),
  tool("types", ["scripts/types.mjs"]),
  tool("lint", ["node_modules/@biomejs/biome/bin/biome", "check", "--error-on-warnings", "."]),
  tool("imports", ["scripts/imports.mjs"]),
]);
// Each of these keeps every core busy: side by side they are no faster, and starve each other's browsers.
for (const project of ["unit", "browser", "e2e"]) await tests(project);

for (const text of failures) console.log(`\n${text}`);
// Once more by name, since a long output may be cut.
if (failedTests.length > 0) console.log(`\nFailed:\n${failedTests.join("\n")}`);
console.log(`\n${passed} passed, ${failed} failed`);
process.exitCode = failed > 0 || passed === 0 ? 1 : 0;
