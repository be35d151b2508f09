import { getNearestEditorFromDOMNode } from "lexical";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test } from "vitest";
import { cdp, userEvent } from "vitest/browser";
import "../../ui/tokens.css";
import "../../ui/base.css";
import { ComposerEditor, type ComposerEditorProps } from "./ComposerField";
import type { ComposerEditorHandle } from "./editorHandle";

let host: HTMLElement;
let root: Root;
let editor: ComposerEditorHandle;
let changes: string[];

beforeEach(() => {
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
  changes = [];
});

afterEach(() => {
  root.unmount();
  host.remove();
});

const field = () => host.querySelector<HTMLElement>('[data-testid="composer-input"]');
const tokens = () => [...host.querySelectorAll<HTMLElement>(".composer-link-token")].map((token) => token.textContent);
const text = () => editor.getSnapshot().text;

async function show(props: Partial<ComposerEditorProps> = {}): Promise<void> {
  let revision = 0;
  const take = (handle: ComposerEditorHandle | null) => {
    if (handle) editor = handle;
  };
  root.render(
    <ComposerEditor
      ref={take}
      value=""
      revision={0}
      placeholder="Write here"
      disabled={false}
      onChange={(next) => {
        changes.push(next);
        revision += 1;
        return revision;
      }}
      onKeyDown={() => {}}
      onPaste={() => {}}
      onMouseDown={() => {}}
      onBlur={() => {}}
      {...props}
    />,
  );
  await expect.poll(field).not.toBeNull();
}

test("typing, line breaks, undo and redo", async () => {
  await show();
  expect(host.textContent).toContain("Write here");
  editor.focus();
  await userEvent.keyboard("one{Shift>}{Enter}{/Shift}two");
  expect(text()).toBe("one\ntwo");
  expect(changes.at(-1)).toBe("one\ntwo");
  expect(editor.getSnapshot().selection).toEqual({ start: 7, end: 7, direction: "none" });
  editor.setText("replaced");
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(text()).toBe("one\ntwo");
  await userEvent.keyboard("{Control>}{Shift>}z{/Shift}{/Control}");
  expect(text()).toBe("replaced");
});

test("after an error inside Lexical the draft still gets what is typed", async () => {
  await show();
  editor.focus();
  addEventListener("error", (event) => event.preventDefault(), { once: true });
  getNearestEditorFromDOMNode(field())?.update(() => {
    throw new Error("Once");
  });
  await userEvent.keyboard("word");
  await expect.poll(text).toBe("word");
});

test("a key or a paste acts where the caret is, also before a busy page has heard that it has moved", async () => {
  await show({ value: "ebb" });
  editor.focus();
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", "low e");
  for (const [event, result] of [
    [new KeyboardEvent("keydown", { key: "Backspace", bubbles: true, cancelable: true }), "bb"],
    [new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }), "blow eb"],
  ] as const) {
    editor.setSelection(0, text().length);
    getSelection()?.collapse(field()?.querySelector("span")?.firstChild ?? null, 1);
    field()?.dispatchEvent(event);
    await expect.poll(text).toBe(result);
  }
});

test("what changes above or below the lines in sight comes into sight", async () => {
  await show({ value: "line\n".repeat(40) });
  editor.focus();
  editor.setSelection(2, 2);
  for (const key of ["{Backspace}", "{Shift>}{Enter}{/Shift}", "{Control>}z{/Control}"]) {
    field()?.scrollTo(0, 500);
    await userEvent.keyboard(key);
    await expect.poll(() => field()?.scrollTop).toBeLessThan(50);
  }
  editor.setSelection(190, 190);
  field()?.scrollTo(0, 0);
  await userEvent.keyboard("{Delete}");
  await expect.poll(() => field()?.scrollTop).toBeGreaterThan(500);
});

test("a link shows its name and keeps its source", async () => {
  await show();
  editor.focus();
  await userEvent.keyboard("see [[a](./a.md) and [[x](ftp://h/f) now");
  expect(text()).toBe("see [a](./a.md) and [x](ftp://h/f) now");
  expect(tokens()).toEqual(["a"]);
  editor.setSelection(15, 15);
  expect(editor.getSnapshot().selection.start).toBe(15);
  // One step backwards deletes it as a whole.
  await userEvent.keyboard("{Backspace}");
  expect(text()).toBe("see  and [x](ftp://h/f) now");
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(tokens()).toEqual(["a"]);

  // A caret inside the source needs the source to be seen.
  editor.setSelection(8, 8);
  expect(tokens()).toEqual([]);
  await expect.poll(() => host.querySelector("[data-source-mode]")?.getAttribute("data-source-mode")).toBe("true");
  expect(editor.getSnapshot().selection.start).toBe(8);
  host.querySelector<HTMLElement>('[data-testid="composer-link-source-toggle"]')?.click();
  await expect.poll(tokens).toEqual(["a"]);
  expect(text()).toBe("see [a](./a.md) and [x](ftp://h/f) now");
});

test("copying gives the source, pasting takes plain text", async () => {
  await show({ value: "see [a](./a.md)!" });
  editor.focus();
  editor.setSelection(0, 16);
  const copied = new DataTransfer();
  const event = (type: string, data: DataTransfer) =>
    field()?.dispatchEvent(new ClipboardEvent(type, { clipboardData: data, bubbles: true, cancelable: true }));
  event("copy", copied);
  expect(copied.getData("text/plain")).toBe("see [a](./a.md)!");
  event("cut", new DataTransfer());
  await expect.poll(text).toBe("");
  const pasted = new DataTransfer();
  pasted.setData("text/html", "<b>bold</b>");
  pasted.setData("text/plain", "bold\r\n[b](https://b.example/)");
  event("paste", pasted);
  await expect.poll(text).toBe("bold\n[b](https://b.example/)");
  expect(tokens()).toEqual(["b"]);
  expect(host.querySelector("b")).toBeNull();
});

test("a click and dropped text replace nothing that was selected before the field lost the focus", async () => {
  await show({ value: "one three" });
  host.insertAdjacentHTML("beforeend", "<span style='user-select: text'>two</span>");
  const other = host.lastElementChild as HTMLElement;
  const leave = () => {
    editor.focus();
    editor.setSelection(0, 9);
    field()?.blur();
    getSelection()?.selectAllChildren(other);
  };
  leave();
  const place = document.createRange();
  place.setStart(field()?.querySelector("span")?.firstChild as Text, 4);
  const { left = 0, top = 0 } = field()?.getBoundingClientRect() ?? {};
  const { left: x, top: y } = place.getBoundingClientRect();
  const targetPosition = { x: x - left + 1, y: y - top + 5 };
  await userEvent.dragAndDrop(other, field() as HTMLElement, { targetPosition });
  await expect.poll(text).toBe("one twothree");
  leave();
  await userEvent.click(field() as HTMLElement);
  await userEvent.keyboard("!");
  await expect.poll(text).toBe("one twothree!");
});

test.each(["<input inputmode='url'>", "<div role='dialog' tabindex='-1'></div>"])(
  "undoing in %s leaves the draft alone",
  async (html) => {
    await show();
    editor.focus();
    await userEvent.keyboard("draft");
    await expect.poll(text).toBe("draft");
    document.body.insertAdjacentHTML("beforeend", html);
    const other = document.body.lastElementChild as HTMLElement;
    other.focus();
    await userEvent.keyboard("{Control>}z{/Control}");
    expect(text()).toBe("draft");
    expect(document.activeElement).toBe(other);
    other.remove();
  },
);

test("while an input method composes, nothing replaces the text and the key stays its own", async () => {
  const keys: boolean[] = [];
  await show({ onKeyDown: (event) => keys.push(editor.getSnapshot().composing || event.nativeEvent.isComposing) });
  editor.focus();
  const session = cdp();
  await session.send("Input.imeSetComposition", { text: "ni", selectionStart: 2, selectionEnd: 2 });
  await expect.poll(() => editor.getSnapshot().composing).toBe(true);
  editor.setText("first");
  editor.setText("last");
  expect(text()).toContain("ni");
  await session.send("Input.insertText", { text: "你" });
  await expect.poll(text).toBe("last");
  expect(editor.getSnapshot().composing).toBe(false);
  expect(keys.every(Boolean)).toBe(true);
});

test("Enter breaks no line if it writes the letters that an input method shows in its own window", async () => {
  await show();
  editor.focus();
  const key = { type: "rawKeyDown", key: "Enter", windowsVirtualKeyCode: 229 } as const;
  await cdp().send("Input.dispatchKeyEvent", key);
  await cdp().send("Input.insertText", { text: "git" });
  expect(text()).toBe("git");
});

test("a Korean syllable is told at once, but what waits for the word comes between no two of them", async () => {
  await show();
  editor.focus();
  const compose = (syllable: string) =>
    cdp().send("Input.imeSetComposition", { text: syllable, selectionStart: 1, selectionEnd: 1 });
  await compose("안");
  let isDone = false;
  editor.whenComposed(() => {
    isDone = true;
  });
  for (const [type, data] of [
    ["compositionend", "안"],
    ["compositionstart", ""],
  ] as const)
    field()?.dispatchEvent(new CompositionEvent(type, { data, bubbles: true }));
  await compose("녕");
  // The composer draws what it was told while the next syllable is on its way.
  await show({ value: "안", revision: 1 });
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([changes, isDone, editor.getSnapshot().composing]).toEqual([["안"], false, true]);
  await cdp().send("Input.insertText", { text: "녕" });
  await expect.poll(() => isDone).toBe(true);
  expect(text()).toBe("안녕");
});

test("dictated lines all arrive, wherever the caret is", async () => {
  const session = cdp();
  for (const [value, start, end, expected] of [
    ["", 0, 0, "three\nfour"],
    ["one two", 7, 7, "one twothree\nfour"],
    ["one two", 3, 3, "onethree\nfour two"],
    ["one two", 0, 3, "three\nfour two"],
    ["a [b](./b.md)", 13, 13, "a [b](./b.md)three\nfour"],
  ] as const) {
    await show();
    editor.focus();
    editor.setText(value, { selection: { start, end } });
    await session.send("Input.insertText", { text: "three\nfour" });
    await expect.poll(text).toBe(expected);
    expect(changes.at(-1)).toBe(expected);
    await userEvent.keyboard("{Control>}z{/Control}");
    expect(text()).toBe(value);
    editor.setSelection(start, end);
    await session.send("Input.imeSetComposition", { text: "th", selectionStart: 2, selectionEnd: 2 });
    await session.send("Input.insertText", { text: "three\nfour" });
    await expect.poll(text).toBe(expected);
  }
});

test("an older value doesn't undo what was typed", async () => {
  await show({ value: "a", revision: 3 });
  editor.focus();
  await userEvent.keyboard("b");
  expect(text()).toBe("ab");
  await show({ value: "old", revision: 2 });
  expect(text()).toBe("ab");
  await show({ value: "new", revision: 9 });
  await expect.poll(text).toBe("new");
});

test("the first line ends where the field wraps it", async () => {
  host.style.width = "200px";
  await show({ value: "A paragraph without a line break that takes several lines in a narrow field\nand another one" });
  editor.focus();
  const isFirst = (caret: number) => {
    editor.setSelection(caret, caret);
    return editor.getSnapshot().isOnFirstLine();
  };
  expect([0, 5, 60, 76, 80].map(isFirst)).toEqual([true, true, false, false, false]);
  editor.setText("");
  expect(isFirst(0)).toBe(true);
});

test("a long draft stays quick to edit", async () => {
  const line = "2026-01-01 [info] request https://example.com/path took 12 ms\n";
  await show({ value: line.repeat(1_500) });
  editor.focus();
  const editTime = async () => {
    const start = performance.now();
    await userEvent.keyboard("end");
    return performance.now() - start;
  };
  // On a busy machine one edit may take longer; where all are slow, the field is.
  await expect.poll(editTime).toBeLessThan(1_500);
  expect(text()).toMatch(/\n(?:end)+$/);
});
