// Holds the order of the folders (see folders.cjs), for imports and styles, and finds exports and packages that nobody uses.
import { spawn } from "node:child_process";
import { join } from "node:path";
import { ROOT, run } from "./setup.mjs";

function cruise() {
  return new Promise((resolve) => {
    const bin = join(ROOT, "node_modules", "dependency-cruiser", "bin", "dependency-cruise.mjs");
    const folders = ["protocol", "shell", "desktop", "app", "engine"].map((name) => `packages/${name}/src`);
    const child = spawn(process.execPath, [bin, ...folders], { cwd: ROOT, stdio: ["ignore", "pipe", "inherit"] });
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
  run(process.execPath, [join(ROOT, "node_modules", "knip", "bin", "knip.js"), "--no-progress"]),
]);
process.exitCode = order && styles === 0 && unused === 0 ? 0 : 1;
