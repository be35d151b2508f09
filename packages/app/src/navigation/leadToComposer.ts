import { focusComposer } from "../prompts/focus";

/**
 * The user has chosen a conversation to go on with it: its composer gets the focus. That of another conversation takes
 * it when it appears, since nothing else has it then. That of the conversation on show gets it at once.
 */
export function leadToComposer(isOnShow: boolean): void {
  const { activeElement } = document;
  if (activeElement instanceof HTMLElement) activeElement.blur();
  if (isOnShow) focusComposer();
}
