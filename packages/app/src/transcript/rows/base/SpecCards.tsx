import { openSpec } from "../../../composer/spec/specRequests";
import { SpecChatCard } from "../../../knowledge/spec/SpecChatCard";
import type { SpecTranscriptCard } from "../../../knowledge/spec/transcriptCards";
import type { RowSurroundings } from "./surroundings";

/** The changes that the row's turn worked on; each opens in the workbench. */
export function SpecCards(props: {
  readonly cards: readonly SpecTranscriptCard[] | undefined;
  readonly surroundings: RowSurroundings;
}) {
  const { directory, sessionID } = props.surroundings;
  return props.cards?.map(({ key, changePath, ...card }) => (
    <SpecChatCard key={key} {...card} onOpen={() => openSpec({ directory, sessionID, changePath })} />
  ));
}
