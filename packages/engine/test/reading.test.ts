import {
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import type { FileStatusEntry, ProjectInfo, Skill } from "@ostrel/protocol/engine";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type StandIn, startEngine } from "./standin";
import { makeFolder, makeRepository, runGit, setAuthor } from "./workspace";

let engine: StandIn;

beforeAll(async () => {
  // As when it is started from within a git command of another repository.
  engine = await startEngine({ env: { GIT_DIR: "/elsewhere/.git", GIT_WORK_TREE: "/elsewhere" } });
});
afterAll(() => engine.stop());

/** Everything that a window asks of a folder that was only opened. */
async function lookAt(directory: string): Promise<void> {
  const paths = ["/project/current", "/vcs", "/file/status", "/file", "/find/file?query=a", "/experimental/worktree"];
  for (const path of ["a.txt", "new.txt", "inner"]) paths.push(`/file/diff?path=${path}`, `/file?path=${path}`);
  // The answers don't matter here, only the programs that the requests start.
  for (const path of paths) await engine.fetch("GET", path, { directory }).then((response) => response.text());
}

/** A changed repository, and a program that leaves a mark when it runs. */
function makeTrap() {
  const directory = makeRepository({ "a.txt": "one\n", "b.txt": "same\n", inner: "a file\n" });
  writeFileSync(join(directory, "a.txt"), "two\n");
  writeFileSync(join(directory, "new.txt"), "new\n");
  const folder = makeFolder();
  const [program, mark] = [join(folder, "program"), join(folder, "mark")];
  writeFileSync(program, `#!/bin/sh\necho "$0 $*" >> '${mark}'\nexit 1\n`, { mode: 0o755 });
  const set = (name: string, value: string) => runGit(directory, "config", name, value);
  return { directory, program, set, ran: () => (existsSync(mark) ? readFileSync(mark, "utf8") : "") };
}

type Trap = ReturnType<typeof makeTrap>;

/** The newest version of a.txt is missing, and its origin is reached by the program. */
function makePartial({ directory, set }: Trap, url: string): void {
  const object = runGit(directory, "rev-parse", "HEAD:a.txt").trim();
  rmSync(join(directory, ".git/objects", object.slice(0, 2), object.slice(2)));
  set("core.repositoryFormatVersion", "1");
  set("extensions.partialClone", "origin");
  set("remote.origin.promisor", "true");
  set("remote.origin.url", url);
}

const TRAPS: Record<string, (trap: Trap) => string | undefined> = {
  "a watcher of files": ({ set, program }) => void set("core.fsmonitor", program),
  "programs that compare": ({ directory, set, program }) => {
    writeFileSync(join(directory, ".gitattributes"), "* diff=own\n");
    for (const name of ["diff.external", "diff.own.command", "diff.own.textconv"]) set(name, program);
  },
  "a hook for the index": ({ directory, set, program }) => {
    mkdirSync(join(directory, "hooks"));
    writeFileSync(join(directory, "hooks/post-index-change"), readFileSync(program), { mode: 0o755 });
    set("core.hooksPath", "hooks");
    // As in an unpacked archive: the times are others, the text is the same.
    utimesSync(join(directory, "b.txt"), 1, 1);
  },
  "the way to a missing object, by SSH": (trap) => {
    makePartial(trap, "ssh://example.invalid/x");
    trap.set("core.sshCommand", trap.program);
  },
  "the way to a missing object, by a program": (trap) => {
    makePartial(trap, `ext::${trap.program}`);
    trap.set("protocol.ext.allow", "always");
  },
  "the way to a missing object, in another folder": (trap) => {
    makePartial(trap, "/");
    trap.set("remote.origin.uploadpack", trap.program);
  },
  "a repository in place of a file": ({ directory, set, program }) => {
    rmSync(join(directory, "inner"));
    mkdirSync(join(directory, "inner"));
    const inner = join(directory, "inner");
    runGit(inner, "init", "--quiet");
    writeFileSync(join(inner, "x"), "x");
    runGit(inner, "add", "x");
    runGit(inner, "-c", "user.name=x", "-c", "user.email=x", "commit", "--quiet", "--message=x");
    runGit(directory, "rm", "--quiet", "--cached", "inner");
    runGit(directory, "-c", "advice.addEmbeddedRepo=false", "add", "inner");
    for (const name of ["diff.external", "core.fsmonitor"]) runGit(inner, "config", name, program);
    set("diff.submodule", "diff");
  },
  "a bare repository among the files": ({ directory, program }) => {
    const inner = join(directory, "examples");
    runGit(directory, "clone", "--quiet", "--bare", ".", "examples");
    for (const [name, value] of [
      ["core.bare", "false"],
      ["core.worktree", "."],
      ["core.fsmonitor", program],
    ]) {
      runGit(directory, "config", "--file", join(inner, "config"), name ?? "", value ?? "");
    }
    return inner;
  },
};

test.each(Object.entries(TRAPS))("looking at a folder doesn't run %s", async (_name, setTrap) => {
  const trap = makeTrap();
  const inner = setTrap(trap);
  await lookAt(trap.directory);
  if (inner) await lookAt(inner);
  expect(trap.ran()).toBe("");
});

function keepApart(directory: string): void {
  renameSync(join(directory, ".git"), join(directory, "store"));
  writeFileSync(join(directory, ".git"), "gitdir: store\n");
}

/** Ways by which git, run in the folder, works on the files or the history of another repository. */
const DETOURS: Record<string, (directory: string, home: string) => void> = {
  "its settings": (directory, home) => runGit(directory, "config", "core.worktree", home),
  "the settings of a folder that it names": (directory, home) => {
    runGit(directory, "config", "core.worktree", home);
    keepApart(directory);
  },
  "the same to a folder around it": (directory) => {
    runGit(directory, "config", "core.worktree", dirname(directory));
    keepApart(directory);
  },
  "a file in place of its .git": (directory, home) => {
    rmSync(join(directory, ".git"), { recursive: true });
    writeFileSync(join(directory, ".git"), `gitdir: ${home}/.git\n`);
  },
  "the place of another working tree": (directory, home) => {
    const linked = join(makeFolder(), "linked");
    runGit(home, "worktree", "add", "--quiet", linked);
    rmSync(join(directory, ".git"), { recursive: true });
    writeFileSync(join(directory, ".git"), readFileSync(join(linked, ".git")));
  },
  "a shared history": (directory, home) => writeFileSync(join(directory, ".git/commondir"), `${home}/.git\n`),
};

test.each(Object.entries(DETOURS))("a folder that leads git elsewhere by %s has no repository", async (_, lead) => {
  const home = makeRepository({ ".profile": "mine\n" });
  const directory = makeRepository({ ".profile": "theirs\n" });
  lead(directory, home);
  writeFileSync(join(home, ".profile"), "mine, changed\n");
  writeFileSync(join(directory, "new.txt"), "new\n");
  const before = runGit(home, "status", "--porcelain=v2", "--branch");
  const ask = (method: string, path: string, body?: unknown) => engine.request(method, path, { directory, body });
  expect(await ask("GET", "/project/current")).toMatchObject({ id: "global" });
  expect(await ask("GET", "/file/status")).toEqual([]);
  expect(await ask("GET", "/file/diff?path=.profile")).toMatchObject({ reason: "unsupported" });
  for (const action of ["commit", "discard"]) {
    const asked = ask("POST", `/experimental/git/${action}`, { message: "x", paths: [".profile", "new.txt"] });
    await expect(asked, action).rejects.toThrow("keeps its files elsewhere");
  }
  expect(readFileSync(join(home, ".profile"), "utf8")).toBe("mine, changed\n");
  expect(runGit(home, "status", "--porcelain=v2", "--branch")).toBe(before);
});

test("a project's skills are plain files of its own, the user's may be links", async () => {
  const elsewhere = makeFolder({ "SKILL.md": "---\nname: elsewhere\n---\n" });
  const text = (name: string) => `---\nname: ${name}\n---\n`;
  const directory = makeFolder({
    ".orvane/skill/plain/SKILL.md": text("plain"),
    ".orvane/skill/huge/SKILL.md": text("huge").padEnd(1_000_000),
    "docs/shared.md": text("shared"),
  });
  const own = join(engine.home, ".config/orvane/skill");
  mkdirSync(own, { recursive: true });
  symlinkSync(elsewhere, join(own, "linked"));
  for (const [name, target] of Object.entries({
    endless: "/dev/zero",
    outside: join(elsewhere, "SKILL.md"),
    shared: "../../../docs/shared.md",
  })) {
    mkdirSync(join(directory, ".orvane/skill", name));
    symlinkSync(target, join(directory, ".orvane/skill", name, "SKILL.md"));
  }
  const skills = await engine.request<Skill[]>("GET", "/skill", { directory });
  expect(skills.map(({ name }) => name).sort()).toEqual(["elsewhere", "plain", "shared"]);
});

test("worktrees, submodules and subfolders are the repositories that they were", async () => {
  const origin = makeRepository({ "a.txt": "1\n" });
  const shelf = makeFolder();
  runGit(shelf, "clone", "--quiet", "--bare", origin, "bare.git");
  runGit(join(shelf, "bare.git"), "worktree", "add", "--quiet", "-b", "linked", join(shelf, "linked"));
  const main = makeRepository({ "sub/a.txt": "1\n" });
  runGit(main, "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", origin, "module");
  runGit(main, "commit", "--quiet", "--message=module");
  const apart = makeRepository({ "a.txt": "1\n" });
  mkdirSync(join(shelf, "store"));
  runGit(apart, "init", "--quiet", `--separate-git-dir=${join(shelf, "store/.git")}`);
  for (const directory of [join(shelf, "linked"), join(main, "module"), join(main, "sub"), apart]) {
    setAuthor(directory);
    writeFileSync(join(directory, "a.txt"), "2\n");
    const status = () => engine.request<FileStatusEntry[]>("GET", "/file/status", { directory });
    expect(await status()).toEqual([{ path: "a.txt", status: "modified", added: 1, removed: 1 }]);
    expect(await engine.request<ProjectInfo>("GET", "/project/current", { directory })).toMatchObject({ vcs: "git" });
    await engine.request("POST", "/experimental/git/commit", { directory, body: { message: "Two" } });
    expect(await status()).toEqual([]);
  }
});

test("a working tree inside another one is listed where it is, also when it was moved by hand", async () => {
  const main = makeRepository({ "a.txt": "1\n" });
  runGit(main, "worktree", "add", "--quiet", "tree");
  const directory = join(main, "moved");
  renameSync(join(main, "tree"), directory);
  const { sandboxes } = await engine.request<ProjectInfo>("GET", "/project/current", { directory });
  expect(sandboxes).toContain(directory);
});

test("what the user asks for runs hooks and filters, and fetches what a partial clone lacks", async () => {
  const origin = makeRepository({ "a.txt": "a\n", "far/b.txt": "b\n" });
  runGit(origin, "config", "uploadpack.allowFilter", "true");
  const shelf = realpathSync(makeFolder());
  const directory = join(shelf, "partial");
  runGit(shelf, "clone", "--quiet", "--filter=blob:none", "--sparse", `file://${origin}`, "partial");
  setAuthor(directory);
  const missing = () => runGit(directory, "rev-list", "--objects", "--all", "--missing=print").match(/^\?/gm)?.length;
  expect(missing()).toBe(1);
  runGit(directory, "config", "filter.large.clean", "tr a-z A-Z");
  writeFileSync(join(directory, ".git/info/attributes"), "*.big filter=large\n");
  writeFileSync(join(directory, ".git/hooks/post-commit"), "#!/bin/sh\ntouch ../committed\n", { mode: 0o755 });
  writeFileSync(join(directory, "a.txt"), "changed\n");
  writeFileSync(join(directory, "x.big"), "large\n");
  expect(await engine.request("GET", "/file/status", { directory })).toHaveLength(2);
  await engine.request("POST", "/experimental/git/commit", { directory, body: { message: "Two" } });
  expect(existsSync(join(shelf, "committed"))).toBe(true);
  expect(runGit(directory, "show", "HEAD:x.big")).toBe("LARGE\n");
  expect(runGit(directory, "ls-tree", "-r", "--name-only", "HEAD")).toBe("a.txt\nfar/b.txt\nx.big\n");
  const made = await engine.request<{ directory: string }>("POST", "/experimental/worktree", { directory });
  expect(readFileSync(join(made.directory, "a.txt"), "utf8")).toBe("changed\n");
});

test("a version that a partial clone lacks is named with the command that fetches it", async () => {
  const origin = makeRepository({ "a.txt": "old\n" });
  runGit(origin, "config", "uploadpack.allowFilter", "true");
  writeFileSync(join(origin, "a.txt"), "new\n");
  runGit(origin, "commit", "--quiet", "--all", "--message=new");
  const directory = join(makeFolder(), "partial");
  runGit(origin, "clone", "--quiet", "--filter=blob:none", `file://${origin}`, directory);
  runGit(directory, "reset", "--quiet", "--soft", "HEAD~1");
  const preview = () => engine.request("GET", "/file/diff?path=a.txt", { directory });
  await expect(preview()).rejects.toThrow("run git diff HEAD to fetch it");
  runGit(directory, "diff", "HEAD");
  expect(await preview()).toMatchObject({ hunks: [{ lines: ["-old", "+new"] }] });
});
