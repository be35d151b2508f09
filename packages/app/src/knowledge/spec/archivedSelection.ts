import { isSpecChangePath } from "../../composer/spec/specRequests";
import { isArchivedChangeName, SPEC_ARCHIVE, SPEC_CHANGES } from "./changes";
import { createSpecTranscriptSelector, type SpecTranscriptInput } from "./transcriptCards";

/** Follows a change that the agent has archived in this conversation to its new place. */
export function createArchivedSelectionResolver() {
  const selectCards = createSpecTranscriptSelector();
  return (
    input: SpecTranscriptInput & { readonly selectedPath: string | undefined; readonly now?: number },
  ): string | undefined => {
    const { selectedPath, now = Date.now() } = input;
    if (!isSpecChangePath(selectedPath) || selectedPath.startsWith(`${SPEC_ARCHIVE}/`)) return undefined;
    const slug = selectedPath.slice(SPEC_CHANGES.length + 1);
    const card = selectCards(input).findLast((each) => each.slug === slug);
    if (!card || card.failed || card.phase !== "archived" || !card.changePath.startsWith(`${SPEC_ARCHIVE}/`)) {
      return undefined;
    }
    const name = card.changePath.slice(SPEC_ARCHIVE.length + 1);
    const isPast = name.slice(0, 10) <= new Date(now).toISOString().slice(0, 10);
    return isArchivedChangeName(name) && isPast ? card.changePath : undefined;
  };
}
