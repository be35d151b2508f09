import { describe, expect, it } from "vitest";
import { testStorage } from "../../test/storage";
import {
  addWorkspace,
  chooseActiveWorkspace,
  closeProjectTab,
  moveProjectTab,
  openProjectTab,
  projectName,
  readOpenProjectTabs,
  readStoredWorkspaceList,
  readWorkspaceList,
  removeWorkspace,
  restoreActiveWorkspaceKeys,
  retainProjectTabs,
  snapshotActiveWorkspaceKeys,
  toggleWorkspacePin,
} from "./workspaces";

const LISTS = ["ostrel.workspaces", "ostrel.workspaces.code.v1", "ostrel.workspaces.doc.v1"] as const;
const ACTIVE = [
  "ostrel.activeWorkspace.v1",
  "ostrel.activeWorkspace.code.v1",
  "ostrel.activeWorkspace.doc.v1",
] as const;

describe("the workspace list", () => {
  it("joins its three records, and writes them alike", () => {
    const storage = testStorage({ [LISTS[0]]: ["/a", " ", 1], [LISTS[1]]: ["/b", "/a"] });
    expect(readStoredWorkspaceList(storage)).toEqual(["/a", "/b"]);
    addWorkspace(storage, "/c");
    for (const key of LISTS) expect(storage.content[key]).toBe('["/a","/b","/c"]');
    for (const key of ACTIVE) expect(storage.content[key]).toBe("/c");
  });

  it.each([
    ["nothing stored", {}, "/x", "code", ["/x"]],
    ["an empty list", { [LISTS[2]]: [] }, "/x", "code", []],
    ["a new directory", { [LISTS[0]]: ["/a"] }, "/b", "code", ["/b", "/a"]],
    ["a new directory without a mode", { [LISTS[0]]: ["/a"] }, "/b", undefined, ["/a"]],
    ["another one active", { [LISTS[0]]: ["/a"], [ACTIVE[0]]: "/a" }, "/b", "code", ["/a"]],
    ["broken JSON", { [LISTS[0]]: "[" }, undefined, undefined, []],
  ] as const)("reads %s", (_, content, directory, mode, expected) => {
    expect(readWorkspaceList(testStorage(content), directory, mode)).toEqual(expected);
  });

  it("tells folders of the same name apart", () => {
    const list = ["/w/acme/src/web", "/w/globex/src/web", "C:\\web", "/w/acme"];
    const storage = testStorage({ [LISTS[0]]: list });
    expect(list.map((directory) => projectName(directory, storage))).toEqual([
      "acme/src/web",
      "globex/src/web",
      "C:/web",
      "acme",
    ]);
  });

  it("forgets a workspace with all that belongs to it, and can take back which one was active", () => {
    const storage = testStorage({ [LISTS[0]]: ["/a", "/b"], [ACTIVE[0]]: "/a", [ACTIVE[1]]: "/b" });
    toggleWorkspacePin(storage, "/a");
    const before = snapshotActiveWorkspaceKeys(storage);
    expect(removeWorkspace(storage, "/a", ["/a", "/b"])).toEqual(["/b"]);
    expect(Object.keys(storage.content).sort()).toEqual([ACTIVE[1], ...LISTS].sort());
    restoreActiveWorkspaceKeys(storage, before);
    expect(storage.content[ACTIVE[0]]).toBe("/a");
  });

  it("chooses the remembered workspace as long as it is listed", () => {
    const storage = testStorage({ [ACTIVE[0]]: "/gone", [ACTIVE[2]]: "/b" });
    expect(chooseActiveWorkspace(storage, "/a", ["/a", "/b"], false, "code")).toBe("/b");
    expect(chooseActiveWorkspace(storage, "/a", ["/a", "/b"])).toBe("/a");
    expect(chooseActiveWorkspace(storage, "/x", ["/a", "/b"])).toBe("/a");
    expect(chooseActiveWorkspace(storage, "/x", ["/a", "/b"], true, "code")).toBe("/x");
  });
});

describe("project tabs", () => {
  const tabs = { "ostrel.projectTabs.v1": ["/a", "/b"], "ostrel.projectTabs.doc.v1": ["/b", "/c"] };

  it("stand with the pinned ones first", () => {
    const storage = testStorage(tabs);
    expect(readOpenProjectTabs(storage)).toEqual(["/a", "/b", "/c"]);
    toggleWorkspacePin(storage, "/c");
    expect(readOpenProjectTabs(storage)).toEqual(["/c", "/a", "/b"]);
  });

  it.each([
    ["/b", { open: ["/a", "/c"], fallback: "/c" }],
    ["/c", { open: ["/a", "/b"], fallback: "/b" }],
    ["/x", { open: ["/a", "/b", "/c"], fallback: "/a" }],
  ])("closing %s falls back to its neighbour", (directory, expected) => {
    expect(closeProjectTab(testStorage(tabs), directory)).toEqual(expected);
  });

  it.each([
    ["/a", "/c", ["/b", "/c", "/a"]],
    ["/c", "/a", ["/c", "/a", "/b"]],
    ["/a", "/a", ["/a", "/b", "/c"]],
    ["/x", "/a", ["/a", "/b", "/c"]],
  ])("dragging %s onto %s", (from, to, expected) => {
    const storage = testStorage(tabs);
    expect(moveProjectTab(storage, from, to)).toEqual(expected);
    expect(readOpenProjectTabs(storage)).toEqual(expected);
  });

  it("drop workspaces that are gone, and survive a full storage", () => {
    const storage = testStorage(tabs);
    expect(retainProjectTabs(storage, ["/a"], "/d", true)).toEqual(["/a", "/d"]);
    storage.refuseWrites();
    expect(openProjectTab(storage, "/e")).toEqual(["/a", "/d", "/e"]);
  });
});
