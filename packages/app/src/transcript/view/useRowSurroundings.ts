import { useCallback, useMemo } from "react";
import { useWorkspaceReferenceVerifier } from "../../markdown/references/useWorkspaceReferenceVerifier";
import type { WorkspaceReferenceVerifier } from "../../markdown/references/verifier";
import { useRuntime } from "../../runtime/provider/hooks";
import { forkableMessageIds } from "../../session/actions/fork";
import { useKeyed } from "../../ui/useKeyed";
import type { RowActions, RowSurroundings } from "../rows/base/surroundings";
import { type MessageMarks, useCopyAndFork } from "./useCopyAndFork";
import type { ThreadModel } from "./useThreadModel";
import { useWorkspaceTargets, type WorkspaceHost } from "./useWorkspaceTargets";

export interface RowSurroundingsInput
  extends WorkspaceHost,
    Pick<RowSurroundings, "directory" | "sessionID" | "mode" | "readOnly">,
    Pick<RowActions, "showNotice" | "setDisclosurePolicy"> {
  readonly model: ThreadModel;
  readonly isPartial: (messageID: string) => boolean;
  readonly onForkAnswer: ((messageID: string) => Promise<void>) | undefined;
  readonly forkInFlight: boolean;
}

/** What rows see and can do. The same object while nothing in it changes, however many words stream in. */
export function useRowSurroundings(input: RowSurroundingsInput): {
  readonly surroundings: RowSurroundings;
  readonly marks: MessageMarks;
  readonly isForkDisabled: (messageID: string) => boolean;
  readonly verifier: WorkspaceReferenceVerifier;
} {
  const { model, directory, sessionID, mode, readOnly, forkInFlight, showNotice, setDisclosurePolicy } = input;
  const { waitingToolReferences, workspaceArtifacts, running, structureKey } = model;
  const runtime = useRuntime();
  const { actions: messageActions, marks, isForking } = useCopyAndFork(input);
  const { actions: fileActions, mentionContext } = useWorkspaceTargets(input);
  const actions = useMemo(
    (): RowActions => ({ ...messageActions, ...fileActions, showNotice, setDisclosurePolicy }),
    [messageActions, fileActions, showNotice, setDisclosurePolicy],
  );
  const surroundings = useMemo(
    (): RowSurroundings => ({
      directory,
      sessionID,
      mode,
      readOnly,
      waitingToolReferences,
      workspaceArtifacts,
      actions,
    }),
    [directory, sessionID, mode, readOnly, waitingToolReferences, workspaceArtifacts, actions],
  );

  const isForkBlocked = forkInFlight || isForking;
  // A running turn can't be forked. What it does meanwhile doesn't change which other turns can.
  const { currentTurnID, latestTurnID, viewMessages } = model;
  const forkable = useKeyed([running, currentTurnID, latestTurnID, viewMessages[0]?.id, model.contentEpoch], () =>
    running ? forkableMessageIds(runtime, directory, sessionID) : undefined,
  );
  const isForkDisabled = useCallback(
    (messageID: string) => isForkBlocked || forkable?.has(messageID) === false,
    [isForkBlocked, forkable],
  );
  const verifier = useWorkspaceReferenceVerifier(
    directory,
    workspaceArtifacts,
    `${model.outputsRevision}\0${structureKey}`,
    { owner: sessionID, context: mentionContext },
  );
  return { surroundings, marks, isForkDisabled, verifier };
}
