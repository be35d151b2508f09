/**
 * Gives the focus to what the user has just opened, as soon as it is drawn. Until then the panel has it, where typing
 * does nothing: it presses neither the button that has opened it nor a key of the window. If the user goes on somewhere
 * else meanwhile, the focus stays there.
 */
interface OpenedFocus {
  /** The user has opened something. */
  begin(): void;
  /** `focus` tries to focus what was opened, and returns false while it isn't drawn yet. */
  aim(focus: () => boolean): void;
  /** To be called whenever something may have been drawn. */
  settle(): void;
  end(): void;
}

function swallowText(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, altKey, target, currentTarget } = event;
  const isText = (key.length === 1 || key === "Enter") && !ctrlKey && !metaKey && !altKey;
  if (isText && target === currentTarget) event.preventDefault();
}

export function createOpenedFocus(findPanel: () => HTMLElement | null): OpenedFocus {
  let opener: Element | null = null;
  let panel: HTMLElement | null = null;
  /** Set while the opened element isn't drawn yet. */
  let focus: (() => boolean) | undefined;

  const holdFocus = () => {
    panel = findPanel();
    if (!panel) return;
    panel.tabIndex = -1;
    panel.addEventListener("keydown", swallowText);
    panel.focus({ preventScroll: true });
  };
  const end = () => {
    focus = undefined;
    panel?.removeAttribute("tabindex");
    panel?.removeEventListener("keydown", swallowText);
  };

  return {
    begin() {
      opener = document.activeElement;
      focus = () => false;
      holdFocus();
    },
    aim(next) {
      if (focus) focus = next;
    },
    settle() {
      if (!focus) return;
      const { activeElement, body } = document;
      const isElsewhere = ![body, opener, panel].includes(activeElement);
      if (isElsewhere || focus()) end();
      else holdFocus(); // a menu that closes gives the focus back to its button
    },
    end,
  };
}
