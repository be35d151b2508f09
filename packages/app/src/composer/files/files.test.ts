import type { FileEntry } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { MAX_COMPOSER_ATTACHMENTS, MAX_INLINE_IMAGE_BYTES } from "../../thread/models/attachments";
import { pastedImageFileName } from "../../thread/models/outputs/sourceFiles";
import { isGenericImageName, planIntake } from "./intake";
import { inspectionStatusByPath } from "./localAttachments";
import { classifyPreviewEmptiness } from "./previews";
import { buildWorkspaceFileDragRecord } from "./workspaceFiles";

function file(name: string, size: number, type = "image/png"): File {
  return Object.defineProperty(new File([], name, { type }), "size", { value: size });
}

test("files find room as long as their number and the pictures' size allow", () => {
  const names = (files: readonly File[]) => {
    const { accepted, refusal } = planIntake([], files);
    return [accepted.map(({ name }) => name), refusal && JSON.stringify(refusal)];
  };
  const large = MAX_INLINE_IMAGE_BYTES + 1;
  expect(names([file("a", large), file("b", 1)])).toEqual([["b"], expect.stringContaining("TooLarge")]);
  expect(names([file("a", large, "application/pdf")])).toEqual([["a"], undefined]);
  const many = Array.from({ length: MAX_COMPOSER_ATTACHMENTS + 2 }, (_, index) => file(`${index}`, 1));
  expect(planIntake([], many).accepted).toHaveLength(MAX_COMPOSER_ATTACHMENTS);
});

test("a picture from the clipboard gets a name that says when", () => {
  expect(["", "image.png", "截图", "plan.png"].map(isGenericImageName)).toEqual([true, true, true, false]);
  const image = { name: undefined, createdAt: new Date(2024, 7, 14, 16, 5, 9).getTime() };
  expect(pastedImageFileName({ ...image, mime: "image/jpeg", ordinal: 1 })).toBe("截图 08-14 16-05-09.jpg");
  expect(pastedImageFileName({ ...image, mime: "image/x", ordinal: 2 })).toBe("截图 08-14 16-05-09 (2).png");
});

test("a file of the workspace travels under its own name", () => {
  expect(buildWorkspaceFileDragRecord("/w/a/b.txt", "a\\b.txt")?.name).toBe("b.txt");
  expect(buildWorkspaceFileDragRecord("a/b.txt", "b.txt")).toBeUndefined();
  expect(buildWorkspaceFileDragRecord("/w/b.txt", " ")).toBeUndefined();
});

test("a file that the host says nothing about is unavailable", () => {
  const statuses = inspectionStatusByPath(
    ["/a", "/b"],
    [
      { path: "/a", status: "ready" },
      { path: "/c", status: "ready" },
    ],
  );
  expect([...statuses]).toEqual([
    ["/a", "ready"],
    ["/b", "unavailable"],
  ]);
});

test("an empty preview tells an empty file from a missing one", async () => {
  const entry: FileEntry = { name: "a.txt", path: "src/a.txt", absolute: "/w/src/a.txt", type: "file", ignored: false };
  const classify = (relativePath: string, content: unknown = "") =>
    classifyPreviewEmptiness({
      content,
      relativePath,
      directory: "/w",
      absolutePath: `/w/${relativePath}`,
      listFiles: async (path) => (path === "src" ? [entry] : []),
    });
  expect(await classify("src/a.txt")).toBe("empty");
  expect(await classify("src/b.txt")).toBe("missing");
  expect(await classify("src/a.txt", "x")).toBe("content");
  await expect(classify("src/a.txt", null)).rejects.toThrow("invalid");
});
