/** Makes up for what input methods and React do to text areas and lines. The composer sees to its own field. */

/** Where the word that an input method is composing begins. */
let begunAt: number | null = null;

/** A click ends the word, and some input methods have the caret before its letters. */
function onCompose({ type, target, data }: CompositionEvent): void {
  if (!(target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)) return;
  if (type === "compositionstart") begunAt = target.selectionStart;
  else if (begunAt !== null && target.selectionEnd === begunAt) {
    target.setSelectionRange(begunAt + data.length, begunAt + data.length);
  }
}

/** React writes each letter into a text area's default value, too, and so makes it an undo step of its own. */
function onFocus({ target }: FocusEvent): void {
  if (target instanceof HTMLTextAreaElement) Object.defineProperty(target, "defaultValue", { writable: true });
}

export function watchPlainFields(signal: AbortSignal): void {
  const options = { capture: true, signal };
  for (const type of ["compositionstart", "compositionend"] as const) window.addEventListener(type, onCompose, options);
  window.addEventListener("focusin", onFocus, options);
}
