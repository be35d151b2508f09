// On Windows, a listing calls everything a link that OneDrive has synchronised. The tools that search for tests and sources
// then take each folder in a folder for a loop, and find nothing. Imported where they run, this lets a listing tell the truth.
import { Dirent, lstatSync } from "node:fs";
import { join } from "node:path";

const { isSymbolicLink } = Dirent.prototype;
for (const kind of ["isFile", "isDirectory", "isSymbolicLink"]) {
  const tell = Dirent.prototype[kind];
  Dirent.prototype[kind] = function () {
    return isSymbolicLink.call(this) ? lstatSync(join(this.parentPath, this.name))[kind]() : tell.call(this);
  };
}
