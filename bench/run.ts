import { readdirSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { BenchRow } from "./rows";

const wanted = process.argv.slice(2);
const all = readdirSync(import.meta.dirname).filter((name) => name.endsWith(".bench.ts"));
const files = all.filter((name) => wanted.length === 0 || wanted.some((word) => name.startsWith(word)));
if (files.length === 0) {
  console.error(`There is no such benchmark, only ${all.map((name) => name.replace(".bench.ts", "")).join(", ")}.`);
  process.exit(1);
}

let missed = 0;
// One after the other: side by side they would slow each other down.
for (const file of files) {
  console.log(`\n${file.replace(".bench.ts", "")}`);
  const { run } = (await import(pathToFileURL(join(import.meta.dirname, file)).href)) as { run(): Promise<BenchRow[]> };
  for (const { name, value, unit, limit, ok } of await run()) {
    if (ok === false) missed += 1;
    const mark = ok === undefined ? " " : ok ? "✓" : "✗";
    const most = limit === undefined ? "" : `  (limit ${limit})`;
    console.log(`  ${mark} ${name}: ${Number(value.toPrecision(3))} ${unit}${most}`);
  }
}
if (missed > 0) console.log(`\n${missed} over the limit`);
process.exitCode = missed > 0 ? 1 : 0;
