import { execFileSync } from "node:child_process";
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import type { FileEntry, FileStatusEntry } from "@ostrel/protocol/engine";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { openSession } from "./session";
import { type StandIn, startEngine } from "./standin";
import { makeFolder, makeRepository, runGit } from "./workspace";

let engine: StandIn;

beforeAll(async () => {
  engine = await startEngine();
});
afterAll(() => engine.stop());

const ODD_NAMES = [
  'with "quotes" and spaces.txt',
  "中文 文件.txt",
  "-option.txt",
  "*.txt",
  "line\nbreak.txt",
  "tab\t.txt",
];

test("odd file names are shown, committed and discarded as they are", async () => {
  const directory = makeRepository(Object.fromEntries(ODD_NAMES.map((name) => [name, "one\ntwo\n"])));
  const status = () => engine.request<FileStatusEntry[]>("GET", "/file/status", { directory });
  for (const name of ODD_NAMES) writeFileSync(join(directory, name), "one\nzwei\ndrei\n");
  writeFileSync(join(directory, "plain.txt"), "new");
  const changes = await status();
  expect(changes).toHaveLength(ODD_NAMES.length + 1);
  for (const path of ODD_NAMES) {
    expect(changes).toContainEqual({ path, status: "modified", added: 2, removed: 1 });
    const diff = await engine.request("GET", `/file/diff?path=${encodeURIComponent(path)}`, { directory });
    expect(diff).toMatchObject({
      file: path,
      truncated: false,
      newLineCount: 3,
      hunks: [{ oldLines: 2, newLines: 3 }],
    });
  }

  const [committed = "", ...others] = ODD_NAMES;
  const { hash } = await engine.request<{ hash: string }>("POST", "/experimental/git/commit", {
    directory,
    body: { message: "--amend isn't an option here", paths: [committed] },
  });
  expect(runGit(directory, "show", "--name-only", "--format=%s", "-z", hash)).toBe(
    `--amend isn't an option here\0\n${committed}\0`,
  );
  await engine.request("POST", "/experimental/git/discard", { directory, body: { paths: ["*.txt"] } });
  expect(await status()).toHaveLength(others.length);
  await engine.request("POST", "/experimental/git/discard", { directory, body: { paths: [...others, "plain.txt"] } });
  expect(await status()).toEqual([]);
  expect(existsSync(join(directory, "plain.txt"))).toBe(false);
  expect(readFileSync(join(directory, committed), "utf8")).toBe("one\nzwei\ndrei\n");
});

test("a workspace inside a repository sees, commits and discards only its own files", async () => {
  const root = makeRepository({ "app/a.txt": "1\n", "app/gone.txt": "1\n", "other.txt": "1\n" });
  const directory = join(root, "app");
  writeFileSync(join(directory, "a.txt"), "2\n");
  writeFileSync(join(directory, "new.txt"), "1\n2\n");
  rmSync(join(directory, "gone.txt"));
  writeFileSync(join(root, "other.txt"), "2\n");
  expect(await engine.request("GET", "/file/status", { directory })).toEqual([
    { path: "a.txt", status: "modified", added: 1, removed: 1 },
    { path: "gone.txt", status: "deleted", added: 0, removed: 1 },
    { path: "new.txt", status: "added", added: 2, removed: 0 },
  ]);
  await engine.request("POST", "/experimental/git/commit", { directory, body: { message: "all" } });
  writeFileSync(join(directory, "a.txt"), "3\n");
  await engine.request("POST", "/experimental/git/discard", { directory, body: { paths: ["a.txt"] } });
  expect(readFileSync(join(directory, "a.txt"), "utf8")).toBe("2\n");
  expect(runGit(root, "status", "--porcelain")).toBe(" M other.txt\n");
});

test("what git has staged already is committed and discarded like any other change", async () => {
  const directory = makeRepository({ "old.txt": "1\n", "kept.txt": "1\n" });
  runGit(directory, "mv", "old.txt", "new.txt");
  runGit(directory, "rm", "--quiet", "--cached", "kept.txt");
  // Hooks are the project's code: they don't get the password of the run.
  writeFileSync(join(directory, ".git/hooks/pre-commit"), '#!/bin/sh\ntest -z "$ORVANE_SERVER_PASSWORD"', {
    mode: 0o755,
  });
  const body = { message: "Move", paths: ["old.txt", "new.txt"] };
  await engine.request("POST", "/experimental/git/commit", { directory, body });
  await engine.request("POST", "/experimental/git/discard", { directory, body: { paths: ["kept.txt"] } });
  expect(runGit(directory, "status", "--porcelain")).toBe("");
  expect(runGit(directory, "ls-files")).toBe("kept.txt\nnew.txt\n");
});

const commitAll = (directory: string, { request } = engine) =>
  request("POST", "/experimental/git/commit", { directory, body: { message: "Two" } });

test("while another program holds the index nothing is committed, and discarding waits", async () => {
  const directory = makeRepository({ "a.txt": "1\n" });
  writeFileSync(join(directory, "a.txt"), "2\n");
  const lock = join(directory, ".git/index.lock");
  writeFileSync(lock, "");
  await expect(commitAll(directory)).rejects.toThrow(/index can.t be locked: EEXIST/);
  expect(runGit(directory, "log", "--format=%s")).toBe("start\n");
  expect(existsSync(lock)).toBe(true);
  setTimeout(() => rmSync(lock), 300);
  await engine.request("POST", "/experimental/git/discard", { directory, body: { paths: ["a.txt"] } });
  expect(runGit(directory, "status", "--porcelain")).toBe("");
});

test("a commit without a user name says how to set one, and a hook that refuses is told whole or silent", async () => {
  const directory = makeRepository({ "a.txt": "1\n" });
  writeFileSync(join(directory, "a.txt"), "2\n");
  runGit(directory, "config", "user.name", "");
  await expect(commitAll(directory)).rejects.toThrow(
    /Run\\ngit config --global user\.email .*\\ngit config --global user\.name /,
  );
  runGit(directory, "config", "user.name", "Test");
  const hook = join(directory, ".git/hooks/pre-commit");
  writeFileSync(hook, "#!/bin/sh\nexit 1\n", { mode: 0o755 });
  await expect(commitAll(directory)).rejects.toThrow('{"message":""}');
  writeFileSync(hook, "#!/bin/sh\nseq 1 300 >&2\nexit 1\n");
  await expect(commitAll(directory)).rejects.toThrow(/"1\\n2\\n.*\\n300"/);
});

test("a hook that wants to write the locked index itself fails once", async () => {
  const directory = makeRepository({ "a.txt": "1\n" });
  const hook = "#!/bin/sh\necho run >>.git/runs\nunset GIT_INDEX_FILE\ngit add a.txt\n";
  writeFileSync(join(directory, ".git/hooks/pre-commit"), hook, { mode: 0o755 });
  writeFileSync(join(directory, "a.txt"), "2\n");
  await expect(commitAll(directory)).rejects.toThrow("index.lock");
  expect(readFileSync(join(directory, ".git/runs"), "utf8")).toBe("run\n");
  expect(runGit(directory, "status", "--porcelain")).toBe(" M a.txt\n");
});

test.each([
  ["pre-commit", "start\n", " M a.txt\n"],
  ["post-commit", "Two\nstart\n", ""],
])(
  "a commit waits until the index is free; if the engine ends during %s, it's whole or none",
  async (name, log, left) => {
    const own = await startEngine();
    const directory = makeRepository({ "a.txt": "1\n" });
    const path = (name: string) => join(directory, ".git", name);
    const hook = "#!/bin/sh\necho $PPID >.git/asked\nuntil test -e .git/free; do sleep 0.05; done\n";
    writeFileSync(path(`hooks/${name}`), hook, { mode: 0o755 });
    writeFileSync(join(directory, "a.txt"), "2\n");
    writeFileSync(path("index.lock"), "");
    const answer = commitAll(directory, own).catch(() => "none");
    setTimeout(() => rmSync(path("index.lock")), 500);
    await expect.poll(() => existsSync(path("asked")) && readFileSync(path("asked"), "utf8")).toMatch(/\d\n/);
    await own.stop();
    expect(await answer).toBe("none");
    expect(existsSync(path("index.lock"))).toBe(false);
    const committer = Number(readFileSync(path("asked"), "utf8"));
    await vi.waitFor(() => expect(() => process.kill(committer, 0)).toThrow("ESRCH"), 60_000);
    writeFileSync(path("free"), "");
    expect(runGit(directory, "log", "--format=%s")).toBe(log);
    expect(runGit(directory, "status", "--porcelain")).toBe(left);
  },
);

test("of two commits at once neither takes the other back", async () => {
  const directory = makeRepository({ "a.txt": "1\n", "b.txt": "1\n" });
  const names = ["a.txt", "b.txt"];
  for (const name of names) writeFileSync(join(directory, name), "2\n");
  const commit = (name: string) =>
    engine.request("POST", "/experimental/git/commit", { directory, body: { message: name, paths: [name] } });
  const ends = await Promise.allSettled(names.map(commit));
  // A commit that has to wait more than 3 s for the other one is refused, and its file stays uncommitted.
  const left = names.filter((_, at) => ends[at]?.status === "rejected");
  expect(left.length).toBeLessThan(2);
  expect(runGit(directory, "status", "--porcelain")).toBe(left.map((name) => ` M ${name}\n`).join(""));
  const [first = ""] = runGit(directory, "log", "--format=%s").split("\n");
  expect(runGit(directory, "show", "--format=", "--name-only")).toBe(`${first}\n`);
});

test.each([
  ["formats a file", "echo formatted >a.txt; git add a.txt", ""],
  ["removes a new file", "rm new.txt", " D new.txt\n"],
  ["takes all changes back", "git checkout -q HEAD a.txt gone.txt; git rm -qf new.txt", ""],
  ["adds files of its own", "echo 2 >log.txt; echo 2 >made.txt; git add -- '*.txt'", ""],
])("after a hook that %s the index holds what was committed, and what else was staged", async (_, hook, left) => {
  const directory = makeRepository({ "a.txt": "1\n", "log.txt": "1\n", "staged.md": "1\n", "gone.txt": "1\n" });
  writeFileSync(join(directory, ".git/hooks/pre-commit"), `#!/bin/sh\n${hook}\n`, { mode: 0o755 });
  for (const name of ["a.txt", "new.txt", "staged.md"]) writeFileSync(join(directory, name), "2\n");
  runGit(directory, "add", "staged.md");
  rmSync(join(directory, "gone.txt"));
  const body = { message: "Two", paths: ["a.txt", "new.txt", "gone.txt"] };
  await engine.request("POST", "/experimental/git/commit", { directory, body });
  expect(runGit(directory, "status", "--porcelain")).toBe(`${left}M  staged.md\n`);
});

test("a file that git shall no longer know stays on the disk, and other staged changes wait", async () => {
  const directory = makeRepository({ "secret.env": "key\n", "b.txt": "b\n" });
  runGit(directory, "rm", "--quiet", "--cached", "secret.env");
  writeFileSync(join(directory, "b.txt"), "staged\n");
  runGit(directory, "add", "b.txt");
  const body = { message: "Forget it", paths: ["secret.env"] };
  await engine.request("POST", "/experimental/git/commit", { directory, body });
  expect(runGit(directory, "show", "--format=", "--name-status")).toBe("D\tsecret.env\n");
  expect(runGit(directory, "status", "--porcelain")).toBe("M  b.txt\n?? secret.env\n");
});

test("discarding all changes ends a merge, so that no later commit claims to hold the other branch", async () => {
  const directory = makeRepository({ "a.txt": "a\n", "b.txt": "b\n" });
  const change = (text: string) => {
    writeFileSync(join(directory, "a.txt"), text);
    runGit(directory, "commit", "--quiet", "--all", "--message", text);
  };
  runGit(directory, "checkout", "--quiet", "-b", "other");
  writeFileSync(join(directory, "theirs.txt"), "t\n");
  runGit(directory, "add", "theirs.txt");
  change("theirs\n");
  runGit(directory, "checkout", "--quiet", "-");
  change("ours\n");
  expect(() => runGit(directory, "merge", "--quiet", "other")).toThrow();
  const request = (action: string, paths: string[]) =>
    engine.request("POST", `/experimental/git/${action}`, { directory, body: { message: "x", paths } });
  await expect(request("commit", ["a.txt", "theirs.txt"])).rejects.toThrow("A merge is in progress");
  await request("discard", ["a.txt"]);
  expect(runGit(directory, "status")).toContain("still merging");
  await request("discard", ["a.txt", "theirs.txt"]);
  writeFileSync(join(directory, "b.txt"), "later\n");
  await request("commit", ["b.txt"]);
  expect(runGit(directory, "rev-list", "--parents", "--max-count=1", "HEAD").split(" ")).toHaveLength(2);
});

test("a file in conflict isn't committed with both sides and git's marks between them", async () => {
  const directory = makeRepository({ "a.txt": "a\n" });
  writeFileSync(join(directory, "a.txt"), "put aside\n");
  runGit(directory, "stash", "--quiet");
  writeFileSync(join(directory, "a.txt"), "committed\n");
  runGit(directory, "commit", "--quiet", "--all", "--message", "Meanwhile");
  expect(() => runGit(directory, "stash", "pop", "--quiet")).toThrow();
  const commit = () =>
    engine.request("POST", "/experimental/git/commit", { directory, body: { message: "x", paths: ["a.txt"] } });
  await expect(commit()).rejects.toThrow("a.txt is in conflict");
  writeFileSync(join(directory, "a.txt"), "both\n");
  runGit(directory, "add", "a.txt");
  await commit();
  expect(runGit(directory, "show", "HEAD:a.txt")).toBe("both\n");
});

test("a file that has become a folder, and a folder that has become a file", async () => {
  const directory = makeRepository({ docs: "one\n", "notes/a.txt": "a\n", "other.txt": "o\n" });
  const swap = () => {
    for (const name of ["docs", "notes"]) rmSync(join(directory, name), { recursive: true });
    mkdirSync(join(directory, "docs"));
    writeFileSync(join(directory, "docs/b.txt"), "b\n");
    writeFileSync(join(directory, "notes"), "all\n");
  };
  const body = { paths: ["docs", "docs/b.txt", "notes", "notes/a.txt"], message: "Swap" };
  swap();
  runGit(directory, "add", "docs/b.txt");
  await engine.request("POST", "/experimental/git/discard", { directory, body });
  expect(runGit(directory, "status", "--porcelain")).toBe("");
  swap();
  const diff = await engine.request("GET", "/file/diff?path=notes", { directory });
  expect(diff).toMatchObject({ hunks: [{ oldLines: 0, newLines: 1, lines: ["+all"] }] });
  const refusal = "Two rules are broken:\n- no swap\n- no haste";
  const hook = join(directory, ".git/hooks/pre-commit");
  writeFileSync(hook, `#!/bin/sh\necho "${refusal}" >&2; exit 1`, { mode: 0o755 });
  const commit = () => engine.request("POST", "/experimental/git/commit", { directory, body });
  await expect(commit()).rejects.toThrow(JSON.stringify(refusal));
  rmSync(hook);
  await commit();
  expect(runGit(directory, "ls-tree", "-r", "--name-only", "HEAD")).toBe("docs/b.txt\nnotes\nother.txt\n");
});

test("a file that has become a link is told as its text and the link's target", async () => {
  const directory = makeRepository({ "a.txt": "a\n", "a.bin": "\0" });
  const diff = (name: string) => engine.request("GET", `/file/diff?path=${name}`, { directory });
  for (const name of ["a.txt", "a.bin"]) {
    rmSync(join(directory, name));
    symlinkSync("b", join(directory, name));
  }
  const target = ["+b", "\\ No newline at end of file"];
  expect(await diff("a.txt")).toMatchObject({ hunks: [{ lines: ["-a"] }, { lines: target }] });
  runGit(directory, "commit", "--quiet", "--all", "--message", "Links");
  rmSync(join(directory, "a.bin"));
  writeFileSync(join(directory, "a.bin"), "\0");
  expect(await diff("a.bin")).toMatchObject({ binary: true, hunks: [] });
});

test("before the first commit everything is new", async () => {
  const directory = makeFolder({ "a.txt": "1\n", "staged.bin": "\0" });
  runGit(directory, "init", "--quiet");
  runGit(directory, "add", "staged.bin");
  expect(await engine.request("GET", "/file/status", { directory })).toEqual([
    { path: "a.txt", status: "added", added: 1, removed: 0 },
    { path: "staged.bin", status: "added", added: null, removed: null },
  ]);
  expect(await engine.request("GET", "/file/diff?path=a.txt", { directory })).toMatchObject({
    hunks: [{ lines: ["+1"] }],
  });
  await engine.request("POST", "/experimental/git/discard", { directory, body: { paths: ["staged.bin"] } });
  expect(existsSync(join(directory, "staged.bin"))).toBe(false);
});

test("a repository that can't be read has no list of changes, a folder without one an empty list", async () => {
  const directory = makeRepository({ "a.txt": "1\n" });
  writeFileSync(join(directory, "a.txt"), "2\n");
  const status = () => engine.request<FileStatusEntry[]>("GET", "/file/status", { directory });
  const config = join(directory, ".git/config");
  const sound = readFileSync(config);
  writeFileSync(config, "[core");
  await expect(status()).rejects.toThrow("bad config line");
  writeFileSync(config, sound);
  renameSync(directory, `${directory}-away`);
  await expect(status()).rejects.toThrow("git can't be run here");
  renameSync(`${directory}-away`, directory);
  expect(await status()).toHaveLength(1);
  rmSync(join(directory, ".git"), { recursive: true });
  expect(await status()).toEqual([]);
});

test("no path leads out of the workspace, not through links either", async () => {
  const outside = makeRepository({ "secret.txt": "secret\n", "sub/b.txt": "b\n" });
  const directory = makeRepository({ "a.txt": "a\n" });
  symlinkSync(outside, join(directory, "folder"));
  symlinkSync(join(outside, "secret.txt"), join(directory, "file"));
  symlinkSync(join(outside, "made-later.txt"), join(directory, "dangling"));
  const refused = (path: string) => engine.request("GET", path, { directory });
  for (const path of ["../x", "/etc/passwd", "folder/secret.txt", "file", "dangling", "folder/sub/../secret.txt"]) {
    await expect(refused(`/file/content?path=${encodeURIComponent(path)}`), path).rejects.toThrow(/^403/);
  }
  await expect(refused("/file?path=folder")).rejects.toThrow(/^403/);
  writeFileSync(join(outside, "secret.txt"), "changed\n");
  for (const path of ["folder/secret.txt", "..", ".", `${outside}/secret.txt`]) {
    for (const action of ["discard", "commit"]) {
      const body = { paths: [path], message: "x" };
      const asked = engine.request("POST", `/experimental/git/${action}`, { directory, body });
      await expect(asked, `${action} ${path}`).rejects.toThrow(/^403/);
    }
  }
  expect(readFileSync(join(outside, "secret.txt"), "utf8")).toBe("changed\n");

  // The link itself is a new file of the workspace: discarding it removes the link only.
  await engine.request("POST", "/experimental/git/discard", { directory, body: { paths: ["file"] } });
  expect(() => lstatSync(join(directory, "file"))).toThrow();
  expect(existsSync(join(outside, "secret.txt"))).toBe(true);

  const session = await openSession(engine, await engine.events(), directory);
  await session.trust();
  await session.prompt("write dangling: x\nwrite folder/new.txt: x\nfind changed");
  await session.ended();
  expect((await session.tools()).at(-1)?.state).toMatchObject({ output: "No matches found" });
  expect(existsSync(join(outside, "made-later.txt"))).toBe(false);
  expect(existsSync(join(outside, "new.txt"))).toBe(false);
});

test("in a repository of any size each file is found, and all can be committed at once", async () => {
  const directory = makeRepository();
  const folder = `${"long-name-".repeat(20)}/`;
  const names = Array.from({ length: 25_000 }, (_, index) => `${folder}${index}.txt`);
  const git = (args: string[], input: string) => execFileSync("git", args, { cwd: directory, input, encoding: "utf8" });
  const blob = git(["hash-object", "-w", "--stdin"], "").trim();
  git(["update-index", "--index-info"], names.map((name) => `100644 ${blob}\t${name}\n`).join(""));
  runGit(directory, "commit", "--quiet", "--message=Many");

  const find = (query: string) => engine.request("GET", `/find/file?query=${query}`, { directory });
  for (const name of ["0.txt", "24999.txt"]) expect(await find(`/${name}`)).toEqual([folder + name]);
  writeFileSync(join(directory, "just-made.txt"), "");
  await expect.poll(() => find("just-made")).toEqual(["just-made.txt"]);

  // These files were never written to the disk, so all of them count as deleted. They are too many for a command line.
  const body = { message: "None", paths: names };
  await engine.request("POST", "/experimental/git/commit", { directory, body });
  expect(runGit(directory, "status", "--porcelain")).toBe("?? just-made.txt\n");
});

test("folders and files are told as the pages read them", async () => {
  const directory = makeRepository({ ".gitignore": "out\n", "empty.txt": "", "out/x": "1", "src/picture.png": "\0" });
  const entries = await engine.request<FileEntry[]>("GET", "/file?path=", { directory });
  expect(entries.map(({ name, type, ignored }) => [name, type, ignored])).toEqual([
    ["out", "directory", true],
    ["src", "directory", undefined],
    [".gitignore", "file", undefined],
    ["empty.txt", "file", undefined],
  ]);
  expect(await engine.request("GET", "/file?path=missing", { directory })).toEqual([]);
  expect(await engine.request("GET", "/file/content?path=src/picture.png", { directory })).toEqual({
    content: "AA==",
    encoding: "base64",
    mimeType: "image/png",
  });
  await expect(engine.request("GET", "/file/content?path=src", { directory })).rejects.toThrow("File not found");
  expect(await engine.request("GET", "/find/file?query=PICT", { directory })).toEqual(["src/picture.png"]);
});

test("what commands and other programs do to files and branches is told, each once", async () => {
  const events = await engine.events();
  const directory = makeRepository({ "a.txt": "1\n", "b.txt": "1\n", "docs/c.txt": "1\n" });
  const docs = join(directory, "docs");
  const status = () => engine.request("GET", "/file/status", { directory });
  await engine.request("GET", "/vcs", { directory: docs });
  writeFileSync(join(directory, "a.txt"), "2\n");
  const before = await status();
  const from = events.all.length;
  const told = () =>
    events.all.slice(from).flatMap(({ directory: folder = "", payload: { type, properties } }) => {
      const { file, branch } = properties as { file?: string; branch?: string };
      return type === "file.watcher.updated" || type === "vcs.branch.updated"
        ? [join(folder, file ?? branch ?? "")]
        : [];
    });
  await status();
  expect(told()).toEqual([]);
  // The counts stay, the text doesn't.
  writeFileSync(join(directory, "a.txt"), "3\n");
  expect(await status()).toEqual(before);
  await expect.poll(told).toEqual([join(directory, "a.txt")]);

  const session = await openSession(engine, events, directory);
  await session.trust();
  await session.prompt("run cp -p b.txt d.txt; echo 4 > b.txt; git switch --quiet -c next");
  await session.ended();
  await status();
  const byCommand = ["a.txt", "b.txt", "d.txt", "docs/next", "next"].map((name) => join(directory, name));
  await expect.poll(() => told().sort()).toEqual(byCommand);

  runGit(directory, "switch", "--quiet", "main");
  runGit(directory, "checkout", "--quiet", "a.txt");
  await status();
  const byOthers = ["a.txt", "docs/main", "main"].map((name) => join(directory, name));
  await expect.poll(() => told().slice(byCommand.length).sort()).toEqual(byOthers);

  const plain = makeFolder({ "letter.txt": "old" });
  const office = await openSession(engine, events, plain);
  await office.trust();
  await office.prompt("run echo new > letter.txt");
  await office.ended();
  expect(told().at(-1)).toBe(join(plain, "letter.txt"));
  events.close();
});
