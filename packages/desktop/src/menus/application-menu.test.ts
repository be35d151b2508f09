import { expect, it } from "vitest";
import { fakeMenus, labelsOf } from "../../test/fake-menus";
import { type FakeWindow, fakeShell } from "../../test/fake-shell";
import { createApplicationMenu } from "./application-menu";

function setUp(platform: string) {
  const menus = fakeMenus();
  const shell = fakeShell({ menus });
  const window = shell.windows.create({ width: 1000, height: 600, title: "" }) as FakeWindow;
  const menu = createApplicationMenu({
    platform,
    shell,
    fileMenu: {
      template: () => [{ label: "item" }],
      refresh() {},
      track: () => () => {},
      handlers: { updateFileMenuState: () => true },
    },
    actions: {
      showWindow: async () => true,
      openOstrelSettingsFromShell: async () => true,
      checkForUpdatesFromShell: async () => {},
      canCheckForUpdates: () => false,
      showAbout() {},
      quit() {},
    },
    isApplicationWindow: () => true,
    helpURL: null,
  });
  const request = { window, sender: undefined as never };
  return { menus, window, menu, cascade: (at: unknown) => menu.handlers.showAppMenuCascade(request, at), request };
}

it("opens the whole menu once, where the zoomed page asks for it", async () => {
  const { menus, window, cascade } = setUp("win32");
  Object.assign(window.page, { zoom: 1.5 });
  for (const outside of [{ x: 700, y: 1 }, { x: 1, y: -1 }, { x: 1, y: 1, z: 1 }, { x: "1", y: 1 }, null]) {
    expect(await cascade(outside)).toBe(false);
  }
  const opened = cascade({ x: 100, y: 20 });
  expect(menus.shown[0]?.at).toEqual({ x: 150, y: 30 });
  expect(labelsOf(menus.shown[0]?.items ?? []).map((entry) => (entry as string[])[0])).toEqual([
    "文件",
    "编辑",
    "视图",
    "帮助",
  ]);
  expect(await cascade({ x: 1, y: 1 })).toBe(false);
  menus.shown[0]?.dismiss();
  expect(await opened).toBe(true);

  const cut = cascade({ x: 1, y: 1 });
  window.page.emit("gone", { reason: "crashed" });
  expect([await cut, menus.shown[1]?.isOpen]).toEqual([false, false]);
});

it.each(["linux", "darwin"])("has no pop-up menu on %s", async (platform) => {
  const { menu, cascade, request } = setUp(platform);
  expect([menu.handlers.showAppMenu(request, "file"), await cascade({ x: 1, y: 1 })]).toEqual([false, false]);
});
