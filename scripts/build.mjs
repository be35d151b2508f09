// Builds what is stale: the pages, the host with its bridge, and the stand-in engine.
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { CACHE, ensureInstalled, ROOT, run } from "./setup.mjs";

const SKIP = new Set(["node_modules", "dist", "test", "gallery"]);

/** Every file below a package's sources, in a fixed order. */
function* sourceFiles(folder) {
  for (const name of readdirSync(folder).sort()) {
    const path = join(folder, name);
    // With kinds, the listing would call OneDrive's folders links on Windows.
    if (statSync(path).isDirectory()) {
      if (!SKIP.has(name)) yield* sourceFiles(path);
    } else if (!/\.test\.|^main\.mjs|\.(?:chromium|electron)\.c?js$/.test(name)) yield path;
  }
}

function fingerprint(packages) {
  const hash = createHash("sha256").update(readFileSync(join(ROOT, "package-lock.json")));
  for (const name of packages) {
    for (const file of sourceFiles(join(ROOT, "packages", name))) hash.update(file).update(readFileSync(file));
  }
  return hash.digest("hex");
}

const load = (path) => import(pathToFileURL(join(ROOT, path)).href);

const PARTS = [
  {
    name: "pages",
    from: ["protocol", "app"],
    result: "packages/app/dist/index.html",
    build: async () => {
      const vite = join(ROOT, "node_modules", "vite", "bin", "vite.js");
      const status = await run(process.execPath, [vite, "build", "--logLevel", "warn"], {
        cwd: join(ROOT, "packages", "app"),
      });
      if (status !== 0) throw new Error("The pages don't build.");
    },
  },
  {
    name: "host",
    from: ["protocol", "shell", "desktop"],
    result: "packages/desktop/main.mjs",
    build: async () => (await load("packages/desktop/scripts/build.mjs")).buildHost(),
  },
  {
    name: "engine",
    from: ["protocol", "engine"],
    result: "packages/engine/dist/orvane-engine.mjs",
    build: async () => (await load("packages/engine/scripts/build.mjs")).buildEngine(),
  },
];

/** Builds the named parts that have changed since their last build; all of them by default. */
export async function buildStale(names = PARTS.map((part) => part.name)) {
  await Promise.all(
    PARTS.filter((part) => names.includes(part.name)).map(async (part) => {
      const stamp = join(CACHE, `built-${part.name}`);
      const wanted = fingerprint(part.from);
      if (existsSync(join(ROOT, part.result)) && existsSync(stamp) && readFileSync(stamp, "utf8") === wanted) return;
      rmSync(stamp, { force: true });
      const started = Date.now();
      await part.build();
      mkdirSync(CACHE, { recursive: true });
      writeFileSync(stamp, wanted);
      console.log(`Built ${part.name} in ${((Date.now() - started) / 1000).toFixed(1)} s`);
    }),
  );
}

if (process.argv[1] === join(ROOT, "scripts", "build.mjs")) {
  await ensureInstalled();
  await buildStale(process.argv.length > 2 ? process.argv.slice(2) : undefined);
}
