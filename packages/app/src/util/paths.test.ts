import { describe, expect, test } from "vitest";
import {
  decodeReferenceText,
  fileExtension,
  isAbsoluteWorkspacePath,
  isEquivalentPath,
  isFilesystemRootPath,
  joinWorkspacePath,
  nameAmong,
  normalizeChangedFilePath,
  parseAbsolutePath,
  parseWindowsAbsolutePath,
  pathBaseName,
  pathCompareKey,
  relativePathInsideWorkspace,
  stripDirectoryPrefix,
  trimTrailingSeparators,
  workspaceRelativePath,
} from "./paths";

test.each([
  ["/a/b", { flavor: "posix", root: "/", parts: ["a", "b"] }],
  ["/a\\b", { flavor: "posix", root: "/", parts: ["a\\b"] }],
  ["C:\\Work\\a", { flavor: "drive", root: "c:", parts: ["Work", "a"] }],
  ["\\\\Srv\\Share\\x", { flavor: "unc", root: "//srv/share", parts: ["x"] }],
  ["/", undefined],
  ["/a/", undefined],
  ["/a/../b", undefined],
  ["C:\\a\\", undefined],
  ["\\\\srv\\share\\a\\", undefined],
  ["C:a", undefined],
  ["a/b", undefined],
  ["/a\nb", { flavor: "posix", root: "/", parts: ["a\nb"] }],
  ["/a\0b", undefined],
  ["C:/a\nb", undefined],
])("absolute path %j", (path, parsed) => {
  expect(parseAbsolutePath(path)).toEqual(parsed);
});

test("roots parse only where they are allowed", () => {
  for (const root of ["/", "C:\\", "//srv/share"]) {
    expect(parseAbsolutePath(root)).toBeUndefined();
    expect(parseAbsolutePath(root, true)?.parts).toEqual([]);
  }
});

// The same pairs under each rule: what one calls equal, another doesn't.
describe("ways to compare", () => {
  test.each([
    ["C:\\Foo\\", "c:/Foo", true, false],
    ["C:\\foo", "C:\\Foo", false, true],
    ["\\\\?\\C:\\Foo", "C:/Foo", true, false],
    ["\\\\?\\UNC\\srv\\share\\a", "//srv/share/a", true, false],
    ["/a", "/a/", false, false],
    ["/a", "/A", false, false],
    ["", "", true, true],
  ])("%j and %j: equivalent %s, same key %s", (a, b, equivalent, sameKey) => {
    expect(isEquivalentPath(a, b)).toBe(equivalent);
    expect(pathCompareKey(a, a) === pathCompareKey(a, b)).toBe(sameKey);
  });
});

test.each([
  ["C:/a/b ", undefined],
  ["C:/a/b?", undefined],
  ["//?/a/b", undefined],
  ["//srv", undefined],
  ["c:/a//", { root: "C:", segments: ["a"] }],
])("Windows path %j", (path, parsed) => {
  expect(parseWindowsAbsolutePath(path)).toEqual(parsed);
});

test("what a workspace may be", () => {
  for (const path of ["/", "c:/", "C:\\a", "\\\\srv\\share"]) expect(isAbsoluteWorkspacePath(path), path).toBe(true);
  for (const path of ["", "C:", "a", "~/a", "\\\\srv", "/a\0", null]) expect(isAbsoluteWorkspacePath(path)).toBe(false);
});

test("what has nothing above it", () => {
  for (const path of ["/", "C:\\", "\\\\srv\\share\\"]) expect(isFilesystemRootPath(path), path).toBe(true);
  for (const path of ["\\\\srv\\share\\a", "\\\\.\\C:", "//srv/..", "/a"])
    expect(isFilesystemRootPath(path), path).toBe(false);
});

test.each([
  ["/w/p", "/w/p/a.md", "a.md"],
  ["/w/p/", "a/b.md", "a/b.md"],
  ["/w/p", "/w/P/a.md", undefined],
  ["/w/p", "/w/p", undefined],
  ["/w/p", "/w/p2/a", undefined],
  ["/w/p", "../a", undefined],
  ["/w/p", "a\\b", "a\\b"],
  ["/w/p", "Icon\r", "Icon\r"],
  ["C:\\Work", "c:/work/Docs/a.PDF", "Docs/a.PDF"],
  ["C:\\Work", "Docs\\a.md", "Docs/a.md"],
  ["C:\\Work", "D:a", undefined],
  ["C:\\Work", "/a", undefined],
])("below %j, %j is %j", (directory, path, relative) => {
  expect(workspaceRelativePath(directory, path)).toBe(relative);
});

test("links may be percent-encoded, paths not", () => {
  expect(relativePathInsideWorkspace("/w/my p", "/w/my%20p/a%2Fb.md")).toBe("a/b.md");
  expect(workspaceRelativePath("/w/my p", "/w/my%20p/a")).toBeUndefined();
  expect(relativePathInsideWorkspace("/w", "/w/a?b")).toBeUndefined();
  expect(relativePathInsideWorkspace("/w#1", "/w#1/C%23.md")).toBe("C#.md");
  expect(decodeReferenceText("100%")).toBeUndefined();
  const encode = (text: string, times: number): string =>
    times === 0 ? text : encode(encodeURIComponent(text), times - 1);
  expect(decodeReferenceText(encode("ä", 4))).toBe("ä");
  expect(decodeReferenceText(encode("ä", 5))).toBeUndefined();
});

test("joining and cutting keep the workspace's style", () => {
  expect(joinWorkspacePath("C:\\Work\\", "a/b")).toBe("C:\\Work\\a\\b");
  expect(joinWorkspacePath("C:\\", "a")).toBe("C:\\a");
  expect(joinWorkspacePath("/", "a/b")).toBe("/a/b");
  expect(trimTrailingSeparators("/a\\/")).toBe("/a\\");
  expect(stripDirectoryPrefix("/w", "/w/a")).toBe("a");
  expect(stripDirectoryPrefix("/w", "/w2/a")).toBe("/w2/a");
  expect(stripDirectoryPrefix("/w", "/w\\a")).toBe("/w\\a");
  expect(stripDirectoryPrefix("C:\\w", "c:/W/a\\b")).toBe("a\\b");
  expect(normalizeChangedFilePath(" ./a\\b//c ")).toBe("a/b/c");
  expect(normalizeChangedFilePath("./a\\b//c ", "C:\\w")).toBe("a/b/c");
  expect(normalizeChangedFilePath("./a\\b//c ", "/w")).toBe("a\\b/c ");
});

test("names and extensions", () => {
  expect([pathBaseName("C:\\a\\b\\"), pathBaseName("/"), fileExtension("x/report.final.PDF")]).toEqual([
    "b",
    "/",
    "pdf",
  ]);
  expect([fileExtension(".env"), fileExtension("a.b/c")]).toEqual(["", ""]);
});

test("a file in a folder is told from one of the same name beside that folder", () => {
  const files = ["index.ts", "pages/index.ts"];
  expect(files.map((file) => nameAmong(files, file))).toEqual(files);
});
