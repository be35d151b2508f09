// Makes an installable Ostrel for this platform:
//   npm run package -- --engine PATH/TO/orvane --site https://… [--feed https://…/latest] [--diagnostics https://…]
// It lays the application out in `out/stage`, which also runs as it is, and hands that folder to electron-builder.
import { spawnSync } from "node:child_process";
import { chmodSync, cpSync, existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { basename, dirname, join, relative, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { parseArgs } from "node:util";
import { ensureElectron, ensureInstalled, ROOT, run } from "./setup.mjs";

const BUILDER = "electron-builder@26.18.1";
const WINDOWS = process.platform === "win32";
const readJson = (...path) => JSON.parse(readFileSync(join(ROOT, ...path), "utf8"));

/** An https address without user name, query and fragment. */
function webAddress(option, text) {
  const url = URL.canParse(text ?? "") ? new URL(text) : undefined;
  if (url?.protocol === "https:" && !url.username && !url.search && !url.hash) return url.href;
  throw new Error(`--${option} takes an https address.`);
}

/**
 * Reads the update feed, whose last folder names the channel. Without a feed the application doesn't look for updates.
 */
function readFeed(text) {
  if (text === undefined) return undefined;
  const url = webAddress("feed", text).replace(/\/+$/, "");
  const channel = basename(url);
  if (channel !== "latest" && channel !== "beta") throw new Error("--feed ends in /latest or /beta.");
  return { provider: "generic", url, channel };
}

/** Copies a package and what it needs, each to the place below `node_modules` that it has here. */
function copyPackage(name, from, stage, copied = new Set()) {
  let folder = from;
  while (!existsSync(join(folder, "node_modules", name))) {
    if (folder === ROOT) throw new Error(`${name} isn't installed.`);
    folder = dirname(folder);
  }
  const source = join(folder, "node_modules", name);
  if (copied.has(source)) return;
  copied.add(source);
  const isOwn = (path) => !relative(source, path).split(/[\\/]/).includes("node_modules");
  cpSync(source, join(stage, relative(ROOT, source)), { recursive: true, dereference: true, filter: isOwn });
  const { dependencies = {} } = JSON.parse(readFileSync(join(source, "package.json"), "utf8"));
  for (const each of Object.keys(dependencies)) copyPackage(each, source, stage, copied);
}

/**
 * Lays the application out: `folder` becomes the archive, its `resources` go beside it.
 * @param {{ engine?: string, site?: string, feed?: string, diagnostics?: string, folder?: string }} options
 */
export async function stage({ engine, site, feed, diagnostics, folder = join(ROOT, "out", "stage") }) {
  if (!engine || !existsSync(engine) || !statSync(engine).isFile()) {
    throw new Error("--engine names the program of the Orvane engine for this platform.");
  }
  const homepage = webAddress("site", site);
  const publish = readFeed(feed);
  // Without an address the installed application reports nothing.
  const ostrelDiagnostics = diagnostics === undefined ? undefined : webAddress("diagnostics", diagnostics);
  rmSync(folder, { recursive: true, force: true });
  const resources = join(folder, "resources");
  mkdirSync(join(resources, "engine"), { recursive: true });

  const { buildHost } = await import(pathToFileURL(join(ROOT, "packages/desktop/scripts/build.mjs")).href);
  const vite = join(ROOT, "node_modules", "vite", "bin", "vite.js");
  const pages = ["build", "--logLevel", "warn", "--outDir", join(folder, "renderer"), "--emptyOutDir"];
  const [status] = await Promise.all([
    run(process.execPath, [vite, ...pages], {
      cwd: join(ROOT, "packages", "app"),
      env: { ...process.env, VITE_SITE_URL: homepage },
    }),
    buildHost(folder),
  ]);
  if (status !== 0) throw new Error("The pages don't build.");

  const { version, description } = readJson("package.json");
  const updater = readJson("packages", "desktop", "package.json").devDependencies["electron-updater"];
  const revision = spawnSync("git", ["rev-parse", "HEAD"], { cwd: ROOT, encoding: "utf8" }).stdout?.trim();
  const facts = {
    name: "ostrel",
    productName: "Orvane",
    version,
    description,
    author: "Orvane",
    type: "module",
    main: "main.mjs",
    // Linux: the name of the desktop entry, by which a desktop knows whose windows these are.
    desktopName: "ostrel.desktop",
    homepage,
    ...(revision && { ostrelRevision: revision }),
    ostrelDiagnostics,
    dependencies: { "electron-updater": updater },
  };
  writeFileSync(join(folder, "package.json"), `${JSON.stringify(facts, undefined, 2)}\n`);
  copyPackage("electron-updater", join(ROOT, "packages", "desktop"), folder);

  const program = join(resources, "engine", WINDOWS ? "orvane.exe" : "orvane");
  cpSync(engine, program, { dereference: true });
  chmodSync(program, 0o755);
  for (const file of ["orvane-icon.png", "orvane-icon.ico", "task-complete.aiff"]) {
    cpSync(join(ROOT, "packages", "desktop", "build", file), join(resources, file));
  }
  // The update feed for a run from this folder. For the installed application electron-builder writes this file.
  if (publish) writeFileSync(join(resources, "app-update.yml"), `${JSON.stringify(publish)}\n`);
  return { folder, publish };
}

/** What electron-builder needs to know; its file stands beside the staged folder. */
function builderSettings({ folder, publish }) {
  const icon = (ending) => join(folder, "resources", `orvane-icon.${ending}`);
  return {
    appId: "ai.orvane.ostrel",
    productName: "Orvane",
    directories: { app: folder, output: join(dirname(folder), "installers") },
    files: ["**/*", "!resources", "!**/*.chromium.js", "!**/*.map"],
    extraResources: [{ from: join(folder, "resources"), to: ".", filter: ["**/*", "!app-update.yml"] }],
    // Kept out of the archive: the start reads each file of the pages twice, and a native module has to be a file.
    asarUnpack: ["renderer/**", "native/**"],
    publish: publish ?? null,
    electronVersion: readJson("package.json").devDependencies.electron,
    electronDist: join(ROOT, "node_modules", "electron", "dist"),
    win: { target: "nsis", icon: icon("ico") },
    // The updater needs the zip; users download the disk image.
    mac: { target: ["dmg", "zip"], icon: icon("png"), category: "public.app-category.developer-tools" },
    linux: { target: "AppImage", icon: icon("png"), category: "Development" },
    // electron-builder's default AppImage needs libfuse2, which new systems lack.
    toolsets: { appimage: "1.0.3" },
  };
}

async function main() {
  const names = ["engine", "site", "feed", "diagnostics"];
  const { values } = parseArgs({ options: Object.fromEntries(names.map((name) => [name, { type: "string" }])) });
  await ensureInstalled();
  const staged = await stage({ ...values, engine: values.engine && resolve(values.engine) });
  console.log(`The application stands in ${relative(ROOT, staged.folder)}.`);
  if (!(await ensureElectron())) {
    console.log("There is no installer: Electron's program could not be had.");
    return 1;
  }
  const settings = join(dirname(staged.folder), "electron-builder.json");
  writeFileSync(settings, JSON.stringify(builderSettings(staged), undefined, 2));
  const npx = WINDOWS ? "npx.cmd" : "npx";
  // A relative path: the Windows shell would split an absolute one at its spaces.
  return run(npx, ["--yes", BUILDER, "--config", relative(ROOT, settings), "--publish", "never"], { shell: WINDOWS });
}

if (process.argv[1] === join(ROOT, "scripts", "package.mjs")) {
  process.exitCode = await main().catch((error) => {
    console.error(error.message);
    return 1;
  });
}
