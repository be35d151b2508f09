import { expect, test, vi } from "vitest";
import { existingWorkspaceFilePaths, resolveOpenFileAccess } from "./doc-file-access";

const looks: string[] = [];

/** Of a drive that has gone the system may still know the folder. */
vi.mock("node:fs/promises", async (load) => {
  const look = async (file: string) => {
    looks.push(file);
    return file.startsWith("/far/") ? new Promise(() => {}) : file;
  };
  return { ...(await load<object>()), realpath: look, stat: look };
});

test("a network drive that has gone holds one thread, and no other project", async () => {
  void existingWorkspaceFilePaths({ requestedPaths: ["a.ts", "b.ts", "c.ts"], workspaceDirectory: "/far" });
  for (const [workspaceDirectory = "", requestedPath] of [
    ["/far", "/far/a.ts"],
    ["/far", "/far/b.ts"],
    ["/local", "/far/granted.pdf"],
    ["/local", "/local/a.ts"],
  ]) {
    void resolveOpenFileAccess({ requestedPath, grantedPaths: new Set(), workspaceDirectory });
  }
  await new Promise(setImmediate);
  expect(looks.filter((file) => file.startsWith("/far/"))).toHaveLength(1);
  expect(looks).toContain("/local/a.ts");
});
