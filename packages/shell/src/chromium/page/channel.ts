import type { Outcome } from "../../outcome";
import type { Json, Point } from "../../port";
import type { KeyEvent, MouseEvent } from "../protocol";

/** What the adapter's script in a page tells the host. Only `open`, `focus` and `menu` may come from an inner frame. */
export type FromPage =
  | ["invoke", id: number, channel: string, values: Packed]
  | ["send", channel: string, values: Packed]
  | ["path", id: number]
  | ["open", url: string]
  | ["navigate", url: string]
  | ["focus"]
  | ["resize", width: number, height: number]
  | ["theme", ThemeReport]
  | ["key", type: "keyDown" | "keyUp", key: string]
  | ["menu", MenuReport]
  /** An item of an open menu, or null when it was closed without one */
  | ["chosen", menu: number, item: number | null]
  | ["shortcut", item: number]
  /** F10 */
  | ["menu-bar"]
  | ["guest", element: number, GuestReport];
/** What the host tells it. */
export type ToPage =
  | ["reply", id: number, outcome: Outcome]
  | ["message", channel: string, values: Packed]
  /** `at` is in page pixels, inside a guest's element if one is named; null: at the pointer */
  | ["open-menu", menu: number, entries: readonly MenuEntry[], at: Point | null, guest: number | null]
  | ["close-menu", menu: number]
  | ["shortcuts", readonly Shortcut[]]
  | ["guest-state", element: number, GuestState, events: readonly GuestEvent[]]
  /** A JPEG picture in base64, and when it was taken; answered once it is drawn */
  | ["guest-picture", element: number, data: string, takenAt: number];

export interface ThemeReport {
  dark: boolean;
  highContrast: boolean;
  forcedColors: boolean;
  reducedTransparency: boolean;
}
export interface MenuEntry {
  id: number;
  label: string;
  keys: string;
  icon: string;
  enabled: boolean;
  separator: boolean;
  entries: readonly MenuEntry[];
}
/** A key with exactly these modifiers. */
export interface Shortcut {
  item: number;
  key: string;
  control: boolean;
  meta: boolean;
  alt: boolean;
  shift: boolean;
}
/** What happens to a guest's element in the page. */
export type GuestReport =
  | ["open", partition: string, src: string]
  | ["close"]
  | ["load", url: string]
  | ["back" | "forward" | "reload" | "stop"]
  /** In pixels of the display, of which `scale` make one of the page; 0 while the element is hidden */
  | ["size", width: number, height: number, scale: number]
  | ["focus", focused: boolean]
  | ["mouse", MouseEvent]
  | ["key", KeyEvent]
  | ["compose", text: string]
  | ["insert", text: string]
  | ["edit", command: string];
export interface GuestState {
  url: string;
  title: string;
  back: boolean;
  forward: boolean;
  /** `Guest.id`, 0 before it is attached */
  id: number;
}
/** An event of the element, with its members. */
export type GuestEvent = readonly [type: string, members?: Readonly<Record<string, Json>>];
export interface MenuReport {
  /** The same place on the screen: an inner frame doesn't know where it stands in its page */
  screen: Point;
  x: number;
  y: number;
  link: string;
  selection: string;
  editable: boolean;
  selectable: boolean;
  undoable: boolean;
  redoable: boolean;
}

/** What the host writes before the script. */
export interface PageSettings {
  /** A page of the application, not a guest */
  application: boolean;
  /** `WindowOptions.bridge.data` */
  data: Json;
  /** The page may show guests */
  guests: boolean;
}

/** Values as they are sent in JSON: each in a list of its own, which is empty for `undefined`. */
export type Packed = readonly (readonly unknown[])[];
export const pack = (values: readonly unknown[]): Packed => values.map((value) => (value === undefined ? [] : [value]));
export const unpack = (values: Packed): unknown[] => values.map(([value]) => value);
