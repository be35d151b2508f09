import type { Menu, MenuItem, Menus } from "@ostrel/shell/port";

interface ShownMenu {
  readonly items: readonly MenuItem[];
  /** What `enable` has set, by item id. */
  readonly enabled: Record<string, boolean>;
  readonly at: unknown;
  isOpen: boolean;
  /** Clicks an item, in a submenu too, then closes the menu. */
  choose(label: string): void;
  dismiss(): void;
}

export interface FakeMenus extends Menus {
  readonly shown: ShownMenu[];
  /** The menu that was built last, open or not. */
  readonly built: { readonly items: readonly MenuItem[]; readonly enabled: Record<string, boolean> }[];
}

const flat = (items: readonly MenuItem[]): MenuItem[] => items.flatMap((item) => [item, ...flat(item.items ?? [])]);

/** Labels of a menu, "—" for a separator; a submenu as a list behind its label. */
export function labelsOf(items: readonly MenuItem[]): unknown[] {
  return items.map((item) => (item.separator ? "—" : item.items ? [item.label, labelsOf(item.items)] : item.label));
}

/** Menus that open in memory. `closesFirst`: as on systems that report the closing before the choice. */
export function fakeMenus(options: { readonly closesFirst?: boolean } = {}): FakeMenus {
  const shown: ShownMenu[] = [];
  const built: FakeMenus["built"] = [];
  return {
    shown,
    built,
    setApplicationMenu() {},
    build(items) {
      const enabled: Record<string, boolean> = {};
      built.push({ items, enabled });
      let close = () => {};
      const menu: Menu = {
        enable(id, isEnabled) {
          enabled[id] = isEnabled;
        },
        close: () => close(),
        popup: (_window, at) =>
          new Promise((resolve) => {
            const entry: ShownMenu = {
              items,
              enabled,
              at,
              isOpen: true,
              choose(label) {
                const item = flat(items).find((candidate) => candidate.label === label);
                if (!item) throw new Error(`no item ${label}`);
                if (options.closesFirst) close();
                item.click?.();
                close();
              },
              dismiss: () => close(),
            };
            close = () => {
              entry.isOpen = false;
              resolve();
            };
            shown.push(entry);
          }),
      };
      return menu;
    },
  };
}
