import { dirname, isAbsolute, relative } from "node:path";
import { fileURLToPath } from "node:url";

/** True for a file beside the document or below it: a page of the application reads no others. Both are addresses. */
export function isAssetOf(document: string, address: string): boolean {
  if (!document.startsWith("file:")) return false;
  try {
    const path = relative(dirname(fileURLToPath(document)), fileURLToPath(address));
    return path !== ".." && !/^\.\.[\\/]/.test(path) && !isAbsolute(path);
  } catch {
    return false; // the address hides a separator
  }
}
