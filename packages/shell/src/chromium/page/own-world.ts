// Runs before every script of a page, in a world that the page can't reach. It carries the bridge's messages, hands the
// bridge's members to the page, and tells the host what a page can't tell by itself.
import type { BridgeHost } from "../../bridge-host";
import type { Point } from "../../port";
import { type FromPage, type GuestReport, type PageSettings, pack, type ToPage, unpack } from "./channel";
import { createGuestViews } from "./guest-view";
import { createLink } from "./link";
import { createPageMenus } from "./menu";
import { drawSelects } from "./selects";
import { createPageShortcuts } from "./shortcuts";
import { holdLinks, holdUnrequested, refuseDrops, selectedText, watchPage, whenUser } from "./watch";

declare global {
  // Only in this world: the binding to the host, and what the host calls and reads.
  var shellSend: (message: string) => void;
  var shellTake: (piece: string, isLast: boolean) => Promise<void> | undefined;
  var shellSettings: PageSettings;
  var shellPlace: (screen: Point, scale: number) => Point;
  var shellSelection: () => string;
  var shellFiles: Map<number, File>;
  var shellBridgeHost: BridgeHost | undefined;
}

const say = (...message: FromPage) => shellSend(JSON.stringify(message));
const asked = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
const listeners = new Map<string, Set<(...values: unknown[]) => void>>();
const exposed = new Map<string, Readonly<Record<string, (...values: never[]) => unknown>>>();
let lastId = 0;
let linked = false;

function ask(post: (id: number) => void): Promise<unknown> {
  return new Promise((resolve, reject) => {
    lastId += 1;
    asked.set(lastId, { resolve, reject });
    post(lastId);
  });
}

globalThis.shellFiles = new Map();
let pieces: string[] = [];
globalThis.shellTake = (piece, isLast) => {
  pieces.push(piece);
  if (!isLast) return undefined;
  const text = pieces.join("");
  pieces = [];
  return receive(...JSON.parse(text));
};

function receive(...message: ToPage): Promise<void> | undefined {
  if (message[0] === "reply") {
    const [, id, outcome] = message;
    const waiting = asked.get(id);
    asked.delete(id);
    shellFiles.delete(id);
    if ("error" in outcome)
      waiting?.reject(Object.assign(new Error(outcome.error.message), { name: outcome.error.name }));
    else waiting?.resolve(outcome.value);
  } else if (message[0] === "message") {
    const [, channel, values] = message;
    for (const listener of [...(listeners.get(channel) ?? [])]) listener(...unpack(values));
  } else if (message[0] === "open-menu") menus.open(message[1], message[2], guests.place(message[4], message[3]));
  else if (message[0] === "close-menu") menus.close(message[1]);
  else if (message[0] === "shortcuts") shortcuts.set(message[1]);
  else if (message[0] === "guest-state") link.call("guestState", message.slice(1));
  else return guests.draw(message[1], message[2], message[3]);
  return undefined;
}

const host: BridgeHost = {
  data: shellSettings.data,
  invoke: (channel, ...values) => ask((id) => say("invoke", id, channel, pack(values))),
  send: (channel, ...values) => say("send", channel, pack(values)),
  on(channel, listener) {
    const known = listeners.get(channel) ?? new Set();
    listeners.set(channel, known.add(listener));
    return () => known.delete(listener);
  },
  expose(name, members) {
    exposed.set(name, members);
    if (linked) link.call("expose", [name, Object.keys(members)]);
  },
  pathOf: async (file) =>
    String(
      await ask((id) => {
        shellFiles.set(id, file);
        say("path", id);
      }),
    ),
};

const node = document.createElement("i");
const guests = createGuestViews(say, node, (event) => shortcuts.has(event));
const link = createLink(node, "own", {
  open: (url: string) => say("open", url),
  mayShowGuests: () => shellSettings.guests,
  guest: (element: number, ...report: GuestReport) => guests.report(element, report),
  use(name: string, member: string, ...values: never[]) {
    const members = exposed.get(name);
    const run = members && Object.hasOwn(members, member) ? members[member] : undefined;
    if (!run) throw new TypeError(`${name}.${member} is not a function`);
    return run(...values);
  },
});

/** Hands the node to the script in the page's own world. Both run before the page's first script, in either order. */
function offerLink(): void {
  linked = !dispatchEvent(new FocusEvent("shell:link", { relatedTarget: node, cancelable: true }));
  if (linked) for (const [name, members] of exposed) link.call("expose", [name, Object.keys(members)]);
}
if (window === top) offerLink();
if (window === top && !linked) {
  addEventListener(
    "shell:hello",
    (event) => {
      event.stopImmediatePropagation();
      offerLink();
    },
    { once: true, capture: true },
  );
}

// Before the other watchers: an open menu keeps the user's events to itself.
const menus = createPageMenus(say);
const shortcuts = createPageShortcuts(say);
globalThis.shellPlace = menus.place;
globalThis.shellSelection = () => selectedText();
watchPage(say);
if (shellSettings.application) refuseDrops();
else drawSelects();
if (shellSettings.application && window === top) {
  holdUnrequested(say);
  whenUser("keydown", (event) => event instanceof KeyboardEvent && shortcuts.take(event));
} else if (shellSettings.application) holdLinks();
if (window === top) globalThis.shellBridgeHost = host;
