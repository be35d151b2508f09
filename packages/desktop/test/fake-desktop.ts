import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";

/** Stands in for the desktop's program that opens files and addresses: it only writes down what it was given. */
export function fakeDesktop(folder: string): { readonly env: { readonly PATH: string }; opened(): string[] } {
  const programs = path.join(folder, "programs");
  const log = path.join(programs, "opened");
  mkdirSync(programs, { recursive: true });
  writeFileSync(log, "");
  for (const name of ["xdg-open", "open"]) {
    writeFileSync(path.join(programs, name), '#!/bin/sh\nprintf "%s\\n" "$1" >> "$(dirname "$0")/opened"\n', {
      mode: 0o755,
    });
  }
  return {
    env: { PATH: `${programs}${path.delimiter}${process.env["PATH"]}` },
    opened: () => readFileSync(log, "utf8").split("\n").slice(0, -1),
  };
}
