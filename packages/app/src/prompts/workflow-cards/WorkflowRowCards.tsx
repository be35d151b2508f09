import { createContext, useContext } from "react";
import type { WorkflowCardEntry } from "./lifecycle";
import { WorkflowRunCard } from "./WorkflowRunCard";

/** By row of the conversation: the runs whose cards stand there. */
export const WorkflowRowCardsContext = createContext<ReadonlyMap<string, readonly WorkflowCardEntry[]>>(new Map());

/** Read from a context, so that a run that changes renders its card and not the row. */
export function WorkflowRowCards({ rowID }: { readonly rowID: string }) {
  const entries = useContext(WorkflowRowCardsContext).get(rowID) ?? [];
  return entries.map((entry) => (
    <WorkflowRunCard key={entry.run.id} entry={entry} variant={entry.isSummarized ? "completion" : "history"} />
  ));
}
