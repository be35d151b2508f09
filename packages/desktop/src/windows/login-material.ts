import {
  CHANNELS,
  type LoginMaterial,
  type LoginMaterialReason,
  type LoginMaterialState,
} from "@ostrel/protocol/bridge";
import { loginMaterialPayload } from "@ostrel/protocol/bridge-input";
import type { Overlay, Sender, Stop, Theme, Window } from "@ostrel/shell/port";
import type { TrustedSenders } from "../ipc/trusted-senders";
import type { TitlebarTheme } from "./window-chrome";

const FALLBACK_BACKGROUND = "#f8f8f8";
/** First build of Windows 11 whose windows can have the acrylic material. */
const ACRYLIC_BUILD = 22_621;

export interface LoginMaterialController {
  attach(window: Window): void;
  readonly handlers: {
    get(sender: Sender, ...values: unknown[]): LoginMaterialState;
    set(sender: Sender, ...values: unknown[]): LoginMaterialState;
  };
  /** Colours the caption buttons; they stay dark while the window is translucent. */
  titlebar(window: Window, theme: TitlebarTheme): void;
}

interface MaterialRecord {
  readonly window: Window;
  readonly background: string;
  readonly stops: Stop[];
  titlebarTheme: TitlebarTheme;
  isNavigating: boolean;
  state: LoginMaterialState;
}

/**
 * The translucent backdrop of the sign-in screen. A page asks for it; the system's settings decide. The epoch tells the
 * documents of a window apart, the generation orders the requests of one document, so that late ones change nothing.
 */
export function createLoginMaterialController(parts: {
  readonly theme: Theme;
  readonly platform: string;
  /** The system's release text, as "10.0.22631". */
  readonly release: () => string;
  readonly trust: Pick<TrustedSenders, "getTrustedRendererWindow">;
  readonly overlay: (theme: TitlebarTheme) => Overlay;
}): LoginMaterialController {
  const { theme, platform, trust, overlay } = parts;
  const records = new Map<number, MaterialRecord>();
  let lastEpoch = 0n;

  const systemTheme = (): TitlebarTheme => (theme.dark ? "dark" : "light");

  /** Accessibility settings that the system doesn't report count as on, so that the text stays readable. */
  function readEnvironment() {
    try {
      return {
        dark: theme.dark,
        highContrast: theme.highContrast !== false || (platform === "win32" && theme.forcedColors !== false),
        reducedTransparency: theme.reducedTransparency !== false,
      };
    } catch {
      return { dark: false, highContrast: true, reducedTransparency: true };
    }
  }

  function freshState(): LoginMaterialState {
    lastEpoch += 1n;
    return {
      version: 1,
      documentEpoch: String(lastEpoch),
      generation: 0,
      revision: 0,
      active: false,
      material: "opaque",
      reason: "inactive",
      ...readEnvironment(),
    };
  }

  function supportedMaterial({ chrome }: Window): LoginMaterial {
    if (platform === "darwin" && chrome?.materials.includes("vibrancy")) return "vibrancy";
    if (platform !== "win32" || !chrome?.materials.includes("acrylic")) return "opaque";
    const [, major, build] = /^(\d+)\.\d+\.(\d+)/.exec(parts.release()) ?? [];
    return Number(major) === 10 && Number(build) >= ACRYLIC_BUILD ? "acrylic" : "opaque";
  }

  function restore({ window, background, titlebarTheme }: MaterialRecord): boolean {
    const { chrome } = window;
    if (!chrome) return true;
    const steps = [
      () => {
        if (chrome.materials.length > 0) chrome.setMaterial("none");
      },
      () => {
        chrome.background = background;
      },
      () => {
        if (platform === "win32") chrome.setOverlay(overlay(titlebarTheme));
      },
    ];
    return steps.map(succeeds).every(Boolean);
  }

  function decide(record: MaterialRecord, environment: ReturnType<typeof readEnvironment>) {
    const decision = (material: LoginMaterial, reason: LoginMaterialReason) => ({ material, reason });
    if (!record.state.active) return decision("opaque", "inactive");
    if (environment.highContrast) return decision("opaque", "high-contrast");
    if (environment.reducedTransparency) return decision("opaque", "reduced-transparency");
    try {
      const material = supportedMaterial(record.window);
      return decision(material, material === "opaque" ? "unsupported" : "native");
    } catch {
      return decision("opaque", "error");
    }
  }

  function carryOut(record: MaterialRecord, wanted: ReturnType<typeof decide>): ReturnType<typeof decide> {
    const { chrome } = record.window;
    const { material } = wanted;
    const failed = { material: "opaque", reason: record.state.active ? "error" : "inactive" } as const;
    if (material === "opaque" || !chrome) return restore(record) ? wanted : failed;
    const done = succeeds(() => {
      chrome.setMaterial(material);
      chrome.background = "#00000000";
      if (platform === "win32") chrome.setOverlay(overlay("light"));
    });
    if (done) return wanted;
    restore(record);
    return failed;
  }

  function apply(record: MaterialRecord, force: boolean): LoginMaterialState {
    const previous = record.state;
    const environment = readEnvironment();
    const { material, reason } = carryOut(record, decide(record, environment));
    const changed =
      force ||
      environment.dark !== previous.dark ||
      environment.highContrast !== previous.highContrast ||
      environment.reducedTransparency !== previous.reducedTransparency ||
      material !== previous.material ||
      reason !== previous.reason;
    record.state = { ...previous, ...environment, material, reason, revision: previous.revision + (changed ? 1 : 0) };
    const { window } = record;
    if (changed && !record.isNavigating && window.alive && window.page.alive) {
      succeeds(() => window.page.send(CHANNELS.onLoginMaterialChanged, record.state));
    }
    return { ...record.state };
  }

  function owner(sender: Sender): MaterialRecord {
    const record = records.get(sender.page.id);
    const { window } = record ?? {};
    const valid =
      record !== undefined &&
      window?.alive &&
      !record.isNavigating &&
      sender.page.alive &&
      sender.mainFrame &&
      sender.current &&
      succeeds(() => trust.getTrustedRendererWindow(sender)) &&
      sender.window?.page.id === window.page.id;
    if (!valid) throw new Error("Untrusted login material owner");
    return record;
  }

  theme.on("change", () => {
    for (const record of records.values()) {
      if (record.window.alive) apply(record, false);
    }
  });

  return {
    attach(window) {
      const { page } = window;
      const record: MaterialRecord = {
        window,
        background: window.chrome?.background ?? FALLBACK_BACKGROUND,
        stops: [],
        titlebarTheme: systemTheme(),
        isNavigating: false,
        state: freshState(),
      };
      const reset = () => {
        record.isNavigating = true;
        restore(record);
        record.state = freshState();
      };
      const forget = () => {
        if (!records.delete(page.id)) return;
        for (const stop of record.stops) stop();
        if (window.alive) restore(record);
      };
      records.set(page.id, record);
      record.stops.push(
        page.on("navigating", ({ mainFrame, sameDocument }) => {
          if (mainFrame && !sameDocument) reset();
        }),
        page.on("navigated", () => {
          record.isNavigating = false;
        }),
        page.on("gone", reset),
        page.on("destroyed", forget),
        window.on("closed", forget),
      );
    },
    handlers: {
      get(sender, ...values) {
        const record = owner(sender);
        if (values.length > 0) throw new TypeError("Invalid login material get");
        return { ...record.state };
      },
      set(sender, ...values) {
        const record = owner(sender);
        const request = requestOf(values[0]);
        if (values.length !== 1 || request.documentEpoch !== record.state.documentEpoch) {
          throw new TypeError("Invalid login material epoch");
        }
        if (request.generation <= record.state.generation) return { ...record.state };
        record.state = { ...record.state, generation: request.generation, active: request.active };
        return apply(record, true);
      },
    },
    titlebar(window, titlebarTheme) {
      const record = records.get(window.page.id);
      if (record) record.titlebarTheme = titlebarTheme;
      const shown = record?.state.material === "acrylic" ? "light" : titlebarTheme;
      succeeds(() => window.chrome?.setOverlay(overlay(shown)));
    },
  };
}

function requestOf(value: unknown) {
  try {
    return loginMaterialPayload(value, "request");
  } catch {
    throw new TypeError("Invalid login material request");
  }
}

/** The platform may refuse any of these steps; the caller only wants to know whether it did. */
function succeeds(step: () => unknown): boolean {
  try {
    step();
    return true;
  } catch {
    return false;
  }
}
