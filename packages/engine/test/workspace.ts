import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { onTestFinished } from "vitest";

/** A fresh folder with these files; it goes with the test. */
export function makeFolder(files: Record<string, string> = {}): string {
  const folder = mkdtempSync(join(tmpdir(), "ostrel-workspace-"));
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

export function runGit(folder: string, ...args: string[]): string {
  return execFileSync("git", args, { cwd: folder, encoding: "utf8" });
}

/** Commits need a name, which a fresh machine doesn't have. */
export function setAuthor(folder: string): void {
  runGit(folder, "config", "user.name", "Test");
  runGit(folder, "config", "user.email", "test@example.com");
}

/** A fresh repository with these files committed. */
export function makeRepository(files: Record<string, string> = {}): string {
  const folder = makeFolder(files);
  runGit(folder, "init", "--quiet", "--initial-branch=main");
  setAuthor(folder);
  runGit(folder, "add", "--all");
  runGit(folder, "commit", "--quiet", "--allow-empty", "--message=start");
  return folder;
}
