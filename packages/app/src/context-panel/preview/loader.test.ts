import { expect, test } from "vitest";
import { hostReadError, isMissingOrRefusedError, PreviewLoadError } from "./loadError";
import { choosePreviewView, type LoadedFile, loadPreviewFile, type PreviewReaders } from "./loader";
import type { PreviewSelection } from "./records";

const base64 = (length: number, mimeType: string): LoadedFile => ({
  content: "A".repeat(length),
  encoding: "base64",
  mimeType,
});
const text = (content: string, mimeType?: string): LoadedFile => ({ content, ...(mimeType && { mimeType }) });

test.each<[string, LoadedFile, string, string]>([
  ["a text without a type", text("x"), "a.ts", "code"],
  ["a text at the limit", text("x".repeat(1_000_000)), "a.ts", "code"],
  ["a text beyond it", text("x".repeat(1_000_001)), "a.ts", "preview.tooLarge"],
  ["an empty text", text(""), "a.ts", "preview.emptyFile"],
  ["Markdown", text("x"), "a.MD", "markdown"],
  ["a web page", text("<p>", "text/html"), "a.htm", "html"],
  ["a picture", base64(8_000_000, "image/png; x=y"), "a.png", "image"],
  ["a huge picture", base64(8_000_001, "image/png"), "a.png", "preview.tooLarge"],
  ["a web page of another kind", text("<p>", "application/xhtml+xml"), "a.xhtml", "html"],
  ["a feed", text("<feed>", "application/atom+xml; charset=utf-8"), "a.atom", "code"],
  ["SVG, which could run scripts", text("<svg>", "image/svg+xml"), "a.svg", "preview.unsupportedBinary"],
  ["a PDF", base64(10, "application/pdf"), "a.pdf", "pdf"],
  ["a PDF of another type", base64(10, "application/octet-stream"), "a.pdf", "office"],
  ["a program", base64(10, "application/octet-stream"), "a.exe", "preview.unsupportedBinary"],
])("shows %s", (_, file, path, shown) => {
  const view = choosePreviewView(file, path, true);
  expect(view.kind === "notice" ? view.key : view.kind).toBe(shown);
});

const select = (relativePath: string, fields: Partial<PreviewSelection> = {}): PreviewSelection => ({
  request: { requestID: 1, absolutePath: `/w/${relativePath}`, relativePath },
  directory: "/w",
  workspaceGeneration: 1,
  invalidationRequestID: 1,
  source: "files",
  ...fields,
});
function load(selection: PreviewSelection, readers: Partial<PreviewReaders> = {}) {
  const asked: string[] = [];
  const { absolutePath, relativePath } = selection.request;
  const result = loadPreviewFile(
    selection,
    { absolutePath, relativePath, source: "request" },
    {
      currentDirectory: "/w",
      bridge: {
        readDocFile: async ({ path }) => {
          asked.push(`host ${path}`);
          return { name: relativePath, mime: "text/plain", base64: btoa("hi"), size: 2 };
        },
      },
      engine: {
        fileContent: async (_, path) => {
          asked.push(`engine ${path}`);
          return { content: "" };
        },
        listFiles: async () => [],
      },
      ...readers,
    },
  );
  return { result, asked };
}

test("a file is read where it may be read", async () => {
  const outside = load(select("note.txt", { scope: "external", mime: "text/plain" }));
  await expect(outside.result).resolves.toMatchObject({ content: "hi" });
  expect(outside.asked).toEqual(["host /w/note.txt"]);

  // Nothing is read of a kind that can't be shown.
  const archive = load(select("a.zip", { scope: "external", mime: "application/zip" }));
  await expect(archive.result).rejects.toThrow("preview.unsupportedBinary");
  expect(archive.asked).toEqual([]);

  const other = load(select("report.docx", { directory: "/other" }));
  await expect(other.result).rejects.toThrow("preview.fileMissing");
  expect(other.asked).toEqual(["engine report.docx"]);

  const odd = load(select("src/../../etc/passwd"));
  await expect(odd.result).rejects.toThrow("preview.loadFailed");
  expect(odd.asked).toEqual([]);
});

test.each([
  ["attachment: missing-file", "wb.attachment.missing"],
  ["EACCES: no", "wb.attachment.permission"],
  ["too-large", "preview.tooLarge"],
  ["stale", "wb.attachment.stale"],
  ["whatever", "preview.loadFailed"],
])("the host's %j is told as %s", (message, key) => {
  expect(hostReadError(new Error(message))).toMatchObject({ message: key });
});

test("a refused file counts as gone", () => {
  expect(isMissingOrRefusedError(hostReadError(new Error("not-granted")))).toBe(true);
  expect(isMissingOrRefusedError(new PreviewLoadError("preview.tooLarge"))).toBe(false);
});
