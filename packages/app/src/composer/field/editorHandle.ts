/** The text field of the composer, as the rest of the composer sees it. Offsets count positions in its text. */

export interface EditorSelection {
  readonly start: number;
  readonly end: number;
  readonly direction: "none" | "forward" | "backward";
}

export interface ComposerEditorSnapshot {
  readonly text: string;
  readonly selection: EditorSelection;
  /** An input method composes. */
  readonly composing: boolean;
  /** Measured when asked: the first line as it is shown, wrapped or not. */
  readonly isOnFirstLine: () => boolean;
}

export interface SetTextOptions {
  /** By default the caret goes to the end. */
  readonly selection?: { readonly start: number; readonly end: number };
  readonly resetHistory?: boolean;
}

export interface ComposerEditorHandle {
  getSnapshot(): ComposerEditorSnapshot;
  /** Calls back at once, or when the input method has composed its words. They aren't in the text before. */
  whenComposed(act: () => void): void;
  setText(text: string, options?: SetTextOptions): void;
  /** One step that can be undone. */
  replaceRange(start: number, end: number, text?: string): ComposerEditorSnapshot;
  setSelection(start: number, end: number, direction?: EditorSelection["direction"]): void;
  focus(): void;
  isFocused(): boolean;
  /**
   * The composer that takes this one's place gets this very field, with the focus: an input method loses the letters
   * that are typed while the focus moves to another one.
   */
  passOn(): void;
}
