import { Dirent, existsSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { freshFolder } from "../../test/fake-shell";
import { pinRendererAssets } from "./renderer-assets";

function build(folder: string, files: Record<string, string>): string {
  const source = path.join(folder, "dist");
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(source, name)), { recursive: true });
    writeFileSync(path.join(source, name), text);
  }
  return source;
}

describe("pinRendererAssets", () => {
  it("keeps its copy while the build changes, and removes it once", async () => {
    using folder = freshFolder();
    const large = "abc".repeat(1_500_000);
    const source = build(folder.path, { "index.html": "old", "assets/a.js": large });
    mkdirSync(path.join(source, "empty"));
    const snapshot = await pinRendererAssets(source, { tempRoot: folder.path });
    writeFileSync(path.join(source, "index.html"), "new");
    expect(snapshot).toMatchObject({ files: 2, bytes: large.length + 3 });
    expect(readFileSync(path.join(snapshot.directory, "assets/a.js"), "utf8") === large).toBe(true);
    const copy = path.join(snapshot.directory, "index.html");
    expect(readFileSync(copy, "utf8")).toBe("old");
    expect([statSync(copy).mode & 0o777, statSync(path.dirname(snapshot.directory)).mode & 0o777]).toEqual([
      0o600, 0o700,
    ]);
    snapshot.dispose();
    snapshot.dispose();
    expect(existsSync(path.dirname(snapshot.directory))).toBe(false);
  });

  it.each<[string, Record<string, string>, (source: string) => void, string]>([
    [
      "a link",
      { "index.html": "" },
      (source) => symlinkSync("index.html", path.join(source, "b.html")),
      "Renderer assets must not contain symbolic links",
    ],
    ["no entry at the top", { "a/index.html": "" }, () => {}, "Renderer entry is missing"],
  ])("refuses %s and leaves nothing behind", async (_name, files, change, message) => {
    using folder = freshFolder();
    const source = build(folder.path, files);
    change(source);
    mkdirSync(path.join(folder.path, "tmp"));
    await expect(pinRendererAssets(source, { tempRoot: path.join(folder.path, "tmp") })).rejects.toThrow(message);
    expect(statSync(path.join(folder.path, "tmp")).nlink).toBe(2);
  });

  it("copies what OneDrive has synchronised, which a listing on Windows calls links", async () => {
    using folder = freshFolder();
    const source = build(folder.path, { "index.html": "", "assets/a.js": "" });
    onTestFinished(() => void vi.restoreAllMocks());
    for (const kind of ["isFile", "isDirectory", "isSymbolicLink"] as const) {
      vi.spyOn(Dirent.prototype, kind).mockReturnValue(kind === "isSymbolicLink");
    }
    await expect(pinRendererAssets(source, { tempRoot: folder.path })).resolves.toMatchObject({ files: 2 });
  });

  it("refuses a build that changes while it is copied", async () => {
    using folder = freshFolder();
    const files = Object.fromEntries(Array.from({ length: 200 }, (_, index) => [`${index}.js`, "x"]));
    const source = build(folder.path, { "index.html": "", ...files });
    let round = 0;
    const timer = setInterval(() => writeFileSync(path.join(source, "0.js"), `round ${round++}`), 0);
    try {
      await expect(pinRendererAssets(source, { tempRoot: folder.path })).rejects.toThrow(/changed during startup/);
    } finally {
      clearInterval(timer);
    }
  });
});
