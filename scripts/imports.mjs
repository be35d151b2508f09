// Holds the order of the folders (see folders.cjs), for imports and styles, and finds exports and packages that nobody uses.
import { spawn } from "node:child_process";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { ROOT, run } from "./setup.mjs";

const FOLDERS = ["protocol", "shell", "desktop", "app", "engine"].map((name) => `packages/${name}/src`);

/** An import leaves out the ending, and macOS and Windows ignore case: there `./Orbit` may mean `orbit.ts`. */
function checkNames() {
  const modules = new Map();
  let isFine = true;
  for (const folder of FOLDERS) {
    for (const file of readdirSync(join(ROOT, folder), { recursive: true })) {
      if (!/\.tsx?$/.test(file)) continue;
      const path = join(folder, file);
      const name = path.toLowerCase().replace(/\.tsx?$/, "");
      if (modules.has(name)) {
        console.log(`${path}: on macOS and Windows, its import may find ${modules.get(name)}`);
        isFine = false;
      }
      modules.set(name, path);
    }
  }
  return isFine;
}

function cruise() {
  return new Promise((resolve) => {
    const bin = join(ROOT, "node_modules", "dependency-cruiser", "bin", "dependency-cruise.mjs");
    const child = spawn(process.execPath, [bin, ...FOLDERS], { cwd: ROOT, stdio: ["ignore", "pipe", "inherit"] });
    let output = "";
    child.stdout.on("data", (text) => {
      output += text;
    });
    child.on("close", (code) => {
      process.stdout.write(output);
      // With a TypeScript version that it doesn't support, the tool reads no modules and still reports success.
      const read = Number(/(\d+) modules/.exec(output)?.[1] ?? 0);
      if (read === 0) console.log("The import check read no modules.");
      resolve(code === 0 && read > 0);
    });
  });
}

const [order, styles, unused] = await Promise.all([
  cruise(),
  run(process.execPath, [join(ROOT, "scripts", "styles.mjs")]),
  run(process.execPath, ["--import=./scripts/listings.mjs", "node_modules/knip/bin/knip.js", "--no-progress"]),
]);
process.exitCode = checkNames() && order && styles === 0 && unused === 0 ? 0 : 1;
