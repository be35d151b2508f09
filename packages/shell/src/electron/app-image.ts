import { spawn } from "node:child_process";

/** Search paths in which an AppImage's start script puts folders of its own before the user's. */
const SEARCH_PATHS = ["PATH", "LD_LIBRARY_PATH", "XDG_DATA_DIRS", "GSETTINGS_SCHEMA_DIR"];

/**
 * Takes out of the environment what the AppImage that this process runs from has put there, and gives the image's file.
 * Whatever the user, the agent or Electron starts would inherit it: other programs would find old libraries and take
 * themselves for this image, and zsh would give each command its name.
 */
export function leaveAppImage(env: NodeJS.ProcessEnv): string | undefined {
  const { APPIMAGE: image, APPDIR: mount } = env;
  if (!image || !mount) return undefined;
  for (const name of ["APPIMAGE", "APPDIR", "ARGV0", "OWD"]) delete env[name];
  for (const name of SEARCH_PATHS) {
    const folders = env[name]?.split(":").filter((folder) => folder && !folder.startsWith(mount));
    if (folders?.length) env[name] = folders.join(":");
    else delete env[name];
  }
  return image;
}

/** Starts the image once this process has ended. Electron's own helper runs from the mount, which goes at the same time. */
export function relaunchAppImage(image: string): void {
  const wait = 'while kill -0 "$0"; do sleep 0.1; done; exec "$@"';
  const args = ["-c", wait, String(process.pid), image, ...process.argv.slice(1)];
  spawn("/bin/sh", args, { detached: true, stdio: "ignore" }).unref();
}
