import {
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  truncateSync,
  unlinkSync,
  writeFileSync,
} from "node:fs";
import { open } from "node:fs/promises";
import path from "node:path";
import type { Dialogs } from "@ostrel/shell/port";
import { chromium } from "playwright-core";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { findBrowser } from "../../../shell/src/chromium/find.mjs";
import { freshFolder } from "../../test/fake-shell";
import { attachmentMessage, type MessageEngine, messageEngine, type PageRig, pageRig } from "../../test/page-rig";
import { replaceFile } from "./markdown-export";
import { createSkills } from "./skills";
import { createWorkspaceHtmlPreviewServer } from "./workspace-html-preview";

const MIB = 1_048_576;

let folder: ReturnType<typeof freshFolder>;
let rig: PageRig;
let engine: MessageEngine;
let answers: unknown[];
let questions: unknown[];
const at = (...names: string[]) => path.join(folder.path, "outside", ...names);
const write = (name: string, text: string | Uint8Array = "text") => {
  mkdirSync(path.dirname(at(name)), { recursive: true });
  writeFileSync(at(name), text);
  return at(name);
};
const dropped = (file: string) => new File([], file);
/** The reason of a refusal, or the answer. */
const tryTo = (request: Promise<unknown>) => request.catch((error: Error) => error.message);

beforeEach(async () => {
  folder = freshFolder();
  answers = [];
  questions = [];
  const answer = async (question: unknown) => {
    questions.push(question);
    return answers.shift() as never;
  };
  const dialogs: Dialogs = {
    open: (_window, question) => answer(question),
    save: (_window, question) => answer(question),
    ask: (_window, question) => answer(question),
  };
  rig = await pageRig(folder.path, { session: "ses_1", dialogs });
  engine = await messageEngine(rig.host);
});
afterEach(async () => {
  await engine[Symbol.asyncDispose]();
  folder[Symbol.dispose]();
});

describe("what the user hands to a window", () => {
  it("grants a dropped document, but no text that calls itself one", async () => {
    const pdf = write("a.pdf", "%PDF");
    symlinkSync(write("a.txt"), at("x.pdf"));
    expect(await tryTo(rig.bridge.readDocFile({ path: pdf }))).toBe("doc preview refused: not-granted");
    expect(await rig.bridge.resolveLocalDocFile(dropped(pdf))).toEqual({
      path: pdf,
      name: "a.pdf",
      mime: "application/pdf",
      size: 4,
    });
    expect(await rig.bridge.readDocFile({ path: pdf })).toEqual({
      name: "a.pdf",
      mime: "application/pdf",
      size: 4,
      base64: "JVBERg==",
    });
    expect(await rig.bridge.resolveLocalDocFile(dropped(at("x.pdf")))).toBeNull();
    expect(await rig.bridge.resolveLocalDocFile(dropped(""))).toBeNull(); // made by a script
  });

  it("takes the first 20 of the picked documents, or none when one is too large", async () => {
    const files = Array.from({ length: 25 }, (_, index) => write(`${index}.md`));
    answers = [files, files];
    const picked = await rig.bridge.pickDocFiles();
    expect(picked.map((file) => file.name)).toEqual(files.slice(0, 20).map((file) => path.basename(file)));
    expect(rig.host.files.grants.grantedDocPathsForSender(rig.window.page.id).size).toBe(20);

    await rig.host.windows.createWindow();
    const other = rig.shell.opened.at(-1);
    truncateSync(at("7.md"), 31 * MIB);
    const request = rig.sendAs({ page: other?.page, window: other } as never, "pickDocFiles");
    expect(await tryTo(request)).toBe("7.md is too large");
    expect(rig.host.files.grants.grantedDocPathsForSender(other?.page.id ?? 0).size).toBe(0);
  });

  it("binds a window to a picked workspace only through its own operation", async () => {
    mkdirSync(at("b"), { recursive: true });
    answers = [[at("b")], [at("b")], []];
    const directory = () => rig.host.bindings.get(rig.window.page.id)?.directory;
    expect(await rig.bridge.pickWorkspaceDirectory()).toBe(at("b"));
    expect(directory()).toBe(rig.workspace);
    expect(await rig.bridge.pickDirectory()).toBe(at("b"));
    expect(directory()).toBe(at("b"));
    expect(await rig.bridge.pickDirectory()).toBeNull();
    symlinkSync(at("b"), at("link"));
    answers = [[at("link")]];
    expect(await rig.bridge.pickWorkspaceDirectory()).toBe(at("b"));
    expect(questions[0]).toMatchObject({ title: "选择工作区文件夹", folder: true, create: true, from: rig.workspace });
  });

  it("asks once for a link in the conversation, and again when the link leads elsewhere", async () => {
    const file = write("a.txt");
    symlinkSync(file, at("link.txt"));
    const url = `file://${at("link.txt")}`;
    answers = [true, false];
    expect(await rig.bridge.authorizeLocalFileLink({ url })).toMatchObject({ status: "ready", file: { path: file } });
    expect(await rig.bridge.authorizeLocalFileLink({ url })).toMatchObject({ status: "ready" });
    expect(questions).toHaveLength(1);
    unlinkSync(at("link.txt"));
    symlinkSync(write("secret.txt"), at("link.txt"));
    expect(await rig.bridge.authorizeLocalFileLink({ url })).toEqual({ status: "cancelled" });
    expect(await tryTo(rig.bridge.readDocFile({ path: at("link.txt") }))).toBe("doc preview refused: not-granted");
  });
});

it("opens a folder whose name only looks like a program's, but no program", async () => {
  mkdirSync(at("example.run"), { recursive: true });
  const file = write("build.run");
  answers = [[at("example.run")]];
  await rig.bridge.pickAttachmentDirectory();
  await rig.bridge.resolveLocalAttachment(dropped(file));
  expect(await rig.bridge.openLocalAttachment({ path: at("example.run") })).toEqual({ opened: true });
  expect(await rig.bridge.openLocalAttachment({ path: file })).toEqual({ error: "unsupported-type" });
});

it("shows the folder of any project, and follows no link out of the window's own", async () => {
  mkdirSync(at("潮汐 观察", "src"), { recursive: true });
  mkdirSync(at("outside"));
  symlinkSync(at("潮汐 观察"), at("tides"));
  symlinkSync(at("outside"), at("潮汐 观察", "linked"));
  const shown = (...names: string[]) => rig.bridge.openWorkspaceInFileManager({ directory: at(...names) });
  expect([await shown("潮汐 观察"), await shown("tides")]).toEqual([true, true]);
  await rig.bridge.setDirectory(at("tides"));
  for (const project of ["tides", "潮汐 观察"]) {
    expect([await shown(project), await shown(project, "src"), await shown(project, "linked")]).toEqual([
      true,
      true,
      false,
    ]);
  }
});

it.each(["run.sh", "id_rsa"])("takes no link that calls itself a document and leads to %s", async (name) => {
  symlinkSync(write(name), at("report.pdf"));
  answers = [true];
  expect(await rig.bridge.authorizeLocalFileLink({ url: `file://${at("report.pdf")}` })).toEqual({
    status: "error",
    reason: "unsupported-type",
  });
  expect(await rig.bridge.openLocalFile({ path: at(name) })).toEqual({ error: "not-granted" });
});

describe("a granted folder", () => {
  beforeEach(async () => {
    write("docs/b.txt", "b");
    write("docs/a.txt", "a");
    write("docs/z/inner.md");
    write("docs/.hidden");
    write("docs/node_modules/x.js");
    write("docs/large.txt", new Uint8Array(3 * MIB));
    write("docs/binary.txt", "a\0b");
    write("docs/image.png", new Uint8Array([137, 80]));
    write("docs/drawing.svg", "<svg/>");
    symlinkSync(write("secret.txt"), at("docs", "out.txt"));
    answers = [[at("docs")]];
    await rig.bridge.pickAttachmentDirectory();
  });

  it("lists what is in it, folders first, without links that lead out of it", async () => {
    const listing = await rig.bridge.listExternalDirectory({ path: at("docs") });
    expect(listing).toMatchObject({ rootPath: at("docs"), currentPath: at("docs") });
    expect(listing.parentPath).toBeUndefined();
    expect(listing.entries.map((entry) => entry.name)).toEqual([
      "z",
      "a.txt",
      "b.txt",
      "binary.txt",
      "drawing.svg",
      "image.png",
      "large.txt",
    ]);
    expect((await rig.bridge.listExternalDirectory({ path: at("docs", "z") })).parentPath).toBe(at("docs"));
  });

  it.each([
    ["a.txt", { content: "a", mime: "text/plain", size: 1 }],
    ["image.png", { dataURL: "data:image/png;base64,iVA=" }],
    ["large.txt", "external file preview refused: too-large"],
    ["binary.txt", "external file preview refused: binary"],
    ["drawing.svg", "external file preview refused: unsupported-type"],
    ["z", "external file preview refused: not-a-file"],
    ["out.txt", "external file preview refused: not-granted"],
  ])("reads %s as it should", async (name, expected) => {
    const answer = await tryTo(rig.bridge.readExternalFile({ path: at("docs", name) }));
    if (typeof expected === "string") expect(answer).toBe(expected);
    else expect(answer).toMatchObject(expected);
  });

  it("opens nothing any more once another folder has taken its name", async () => {
    renameSync(at("docs"), at("old"));
    write("private/key.txt");
    symlinkSync(at("private"), at("docs"));
    expect(await tryTo(rig.bridge.readExternalFile({ path: at("docs", "key.txt") }))).toBe(
      "external file preview refused: not-granted",
    );
  });
});

describe("attachments of the session", () => {
  it("are known from the engine, and only while the session is shown", async () => {
    const mine = write("mine.txt");
    const folderPath = at("folder");
    mkdirSync(folderPath);
    engine.messages.ses_1 = [
      attachmentMessage("ses_1", "msg_1", "prt_1", mine),
      attachmentMessage("ses_1", "msg_2", "prt_2", folderPath),
    ];
    const input = { paths: [mine, folderPath, at("gone.txt")], sessionID: "ses_1" };
    expect((await rig.bridge.inspectLocalAttachments(input)).map(({ status, type }) => [status, type])).toEqual([
      ["ready", "file"],
      ["ready", "directory"],
      ["not-granted", undefined],
    ]);
    expect(engine.asked).toHaveLength(1);

    let answer = () => {};
    engine.wait = new Promise((resolve) => {
      answer = resolve;
    });
    const late = rig.bridge.inspectLocalAttachments({ paths: [mine, at("gone.txt")], sessionID: "ses_1" });
    await new Promise((resolve) => setImmediate(resolve));
    await rig.bridge.setActiveSession("ses_2");
    answer();
    expect((await late).map(({ status }) => status)).toEqual(["unavailable", "unavailable"]);
  });

  it("may have been missed in a long session", async () => {
    engine.messages.ses_1 = Array.from({ length: 100 }, (_, index) =>
      attachmentMessage("ses_1", `msg_${index}`, "prt", "/a"),
    );
    const [inspection] = await rig.bridge.inspectLocalAttachments({ paths: [write("a.txt")], sessionID: "ses_1" });
    expect(inspection?.status).toBe("unavailable");
  });

  it("can be read through their exact message part, which grants nothing beyond", async () => {
    const file = write("mine.py");
    symlinkSync(file, at("link.txt"));
    engine.messages.ses_1 = [attachmentMessage("ses_1", "msg_1", "prt_1", at("link.txt"))];
    const request = {
      path: at("link.txt"),
      sessionID: "ses_1",
      attachmentSource: { messageID: "msg_1", partID: "prt_1" },
    };
    expect((await rig.bridge.readDocFile(request)).base64).toBe("dGV4dA==");
    expect(await rig.bridge.openLocalFile(request)).toEqual({ opened: true });
    expect(rig.host.files.grants.grantedDocPathsForSender(rig.window.page.id).size).toBe(0);
    unlinkSync(at("link.txt"));
    symlinkSync(write("secret.txt"), at("link.txt"));
    expect(await tryTo(rig.bridge.readDocFile(request))).toBe("doc preview refused: not-granted");
  });
});

describe("a file that the agent has read", () => {
  const read = (file: string, status = "completed") => ({
    info: { id: "msg_1", role: "assistant", sessionID: "ses_1" },
    parts: [
      { id: "prt_1", type: "tool", tool: "read", callID: "call_1", state: { status, input: { filePath: file } } },
    ],
  });
  const receipt = { sessionID: "ses_1", messageID: "msg_1", callID: "call_1", partID: "prt_1" };

  it("may be previewed as long as it is that file, in that session and workspace", async () => {
    const file = write("notes.txt", "notes");
    engine.messages.ses_1 = [read(file)];
    const grant = { status: "ready", file: { path: file, name: "notes.txt", mime: "text/plain" } };
    expect(await rig.bridge.authorizeReadPreview({ path: file, ...receipt })).toEqual(grant);
    const preview = () => tryTo(rig.bridge.readDocFile({ path: file, sessionID: "ses_1" }));
    expect(await preview()).toMatchObject({ base64: "bm90ZXM=" });

    writeFileSync(at("new.txt"), "other");
    renameSync(at("new.txt"), file);
    expect(await preview()).toBe("doc preview refused: stale");
    expect(await preview()).toBe("doc preview refused: not-granted");

    await rig.bridge.authorizeReadPreview({ path: file, ...receipt });
    await rig.bridge.setDirectory(at("b"));
    expect(await preview()).toBe("doc preview refused: not-granted");
  });

  it("needs a completed call that read this very path", async () => {
    const file = write("notes.txt");
    engine.messages.ses_1 = [read(file, "running")];
    expect(await rig.bridge.authorizeReadPreview({ path: file, ...receipt })).toEqual({
      status: "error",
      reason: "not-completed",
    });
    engine.messages.ses_1 = [read("/elsewhere")];
    expect(await rig.bridge.authorizeReadPreview({ path: file, ...receipt })).toEqual({
      status: "error",
      reason: "invalid-source",
    });
  });
});

describe("what the user saves", () => {
  it("goes to the chosen file under a name that every system takes", async () => {
    answers = [at("saved.md"), null];
    mkdirSync(at(), { recursive: true });
    expect(await rig.bridge.saveMarkdown({ defaultName: "Notes.MD.md", content: "# ä" })).toEqual({
      saved: true,
      path: at("saved.md"),
    });
    expect(readFileSync(at("saved.md"), "utf8")).toBe("# ä");
    expect(await rig.bridge.saveMarkdown({ defaultName: "a/b:c", content: "" })).toEqual({ saved: false });
    expect(questions).toMatchObject([{ path: "Notes.md" }, { path: "a-b-c.md" }]);
  });

  it("keeps the old file when the disk is full", async () => {
    const file = write("notes.md", "old");
    await using handle = await open(file);
    using _full = vi.spyOn(Object.getPrototypeOf(handle), "writeFile").mockRejectedValue(new Error("ENOSPC"));
    await expect(replaceFile(file, "new")).rejects.toThrow("ENOSPC");
    expect([readFileSync(file, "utf8"), readdirSync(at())]).toEqual(["old", ["notes.md"]]);
  });

  it("replaces a file behind a link, with the rights that it had", async () => {
    const file = write("real.md", "old");
    chmodSync(file, 0o660);
    symlinkSync(file, at("link.md"));
    await replaceFile(at("link.md"), "new");
    expect([readFileSync(file, "utf8"), statSync(file).mode & 0o777]).toEqual(["new", 0o660]);
  });
});

describe("the preview of a workspace's pages", () => {
  it("serves the page and its neighbours to whoever has the key, and nothing hidden or outside", async () => {
    const page = path.join(rig.workspace, "site a", "index.html");
    mkdirSync(path.dirname(page));
    writeFileSync(page, "<p>hi");
    writeFileSync(path.join(rig.workspace, ".env"), "SECRET");
    writeFileSync(path.join(rig.workspace, "app.js"), "1");
    writeFileSync(path.join(rig.workspace, "gbk.html"), Buffer.from([0xd6, 0xd0]));
    symlinkSync(write("secret.txt"), path.join(rig.workspace, "out.txt"));
    symlinkSync(path.join(rig.workspace, ".env"), path.join(rig.workspace, "env.txt"));
    const report = path.join(rig.workspace, ".out", "report.html");
    mkdirSync(path.dirname(report));
    writeFileSync(report, "");
    const { url } = await rig.bridge.workspaceHtmlPreviewURL({ path: page });
    const get = async (address: string, headers = {}) => {
      const response = await fetch(new URL(address, url), { headers });
      return [response.status, response.headers.get("content-type"), await response.text()];
    };
    try {
      expect(await get(url)).toEqual([200, "text/html; charset=utf-8", "<p>hi"]);
      expect(await get("../app.js")).toEqual([200, "text/javascript; charset=utf-8", "1"]);
      expect((await get("../gbk.html"))[1]).toBe("text/html"); // the page itself names its encoding
      for (const address of [
        "../.env",
        "../env.txt",
        "../.out/report.html",
        "../out.txt",
        "../..%2f..%2fetc/passwd",
        "/0000/app.js",
      ]) {
        expect((await get(address))[0]).toBe(404);
      }
      expect((await get((await rig.bridge.workspaceHtmlPreviewURL({ path: report })).url))[0]).toBe(200);
      expect((await get("../.env"))[0]).toBe(404);
    } finally {
      await rig.host.files.workspaceHtmlPreviewServer.stop();
    }
    await expect(get(url)).rejects.toThrow();
  });

  it("keeps what a page stores from the pages of other projects", async () => {
    const server = createWorkspaceHtmlPreviewServer();
    const browser = await chromium.launch({ executablePath: findBrowser() ?? "" });
    try {
      const page = await browser.newPage();
      write("outer/index.html");
      write("outer/inner/index.html");
      write("other/index.html");
      symlinkSync(at("outer"), at("link"));
      const found: unknown[] = [];
      for (const name of ["outer", "outer/inner", "other", "link"]) {
        const absolutePath = at(name, "index.html");
        await page.goto(await server.urlFor({ workspaceDirectory: at(name), absolutePath }));
        found.push(await page.evaluate(() => localStorage.getItem("project")));
        await page.evaluate((project) => localStorage.setItem("project", project), name);
      }
      expect(found).toEqual([null, null, null, "outer"]);
    } finally {
      await browser.close();
      await server.stop();
    }
  });
});

it("installs a skill over its older self and removes it", async () => {
  const home = path.join(folder.path, "home");
  const skills = createSkills({ shell: rig.shell, home });
  const request = { sender: undefined as never, window: rig.window };
  write("tide tables/SKILL.md", "1");
  write("tide tables/old.txt");
  const installed = { name: "tide tables", location: path.join(home, ".config/orvane/skill/tide tables") };
  mkdirSync(at("links"));
  symlinkSync("../tide tables", at("links", "tide tables"));
  answers = [[at("links", "tide tables")], [at("tide tables")], [at("plain")], []];
  expect(await skills.installSkill(request)).toEqual(installed);
  write("tide tables/SKILL.md", "2");
  unlinkSync(at("tide tables/old.txt"));
  expect(await skills.installSkill(request)).toEqual(installed);
  expect(readFileSync(path.join(installed.location, "SKILL.md"), "utf8")).toBe("2");
  expect(readFileSync(path.join(installed.location, "old.txt"), "utf8")).toBe("text");
  expect(await skills.installSkill(request)).toEqual({ error: "该目录下没有 SKILL.md" });
  expect(await skills.installSkill(request)).toBeNull();
  expect(await skills.removeSkill(request, "tide tables")).toEqual({ error: "invalid name" });
  mkdirSync(path.join(home, ".config/orvane/skill/tides"));
  expect(await skills.removeSkill(request, "tides")).toEqual({ ok: true });
  expect(await skills.removeSkill(request, "tides")).toEqual({ error: "not found" });
});
