import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { onTestFinished, vi } from "vitest";
import { onPageEvent, PAGE_EVENTS, type PageEventName } from "../src/util/pageEvents";
import { type TestClock, testClock } from "./clock";
import { type EngineAnswer, type TestEngine, testEngine } from "./engine";
import { type TestStorage, testStorage } from "./storage";

export interface TestPageOptions {
  readonly now?: number;
  /** What is stored at first; anything but text is written as JSON. */
  readonly storage?: Readonly<Record<string, unknown>>;
  /** Just the members that the test needs. Without it the page has no bridge. */
  readonly bridge?: OstrelBridge;
  readonly engine?: readonly EngineAnswer[];
  /** The window's hash route. */
  readonly hash?: string;
}

export interface TestPage {
  readonly clock: TestClock;
  readonly storage: TestStorage;
  /** The engine's transport. */
  readonly engine: TestEngine;
  /** Page events sent so far. */
  readonly events: readonly { readonly name: PageEventName; readonly detail: unknown }[];
  /** Writes as another window does: the page hears of it. Without a value the key goes. */
  writeElsewhere(key: string, value?: unknown): void;
  /** Hides or shows the page. */
  setHidden(hidden: boolean): void;
}

/**
 * A page without a browser: clock, storage, bridge and engine as the test wants them. Until the test ends they are also
 * the globals that page code uses (`window`, `document`, `localStorage`, `ostrel`).
 */
export function testPage(options: TestPageOptions = {}): TestPage {
  const clock = testClock(options.now);
  const storage = testStorage(options.storage);
  // As in a browser, what is stored are its own properties.
  const localStorage = new Proxy(storage, {
    ownKeys: () => [...storage.keys()],
    getOwnPropertyDescriptor: () => ({ enumerable: true, configurable: true }),
  });
  const engine = testEngine(options.engine ?? [], clock);
  const events: { name: PageEventName; detail: unknown }[] = [];

  const window = new EventTarget();
  const document = Object.assign(new EventTarget(), {
    hidden: false,
    hasFocus: () => !document.hidden,
    documentElement: { lang: "", dataset: {} },
  });
  vi.stubGlobal("window", window);
  vi.stubGlobal("document", document);
  vi.stubGlobal("localStorage", localStorage);
  vi.stubGlobal("location", { hash: options.hash ?? "" });
  vi.stubGlobal("ostrel", options.bridge);
  onTestFinished(() => {
    vi.unstubAllGlobals();
  });
  for (const name of PAGE_EVENTS) onPageEvent(name, (detail) => events.push({ name, detail }));

  return {
    clock,
    storage,
    engine,
    events,
    writeElsewhere(key, value) {
      if (value === undefined) storage.removeItem(key);
      else storage.setItem(key, typeof value === "string" ? value : JSON.stringify(value));
      window.dispatchEvent(Object.assign(new Event("storage"), { key, storageArea: localStorage }));
    },
    setHidden(hidden) {
      document.hidden = hidden;
      document.dispatchEvent(new Event("visibilitychange"));
    },
  };
}
