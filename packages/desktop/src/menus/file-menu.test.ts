import { expect, it } from "vitest";
import { fakeMenus } from "../../test/fake-menus";
import { type FakeWindow, fakeShell } from "../../test/fake-shell";
import { hostEvents } from "../ipc/host-events";
import { createTrustedSenders } from "../ipc/trusted-senders";
import { createFileMenuController } from "./file-menu";

function setUp(platform = "linux") {
  const menus = fakeMenus();
  const shell = fakeShell({ menus });
  const events = hostEvents();
  const calls: unknown[] = [];
  const window = shell.windows.create({ width: 1, height: 1, title: "" }) as FakeWindow;
  window.page.url = "file:///assets/index.html";
  const focus: { window: FakeWindow | null } = { window };
  const controller = createFileMenuController({
    platform,
    events,
    trust: createTrustedSenders({ windows: shell.windows, assetDirectory: () => "/assets" }),
    focusedWindow: () => focus.window,
    isApplicationWindow: () => true,
    openWindow: async (beside) => calls.push(beside?.page.id ?? null),
    quit: () => calls.push("quit"),
  });
  events.emit("windowOpened", { window });
  const menu = menus.build(controller.template());
  controller.track(menu);
  const enabled = () => {
    const states = Object.entries(menus.built[0]?.enabled ?? {});
    return states.flatMap(([id, isEnabled]) => (isEnabled ? [id.replace("ostrel-file-", "")] : [])).sort();
  };
  const click = (id: string) => {
    const item = menus.built[0]?.items.find((candidate) => candidate.id === `ostrel-file-${id}`);
    item?.click?.();
  };
  return { window, focus, controller, enabled, click, calls };
}

const state = { canNewSession: true, canOpenFolder: true, canCloseProject: false, canLogout: true };

it("offers what the focused window's page allows, until that page goes", () => {
  const { window, focus, controller, enabled, click, calls } = setUp();
  expect(enabled()).toEqual(["close-window", "new-window", "quit"]);
  controller.handlers.updateFileMenuState({ window, sender: undefined as never }, state);
  expect(enabled()).toEqual(["close-window", "logout", "new-session", "new-window", "open-folder", "quit", "settings"]);
  click("new-session");
  click("close-project");
  click("settings");
  expect(window.page.sent).toEqual([["ostrel:file-menu-action", "new-session"], ["ostrel:open-settings"]]);

  window.page.emit("navigating", { url: "", mainFrame: true, sameDocument: false });
  click("new-session"); // drawn as enabled a moment ago
  expect(window.page.sent).toHaveLength(2);
  expect(enabled()).toEqual(["close-window", "new-window", "quit"]);

  focus.window = null; // a guest has the focus
  controller.refresh();
  expect(enabled()).toEqual(["new-window", "quit"]);
  click("new-window");
  expect(calls).toEqual([null]);
});

it("refuses a state with another key and keeps the old one", () => {
  const { window, controller, enabled } = setUp();
  const update = (input: unknown) => () =>
    controller.handlers.updateFileMenuState({ window, sender: undefined as never }, input);
  update(state)();
  expect(update({ ...state, more: true })).toThrow("invalid file menu state");
  expect(enabled()).toContain("new-session");
  window.page.url = "data:text/html,";
  expect(update(state)).toThrow("File menu requires a trusted Ostrel main window");
});

it("leaves the page its own keys, and a Mac its own menu", () => {
  const keysOf = (platform: string) =>
    setUp(platform)
      .controller.template()
      .flatMap(({ keys, keysShownOnly }) => (keys ? [keysShownOnly ? `(${keys})` : keys] : []));
  expect(keysOf("win32")).toEqual(["(Ctrl+N)", "(Ctrl+O)", "CmdOrCtrl+W", "Ctrl+,", "Ctrl+Q"]);
  expect(keysOf("darwin")).toEqual(["CmdOrCtrl+W"]);
});
