import { Link } from "lucide-react";
import {
  type ClipboardEvent,
  type FocusEvent,
  type KeyboardEvent,
  type Ref,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { useLatest } from "../../ui/hooks";
import "./ComposerField.css";
import type { ComposerEditorHandle, EditorSelection } from "./editorHandle";
import { createTextEditor, type TextEditor, type TextEditorView } from "./textEditor";

export interface ComposerEditorProps {
  readonly value: string;
  /** A value that the field has told itself, or an older one, is ignored. */
  readonly revision: number;
  readonly placeholder: string;
  /** Has no effect while the field holds text. */
  readonly disabled: boolean;
  /** The completions that are on show, and the marked one, if any. */
  readonly list?: { readonly id: string; readonly activeID: string | undefined } | undefined;
  /** After every change that the user made; answers with the revision of that text. */
  readonly onChange: (text: string, caret: number) => number;
  /** These two run before the field's own handling, which leaves out the events that they prevent. */
  readonly onKeyDown: (event: KeyboardEvent) => void;
  readonly onPaste: (event: ClipboardEvent) => void;
  readonly onMouseDown: () => void;
  readonly onBlur: (event: FocusEvent) => void;
  readonly ref?: Ref<ComposerEditorHandle>;
}

function isSameView(a: TextEditorView, b: TextEditorView): boolean {
  return (
    a.isSourceMode === b.isSourceMode &&
    a.hasLinks === b.hasLinks &&
    a.isComposing === b.isComposing &&
    a.isEmpty === b.isEmpty
  );
}

/** On its way from one composer to the one that takes its place. */
let passedOn: { readonly field: HTMLElement; readonly selection: EditorSelection } | undefined;

/** The field keeps the focus. In browsers that can't do that yet the next composer focuses it again. */
function moveField(field: HTMLElement, place: HTMLElement & { moveBefore?(field: Node, before: null): void }): void {
  if (place.moveBefore) place.moveBefore(field, null);
  else place.append(field);
}

function passOn(field: HTMLElement, selection: EditorSelection): void {
  moveField(field, document.body);
  const passed = { field, selection };
  passedOn = passed;
  queueMicrotask(() => {
    if (passedOn !== passed) return;
    // No composer has come.
    passedOn = undefined;
    field.remove();
  });
}

/** The field that was passed on to this place, or a new one. */
function takeField(place: HTMLElement): { readonly field: HTMLElement; readonly selection?: EditorSelection } {
  const passed = passedOn;
  passedOn = undefined;
  if (passed) moveField(passed.field, place);
  return passed ?? { field: place.appendChild(document.createElement("div")) };
}

/** The text field of the composer. Links show their names; a button shows their sources. */
export function ComposerEditor(props: ComposerEditorProps) {
  const { value, revision, placeholder, onKeyDown, onPaste, onMouseDown, onBlur, ref } = props;
  const placeRef = useRef<HTMLDivElement>(null);
  const elementRef = useRef<HTMLElement>(null);
  const passedSelection = useRef<EditorSelection>(null);
  const editorRef = useRef<TextEditor>(null);
  const latest = useLatest(props);
  const seenRevision = useRef(revision);
  const [view, setView] = useState<TextEditorView>(() => ({
    isSourceMode: false,
    hasLinks: false,
    isComposing: false,
    isEmpty: value === "",
  }));

  useLayoutEffect(() => {
    const place = placeRef.current;
    if (!place) return;
    const { field: element, selection } = takeField(place);
    elementRef.current = element;
    const editor = createTextEditor({
      element,
      text: latest.current.value,
      onChange(text, caret) {
        seenRevision.current = latest.current.onChange(text, caret);
      },
      onView() {
        const next = editorRef.current?.view();
        if (next) setView((current) => (isSameView(current, next) ? current : next));
      },
    });
    editorRef.current = editor;
    if (selection) editor.setSelection(selection.start, selection.end, selection.direction);
    setView(editor.view());
    return () => {
      editor.dispose();
      editorRef.current = null;
      if (passedSelection.current) passOn(element, passedSelection.current);
      else element.remove();
    };
  }, [latest]);

  useImperativeHandle(ref, (): ComposerEditorHandle => {
    const use = <T,>(act: (editor: TextEditor) => T): T => {
      if (!editorRef.current) throw new Error("The text field is gone");
      return act(editorRef.current);
    };
    return {
      getSnapshot: () => use((editor) => editor.getSnapshot()),
      whenComposed: (act) => use((editor) => editor.whenComposed(act)),
      setText: (text, options) => use((editor) => editor.setText(text, options)),
      replaceRange: (start, end, text) => use((editor) => editor.replaceRange(start, end, text)),
      setSelection: (start, end, direction) => use((editor) => editor.setSelection(start, end, direction)),
      focus: () => use((editor) => editor.focus()),
      isFocused: () => use((editor) => editor.isFocused()),
      passOn() {
        passedSelection.current = use((editor) => editor.getSnapshot().selection);
      },
    };
  }, []);

  useLayoutEffect(() => {
    if (revision <= seenRevision.current) return;
    seenRevision.current = revision;
    const editor = editorRef.current;
    if (editor && editor.getSnapshot().text !== value) editor.setText(value);
  }, [value, revision]);

  const isEmpty = view.isEmpty && !view.isComposing;
  const disabled = props.disabled && isEmpty;
  useLayoutEffect(() => editorRef.current?.setEditable(!disabled), [disabled]);
  useLayoutEffect(() => {
    const attributes = {
      class: "composer-inline-editor",
      "data-testid": "composer-input",
      contenteditable: !disabled,
      tabindex: disabled ? -1 : 0,
      spellcheck: false,
      role: "textbox",
      "aria-multiline": true,
      "aria-label": placeholder,
      "aria-placeholder": placeholder,
      "aria-disabled": disabled || undefined,
      "aria-autocomplete": "list",
      "aria-controls": props.list?.id,
      "aria-activedescendant": props.list?.activeID,
    };
    for (const [name, value] of Object.entries(attributes)) {
      if (value === undefined) elementRef.current?.removeAttribute(name);
      else elementRef.current?.setAttribute(name, String(value));
    }
  }, [disabled, placeholder, props.list?.id, props.list?.activeID]);

  const toggleLabel = translate(view.isSourceMode ? "conversation.editor.links" : "conversation.editor.source");
  return (
    <div className="composer-editor-field" data-source-mode={view.isSourceMode}>
      <div className="composer-editor-body">
        {isEmpty && (
          <span className="composer-editor-placeholder" aria-hidden="true">
            {placeholder}
          </span>
        )}
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the events come from the field in it */}
        <div
          ref={placeRef}
          onKeyDownCapture={onKeyDown}
          onPasteCapture={onPaste}
          onMouseDownCapture={onMouseDown}
          onBlur={onBlur}
        />
      </div>
      {(view.hasLinks || view.isSourceMode) && (
        <Button
          tone="quiet"
          size="s"
          icon
          className="composer-link-source"
          data-testid="composer-link-source-toggle"
          aria-label={toggleLabel}
          tip={toggleLabel}
          pressed={view.isSourceMode}
          disabled={view.isComposing}
          onClick={() => editorRef.current?.toggleSource()}
        >
          <Link className="i i-s" />
        </Button>
      )}
    </div>
  );
}
