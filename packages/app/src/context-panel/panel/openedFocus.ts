/**
 * Gives the focus to what the user has just opened, as soon as it is drawn. Until then no key presses the button that has
 * opened it, and what is typed waits for the new field. Who goes on somewhere else meanwhile keeps the focus there.
 */
interface OpenedFocus {
  /** The user has opened something. */
  begin(): void;
  /** How it takes the focus; answers whether it was there to take it. */
  aim(focus: () => boolean): void;
  /** Something may be drawn now. */
  settle(): void;
  end(): void;
}

/** What hasn't come by then holds no more keys. */
const PATIENCE_MS = 10_000;

export function createOpenedFocus(): OpenedFocus {
  let opener: Element | null = null;
  let isWaiting = false;
  let focus = () => false;
  let typed = "";
  let begun = 0;
  /** After a key that does something, what follows was meant for what that has made. */
  let isTextOver = false;

  const hold = (event: KeyboardEvent) => {
    if (performance.now() - begun > PATIENCE_MS) return end();
    const { key, ctrlKey, metaKey, altKey } = event;
    if (document.activeElement !== document.body || ctrlKey || metaKey || altKey || key === "Shift") return;
    if (key.length > 1) isTextOver = true;
    else {
      event.preventDefault();
      if (!isTextOver) typed += key;
    }
  };
  /** What was typed before a click was meant for something else. */
  const forget = () => {
    typed = "";
    isTextOver = false;
  };
  const leaveOpener = () => {
    if (opener instanceof HTMLButtonElement && opener === document.activeElement) opener.blur();
  };
  const end = () => {
    isWaiting = false;
    focus = () => false;
    removeEventListener("keydown", hold, true);
    removeEventListener("mousedown", forget, true);
  };

  return {
    begin() {
      opener = document.activeElement;
      isWaiting = true;
      begun = performance.now();
      focus = () => false;
      forget();
      addEventListener("keydown", hold, true);
      addEventListener("mousedown", forget, true);
      leaveOpener();
    },
    aim(next) {
      if (isWaiting) focus = next;
    },
    settle() {
      if (!isWaiting) return;
      const { activeElement, body } = document;
      if (activeElement !== body && activeElement !== opener) end();
      else if (focus()) {
        end();
        // As if it were typed now: the terminal and the fields hear of it in their usual way.
        if (typed) document.execCommand("insertText", false, typed);
      } else leaveOpener(); // a menu that closes gives the focus back to its button
    },
    end,
  };
}
