import { expect, test } from "vitest";
import { filePathToFileUrl, fileUrlToPath, pathToFileUrl, resolveFileLinkUrl } from "./fileLinks";

const UNC = { allowWindowsUNC: true };

test.each([
  ["file:///C:/Users/a%20b/x.pdf", "C:/Users/a b/x.pdf"],
  ["file:///home/u/x.txt", "/home/u/x.txt"],
  ["file://localhost/home/u", undefined],
  ["file:///a?", undefined],
  ["file:///a#x", undefined],
  ["file:///a%0Ab", undefined],
  ["file:///a\nb", undefined],
  ["file:///a%", undefined],
  ["file://server/share/dir", undefined],
  ["https://host/a", undefined],
])("%j names %j", (url, path) => {
  expect(fileUrlToPath(url, { allowWindowsUNC: false })).toBe(path);
});

test("network shares count where they are allowed", () => {
  expect(fileUrlToPath("file://server/share/dir", UNC)).toBe("\\\\server\\share\\dir");
  expect(fileUrlToPath("file://server/share", UNC)).toBeUndefined();
  expect(pathToFileUrl("\\\\host\\share\\f", UNC)).toBe("file://host/share/f");
  expect(pathToFileUrl("\\\\host\\share\\f", { allowWindowsUNC: false })).toBeUndefined();
});

test("the strict way refuses what the lenient one encodes", () => {
  expect(pathToFileUrl("/tmp/a b")).toBe("file:///tmp/a%20b");
  for (const path of ["C:\\a#b", "a/b", "//a/b", "/a\\b", ""]) expect(pathToFileUrl(path), path).toBeUndefined();
  expect(filePathToFileUrl("C:\\a#b?c%")).toBe("file:///C:/a%23b%3Fc%25");
  expect(filePathToFileUrl("\\\\host\\share\\ä")).toBe("file://host/share/%C3%A4");
  expect(filePathToFileUrl("/a\ud83d")).toBe("file:///a%EF%BF%BD");
});

test.each([
  ["sandbox:/home/u/r.md", undefined, "file:///home/u/r.md"],
  ["sandbox://x", undefined, undefined],
  ["docs/a.md", "/w/p", undefined],
  ["../a.md", "/w/p", "file:///w/a.md"],
  ["..\\a.md", "C:\\w\\p", "file:///C:/w/a.md"],
  ["https://host/../a", "/w/p", undefined],
])("link %j in %j leads to %j", (link, base, url) => {
  expect(resolveFileLinkUrl(link, base)).toBe(url);
});
