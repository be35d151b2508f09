import { expect, test } from "vitest";
import type { ShortcutKeyPress } from "../../ui/shortcuts";
import { type FileMenuInputs, fileMenuStateOf } from "./fileMenu";
import { shellCommandOf } from "./shellKeys";

const PRESS: ShortcutKeyPress = {
  key: "",
  metaKey: false,
  ctrlKey: false,
  altKey: false,
  shiftKey: false,
  isComposing: false,
  defaultPrevented: false,
  repeat: false,
  targetTagName: "BODY",
  targetContentEditable: false,
  overlayOpen: false,
};

test("keys of the window, in the work view and at home", () => {
  const mod = { ctrlKey: true };
  const shifted = { metaKey: true, shiftKey: true };
  const cases = [
    [{ key: "O", ...mod }, undefined, { kind: "open-folder" }],
    [{ key: "0", ...mod }, "graph", undefined],
    [{ key: "0", ...mod }, undefined, { kind: "show-work" }],
    [{ key: "h", ...shifted }, undefined, { kind: "go-home" }],
    [{ key: "g" }, "grid", { kind: "toggle-project-view" }],
    [{ key: "g" }, "recent", undefined],
    [{ key: "3" }, undefined, { kind: "theme", theme: "cream" }],
    [{ key: "d", ...shifted }, undefined, { kind: "pane", pane: "diff" }],
    [{ key: "d", ...shifted }, "graph", undefined],
    [{ key: "`", ctrlKey: true }, undefined, { kind: "pane", pane: "terminal" }],
    [{ key: "b", ...mod }, undefined, { kind: "shortcut", id: "toggle-left" }],
    [{ key: "?", shiftKey: true }, undefined, { kind: "shortcut", id: "shortcut-help" }],
    // Nothing acts while the user types, or while a dialog is open.
    [{ key: "3", targetTagName: "TEXTAREA" }, undefined, undefined],
    [{ key: "o", ...mod, overlayOpen: true }, undefined, undefined],
  ] as const;
  for (const [press, homePage, command] of cases) {
    expect(shellCommandOf({ ...PRESS, ...press }, homePage), JSON.stringify(press)).toEqual(command);
  }
});

test("the File menu offers what can be done now", () => {
  const inputs: FileMenuInputs = {
    ready: true,
    blocked: false,
    workspaceBusy: false,
    creating: false,
    home: false,
    workspaceAvailable: true,
    currentProjectOpen: true,
    canPickDirectory: true,
    canClearCredentials: true,
    logoutBusy: false,
  };
  const allowed = (change: Partial<FileMenuInputs>) =>
    Object.entries(fileMenuStateOf({ ...inputs, ...change })).flatMap(([name, isOn]) => (isOn ? [name] : []));
  expect(allowed({})).toEqual(["canNewSession", "canOpenFolder", "canCloseProject", "canLogout"]);
  expect(allowed({ home: true, workspaceAvailable: false })).toEqual(["canNewSession", "canOpenFolder", "canLogout"]);
  expect(allowed({ canPickDirectory: false, logoutBusy: true })).toEqual(["canNewSession", "canCloseProject"]);
  for (const change of [{ ready: false }, { blocked: true }, { workspaceBusy: true }, { creating: true }]) {
    expect(allowed(change)).toEqual([]);
  }
});
