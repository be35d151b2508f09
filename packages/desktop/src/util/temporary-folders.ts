import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { readdir, readFile, rm, utimes } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { errorCode } from "./paths";

const PREFIXES = ["orvane-renderer-", "orvane-ostrel-cli-"] as const;
/** In each folder: the number of the process that it belongs to. */
const OWNER_FILE = "owner";
/** On Windows not in the temporary folder, which users and cleaning programs empty while the application runs. */
const ROOT = (process.platform === "win32" && process.env["LOCALAPPDATA"]) || tmpdir();

/** Makes a private folder, which belongs to this process. */
export function makeTemporaryFolder(prefix: (typeof PREFIXES)[number], root = ROOT): string {
  const folder = mkdtempSync(path.join(root, prefix));
  try {
    chmodSync(folder, 0o700);
    writeFileSync(path.join(folder, OWNER_FILE), String(process.pid), { mode: 0o600, flag: "wx" });
    return folder;
  } catch (error) {
    rmSync(folder, { recursive: true, force: true });
    throw error;
  }
}

/**
 * Removes the folders of processes that were killed, and renews the files of this one: many systems clear their
 * temporary folder of what nobody has touched for some days.
 */
export async function tendTemporaryFolders(root = ROOT): Promise<void> {
  const names = await readdir(root);
  for (const name of names.filter((each) => PREFIXES.some((prefix) => each.startsWith(prefix)))) {
    const folder = path.join(root, name);
    const owner = Number(await readFile(path.join(folder, OWNER_FILE), "utf8").catch(() => ""));
    if (owner === process.pid) await renewFiles(folder);
    else if (owner > 0 && !isRunning(owner)) await rm(folder, { recursive: true, force: true });
  }
}

async function renewFiles(folder: string): Promise<void> {
  const now = new Date();
  for (const name of await readdir(folder, { recursive: true })) await utimes(path.join(folder, name), now, now);
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return errorCode(error) === "EPERM"; // it runs for another user
  }
}
