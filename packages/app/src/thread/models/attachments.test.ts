import type { MessagePart, PromptPart } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { textPart } from "../../../test/records";
import {
  attachmentTypeLabel,
  type ComposerAttachment,
  createAttachmentPart,
  createGoalInitialPart,
  findAttachmentByReference,
  isInternalSyntheticTextPart,
  limitLocalAttachments,
  listMessageAttachments,
  mentionedPaths,
  mergeLocalAttachments,
  parseLocalAttachmentPart,
} from "./attachments";

const DIRECTORY = "application/x-directory";
const attachment = (fields: Partial<ComposerAttachment>): ComposerAttachment => ({
  id: "1",
  name: "a.pdf",
  mime: "application/pdf",
  url: "",
  ...fields,
});

/** A sent part as it comes back in a message. */
const received = (part: PromptPart | undefined): MessagePart => ({ ...textPart(""), ...part }) as MessagePart;

test("a local file or folder is recognised in the message that carried it", () => {
  const file = received(createAttachmentPart(attachment({ path: "/w/b.PDF" })));
  expect(parseLocalAttachmentPart(file)).toMatchObject({ name: "a.pdf", path: "/w/b.PDF" });
  const folder = received(createAttachmentPart(attachment({ path: "/w", mime: DIRECTORY, kind: "directory" })));
  expect(listMessageAttachments([file, folder, file])).toMatchObject([{ path: "/w/b.PDF" }, { kind: "directory" }]);
  expect(file).toMatchObject({
    text: expect.stringContaining('{"filename":"a.pdf","mime":"application/pdf","path":"/w/b.PDF"}'),
  });
});

test.each([
  [{ path: "/w/a.docx" }],
  [{ path: "a.pdf" }],
  [{ path: "/w/a.md", name: "a.md", mime: "text/plain" }],
  [{ path: "/w/a", name: "a", mime: DIRECTORY }],
  [{ path: "/w/a", name: "x".repeat(1025), mime: "text/plain" }],
])("%j contradicts itself", (fields) => {
  const part = createAttachmentPart(attachment(fields));
  const isUseless = part === undefined || parseLocalAttachmentPart(received(part)) === undefined;
  expect(isUseless).toBe(true);
});

test("attachments and marks belong to the user's request, other synthetic text doesn't", () => {
  const own = [createAttachmentPart(attachment({ path: "/w/a.pdf" })), createGoalInitialPart("win")];
  expect(own.map(received).some(isInternalSyntheticTextPart)).toBe(false);
  expect(
    isInternalSyntheticTextPart(textPart("x", { synthetic: true, metadata: { kind: "ostrel.spec-action" } })),
  ).toBe(true);
  expect(isInternalSyntheticTextPart(textPart("x"))).toBe(false);
});

test("an attachment is found by its path, not by a name that a file of the workspace may have, too", () => {
  const parts = ["/a/report.pdf", "C:\\b\\notes.pdf", "C:\\b\\notes.pdf"].map((path) =>
    received(createAttachmentPart(attachment({ path, name: path.slice(-9) }))),
  );
  const find = (reference: string) => findAttachmentByReference(parts, reference)?.path;
  expect(find("c:/B/Notes.pdf:12")).toBe("C:\\b\\notes.pdf");
  expect(find("notes.pdf")).toBeUndefined();
});

test("the composer keeps what fits, each once", () => {
  const picture = (size: number, url: string) => attachment({ mime: "image/png", size, url });
  const MiB = 1024 * 1024;
  const pictures = [
    picture(50 * MiB, "a"),
    picture(50 * MiB, "b"),
    picture(50 * MiB, "c"),
    attachment({ path: "/a", size: 9e9 }),
  ];
  expect(limitLocalAttachments(pictures).map(({ url, path }) => path ?? url)).toEqual(["a", "b", "/a"]);
  expect(limitLocalAttachments(Array.from({ length: 21 }, () => attachment({ path: "/a" })))).toHaveLength(20);
  const paths = ["C:\\A.txt", "c:/a.TXT", "/a", "/A"].map((path) => attachment({ path }));
  expect(mergeLocalAttachments([], paths)).toHaveLength(3);
});

test("an attachment's label names its type", () => {
  expect(attachmentTypeLabel("a.jpeg", "image/jpeg")).toBe("JPEG");
  expect(attachmentTypeLabel("Makefile", "text/plain")).toBe("PLAIN");
  expect(attachmentTypeLabel("a.extraordinary", "application/octet-stream")).toBe("FILE");
});

test.each([
  ["see @a.ts and @b.ts, not x@c.ts", ["a.ts", "b.ts", "c.ts", "a.ts"], ["a.ts", "b.ts"]],
  ["请看@报告.pdf，再看“@表.csv”里的", ["报告.pdf", "表.csv"], ["报告.pdf", "表.csv"]],
  ["@报告二.pdf说了什么？", ["报告", "报告二.pdf"], ["报告二.pdf"]],
  ["@报告二.pdf和@报告说了什么？", ["报告", "报告二.pdf"], ["报告", "报告二.pdf"]],
  ["@My notes.md\n", ["My notes.md", "My"], ["My notes.md"]],
  ["看看👍@𠮷野家.md𠮷", ["𠮷野家.md"], ["𠮷野家.md"]],
  ["@a.tsx @a.ts.bak @a.ts/b @a.ts-old @a.ts_1 @a.tsé rené@b.ts", ["a.ts", "b.ts"], []],
  ["(@a.ts), «@b.ts», “@c.ts”s end--", ["a.ts", "b.ts", "c.ts"], ["a.ts", "b.ts", "c.ts"]],
  ["@a.ts's end, @b.ts: the start. Or @c.ts?", ["a.ts", "b.ts", "c.ts"], ["a.ts", "b.ts", "c.ts"]],
  ["Look at @a.ts. Then at @b.ts--or @c.ts...", ["a.ts", "b.ts", "c.ts"], ["a.ts", "b.ts", "c.ts"]],
])("%j mentions of %j these: %j", (text, remembered, mentioned) => {
  expect(mentionedPaths(text, remembered)).toEqual(mentioned);
});
