import { createLruCache } from "@ostrel/protocol/collections";
import { isPlainRecord } from "@ostrel/protocol/records";

/**
 * Pictures travel as `data:` addresses of many megabytes. To show, store or send such a text costs the page seconds, so
 * the browser gets a file instead wherever this page has read the picture itself.
 */

interface Picture {
  /** `data:` */
  url: string;
  readonly file: Blob;
  /** A file that holds `url`. */
  readonly text: Blob;
  /** `blob:` */
  readonly address: string;
}

/** All that one prompt may hold, as files and as texts: one that is thrown out while it is on show costs a second. */
const MAX_BYTES = 288 * 1024 * 1024;
const MAX_PLAIN_CHARS = 1024;
const MARK_CHARS = 96;

/** Nearly always tells one address from another, without its megabytes. */
export function addressMark(url: string): string {
  if (url.length <= MAX_PLAIN_CHARS) return url;
  const middle = url.length >> 1;
  return [url.length, url.slice(middle, middle + MARK_CHARS), url.slice(-MARK_CHARS)].join();
}

const pictures = createLruCache<string, Picture>({
  entries: 200,
  weight: MAX_BYTES,
  weigh: ({ file, text }) => file.size + text.size,
  onEvict: ({ address }) => URL.revokeObjectURL(address),
});

function findPicture(value: unknown): Picture | undefined {
  const picture = typeof value === "string" ? pictures.get(addressMark(value)) : undefined;
  // Two scans of one size may have the same mark.
  if (!picture || picture.url !== value) return undefined;
  // The engine sends the text back as a new one. Kept in place of the first, it is equal at a glance from now on.
  picture.url = value;
  return picture;
}

/**
 * Runs in a worker. Keeps a copy: the file on the disk may change or go. One picture after the other, so that "before"
 * and "after" keep their order. The type comes from the bytes: browsers and chat programs save JPEG as ".png", and where a
 * model refuses one such picture, it refuses all that is said in the conversation afterwards.
 */
const READER = String.raw`onmessage = ({ data: source, ports: [port] }) => {
  try {
    const reader = new FileReaderSync();
    const bytes = reader.readAsArrayBuffer(source);
    const start = String.fromCharCode(...new Uint8Array(bytes.slice(0, 12)));
    const kinds = { png: /^\x89PNG/, jpeg: /^\xff\xd8\xff/, gif: /^GIF8/, webp: /^RIFF[^]{4}WEBP/ };
    const kind = Object.keys(kinds).find((name) => kinds[name].test(start));
    const file = new Blob([bytes], { type: kind ? "image/" + kind : source.type });
    const url = reader.readAsDataURL(file);
    port.postMessage({ url, file, text: new Blob([url]) });
  } catch (error) {
    port.postMessage({ error });
  }
}`;

let reader: Worker | undefined;

/** Gives the picture's `data:` address. */
export function readPicture(source: Blob): Promise<string> {
  reader ??= new Worker(URL.createObjectURL(new Blob([READER], { type: "text/javascript" })));
  const { port1, port2 } = new MessageChannel();
  reader.postMessage(source, [port2]);
  return new Promise((resolve, reject) => {
    port1.onmessage = ({ data: { url, file, text, error } }) => {
      port1.close();
      if (error) return reject(error);
      const mark = addressMark(url);
      if (!pictures.has(mark)) pictures.set(mark, { url, file, text, address: URL.createObjectURL(file) });
      resolve(url);
    };
  });
}

/** What a view shows instead of a `data:` address. */
export function shownAddress(url: string): string {
  return findPicture(url)?.address ?? url;
}

/** The value as JSON, for a request. */
export function jsonBody(value: unknown): string | Blob {
  const texts: Blob[] = [];
  const gap = crypto.randomUUID();
  const json = JSON.stringify(value, (_name, field: unknown) => {
    const picture = findPicture(field);
    if (picture) texts.push(picture.text);
    return picture ? gap : field;
  });
  if (texts.length === 0) return json;
  return new Blob(json.split(gap).flatMap((piece, index) => [texts[index - 1] ?? "", piece]));
}

/** The value as a database stores it. */
export function withFiles(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withFiles);
  if (!isPlainRecord(value)) return findPicture(value)?.file ?? value;
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, withFiles(field)]));
}

/** An attachment names its picture twice. */
const reads = new WeakMap<Blob, Promise<string>>();

/** The value as it was before `withFiles`. */
export async function withAddresses(value: unknown): Promise<unknown> {
  if (value instanceof Blob) {
    const read = reads.get(value) ?? readPicture(value);
    reads.set(value, read);
    return read;
  }
  if (Array.isArray(value)) return Promise.all(value.map(withAddresses));
  if (!isPlainRecord(value)) return value;
  const fields = Object.entries(value).map(async ([name, field]) => [name, await withAddresses(field)] as const);
  return Object.fromEntries(await Promise.all(fields));
}
