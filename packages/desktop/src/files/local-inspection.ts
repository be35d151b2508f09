import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import type { LocalFileInspection } from "@ostrel/protocol/bridge";
import { isAbsolutePathText, MAX_ATTACHMENT_PREVIEW_BYTES } from "./doc-file-access";
import { DIRECTORY_ATTACHMENT_MIME, DOC_PREVIEW_MIMES, extensionOf, localAttachmentMime } from "./file-types";

/** A document by its name and behind all links; null for anything else. A missing or too large one throws. */
export async function inspectDocAttachment(value: unknown): Promise<LocalFileInspection | null> {
  if (!isAbsolutePathText(value)) return null;
  const requested = path.normalize(value);
  const mime = DOC_PREVIEW_MIMES.get(extensionOf(requested));
  if (mime === undefined) return null;
  const real = await realpath(requested);
  // A link named like a document may lead to something else.
  if (DOC_PREVIEW_MIMES.get(extensionOf(real)) !== mime) return null;
  const facts = await stat(real);
  if (!facts.isFile()) return null;
  const name = path.basename(requested);
  if (facts.size > MAX_ATTACHMENT_PREVIEW_BYTES) throw new RangeError(`${name} is too large`);
  return { path: real, name, mime, size: facts.size };
}

export async function inspectLocalFileAttachment(value: unknown): Promise<LocalFileInspection | null> {
  if (!isAbsolutePathText(value)) return null;
  const real = await realpath(path.normalize(value));
  const facts = await stat(real);
  if (!facts.isFile()) return null;
  return { path: real, name: path.basename(real), mime: localAttachmentMime(real), size: facts.size };
}

export async function inspectDirectoryAttachment(value: unknown): Promise<LocalFileInspection | null> {
  if (!isAbsolutePathText(value)) return null;
  const real = await realpath(path.normalize(value));
  if (!(await stat(real)).isDirectory()) return null;
  return {
    path: real,
    name: path.basename(real) || real,
    mime: DIRECTORY_ATTACHMENT_MIME,
    size: 0,
    kind: "directory",
  };
}
