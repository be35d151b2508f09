import { FitAddon } from "@xterm/addon-fit";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { WebLinksAddon } from "@xterm/addon-web-links";
import { Terminal } from "@xterm/xterm";
import { inLanguage, subscribeLocale } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { noteTyping } from "../../ui/typing";
import { adjustPerformanceAuditGauge, bumpPerformanceAuditCount, setPerformanceAuditValue } from "../../util/audit";
import { getDesktopBridge, openExternalLink } from "../../util/bridge";
import { onPageEvent } from "../../util/pageEvents";
import { withLeavingKey } from "../leavingKey";
import { newTerminals } from "./newTerminals";
import { TerminalOutputBuffer } from "./outputBuffer";
import {
  createResizeCoalescer,
  createTerminalFitGate,
  createTerminalOptionsApplier,
  TERMINAL_MIN_COLS,
  TERMINAL_MIN_ROWS,
  type TerminalFont,
  type TerminalTheme,
} from "./sizing";
import { handleKeys } from "./terminalKeys";
import { createTerminalContextMenu, pastedText } from "./terminalMenu";

// A terminal measures its letters when it opens: by those of another font, its rows would be too low. Without its font it
// opens all the same.
await document.fonts.load('1em "Ostrel Mono"', "W─").catch(() => {});

const RESIZE_DELAY_MS = 150;
/** A double click, or dragging, marks an address to copy it, and doesn't open it. */
const SECOND_CLICK_MS = 300;
const DRAGGING_PX = 5;
/** About as many lines as the output holds that waits for a hidden terminal. */
const SCROLLBACK_LINES = 50_000;
/** What the emulator answers by itself to a program that asks for its kind, colours, modes, cursor or focus. */
const ANSWER = /^\u001b(?:[P\]].|\[[?>=]?[\d;]*(?:\$y|[cnRtIO]))/;

declare global {
  /** The terminal on show, for tests and for help from the console. */
  var __ostrelTerm: Terminal | undefined;
}

export interface TerminalSession {
  /** Only the terminal on show draws; the others collect their output. */
  setActive(active: boolean): void;
  dispose(): void;
}

export interface TerminalSessionParts {
  readonly host: HTMLElement;
  readonly runtime: EngineRuntime;
  readonly directory: string;
  readonly ptyID: string;
  readonly onMenuError: (text: string | undefined) => void;
}

const THEME_VARIABLES = {
  background: "--terminal-bg",
  foreground: "--terminal-fg",
  cursor: "--terminal-cursor",
  selectionBackground: "--selection",
} as const satisfies Record<keyof TerminalTheme, string>;

function readTerminalTheme(element: HTMLElement): TerminalTheme {
  const style = getComputedStyle(element);
  const colors = Object.entries(THEME_VARIABLES).map(([key, name]) => [key, style.getPropertyValue(name).trim()]);
  return Object.fromEntries(colors.filter(([, color]) => color !== ""));
}

/**
 * Windows' console draws its whole screen again at each new size: earlier lines mustn't have come back into it. Before
 * Windows 11 it also breaks lines at the edge: addresses and copied commands would end there.
 */
async function matchWindowsConsole({ options }: Terminal): Promise<void> {
  options.windowsPty = { backend: "conpty" };
  const { userAgentData } = navigator as {
    userAgentData?: { getHighEntropyValues(names: string[]): Promise<{ platformVersion?: string }> };
  };
  const { platformVersion } = (await userAgentData?.getHighEntropyValues(["platformVersion"])) ?? {};
  const isOld = Number.parseInt(platformVersion ?? "", 10) < 13; // Windows 11 says 13 or more
  if (isOld) options.windowsPty = { backend: "conpty", buildNumber: 19_045 };
}

/** The page's own code font, in the size of the interface. Between higher lines, frames and trees would have gaps. */
function readTerminalFont(element: HTMLElement): TerminalFont {
  const style = getComputedStyle(element);
  const fontSize = Number.parseFloat(style.fontSize) || 13;
  return { fontFamily: style.fontFamily, fontSize, fontWeight: 400, fontWeightBold: 700, lineHeight: 1 };
}

/** One terminal of the engine, with its connection. */
export function createTerminalSession(parts: TerminalSessionParts): TerminalSession {
  const { host, runtime, directory, ptyID, onMenuError } = parts;
  const font = readTerminalFont(host);
  const theme = readTerminalTheme(host);
  let pressedAt = { x: 0, y: 0 };
  let linkTimer: ReturnType<typeof setTimeout>;
  const isWindows = document.documentElement.dataset["ostrelPlatform"] === "win32";
  const openLink = ({ button, detail, x, y }: MouseEvent, address: string) => {
    const isDragged = Math.hypot(x - pressedAt.x, y - pressedAt.y) > DRAGGING_PX;
    if (button !== 0 || detail > 1 || isDragged) return;
    linkTimer = setTimeout(() => {
      // The host says by itself why it refuses an address.
      openExternalLink(address).catch(() => {});
    }, SECOND_CLICK_MS);
  };
  const terminal = new Terminal({
    ...font,
    cursorBlink: false,
    scrollback: SCROLLBACK_LINES,
    // As Shift elsewhere: else nothing can be selected on macOS while a program such as tmux listens to the mouse.
    macOptionClickForcesSelection: true,
    // Programs choose their colours for a dark ground.
    minimumContrastRatio: 4.5,
    theme,
    linkHandler: { activate: openLink },
    allowProposedApi: true, // for `unicode`
  });
  if (isWindows) void matchWindowsConsole(terminal);
  const fitAddon = new FitAddon();
  terminal.loadAddon(fitAddon);
  // Emoji take two columns, as shells and editors count them.
  terminal.loadAddon(new Unicode11Addon());
  terminal.unicode.activeVersion = "11";
  terminal.loadAddon(new WebLinksAddon(openLink));
  terminal.open(host);
  handleKeys(terminal, isWindows);
  // The emulator cancels the events by which the page knows where the user types. If the terminal is covered, the rest of a
  // command must not land in the composer.
  terminal.onKey(() => noteTyping(terminal.textarea ?? host));
  const nameInput = () => {
    terminal.textarea?.setAttribute("aria-label", withLeavingKey(inLanguage("终端输入", "Terminal input")));
  };
  nameInput();

  const buffer = new TerminalOutputBuffer();
  const gate = createTerminalFitGate();
  const applyOptions = createTerminalOptionsApplier(theme, font);
  let isLive = true;
  let isActive = false;
  let isWriting = false;
  let drainFrame = 0;
  let fitFrame = 0;
  let resizeTimer: ReturnType<typeof setTimeout>;
  let sizes: ResizeObserver | undefined;
  let unsent: string[] = [];
  /**
   * A terminal that is shown again begins with its earlier output. What programs asked in it was answered long ago:
   * another answer would arrive as typed letters.
   */
  let isRepeating: boolean | undefined;

  const noteBuffer = () => setPerformanceAuditValue("terminalBufferedBytes", ptyID, buffer.byteLength);
  let socket: WebSocket;
  let hasSocket = false;
  /** The connection broke; the engine didn't close it. */
  let isBroken = false;
  /** The event stream has been made again since the connection was. */
  let isOld = false;
  const releaseSocket = () => {
    if (hasSocket) adjustPerformanceAuditGauge("activeTerminalSockets", ptyID, -1);
    hasSocket = false;
  };
  const isOpen = () => socket.readyState === WebSocket.OPEN;
  const hasEventStream = () => runtime.sseState.get().state === "connected";
  const isShown = () => isLive && isActive;

  // Output: one piece a frame, and the next one only when the last is drawn. Before the terminal has its size, the lines
  // of a whole screen would lie over each other.

  const scheduleDrain = () => {
    if (!sizes || isWriting || drainFrame !== 0 || buffer.empty) return;
    drainFrame = requestAnimationFrame(() => {
      drainFrame = 0;
      const bytes = sizes && buffer.shift();
      if (!bytes) return;
      isWriting = true;
      isRepeating ??= !newTerminals.delete(ptyID);
      bumpPerformanceAuditCount("terminalWrites", ptyID);
      noteBuffer();
      terminal.write(bytes, () => {
        isWriting = false;
        if (buffer.empty) isRepeating = false;
        scheduleDrain();
      });
    });
  };

  // Size

  const reportSize = createResizeCoalescer(
    (cols, rows) => {
      bumpPerformanceAuditCount("terminalResizeCalls", ptyID);
      return runtime.api.resizePty(directory, ptyID, cols, rows);
    },
    () => isShown() && isOpen(),
  );
  const fit = () => {
    const { clientWidth, clientHeight } = host;
    if (!isShown() || clientWidth === 0 || clientHeight === 0) return;
    try {
      const grid = fitAddon.proposeDimensions();
      if (!grid || !(grid.cols >= TERMINAL_MIN_COLS && grid.rows >= TERMINAL_MIN_ROWS)) return;
      gate.fit(clientWidth, clientHeight, grid.cols, grid.rows, () => {
        bumpPerformanceAuditCount("terminalFits", ptyID);
        fitAddon.fit();
      });
      if (isOpen() && terminal.cols > 0 && terminal.rows > 0) reportSize(terminal.cols, terminal.rows);
    } catch {
      // Measured in the middle of a change of layout: the next size comes soon.
    }
  };
  const watchSize = () => {
    if (sizes) return;
    sizes = new ResizeObserver(() => {
      clearTimeout(resizeTimer);
      resizeTimer = setTimeout(fit, RESIZE_DELAY_MS);
    });
    sizes.observe(host);
    // On a screen of another scale the rows have another height.
    const rows = host.querySelector(".xterm-screen");
    if (rows) sizes.observe(rows);
    adjustPerformanceAuditGauge("activeTerminalObservers", ptyID, 1);
  };
  /** After two frames the layout has settled. */
  const scheduleFit = () => {
    cancelAnimationFrame(fitFrame);
    fitFrame = requestAnimationFrame(() => {
      fitFrame = requestAnimationFrame(() => {
        if (!isShown()) return;
        watchSize();
        fit();
        scheduleDrain();
      });
    });
  };

  // Menu

  const showMenu = getDesktopBridge()?.showTerminalContextMenu;
  const menu =
    showMenu &&
    createTerminalContextMenu({ terminal, menu: showMenu, available: isShown, canPaste: isOpen, onError: onMenuError });
  const onContextMenu = (event: MouseEvent) => {
    if (!menu) return;
    event.preventDefault();
    event.stopPropagation();
    onMenuError(undefined);
    void menu.open();
  };
  host.addEventListener("contextmenu", onContextMenu);
  const onPress = ({ x, y }: MouseEvent) => {
    clearTimeout(linkTimer);
    pressedAt = { x, y };
  };
  host.addEventListener("mousedown", onPress, true);
  const onPaste = (event: ClipboardEvent) => {
    event.preventDefault();
    event.stopPropagation();
    terminal.paste(pastedText(event.clipboardData?.getData("text/plain") ?? ""));
  };
  host.addEventListener("paste", onPaste, true);

  // Connection

  const input = terminal.onData((text) => {
    if (isRepeating && ANSWER.test(text)) return;
    if (isOpen()) socket.send(text);
    // Only if it is about to be connected: a command must not run hours after it was typed.
    else if (socket.readyState === WebSocket.CONNECTING || !hasEventStream()) unsent.push(text);
  });
  // Clicks and the wheel, as programs on older systems ask for them. Beyond row or column 95 such a report isn't text.
  const mouse = terminal.onBinary((report) => {
    if (isOpen() && /^[\0-\u007f]*$/.test(report)) socket.send(report);
  });
  const connect = () => {
    isBroken = false;
    isOld = false;
    let hasOutput = false;
    socket = new WebSocket(runtime.transport.wsUrl(`/pty/${encodeURIComponent(ptyID)}/connect`, { directory }));
    socket.binaryType = "arraybuffer";
    adjustPerformanceAuditGauge("activeTerminalSockets", ptyID, 1);
    hasSocket = true;
    socket.onopen = () => {
      for (const text of unsent) socket.send(text);
      unsent = [];
      if (isActive) scheduleFit();
    };
    socket.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
      bumpPerformanceAuditCount("terminalSocketMessages", ptyID);
      if (!hasOutput) {
        // Each connection begins with the earlier output. The reset comes after what is still being drawn.
        // If it no longer tells how `less` or `tmux` began, these keep their screen: their keys and mouse depend on it.
        const text = typeof data === "string" ? data : new TextDecoder().decode(data);
        buffer.clear();
        if (terminal.buffer.active.type === "normal" || text.includes("\u001b[?1049")) buffer.append("\u001bc");
        isRepeating = undefined;
        hasOutput = true;
      }
      if (buffer.append(data).truncated) bumpPerformanceAuditCount("terminalTruncations", ptyID);
      noteBuffer();
      scheduleDrain();
    };
    socket.onclose = ({ wasClean }) => {
      isBroken = !wasClean;
      releaseSocket();
      menu?.invalidate();
      reconnect();
    };
  };
  /**
   * When the computer sleeps, the browser breaks all connections, and what runs in the terminal goes on. The end of this
   * one is told after its last output, which may be later than the event stream is back.
   */
  const reconnect = () => {
    if (isBroken && isOld) connect();
  };
  connect();

  const followSettings = () => {
    const hasOtherFont = applyOptions(terminal.options, readTerminalTheme(host), readTerminalFont(host));
    if (!hasOtherFont) return;
    gate.invalidate();
    if (isActive) scheduleFit();
  };
  const stops = [
    onPageEvent("ostrel:settings-changed", followSettings),
    onPageEvent("ostrel:theme-resolved", followSettings),
    subscribeLocale(nameInput),
    runtime.sseState.subscribe(() => {
      isOld ||= hasEventStream();
      reconnect();
    }),
  ];

  const setActive = (active: boolean) => {
    if (active === isActive) return;
    isActive = active;
    terminal.options.cursorBlink = active;
    if (active) {
      globalThis.__ostrelTerm = terminal;
      scheduleFit();
      return;
    }
    menu?.invalidate();
    cancelAnimationFrame(drainFrame);
    cancelAnimationFrame(fitFrame);
    drainFrame = 0;
    clearTimeout(resizeTimer);
    if (sizes) adjustPerformanceAuditGauge("activeTerminalObservers", ptyID, -1);
    sizes?.disconnect();
    sizes = undefined;
    if (globalThis.__ostrelTerm === terminal) globalThis.__ostrelTerm = undefined;
  };

  return {
    setActive,
    dispose() {
      setActive(false);
      isLive = false;
      for (const stop of stops) stop();
      host.removeEventListener("contextmenu", onContextMenu);
      host.removeEventListener("mousedown", onPress, true);
      host.removeEventListener("paste", onPaste, true);
      input.dispose();
      mouse.dispose();
      socket.onopen = null;
      socket.onmessage = null;
      socket.onclose = null;
      socket.close();
      releaseSocket();
      terminal.dispose();
      buffer.clear();
      noteBuffer();
    },
  };
}
