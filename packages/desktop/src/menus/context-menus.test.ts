import type { MenuRequest } from "@ostrel/shell/port";
import { beforeEach, describe, expect, it } from "vitest";
import { type FakeMenus, fakeMenus, labelsOf } from "../../test/fake-menus";
import { type FakeShell, type FakeWindow, fakeGuest, fakeShell, senderOf } from "../../test/fake-shell";
import { hostEvents } from "../ipc/host-events";
import { createTrustedSenders } from "../ipc/trusted-senders";
import { createWindowBindings, type WindowBindings } from "../ipc/window-binding";
import { type ContextMenuController, createContextMenuController } from "./context-menus";

let menus: FakeMenus;
let shell: FakeShell;
let controller: ContextMenuController;
let bindings: WindowBindings;
let window: FakeWindow;
let clipboard: { text: string; fails: boolean };

function start(options: Parameters<typeof fakeMenus>[0] = {}): void {
  menus = fakeMenus(options);
  clipboard = { text: "", fails: false };
  shell = fakeShell({
    menus,
    clipboard: {
      read: async () => clipboard.text,
      async write(text) {
        if (clipboard.fails) throw new Error("taken");
        clipboard.text = text;
      },
    },
  });
  const events = hostEvents();
  const trust = createTrustedSenders({ windows: shell.windows, assetDirectory: () => "/assets" });
  bindings = createWindowBindings({ defaultWorkspace: "/a", events });
  controller = createContextMenuController({ shell, events, trust, bindings });
  window = shell.windows.create({ width: 1, height: 1, title: "" }) as FakeWindow;
  window.page.url = "file:///assets/index.html";
  bindings.bind(window.page.id, { directory: "/a", bootstrap: false });
}
beforeEach(() => start());

const terminal = (selectionText = "text", canPaste = true) =>
  controller.handlers.showTerminalContextMenu({ window, sender: senderOf(window) }, { selectionText, canPaste });
const lastMenu = () => {
  const menu = menus.shown.at(-1);
  if (!menu) throw new Error("no menu");
  return menu;
};

describe("the terminal's menu", () => {
  it.each([false, true])("answers with the choice, also when the closing is told first: %s", async (closesFirst) => {
    start({ closesFirst });
    const copied = terminal();
    lastMenu().choose("复制");
    expect([await copied, clipboard.text]).toEqual([{ action: "copied" }, "text"]);
    const pasted = terminal();
    lastMenu().choose("粘贴");
    expect(await pasted).toEqual({ action: "paste", text: "text" });
    const dismissed = terminal();
    lastMenu().dismiss();
    expect(await dismissed).toEqual({ action: "cancel" });
  });

  it("says why nothing was copied or pasted", async () => {
    clipboard.fails = true;
    const copied = terminal();
    lastMenu().choose("复制");
    expect(await copied).toEqual({ action: "error", message: "无法复制终端选区" });
    clipboard.text = "a".repeat(2_097_153);
    const pasted = terminal();
    lastMenu().choose("粘贴");
    expect(await pasted).toEqual({ action: "error", message: "剪贴板文本过长" });
  });

  it.each<[string, () => void]>([
    [
      "the page's route changes",
      () => window.page.emit("navigating", { url: "", mainFrame: true, sameDocument: true }),
    ],
    ["the page crashes", () => window.page.emit("gone", { reason: "crashed" })],
    ["another session is shown", () => bindings.setSession(window.page.id, "ses_2")],
    ["another menu opens in the window", () => void terminal()],
  ])("closes when %s", async (_name, happen) => {
    const menu = terminal();
    const shown = lastMenu();
    happen();
    expect(await menu).toEqual({ action: "cancel" });
    expect(shown.isOpen).toBe(false);
  });

  it("reads nothing for a window that has changed its folder meanwhile", async () => {
    clipboard.text = "secret";
    const menu = terminal();
    bindings.setPickedDirectory(window.page.id, "/b");
    lastMenu().choose("粘贴");
    expect(await menu).toEqual({ action: "cancel" });
  });
});

describe("the text and link menu", () => {
  const can = { undo: false, redo: false, cut: true, copy: true, paste: true, selectAll: true };
  const request = (change: Partial<MenuRequest>): MenuRequest => ({
    x: 1,
    y: 1,
    link: "",
    selection: "",
    editable: false,
    can,
    current: true,
    ...change,
  });
  it.each<[string, Partial<MenuRequest>, unknown[] | null]>([
    ["a field", { editable: true }, ["撤销", "重做", "—", "剪切", "复制", "粘贴", "全选"]],
    ["a selection", { selection: "a" }, ["复制", "全选"]],
    ["nothing to select", { can: { ...can, selectAll: false } }, null],
    ["a link", { link: "https://example.com/" }, ["全选", "—", "在浏览器中打开链接", "复制链接地址"]],
    ["a mail link", { link: "mailto:a@example.com", can: { ...can, selectAll: false } }, null],
    ["a frame that is gone", { selection: "a", current: false }, null],
  ])("offers what fits %s", (_name, change, expected) => {
    controller.install({ window, page: window.page, isCurrent: () => true });
    window.page.emit("menu", request(change));
    expect(menus.shown.map((menu) => labelsOf(menu.items))).toEqual(expected ? [expected] : []);
  });

  it("gives a guest none while its session isn't the one on screen", () => {
    const guest = fakeGuest("https://example.com/");
    controller.install({ window, page: guest, isCurrent: () => false });
    guest.emit("menu", request({ selection: "a" }));
    expect(menus.shown).toEqual([]);
  });
});
