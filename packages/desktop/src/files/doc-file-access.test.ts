import { expect, test, vi } from "vitest";
import { resolveOpenFileAccess } from "./doc-file-access";

const looks: string[] = [];

vi.mock("node:fs/promises", async (load) => {
  const look = async (file: string) => {
    looks.push(file);
    return file.startsWith("/far") ? new Promise(() => {}) : file;
  };
  return { ...(await load<object>()), realpath: look, stat: look };
});

test("a network drive that has gone holds one thread, and no other project", async () => {
  for (const [workspaceDirectory = "", requestedPath] of [
    ["/far", "/far/a.ts"],
    ["/far", "/far/b.ts"],
    ["/local", "/far/granted.pdf"],
    ["/local", "/local/a.ts"],
  ]) {
    void resolveOpenFileAccess({ requestedPath, grantedPaths: new Set(), workspaceDirectory });
  }
  await new Promise(setImmediate);
  expect([...new Set(looks)]).toEqual(["/far", "/local", "/local/a.ts"]);
});
