import type { FileEntry } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { answerMessage, toolPart, userMessage } from "../../../test/records";
import { createReferenceContextResolver } from "./referenceContext";
import {
  type ReferenceResolutionRequest,
  resolveAndReadWorkspaceReference,
  resolveWorkspaceReference,
} from "./referenceResolver";
import {
  isDocumentReferenceTarget,
  isFileLikeReference,
  matchReferenceToPaths,
  parseFileReference,
  readToolReference,
  resolveFileReferenceInWorkspace,
} from "./references";

test.each([
  ["notes.md#L3C2", { path: "notes.md", line: 3, column: 2 }],
  ["notes.md:7", { path: "notes.md", line: 7 }],
  ["a%20b.md", { path: "a b.md" }],
  ["sandbox:/mnt/data/r.pdf:2", { path: "/mnt/data/r.pdf", line: 2 }],
  ["sandbox:/C:/r.pdf", { path: "C:/r.pdf" }],
  ["notes.md#L0", undefined],
  ["notes.md:0", undefined],
  ["notes.md#intro", undefined],
  ["https://host.test/a.md", undefined],
  ["file:///a.md", undefined],
  ["%E5%A2%9E%E9%95%BF50%.docx", { path: "增长50%.docx" }],
  ["工资表#3.xlsx:2", { path: "工资表#3.xlsx", line: 2 }],
  ["sandbox:r.pdf", undefined],
])("%s as a reference", (text, reference) => {
  expect(parseFileReference(text)).toEqual(reference);
});

test("only what can be a file is looked up", () => {
  expect(["src/a.ts", "/etc/hosts", ".env.json", "App.vue", "main.kt"].every(isFileLikeReference)).toBe(true);
  expect(["src/a", "../a.ts", "e.g", "example.com"].some(isFileLikeReference)).toBe(false);
  expect(["sandbox:/a/b.pdf", "plan.md#L3"].every(isDocumentReferenceTarget)).toBe(true);
  expect(["sandbox://a.pdf", "main.ts"].some(isDocumentReferenceTarget)).toBe(false);
});

test("a reference leads into the workspace or nowhere", () => {
  const resolve = resolveFileReferenceInWorkspace;
  expect(resolve("C:\\Work", "docs/a.md:3")).toEqual({ absolutePath: "C:\\Work\\docs\\a.md", line: 3 });
  expect(resolve("/w", "/w/a")).toEqual({ absolutePath: "/w/a" });
  expect(resolve("/w", "/v/a.md")).toBeUndefined();
  expect(resolve("/w", "./docs/a.md")).toEqual({ absolutePath: "/w/docs/a.md" });
  const odd = "/home/C# 100%?";
  for (const text of [
    "a%20b.ts:3",
    `${odd}/a b.ts:3`,
    `${encodeURI(odd)}/a%20b.ts:3`,
    `${encodeURIComponent(odd)}/a b.ts#L3`,
  ]) {
    expect(resolve(odd, text), text).toEqual({ absolutePath: `${odd}/a b.ts`, line: 3 });
  }
  expect(resolve(odd, `${odd}/../a.ts`)).toBeUndefined();
  expect(matchReferenceToPaths("/w", ["a/x.md", "b/y.md"], "x.md")).toBe("a/x.md");
  expect(matchReferenceToPaths("/w", ["a/x.md", "b/x.md"], "x.md")).toBeUndefined();
  expect(matchReferenceToPaths("C:/w", ["a/X.md"], "c:/W/A/x.MD")).toBe("a/X.md");
});

// Against a listing of the workspace

interface World {
  readonly directory?: string;
  /** Ignored ones begin with "!". */
  readonly files: readonly string[];
  readonly request?: Partial<ReferenceResolutionRequest>;
}

function requestIn({ directory = "/w", files, request }: World, rawTarget: string) {
  const entries = files.map((file): FileEntry => {
    const path = file.replace(/^!/, "");
    const name = path.slice(path.lastIndexOf("/") + 1);
    return { name, path, absolute: `${directory}/${path}`, type: "file", ignored: file.startsWith("!") };
  });
  const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf("/")));
  return {
    requestID: 1,
    directory,
    rawTarget,
    isCurrent: () => true,
    listFiles: async (_: string, folder: string) =>
      entries.filter((each) => folderOf(each.path).toLowerCase() === folder.toLowerCase()),
    findFiles: async (_: string, name: string) =>
      entries.filter((each) => each.name.normalize().includes(name.normalize())).map(({ path }) => path),
    ...request,
  };
}

/** The path that was found, or the reason why there is none. */
async function resolveIn(world: World, target: string): Promise<string> {
  const result = await resolveWorkspaceReference(requestIn(world, target));
  return result.ok ? (result.request ?? result.directory).relativePath : result.reason;
}

const REPORTS: World = { files: ["report.md", "docs/report.md", "docs/a.PDF", "!build/out.pdf", "!build/out.md"] };

const IN_DOCS: World = { ...REPORTS, request: { documentPath: "/w/docs/notes.md" } };

const ODD: World = { files: ["50%.docx", "a%20b.md", "a b.ts", "C#.md", "notes.md", "..%2Fkey.md", "报告%20终.md"] };

test.each<[World, string, string]>([
  [ODD, "50%.docx", "50%.docx"],
  [ODD, "./a%20b.md", "a%20b.md"],
  [ODD, "%E6%8A%A5%E5%91%8A%20%E7%BB%88.md", "报告%20终.md"],
  [ODD, "/w/a%20b.ts:3", "a b.ts"],
  [ODD, "C#.md", "C#.md"],
  [ODD, "notes.md#package.json", "notes.md"],
  [ODD, "..%2Fkey.md", "invalid-target"],
  [ODD, "../50%.docx", "invalid-target"],
  [ODD, "/v/50%.docx", "outside-workspace"],
  [{ ...ODD, request: { documentPath: "/w/docs/a.md" } }, "../C#.md", "C#.md"],
  [IN_DOCS, "report.md", "docs/report.md"],
  [IN_DOCS, "../report.md", "report.md"],
  [IN_DOCS, "docs/report.md", "docs/report.md"],
  [IN_DOCS, "../../report.md", "invalid-target"],
  [{ ...REPORTS, directory: "C:\\Work" }, "c:/work/docs/a.pdf:3", "docs/a.pdf"],
  [{ ...REPORTS, directory: "/Users/u/proj" }, "/Users/u/Proj/a.md", "outside-workspace"],
  [{ ...REPORTS, directory: "/home/C# 100%" }, "/home/C# 100%/docs/report.md", "docs/report.md"],
  [{ ...REPORTS, directory: "/home/C# 100%" }, "./docs/report.md", "docs/report.md"],
  [REPORTS, "/w", "outside-workspace"],
  [REPORTS, "notes.md#L0", "invalid-target"],
  [REPORTS, "docs/report.md", "docs/report.md"],
  [REPORTS, "report.md", "ambiguous"],
  [{ ...REPORTS, request: { contextPaths: ["/w/docs/report.md"] } }, "report.md", "docs/report.md"],
  [{ files: ["deep/only.md"] }, "only.md", "deep/only.md"],
  [{ files: [] }, "only.md", "missing"],
  [{ files: ["cafe\u0301.md"] }, "caf\u00e9.md", "cafe\u0301.md"],
  [{ files: ["docs/cafe\u0301.md"] }, "caf\u00e9.md", "docs/cafe\u0301.md"],
  [REPORTS, "build/out.pdf", "build/out.pdf"],
  [REPORTS, "build/out.md", "ignored-protected"],
  [{ ...REPORTS, request: { trustedArtifactPaths: ["build/out.md"] } }, "build/out.md", "build/out.md"],
  [{ ...REPORTS, request: { findFiles: async () => Array(200).fill("x.md") } }, "x.md", "ambiguous"],
  [{ ...REPORTS, request: { listFiles: () => Promise.reject(new Error("gone")) } }, "report.md", "listing-failed"],
  [{ ...REPORTS, request: { isCurrent: () => false } }, "report.md", "stale"],
])("%j: %s is %s", async (world, target, outcome) => {
  expect(await resolveIn(world, target)).toBe(outcome);
});

test("a resolved file keeps the line or section that was asked for", async () => {
  const request = requestIn({ directory: "C:\\Work", files: ["Docs/a.PDF"] }, "c:/work/Docs/a.PDF:3");
  expect(await resolveWorkspaceReference(request)).toMatchObject({ request: { relativePath: "Docs/a.PDF", line: 3 } });
  const section = requestIn(ODD, "C#.md#usage");
  expect(await resolveWorkspaceReference(section)).toMatchObject({
    request: { relativePath: "C#.md", section: "usage" },
  });
});

test("links to dot files are drawn only where the turn has touched one", async () => {
  let searches = 0;
  const findFiles = async () => {
    searches += 1;
    return ["app/.json"];
  };
  const request = { findFiles, referenceIntent: "decoration" as const };
  const world = { files: ["app/.json"], request };
  expect(await resolveIn(world, ".json")).toBe("missing");
  expect(searches).toBe(0);
  expect(await resolveIn({ ...world, request: { ...request, trustedArtifactPaths: ["app/.json"] } }, ".json")).toBe(
    "app/.json",
  );
});

test("reading takes a bare name literally, and drops what nobody waits for", async () => {
  let isCurrent = true;
  const read = (target: string) =>
    resolveAndReadWorkspaceReference({
      ...requestIn({ ...REPORTS, request: { isCurrent: () => isCurrent } }, target),
      readFile: async (path) => {
        if (path.endsWith("PDF")) throw new Error("unreadable");
        if (target === "docs/report.md") isCurrent = false;
        return path;
      },
    });
  expect(await read("report.md")).toMatchObject({ status: "ready", file: "/w/report.md" });
  expect(await read("docs/a.PDF")).toEqual({ status: "failed" });
  expect(await read("missing.md")).toEqual({ status: "blocked" });
  expect(await read("docs/report.md")).toEqual({ status: "stale" });
});

test("a turn's calls give its references their context", () => {
  const messages = [userMessage("msg_u", 1), answerMessage("msg_a", 2), answerMessage("msg_b", 3)];
  const parts = {
    msg_a: [toolPart("read", { input: { filePath: " /w/docs/a.md " } })],
    msg_b: [toolPart("bash", { input: { workdir: "/w/sub" } }, { messageID: "msg_b" })],
  };
  const lookUp = createReferenceContextResolver({
    directory: "/w",
    sessionID: "ses_1",
    messages,
    partsByMessageID: parts,
  });
  expect(lookUp("msg_b", "x.md")).toEqual({ turnID: "msg_u", paths: ["docs/a.md", "sub/x.md"] });
  expect(lookUp("msg_a", "x.md")).toBe(lookUp("msg_u", "x.md"));
  expect(lookUp("msg_z")).toBeUndefined();
  expect(readToolReference(toolPart("Read", { input: { path: "a" } }))).toEqual({
    rawTarget: "a",
    readSource: { sessionID: "ses_1", messageID: "msg_a", callID: "call_1", partID: "prt_1" },
  });
});
