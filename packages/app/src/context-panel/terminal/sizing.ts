/** When a terminal takes another size, and how the engine learns of it. */

export const TERMINAL_MIN_COLS = 20;
export const TERMINAL_MIN_ROWS = 2;

export interface TerminalFitGate {
  /** The next fit runs, whatever the size. */
  invalidate(): void;
  fit(width: number, height: number, cols: number, rows: number, doFit: () => void): void;
}

/** Lets a fit through only when something has changed: each one lays out the whole text anew. */
export function createTerminalFitGate(): TerminalFitGate {
  let lastKey: string | undefined;
  return {
    invalidate() {
      lastKey = undefined;
    },
    fit(width, height, cols, rows, doFit) {
      const key = [width, height, cols, rows].join(":");
      if (key === lastKey) return;
      doFit();
      lastKey = key;
    },
  };
}

/** Tells the newest size, one request at a time, and never the same one twice. */
export function createResizeCoalescer(
  send: (cols: number, rows: number) => Promise<unknown>,
  available: () => boolean,
): (cols: number, rows: number) => void {
  let newest = { cols: 0, rows: 0 };
  let lastSent: string | undefined;
  let isSending = false;
  const keyOf = ({ cols, rows }: typeof newest) => `${cols}:${rows}`;

  const sendNewest = async (): Promise<void> => {
    const size = newest;
    if (isSending || keyOf(size) === lastSent || !available()) return;
    isSending = true;
    try {
      // In the meantime the terminal may have been left.
      await Promise.resolve();
      if (!available()) throw new Error("Terminal resize no longer available");
      await send(size.cols, size.rows);
      lastSent = keyOf(size);
    } catch {
      // The same size may be tried again.
      lastSent = undefined;
    } finally {
      isSending = false;
    }
    if (keyOf(newest) !== keyOf(size)) await sendNewest();
  };
  return (cols, rows) => {
    newest = { cols, rows };
    void sendNewest();
  };
}

export interface TerminalTheme {
  readonly background?: string;
  readonly foreground?: string;
  readonly cursor?: string;
  readonly selectionBackground?: string;
}

export interface TerminalFont {
  readonly fontFamily: string;
  readonly fontSize: number;
  readonly fontWeight: number;
  readonly fontWeightBold: number;
  readonly lineHeight: number;
}

const THEME_KEYS = ["background", "foreground", "cursor", "selectionBackground"] as const;
const FONT_KEYS = ["fontFamily", "fontSize", "fontWeight", "fontWeightBold", "lineHeight"] as const;

/** Sets only what differs. Returns whether the text takes more or less room than before. */
export function createTerminalOptionsApplier(firstTheme: TerminalTheme, firstFont: TerminalFont) {
  let lastTheme = firstTheme;
  let lastFont = firstFont;
  return (options: { theme?: unknown }, theme: TerminalTheme, font: TerminalFont): boolean => {
    if (THEME_KEYS.some((key) => theme[key] !== lastTheme[key])) options.theme = theme;
    const changed = FONT_KEYS.filter((key) => font[key] !== lastFont[key]);
    Object.assign(options, Object.fromEntries(changed.map((key) => [key, font[key]])));
    lastTheme = theme;
    lastFont = font;
    return changed.length > 0;
  };
}
