import { useEffect, useRef } from "react";
import {
  useRecords,
  useRuntimeSelector,
  useSessionStructureRevision,
  useThreadContentRevision,
} from "../../runtime/provider/hooks";
import type { EngineState } from "../../runtime/store/engineStore";
import { visualCompanionScripts } from "../../runtime/workspace/currentWorkspace";
import { dispatchOpenDetail } from "../../state/paneRequests";
import type { ShellContext } from "../navigation/shellContext";
import {
  type CompanionMemory,
  type CompanionSnapshot,
  companionUrlsOfSession,
  hasCompanionSkill,
  nextCompanionUrl,
} from "./visualCompanion";
import type { Workbench } from "./workbench";

export interface CompanionWatcherProps {
  readonly context: ShellContext;
  readonly workbench: Workbench;
  readonly sessionID: string;
}

function readSnapshot({ instances }: EngineState, directory: string, sessionID: string): CompanionSnapshot {
  const instance = instances[directory];
  return {
    sessionID,
    workspaceDirectory: directory,
    visualCompanionScripts,
    messages: instance?.messages[sessionID] ?? [],
    parts: instance?.parts ?? {},
    shells: instance?.shells ?? [],
    shellOutput: instance?.shellOutput ?? {},
  };
}

/** Opens the page of a visual companion that the agent starts while the conversation is on show. */
export function CompanionWatcher(props: CompanionWatcherProps) {
  const { context, sessionID } = props;
  const { directory } = context;
  const memory = useRef<CompanionMemory>({ sessionID, baselined: false, seen: new Set() });
  const isHydrated = useRuntimeSelector(
    (state) => state.instances[directory]?.hydrated[sessionID] === true,
    [directory, sessionID],
  );
  const hasSkill = useRecords(
    useSessionStructureRevision(directory, sessionID),
    (state) => hasCompanionSkill(readSnapshot(state, directory, sessionID)),
    [directory, sessionID],
  );
  useEffect(() => {
    if (isHydrated && !hasSkill) nextCompanionUrl(memory.current, []);
  }, [isHydrated, hasSkill]);
  return isHydrated && hasSkill ? <CompanionOpener {...props} memory={memory.current} /> : null;
}

function CompanionOpener({
  context,
  workbench,
  sessionID,
  memory,
}: CompanionWatcherProps & { memory: CompanionMemory }) {
  const { directory } = context;
  const content = useThreadContentRevision(directory, sessionID);
  const outputSize = useRuntimeSelector(
    (state) =>
      Object.values(state.instances[directory]?.shellOutput ?? {}).reduce((sum, text) => sum + (text?.length ?? 0), 0),
    [directory],
  );
  const urls = useRecords(
    `${content} ${outputSize}`,
    (state) => companionUrlsOfSession(readSnapshot(state, directory, sessionID)),
    [directory, sessionID],
  );
  useEffect(() => {
    const url = nextCompanionUrl(memory, JSON.parse(urls));
    if (url && !workbench.state.getSnapshot().rightOpen) dispatchOpenDetail({ kind: "url", url });
  }, [memory, urls, workbench]);
  return null;
}
