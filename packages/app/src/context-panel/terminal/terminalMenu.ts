import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { translate } from "../../i18n/translate";

/**
 * Removes control characters: one could end the paste for the shell, and what follows would be typed, as a command that
 * runs.
 */
export const pastedText = (text: string): string => text.replace(/[^\P{Cc}\t\r\n]/gu, "");

export interface TerminalMenuParts {
  readonly terminal: { getSelection(): string; paste(text: string): void; selectAll(): void };
  readonly menu: NonNullable<OstrelBridge["showTerminalContextMenu"]>;
  /** The terminal is still on show. */
  readonly available: () => boolean;
  readonly canPaste?: () => boolean;
  readonly onError: (text: string) => void;
}

/** The system's menu of the terminal. What is chosen after the terminal was left does nothing. */
export function createTerminalContextMenu({ terminal, menu, available, canPaste, onError }: TerminalMenuParts) {
  let generation = 0;
  const mayPaste = () => available() && (canPaste?.() ?? true);
  return {
    async open(): Promise<void> {
      generation += 1;
      const mine = generation;
      const isCurrent = () => mine === generation && available();
      try {
        const result = await menu({ selectionText: terminal.getSelection(), canPaste: mayPaste() });
        if (!isCurrent()) return;
        if (result.action === "paste" && mayPaste()) terminal.paste(pastedText(result.text));
        if (result.action === "selectAll") terminal.selectAll();
        if (result.action === "error") onError(result.message);
      } catch {
        if (isCurrent()) onError(translate("wb.terminal.menuFailed"));
      }
    },
    invalidate(): void {
      generation += 1;
    },
  };
}
