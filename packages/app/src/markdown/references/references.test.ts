import { expect, test } from "vitest";
import { processorTimeOf } from "../../../test/processorTime";
import {
  labelPrefixedStart,
  resolvedArtifact,
  workspaceArtifactReferenceLabel,
  workspaceDownloadMentionRange,
} from "./labels";
import { createReferenceListingCache } from "./listingCache";
import { namedFile, relativeWorkspaceReferenceCandidates } from "./mentions";
import { createWorkspaceReferenceVerifier } from "./verifier";

test.each([
  ["See docs/report.pdf. Or src/a.ts:12:3, (b.md)", ["docs/report.pdf", "src/a.ts:12:3", "b.md"]],
  ["https://example.org/a.md and name.md5 a.org", []],
  ["见 增长50%.docx 和 工资表#3.xlsx", ["增长50%.docx", "50%.docx", "工资表#3.xlsx", "#3.xlsx"]],
  ["/work/any.xyz C:\\a\\b.q", ["/work/any.xyz", "C:\\a\\b.q"]],
  ["See src\\_x\\a.ts, .\\b.ts and \\\\nas\\w\\c.ts", ["src\\_x\\a.ts", ".\\b.ts", "\\\\nas\\w\\c.ts"]],
  ["See re\u0301sume\u0301.md", ["re\u0301sume\u0301.md"]],
  ["请看docs/notes.md文件，以及 报告.md。", ["docs/notes.md", "报告.md"]],
  ["and/or 见/work/any.xyz。又", ["/work/any.xyz"]],
  ["路径见/work/a.ts。", ["路径见/work/a.ts", "/work/a.ts"]],
  ["改了a.ts和b.ts", ["改了a.ts和b.ts", "a.ts", "b.ts"]],
  ["（见 /work/a.ts）", ["/work/a.ts）", "/work/a.ts"]],
  // The end of the scheme, "x:", looks like a drive; nothing is found there.
  ["sandbox:/work/out.bin", ["x:/work/out.bin", "sandbox:/work/out.bin"]],
])("%j mentions %j", (text, mentions) => {
  expect(relativeWorkspaceReferenceCandidates(text)).toEqual(mentions);
});

test("a workspace's own path may hold any sign", () => {
  const text = "See /home/C# 100%/src/a.ts:3 and ./b.ts.";
  const mentions = ["/home/C# 100%/src/a.ts:3", "./b.ts"];
  expect(relativeWorkspaceReferenceCandidates(text, "/home/C# 100%")).toEqual(mentions);
});

test("a long word without an end is no trouble, and 100 mentions are enough", () => {
  const word = `${"QUJD".repeat(50_000)}.`;
  expect(processorTimeOf(() => relativeWorkspaceReferenceCandidates(word))).toBeLessThan(1000);
  const escaped = "中文\\".repeat(10_000);
  expect(processorTimeOf(() => relativeWorkspaceReferenceCandidates(escaped))).toBeLessThan(1000);
  const many = Array.from({ length: 150 }, (_, index) => `f${index}.md`).join(" ");
  expect(relativeWorkspaceReferenceCandidates(many).length).toBe(100);
});

test.each([
  ["请下载：《report.xlsx》。", "下载：《report.xlsx》"],
  ["无法下载：《report.xlsx》。", undefined],
  ["You can't download report.xlsx", undefined],
  ["download report.xlsx now", "download report.xlsx"],
  ["see report.xlsx", undefined],
])("the download phrase in %j is %j", (text, phrase) => {
  const start = text.indexOf("report.xlsx");
  const range = workspaceDownloadMentionRange(text, start, start + "report.xlsx".length);
  expect(range ? text.slice(range.start, range.end) : undefined).toBe(phrase);
});

test("marks and file types belong to a mention, and leave its label", () => {
  const text = "see 📎 Excel：a.xlsx";
  expect(labelPrefixedStart(text, text.indexOf("a.xlsx"))).toBe(text.indexOf("📎"));
  expect(labelPrefixedStart("see a.xlsx", 4)).toBe(4);
  expect(workspaceArtifactReferenceLabel("📎 Excel：Budget", "out/a.xlsx")).toBe("Budget");
  expect(workspaceArtifactReferenceLabel("📎 Excel：", "out/a.xlsx")).toBe("a.xlsx");
  expect(workspaceArtifactReferenceLabel("点击下载", "out/a.xlsx")).toBe("a.xlsx");
});

test("a document is one of the known files, by its path or by its only name", () => {
  const known = ["out/a.pdf", "b/c.pdf", "d/c.pdf"];
  expect(resolvedArtifact("a.pdf", "/work", known)).toEqual({
    relativePath: "out/a.pdf",
    absolutePath: "/work/out/a.pdf",
  });
  expect(resolvedArtifact("c.pdf", "/work", known)).toBeNull();
  expect(resolvedArtifact("a.pdf", "/work", known, "/work/other/a.pdf")).toBeNull();
  expect(resolvedArtifact("A.PDF", "C:\\w", ["a.pdf"])?.relativePath).toBe("a.pdf");
});

const file = (path: string) => ({ name: path, path, absolute: `/work/${path}`, type: "file" as const });

test("the verifier confirms files only, asks for each folder once, and fails when it is out of date", async () => {
  let isCurrent = true;
  let listings = 0;
  const verify = createWorkspaceReferenceVerifier({
    directory: "/work",
    trustedArtifactPaths: [],
    isCurrent: () => isCurrent,
    listFiles: async () => {
      listings += 1;
      return [file("a.md"), { ...file("b.md"), type: "directory" as const }];
    },
    findFiles: async () => [],
  });
  expect(await verify(["a.md", "a.md", "b.md", "none.md"])).toEqual(new Map([["a.md", "/work/a.md"]]));
  await verify(["a.md"]);
  expect(listings).toBe(1);
  const late = verify(["c.md"]);
  isCurrent = false;
  await expect(late).rejects.toThrow("stale");
  await expect(verify(["a.md"])).rejects.toThrow("stale workspace reference owner");
});

test("a failed listing is asked for again", async () => {
  let isBroken = true;
  const verify = createWorkspaceReferenceVerifier({
    directory: "/work",
    trustedArtifactPaths: [],
    isCurrent: () => true,
    listFiles: async () => {
      if (isBroken) throw new Error("busy");
      return [file("a.md")];
    },
    findFiles: async () => [],
  });
  await expect(verify(["a.md"])).rejects.toThrow("listing-failed");
  isBroken = false;
  expect((await verify(["a.md"])).size).toBe(1);
});

test("a folder that can't be read holds up the other files until the last try only", async () => {
  const verify = createWorkspaceReferenceVerifier({
    directory: "/work",
    trustedArtifactPaths: [],
    isCurrent: () => true,
    listFiles: async (_directory, path) => {
      if (path.includes("locked")) throw new Error("EACCES");
      return [{ ...file("lib/a.ts"), name: "a.ts" }];
    },
    findFiles: async () => [],
  });
  const mentions = ["lib/a.ts", "locked/b.ts"];
  await expect(verify(mentions)).rejects.toThrow("listing-failed");
  expect([...(await verify(mentions, undefined, true)).keys()]).toEqual(["lib/a.ts"]);
});

test("listings are shared for half a minute, unless they are too big", async () => {
  let now = 0;
  let loads = 0;
  const cache = createReferenceListingCache(() => now);
  const load = async () => {
    loads += 1;
    return [file("a.md")];
  };
  await Promise.all([cache.list("/work", "", load), cache.list("/work", "", load)]);
  now = 29_000;
  await cache.list("/work", "", load);
  expect(loads).toBe(1);
  now = 31_000;
  await cache.list("/work", "", load);
  expect(loads).toBe(2);
  const huge = async () => {
    loads += 1;
    return ["x".repeat(1_100_000)];
  };
  await cache.find("/work", "x", 10, huge);
  await cache.find("/work", "x", 10, huge);
  expect(loads).toBe(4);
});

test.each([
  ["src/a.ts#L3-L7", "src/a.ts#L3"],
  ["src/a.ts:10-20", "src/a.ts:10"],
  ["src/a.ts:L10, 20", "src/a.ts:10"],
  ["docs/指南.md#第一节", "docs/指南.md"],
  ["README.md?plain=1", "README.md"],
  ["/home/C# 100%/a.md#usage", "/home/C# 100%/a.md"],
  ["#usage", "#usage"],
  ["https://a.example/b.md#usage", "https://a.example/b.md#usage"],
])("%s names the file %s", (text, file) => {
  expect(namedFile(text, "/home/C# 100%")).toBe(file);
});
