import { expect, test } from "vitest";
import { base64ToBytes, documentPreviewKind, inspectZipArchive } from "./documents";

interface Archive {
  readonly entries?: readonly { readonly packed: number; readonly unpacked: number }[];
  readonly count?: number;
  readonly commentBytes?: number;
}

/** An archive that holds nothing but its list of files. */
function archive({ entries = [], count = entries.length, commentBytes = 0 }: Archive): Uint8Array {
  const listBytes = entries.length * 46;
  const bytes = new Uint8Array(listBytes + 22 + commentBytes);
  const view = new DataView(bytes.buffer);
  for (const [index, { packed, unpacked }] of entries.entries()) {
    view.setUint32(index * 46, 0x02014b50, true);
    view.setUint32(index * 46 + 20, packed, true);
    view.setUint32(index * 46 + 24, unpacked, true);
  }
  view.setUint32(listBytes, 0x06054b50, true);
  view.setUint16(listBytes + 10, count, true);
  view.setUint32(listBytes + 12, listBytes, true);
  return bytes;
}

const KiB = 1024;
const MiB = 1024 * KiB;
const file = (unpacked: number, packed = unpacked) => ({ packed, unpacked });

test.each<[string, Uint8Array, string | true]>([
  ["a plain archive", archive({ entries: [file(MiB)] }), true],
  ["a comment of the greatest length", archive({ commentBytes: 65_535 }), true],
  ["an end that lies further back", archive({ commentBytes: 65_536 }), "invalid"],
  ["no archive", new Uint8Array(30), "invalid"],
  ["a few bytes", new Uint8Array(3), "invalid"],
  ["2,049 files that aren't even there", archive({ count: 2049 }), "too-many-entries"],
  ["fewer files than it says", archive({ entries: [file(1)], count: 2 }), "invalid"],
  ["the 64-bit form", archive({ count: 0xffff }), "invalid"],
  ["2 MiB packed into 10 KiB", archive({ entries: [file(2 * MiB, 10 * KiB)] }), "compression-ratio"],
  ["900 KiB packed into a byte", archive({ entries: [file(900 * KiB, 1)] }), true],
  ["one file that is too large", archive({ entries: [file(32 * MiB + 1)] }), "too-large"],
  ["five files that are too large together", archive({ entries: Array(5).fill(file(30 * MiB)) }), "too-large"],
])("%s", (_, bytes, outcome) => {
  const inspection = inspectZipArchive(bytes);
  expect(inspection.ok || inspection.reason).toBe(outcome);
});

test("the kind of preview goes by the name, then by the type", () => {
  expect(documentPreviewKind("a.PDF", "text/plain")).toBe("pdf");
  expect(documentPreviewKind("report", "application/msword; charset=x")).toBe("docx");
  expect(documentPreviewKind("a.mdx")).toBe("markdown");
  expect(documentPreviewKind("a.png", "image/png")).toBe("image");
  expect(documentPreviewKind("Makefile")).toBe("text");
  expect(base64ToBytes("AP8=")).toEqual(new Uint8Array([0, 255]));
});
