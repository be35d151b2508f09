// Checks all types once, and the pages' own code once more without the types of Node.js, which pages don't have.
import { join } from "node:path";
import { ROOT, run } from "./setup.mjs";

const tsc = join(ROOT, "node_modules", "typescript7", "bin", "tsc");
const results = await Promise.all(
  ["tsconfig.json", "packages/app/tsconfig.pages.json"].map((project) => run(process.execPath, [tsc, "-p", project])),
);
process.exitCode = results.some((status) => status !== 0) ? 1 : 0;
