// Makes an installable Ostrel for this platform:
//   npm run package -- --engine PATH/TO/orvane --site https://… [--feed https://…/latest] [--diagnostics https://…]
// It lays the application out in `out/stage`, which also runs as it is, and hands that folder to electron-builder.
import { spawnSync } from "node:child_process";
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join, relative, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { parseArgs } from "node:util";
import { ensureElectron, ensureInstalled, ROOT, run } from "./setup.mjs";

const BUILDER = "electron-builder@26.18.1";
const BUILD_FILES = join(ROOT, "packages", "desktop", "build");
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
  // The pages bring the licences of their packages along; the host has this one inside.
  cpSync(join(ROOT, "node_modules", "yaml", "LICENSE"), join(folder, "renderer", "licences", "yaml.txt"));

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
  // The engine's own skills are files beside its program, or beside the `bin` that holds it.
  const beside = dirname(realpathSync(engine));
  const home = [beside, dirname(beside)].find((each) => existsSync(join(each, "skill", "builtin")));
  if (home) cpSync(join(home, "skill"), join(resources, "engine", "skill"), { recursive: true, dereference: true });
  for (const file of ["orvane-icon.png", "orvane-icon.ico", "task-complete.aiff"]) {
    cpSync(join(BUILD_FILES, file), join(resources, file));
  }
  // The update feed for a run from this folder. For the installed application electron-builder writes this file.
  if (publish) writeFileSync(join(resources, "app-update.yml"), `${JSON.stringify(publish)}\n`);
  return { folder, publish };
}

/** Called by electron-builder, which finds it by its name. @public */
export function afterPack({ appOutDir, packager }) {
  const program = join(appOutDir, packager.executableName);
  renameSync(program, `${program}-electron`);
  cpSync(join(BUILD_FILES, "linux-start.sh"), program);
  chmodSync(program, 0o755);
}

/** What electron-builder needs to know; its file stands beside the staged folder. */
function builderSettings({ folder, publish }) {
  const icon = (ending) => join(folder, "resources", `orvane-icon.${ending}`);
  const electron = join(ROOT, "node_modules", "electron", "dist");
  return {
    appId: "ai.orvane.ostrel",
    productName: "Orvane",
    directories: { app: folder, output: join(dirname(folder), "installers") },
    files: ["**/*", "!resources", "!**/*.chromium.js", "!**/*.map"],
    extraResources: [{ from: join(folder, "resources"), to: ".", filter: ["**/*", "!app-update.yml"] }],
    // Kept out of the archive: the start reads each file of the pages twice, and a native module has to be a file.
    asarUnpack: ["renderer/**", "native/**"],
    ...(process.platform === "linux" && { afterPack: import.meta.filename }),
    publish: publish ?? null,
    electronVersion: readJson("package.json").devDependencies.electron,
    electronDist: electron,
    win: { target: "nsis", icon: icon("ico") },
    nsis: { include: join(BUILD_FILES, "installer.nsh") },
    mac: {
      // The updater needs the zip; users download the disk image.
      target: ["dmg", "zip"],
      icon: icon("png"),
      category: "public.app-category.developer-tools",
      // Commands of the user and the agent may steer other programs and reach devices nearby, once macOS has asked.
      // Without these it refuses, and asks nobody.
      entitlements: join(BUILD_FILES, "entitlements.mac.plist"),
      extendInfo: {
        NSAppleEventsUsageDescription: "命令要控制其他应用。A command wants to control another application.",
        NSLocalNetworkUsageDescription: "命令或网页要访问本地网络。A command or page wants to reach your network.",
      },
      // A signature without a certificate: otherwise Apple silicon calls a downloaded Ostrel damaged, for good.
      ...(lacksCertificate() && { identity: "-" }),
      // Electron's licences stand outside the application that electron-builder copies.
      extraResources: [{ from: electron, to: ".", filter: ["LICENSE*"] }],
    },
    linux: { target: "AppImage", icon: icon("png"), category: "Development" },
    // electron-builder's default AppImage needs libfuse2, which new systems lack.
    toolsets: { appimage: "1.0.3" },
  };
}

/** Whether this Mac has no certificate to sign with. electron-builder takes one from the keychain or from a variable. */
function lacksCertificate() {
  const { CSC_LINK, CSC_NAME, CSC_KEYCHAIN } = process.env;
  if (process.platform !== "darwin" || CSC_LINK || CSC_NAME || CSC_KEYCHAIN) return false;
  const { stdout } = spawnSync("security", ["find-identity", "-v", "-p", "codesigning"], { encoding: "utf8" });
  return stdout?.includes(" 0 valid identities found") ?? false;
}

async function main() {
  const names = ["engine", "site", "feed", "diagnostics"];
  const { values } = parseArgs({ options: Object.fromEntries(names.map((name) => [name, { type: "string" }])) });
  await ensureInstalled();
  const staged = await stage({ ...values, engine: values.engine && resolve(values.engine) });
  console.log(`The application stands in ${relative(ROOT, staged.folder)}.`);
  if (!(await ensureElectron())) {
    console.log("There is no installer: Electron's program could not be had. Behind a proxy, set HTTPS_PROXY.");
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
