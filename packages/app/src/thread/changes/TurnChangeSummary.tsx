import type { TurnFileDiff } from "@ostrel/protocol/engine";
import { useMemo } from "react";
import { useRuntimeBoot } from "../../runtime/provider/hooks";
import { summarizeFileChanges } from "../models/fileChanges";
import { TurnChangeCard } from "./TurnChangeCard";
import { useTurnUndo } from "./useTurnUndo";

export interface TurnChangeSummaryProps {
  diffs: readonly TurnFileDiff[];
  sessionID: string;
  /** The user message that began the turn. */
  turnID: string;
}

/** Stands under the answer of a turn that has changed files. */
export function TurnChangeSummary({ diffs, sessionID, turnID }: TurnChangeSummaryProps) {
  const undo = useTurnUndo(sessionID, turnID);
  const { directory } = useRuntimeBoot();
  const summary = useMemo(
    () =>
      summarizeFileChanges(
        diffs.map(({ file: path, additions = 0, deletions = 0 }) => ({ path, additions, deletions })),
        directory,
      ),
    [diffs, directory],
  );
  return summary.changeCount > 0 ? <TurnChangeCard summary={summary} turnID={turnID} undo={undo} /> : null;
}
