import { createEmptyHistoryState, registerHistory } from "@lexical/history";
import { registerPlainText } from "@lexical/plain-text";
import {
  $getSelection,
  $isRangeSelection,
  $setSelection,
  BEFORE_INPUT_COMMAND,
  CLEAR_HISTORY_COMMAND,
  COMMAND_PRIORITY_CRITICAL,
  COPY_COMMAND,
  CUT_COMMAND,
  CUT_TAG,
  createEditor,
  HISTORY_MERGE_TAG,
  HISTORY_PUSH_TAG,
  KEY_DOWN_COMMAND,
  PASTE_COMMAND,
  PASTE_TAG,
  REDO_COMMAND,
  SKIP_DOM_SELECTION_TAG,
  UNDO_COMMAND,
} from "lexical";
import { isComposingKey } from "../../ui/layers";
import { findLetterTaker } from "../../ui/writers";
import {
  $buildNodes,
  $hasRightTokens,
  $placeSelection,
  $readContent,
  $readSelection,
  $writeContent,
  cutsLink,
} from "./editorContent";
import type { ComposerEditorHandle, ComposerEditorSnapshot, SetTextOptions } from "./editorHandle";
import { ComposerLinkNode } from "./linkNode";
import { detectComposerLinks } from "./links";

const HISTORY_DELAY_MS = 300;

export interface TextEditorView {
  readonly isSourceMode: boolean;
  readonly hasLinks: boolean;
  readonly isComposing: boolean;
  readonly isEmpty: boolean;
}

export interface TextEditor extends Omit<ComposerEditorHandle, "passOn"> {
  setEditable(isEditable: boolean): void;
  toggleSource(): void;
  view(): TextEditorView;
  dispose(): void;
}

export interface TextEditorParts {
  readonly element: HTMLElement;
  readonly text: string;
  /** After each change that the user made. */
  readonly onChange: (text: string, caret: number) => void;
  /** After each change of what `view` says. */
  readonly onView: () => void;
}

/** The draft in an editable element: plain text, with its links as tokens unless their sources are edited. */
export function createTextEditor({ element, text: initialText, onChange, onView }: TextEditorParts): TextEditor {
  const editor = createEditor({
    namespace: "OstrelComposer",
    nodes: [ComposerLinkNode],
    // Lexical recovers by itself, unless this throws: then what is typed from now on would be lost.
    onError: (error) => reportError(error),
  });
  let isSourceMode = false;
  let isComposing = false;
  /** Runs from the end of a composed word until nothing more is composed. */
  let ending: ReturnType<typeof setTimeout> | undefined;
  let text = initialText;
  let hasLinks = detectComposerLinks(text).length > 0;
  /** The text that the composer knows. It isn't told of letters that an input method is still composing. */
  let told = initialText;
  let waiting: (() => void)[] = [];

  const isFocused = () => document.activeElement === element;
  const update = (change: () => void, ...tags: string[]) => {
    // A draft that changes in the background doesn't pull the focus here.
    editor.update(change, { discrete: true, tag: isFocused() ? tags : [...tags, SKIP_DOM_SELECTION_TAG] });
  };
  /** Whether a caret without a line break before it stands in the first line, as the text is wrapped. */
  const isAboveWrap = (): boolean => {
    const selection = document.getSelection();
    if (!selection?.rangeCount || !element.contains(selection.focusNode)) return false;
    const caret = selection.getRangeAt(0);
    const before = document.createRange();
    before.setStart(element, 0);
    before.setEnd(caret.startContainer, caret.startOffset);
    const [first] = before.getClientRects();
    const [line] = caret.getClientRects();
    return !first || !line || line.top < first.bottom;
  };
  const getSnapshot = (): ComposerEditorSnapshot =>
    editor.getEditorState().read(() => {
      const content = $readContent();
      const selection = $readSelection(content);
      const isOnFirstLine = () => !content.text.slice(0, selection.start).includes("\n") && isAboveWrap();
      return { text: content.text, selection, composing: isComposing, isOnFirstLine };
    });

  /** The mouse, or text dropped with it, gives the field the focus and the caret its place. */
  let isPlaced = false;
  const onPlace = ({ shiftKey }: MouseEvent) => {
    isPlaced = !shiftKey;
    setTimeout(() => {
      isPlaced = false;
    });
  };

  /** The caret goes back to where it was when the field lost the focus: Shift and a click select from there. */
  const onFocus = () => {
    if (isPlaced) return;
    const { start, end, direction } = getSnapshot().selection;
    update(() => $placeSelection(start, end, direction), HISTORY_MERGE_TAG);
  };

  /** Selects a range; one that begins or ends inside a link needs its source to be seen. */
  const $select = (start: number, end: number, direction: "none" | "forward" | "backward" = "none") => {
    const content = $readContent();
    if (!isSourceMode && cutsLink(content, start, end)) {
      isSourceMode = true;
      $writeContent(content.text, false);
    }
    $placeSelection(start, end, direction);
  };

  /** Tokens for links that have just been finished, none for those that are no links any more. */
  const syncTokens = () => {
    const isRight = editor.getEditorState().read(() => $hasRightTokens($readContent(), !isSourceMode));
    if (isRight || isComposing) return;
    update(() => {
      const content = $readContent();
      const { start, end, direction } = $readSelection(content);
      const hadSelection = $getSelection() !== null;
      $writeContent(content.text, !isSourceMode);
      if (hadSelection) $placeSelection(start, end, direction);
      else $setSelection(null);
    }, HISTORY_MERGE_TAG);
  };

  /** Lexical never scrolls up to the caret, and down only if it has moved. */
  const scrollToCaret = () => {
    const { focusNode, focusOffset } = document.getSelection() ?? {};
    if (!isFocused() || !focusNode || focusOffset === undefined) return;
    // Up to the end of its node: in an empty line the caret itself has no place.
    const rest = document.createRange();
    rest.selectNodeContents(focusNode);
    rest.setStart(focusNode, focusOffset);
    const [line] = rest.getClientRects();
    const { top, bottom } = element.getBoundingClientRect();
    if (line) element.scrollTop += Math.max(0, line.bottom - bottom) - Math.max(0, top - line.top);
  };

  const whenComposed = (act: () => void) => {
    if (isComposing) waiting.push(act);
    else act();
  };
  const tell = ({ text: next, selection } = getSnapshot()) => {
    if ((isComposing && ending === undefined) || next === told) return;
    told = next;
    onChange(next, selection.end);
  };

  const setText = (next: string, options: SetTextOptions = {}) => {
    if (isComposing) return whenComposed(() => setText(next, options));
    told = next;
    const { start, end } = options.selection ?? { start: next.length, end: next.length };
    update(() => {
      if ($readContent().text !== next) $writeContent(next, !isSourceMode);
      $select(start, end);
    }, HISTORY_PUSH_TAG);
    if (options.resetHistory) editor.dispatchCommand(CLEAR_HISTORY_COMMAND, undefined);
  };

  const insert = (added: string) => {
    const selection = $getSelection();
    if (!$isRangeSelection(selection)) return;
    if (added === "") selection.removeText();
    else selection.insertNodes($buildNodes(added));
  };

  /** The selected part of the draft, links with their sources. */
  const $selectedText = (): string => {
    const content = $readContent();
    const { start, end } = $readSelection(content);
    return content.text.slice(start, end);
  };
  const copy = (event: ClipboardEvent | KeyboardEvent | null, removes: boolean): boolean => {
    const data = event && "clipboardData" in event ? event.clipboardData : null;
    const selected = $selectedText();
    if (!event || !data) return removes;
    if (selected === "") return false;
    event.preventDefault();
    try {
      data.setData("text/plain", selected);
    } catch {
      // What couldn't be copied isn't cut either.
      return true;
    }
    if (removes && editor.isEditable()) editor.update(() => insert(""), { tag: CUT_TAG });
    return true;
  };

  /** The draft as it was when the input method began its word. */
  let begun = getSnapshot();
  const onCompositionStart = () => {
    // In Korean the key that ends a syllable begins the next: what waits for the end must not come between them.
    clearTimeout(ending);
    ending = undefined;
    isComposing = true;
    begun = getSnapshot();
    onView();
  };
  const endComposition = () => {
    clearTimeout(ending);
    ending = undefined;
    isComposing = false;
    tell();
    const acts = waiting;
    waiting = [];
    for (const act of acts) act();
  };
  const finishWord = () => {
    endComposition();
    syncTokens();
    onView();
  };
  const onCompositionEnd = ({ data }: CompositionEvent) => {
    const { start, end } = begun.selection;
    const behind = start + data.length;
    if (data.includes("\n")) {
      // Lexical has taken only one line.
      update(() => {
        $writeContent(begun.text.slice(0, start) + data + begun.text.slice(end), false);
        $placeSelection(behind, behind);
      }, HISTORY_MERGE_TAG);
    } else if (getSnapshot().selection.end === start) {
      // A click has ended the word, and some input methods have the caret before its letters.
      update(() => $placeSelection(behind, behind), HISTORY_MERGE_TAG);
    }
    ending = setTimeout(finishWord);
    tell();
  };

  /** A busy page hears late that the caret has moved: a key would delete at the old place, and the middle button paste. */
  const followCaret = () => {
    if (isFocused()) document.dispatchEvent(new Event("selectionchange"));
  };
  /** Runs before anything else handles the key. */
  const onKeyDown = () => {
    // Enter right behind a composed word sends that word.
    if (ending !== undefined) finishWord();
    followCaret();
  };

  /**
   * An input method never ends a word whose letters were taken away. Undoing does that, and cutting them or pasting
   * before them, where some input methods leave the caret: so these end the word first.
   */
  const endWord = (event: Event) => {
    if (!isComposing) return;
    const takesLetters =
      event instanceof InputEvent
        ? event.inputType.startsWith("history")
        : getSnapshot().selection.start <= begun.selection.start;
    if (!takesLetters) return;
    element.blur();
    element.focus({ preventScroll: true });
  };

  editor.update(
    () => {
      $writeContent(initialText, true);
      $setSelection(null);
    },
    { discrete: true, tag: HISTORY_MERGE_TAG },
  );
  element.addEventListener("focus", onFocus);
  for (const type of ["mousedown", "drop"] as const) element.addEventListener(type, onPlace);
  element.addEventListener("compositionstart", onCompositionStart);
  for (const type of ["cut", "paste", "beforeinput"]) element.addEventListener(type, endWord);
  element.addEventListener("paste", followCaret);
  editor.setRootElement(element);
  // Lexical takes the composed text with this event first.
  element.addEventListener("compositionend", onCompositionEnd);
  addEventListener("keydown", onKeyDown, true);
  const stops = [
    registerPlainText(editor),
    registerHistory(editor, createEmptyHistoryState(), HISTORY_DELAY_MS),
    // With nothing left to undo in another field or a dialog, the browser would go on here.
    ...[UNDO_COMMAND, REDO_COMMAND].map((command) =>
      editor.registerCommand(command, () => !isFocused() && Boolean(findLetterTaker()), COMMAND_PRIORITY_CRITICAL),
    ),
    // Lexical leaves out the keys that the composer has taken, or an input method that shows its letters elsewhere.
    editor.registerCommand(
      KEY_DOWN_COMMAND,
      (event) => event.defaultPrevented || isComposingKey(event),
      COMMAND_PRIORITY_CRITICAL,
    ),
    editor.registerCommand(COPY_COMMAND, (event) => copy(event, false), COMMAND_PRIORITY_CRITICAL),
    editor.registerCommand(CUT_COMMAND, (event) => copy(event, true), COMMAND_PRIORITY_CRITICAL),
    editor.registerCommand(
      PASTE_COMMAND,
      (event) => {
        if (event.defaultPrevented) return true;
        const data = "clipboardData" in event ? event.clipboardData : null;
        if (!data) return false;
        event.preventDefault();
        const pasted = data.getData("text/plain").replace(/\r\n?/g, "\n");
        if (pasted !== "" && editor.isEditable()) editor.update(() => insert(pasted), { tag: PASTE_TAG });
        return true;
      },
      COMMAND_PRIORITY_CRITICAL,
    ),
    editor.registerCommand(
      BEFORE_INPUT_COMMAND,
      (event) => {
        // Dictated lines: the browser would put the later ones where Lexical doesn't look for them.
        if (event.inputType !== "insertText" || !event.data?.includes("\n")) return false;
        event.preventDefault();
        insert(event.data);
        return true;
      },
      COMMAND_PRIORITY_CRITICAL,
    ),
    editor.registerUpdateListener(({ dirtyElements, dirtyLeaves }) => {
      if (dirtyElements.size + dirtyLeaves.size === 0) return;
      const snapshot = getSnapshot();
      if (snapshot.text !== text) {
        text = snapshot.text;
        hasLinks = detectComposerLinks(text).length > 0;
        tell(snapshot);
      }
      syncTokens();
      scrollToCaret();
      onView();
    }),
  ];

  return {
    getSnapshot,
    whenComposed,
    setText,
    replaceRange(start, end, replacement = "") {
      update(() => {
        $select(start, end);
        insert(replacement);
      }, HISTORY_PUSH_TAG);
      return getSnapshot();
    },
    setSelection(start, end, direction) {
      update(() => $select(start, end, direction), HISTORY_MERGE_TAG);
    },
    focus: () => element.focus({ preventScroll: true }),
    isFocused,
    setEditable: (isEditable) => editor.setEditable(isEditable),
    toggleSource() {
      const { selection } = getSnapshot();
      isSourceMode = !isSourceMode;
      update(() => {
        $writeContent($readContent().text, !isSourceMode);
        $placeSelection(selection.start, selection.end, selection.direction);
      }, HISTORY_MERGE_TAG);
      element.focus({ preventScroll: true });
      onView();
    },
    view: () => ({ isSourceMode, hasLinks, isComposing, isEmpty: text === "" }),
    dispose() {
      endComposition();
      for (const stop of stops) stop();
      element.removeEventListener("focus", onFocus);
      for (const type of ["mousedown", "drop"] as const) element.removeEventListener(type, onPlace);
      element.removeEventListener("compositionstart", onCompositionStart);
      element.removeEventListener("compositionend", onCompositionEnd);
      removeEventListener("keydown", onKeyDown, true);
      for (const type of ["cut", "paste", "beforeinput"]) element.removeEventListener(type, endWord);
      element.removeEventListener("paste", followCaret);
      editor.setRootElement(null);
    },
  };
}
