import type { MessageInfo } from "@ostrel/protocol/engine";
import { translate } from "../../../i18n/translate";
import { plainMimeType } from "../../../util/fileKinds";
import { pathBaseName } from "../../../util/paths";
import { addressMark } from "../../../util/pictures";
import { compareText } from "../../../util/text";
import { imageAttachmentsOfParts, listMessageAttachments, MAX_INLINE_IMAGE_BYTES } from "../attachments";
import { isOwnPart, type PartsByMessage, partsOf } from "../records";

/** A file, folder or picture that the user has attached. */
export interface SessionSourceFile {
  readonly id: string;
  readonly partID: string;
  readonly messageID: string;
  readonly createdAt: number;
  readonly kind: "file" | "directory" | "image";
  readonly mime: string;
  readonly name: string;
  readonly path?: string;
  /** Only of pictures. */
  readonly url?: string;
}

/** The attachments of a session's messages, oldest first, each once. */
export function collectSessionSourceFiles(
  messages: readonly MessageInfo[],
  parts: PartsByMessage,
): SessionSourceFile[] {
  const files = new Map<string, SessionSourceFile>();
  const imageCounts = new Map<string, number>();
  const add = (key: readonly unknown[], file: SessionSourceFile) => {
    const text = JSON.stringify(key);
    if (!files.has(text)) files.set(text, file);
  };
  const userMessages = messages
    .filter(({ role }) => role === "user")
    .sort((a, b) => a.time.created - b.time.created || compareText(a.id, b.id));
  for (const message of userMessages) {
    const ownParts = partsOf(parts, message.id).filter((part) => isOwnPart(part, message));
    const origin = { messageID: message.id, createdAt: message.time.created };
    for (const attachment of listMessageAttachments(ownParts)) {
      const { id, path, name, mime, kind = "file" } = attachment;
      add([path, name, mime], { ...attachment, ...origin, partID: id, kind });
    }
    for (const image of imageAttachmentsOfParts(ownParts)) {
      const { id, path, url, mime } = image;
      const given = { name: image.name, path, mime, createdAt: origin.createdAt };
      const baseName = screenshotDisplayName(given);
      const key = [path, addressMark(url), image.name, mime, "image"];
      if (files.has(JSON.stringify(key))) continue;
      const ordinal = (imageCounts.get(baseName) ?? 0) + 1;
      imageCounts.set(baseName, ordinal);
      add(key, {
        ...origin,
        id,
        partID: id,
        kind: "image",
        mime,
        url,
        ...(path !== undefined && { path }),
        // Looked up when it is read, since the list outlives a change of language.
        get name() {
          return screenshotDisplayName({ ...given, ordinal });
        },
      });
    }
  }
  return [...files.values()];
}

// Names of pictures

export interface ImageName {
  readonly name: string | undefined;
  readonly path?: string | undefined;
  readonly mime: string;
  readonly createdAt: number;
  /** Tells pictures of the same second apart. */
  readonly ordinal?: number;
}

const IMAGE_EXTENSION = "(?:png|jpe?g|gif|webp|avif|bmp|svg)";
const NAMED_IMAGE = new RegExp(`^image\\.${IMAGE_EXTENSION}$`, "i");
const GENERIC_NAME = new RegExp(`^(?:clipboard|image|图片|截图)?(?:\\.${IMAGE_EXTENSION})?$`, "i");
const EXTENSION_BY_MIME: ReadonlyMap<string, string> = new Map([
  ["image/jpeg", "jpg"],
  ["image/gif", "gif"],
  ["image/webp", "webp"],
  ["image/avif", "avif"],
  ["image/bmp", "bmp"],
  ["image/svg+xml", "svg"],
]);

function screenshotDisplayName(image: ImageName): string {
  return nameImage(image, translate("wb.screenshot"));
}

/** A name under which every system can store a pasted picture. */
export function pastedImageFileName(image: ImageName): string {
  return isGenericName(image) ? nameImage(image, "截图").replaceAll(":", "-") : (image.name ?? "");
}

function isGenericName({ name = "", path }: ImageName): boolean {
  const isOfFile = path !== undefined && name === pathBaseName(path);
  return !NAMED_IMAGE.test(name) && !isOfFile && GENERIC_NAME.test(name.trim());
}

function nameImage(image: ImageName, prefix: string): string {
  if (!isGenericName(image)) return image.name ?? "";
  const { createdAt, ordinal = 1, mime } = image;
  const time = createdAt > 0 ? ` ${formatMoment(new Date(createdAt))}` : "";
  const number = ordinal > 1 ? ` (${ordinal})` : "";
  return `${prefix}${time}${number}.${EXTENSION_BY_MIME.get(plainMimeType(mime)) ?? "png"}`;
}

/** "03-04 09:05:03" in local time. */
function formatMoment(date: Date): string {
  const two = (value: number) => String(value).padStart(2, "0");
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join(":");
  return `${two(date.getMonth() + 1)}-${two(date.getDate())} ${time}`;
}

// Pictures without a file

/** The largest picture in base64, with room for the beginning of its address. */
const MAX_INLINE_URL_CHARS = Math.ceil((MAX_INLINE_IMAGE_BYTES * 4) / 3) + 1024;

export function inlineImageDataUrl({ kind, url }: SessionSourceFile): string | undefined {
  if (kind !== "image" || url === undefined || url.length > MAX_INLINE_URL_CHARS) return undefined;
  return /^data:image\/[a-z0-9.+-]+[;,]/i.test(url) ? url : undefined;
}
