import { focusComposer } from "../prompts/focus";

/**
 * For who has chosen a conversation to go on with it. The composer of another one takes the focus as it comes, since
 * nobody has it; that of the conversation on show has it at once.
 */
export function leadToComposer(isOnShow: boolean): void {
  const { activeElement } = document;
  if (activeElement instanceof HTMLElement) activeElement.blur();
  if (isOnShow) focusComposer();
}
