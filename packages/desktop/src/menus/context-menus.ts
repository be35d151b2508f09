import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { TerminalMenuResult } from "@ostrel/protocol/bridge";
import { MAX_CLIPBOARD_TEXT_LENGTH, parseTerminalContextMenu } from "@ostrel/protocol/bridge-input";
import type { Menu, MenuItem, MenuRequest, Page, Shell, Stop, Window } from "@ostrel/shell/port";
import type { HostEvents } from "../ipc/host-events";
import { takeOwnership } from "../ipc/request-origin";
import type { PageRequest } from "../ipc/router";
import type { TrustedSenders } from "../ipc/trusted-senders";
import type { WindowBindings } from "../ipc/window-binding";
import { isAllowedExternalURL } from "../util/http";
import { MENU_TEXTS } from "../util/texts";

/** Whom a menu belongs to; told by the host from the request's sender, never by the page. */
export interface MenuOwner {
  readonly window: Window;
  /** The window's own page, or a guest in it. */
  readonly page: Page;
  isCurrent(): boolean;
}

type MenuResult = TerminalMenuResult | { readonly action: "add-to-chat" };
type Settle = (result: MenuResult) => void;

const CANCELLED: MenuResult = { action: "cancel" };
export const ADD_TO_CHAT_ID = "add-to-chat";

export interface ContextMenuController {
  /** Closes the menus of a page; for an application's page those of its guests too. */
  cancel(pageId: number): void;
  /** A menu of files. Its items act only while their owner is current. */
  showFile(owner: MenuOwner, items: readonly MenuItem[]): Promise<MenuResult>;
  /** Gives a page its text and link menu, once. */
  install(owner: MenuOwner): Stop;
  readonly handlers: { showTerminalContextMenu(request: PageRequest, input: unknown): Promise<TerminalMenuResult> };
}

/** All right-click menus. A window has one open menu at most, and it closes as soon as its page moves on. */
export function createContextMenuController(parts: {
  readonly shell: Pick<Shell, "menus" | "clipboard" | "system">;
  readonly events: HostEvents;
  readonly trust: TrustedSenders;
  readonly bindings: WindowBindings;
  readonly timers?: Timers;
}): ContextMenuController {
  const { shell, events, trust, bindings, timers = systemTimers } = parts;
  const activeMenus = new Map<number, { readonly window: Window; readonly cancel: () => void }>();
  const installed = new Map<number, Stop>();

  const cancel = (pageId: number) => {
    for (const [id, entry] of [...activeMenus]) {
      if (id === pageId || entry.window.page.id === pageId) entry.cancel();
    }
  };
  events.on("workspaceChanged", ({ pageId, ends }) => {
    if (ends.includes("context-menus")) cancel(pageId);
  });

  function open(
    owner: MenuOwner,
    build: (settle: Settle) => readonly MenuItem[],
    place?: MenuRequest,
  ): Promise<MenuResult> {
    const isValid = () => isOwnerValid(owner) && place?.current !== false;
    if (!isValid()) return Promise.resolve(CANCELLED);
    cancel(owner.window.page.id);

    return new Promise((resolve) => {
      const { page, window } = owner;
      let isSettled = false;
      let isChosen = false;
      let menu: Menu | null = null;
      const stops: Stop[] = [];
      const settle: Settle = (result) => {
        if (isSettled) return;
        isSettled = true;
        if (activeMenus.get(page.id) === entry) activeMenus.delete(page.id);
        for (const stop of stops) stop();
        resolve(result);
      };
      const entry = {
        window,
        cancel() {
          settle(CANCELLED);
          try {
            menu?.close();
          } catch {
            // The menu has closed by itself.
          }
        },
      };
      /** An item acts only for the owner that the menu was opened for. */
      const guard = (items: readonly MenuItem[]): MenuItem[] =>
        items.map((item) => {
          const { click, items: children } = item;
          return {
            ...item,
            ...(children ? { items: guard(children) } : {}),
            ...(click
              ? {
                  click() {
                    if (isSettled || !isValid()) entry.cancel();
                    else if (item.enabled !== false) {
                      isChosen = true;
                      click();
                    }
                  },
                }
              : {}),
          };
        });

      try {
        const items = guard(build(settle));
        if (items.length === 0) return settle(CANCELLED);
        activeMenus.set(page.id, entry);
        stops.push(
          page.on("destroyed", entry.cancel),
          page.on("navigating", entry.cancel),
          page.on("gone", entry.cancel),
        );
        menu = shell.menus.build(items);
        menu.popup(window, place).then(
          // Settled one task later: some platforms report that the menu has closed before they report the chosen item.
          () => timers.after(0, () => !isChosen && settle(CANCELLED)),
          () => settle({ action: "error", message: MENU_TEXTS.menuFailed }),
        );
      } catch {
        settle({ action: "error", message: MENU_TEXTS.menuFailed });
      }
    });
  }

  function showFile(owner: MenuOwner, items: readonly MenuItem[]): Promise<MenuResult> {
    const wrap = (settle: Settle, list: readonly MenuItem[]): MenuItem[] =>
      list.map((item) => {
        const { id, click, items: children } = item;
        if (id === ADD_TO_CHAT_ID) return { ...item, click: () => settle({ action: "add-to-chat" }) };
        if (children) return { ...item, items: wrap(settle, children) };
        if (!click) return item;
        return {
          ...item,
          async click() {
            try {
              await click();
              settle(CANCELLED);
            } catch {
              settle({ action: "error", message: MENU_TEXTS.fileActionFailed });
            }
          },
        };
      });
    return open(owner, (settle) => wrap(settle, items));
  }

  function textMenu(request: MenuRequest, settle: Settle): MenuItem[] {
    const { can, editable, selection, link } = request;
    const items: MenuItem[] = [];
    if (editable) {
      items.push(
        { role: "undo", label: MENU_TEXTS.undo, enabled: can.undo },
        { role: "redo", label: MENU_TEXTS.redo, enabled: can.redo },
        { separator: true },
        { role: "cut", label: MENU_TEXTS.cut, enabled: can.cut },
        { role: "copy", label: MENU_TEXTS.copy, enabled: can.copy },
        { role: "paste", label: MENU_TEXTS.paste, enabled: can.paste },
        { role: "selectAll", label: MENU_TEXTS.selectAll, enabled: can.selectAll },
      );
    } else {
      if (selection !== "") items.push({ role: "copy", label: MENU_TEXTS.copy, enabled: can.copy });
      if (can.selectAll) items.push({ role: "selectAll", label: MENU_TEXTS.selectAll });
    }
    if (!isAllowedExternalURL(link)) return items;
    if (items.length > 0) items.push({ separator: true });
    items.push(
      {
        id: "open-link",
        label: MENU_TEXTS.openLink,
        click() {
          settle(CANCELLED);
          timers.after(0, () => {
            shell.system.openExternal(link).catch(() => {
              // Without a browser nothing happens: this menu can't show an error.
            });
          });
        },
      },
      {
        id: "copy-link",
        label: MENU_TEXTS.copyLink,
        click: () => copyText(link, MENU_TEXTS.copyLinkFailed, settle),
      },
    );
    return items;
  }

  function copyText(text: string, failure: string, settle: Settle): void {
    shell.clipboard.write(text).then(
      () => settle({ action: "copied" }),
      () => settle({ action: "error", message: failure }),
    );
  }

  function pasteText(settle: Settle): void {
    shell.clipboard.read().then(
      (text) =>
        settle(
          text.length > MAX_CLIPBOARD_TEXT_LENGTH
            ? { action: "error", message: MENU_TEXTS.clipboardTooLong }
            : { action: "paste", text },
        ),
      () => settle({ action: "error", message: MENU_TEXTS.readClipboardFailed }),
    );
  }

  return {
    cancel,
    showFile,

    install(owner) {
      const { page } = owner;
      const known = installed.get(page.id);
      if (known) return known;
      const stops: Stop[] = [];
      const dispose = () => {
        if (!installed.delete(page.id)) return;
        for (const stop of stops) stop();
        activeMenus.get(page.id)?.cancel();
      };
      installed.set(page.id, dispose);
      stops.push(
        page.on("menu", (request) => void open(owner, (settle) => textMenu(request, settle), request)),
        page.on("destroyed", dispose),
      );
      return dispose;
    },

    handlers: {
      async showTerminalContextMenu({ sender, window }, input) {
        const { selectionText, canPaste } = parseTerminalContextMenu(input);
        const { isCurrent } = takeOwnership({ trust, bindings }, sender, { session: true });
        const result = await open({ window, page: sender.page, isCurrent }, (settle) => [
          {
            id: "copy",
            label: MENU_TEXTS.copy,
            enabled: selectionText !== "",
            click: () => copyText(selectionText, MENU_TEXTS.copySelectionFailed, settle),
          },
          { id: "paste", label: MENU_TEXTS.paste, enabled: canPaste, click: () => pasteText(settle) },
          { separator: true },
          { id: "select-all", label: MENU_TEXTS.selectAll, click: () => settle({ action: "selectAll" }) },
        ]);
        return result.action === "add-to-chat" ? { action: "cancel" } : result;
      },
    },
  };
}

function isOwnerValid({ window, page, isCurrent }: MenuOwner): boolean {
  try {
    return window.alive && page.alive && isCurrent();
  } catch {
    return false; // the window or the page has gone
  }
}
