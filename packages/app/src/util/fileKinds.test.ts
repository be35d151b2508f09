import { expect, test } from "vitest";
import { fileIconMarkup, isInlineImageMime, mimeTypeForFileName, resolveDocumentFileKind } from "./fileKinds";

test.each([
  ["report.final.PDF", undefined, "pdf"],
  [".env", undefined, "file"],
  ["a.tar.gz", undefined, "file"],
  ["README", "text/markdown; charset=utf-8", "markdown"],
  ["photo", "image/heic", "image"],
  ["notes", "text/x-unknown", "text"],
  ["constructor", "constructor", "file"],
  ["src\\main.tsx", "text/plain", "react-typescript"],
])("%j of type %j is %s", (name, mime, kind) => {
  expect(resolveDocumentFileKind(name, mime)).toBe(kind);
});

test("a document's type comes with its extension", () => {
  expect(["a.TXT", "txt", "docs/html", "a.b/md"].map(mimeTypeForFileName)).toEqual(["text/plain", ...Array(3)]);
});

test("each variant falls back to letters or a label", () => {
  expect(fileIconMarkup("python", "tree")).toContain(">PY<");
  expect(fileIconMarkup("pdf", "inline")).toMatch(/font-size="4.35"[^>]*>PDF</);
  expect(fileIconMarkup("react-typescript", "inline")).toContain(">TSX<");
  expect(fileIconMarkup("react-typescript")).toMatch(/react-mark.*react-tag[^>]*>TS</);
  expect(fileIconMarkup("html")).toContain("&lt;&gt;");
});

test("images that are shown in place", () => {
  expect(["image/PNG; a=b", "image/svg+xml", "image/heic"].map(isInlineImageMime)).toEqual([true, false, false]);
});
