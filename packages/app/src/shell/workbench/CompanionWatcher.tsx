import { useCallback, useEffect, useMemo, useRef } from "react";
import {
  useRuntimeSelector,
  useSessionStructureRevision,
  useThreadContentRevision,
} from "../../runtime/provider/hooks";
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

function readSnapshot({ directory, runtime }: ShellContext, sessionID: string): CompanionSnapshot {
  const instance = runtime.store.get().instances[directory];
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
  const structure = useSessionStructureRevision(directory, sessionID);
  const isHydrated = useRuntimeSelector(
    useCallback((state) => state.instances[directory]?.hydrated[sessionID] === true, [directory, sessionID]),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: the calls are read anew when there are others
  const hasSkill = useMemo(() => hasCompanionSkill(readSnapshot(context, sessionID)), [context, sessionID, structure]);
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
    useCallback(
      (state) =>
        Object.values(state.instances[directory]?.shellOutput ?? {}).reduce(
          (sum, text) => sum + (text?.length ?? 0),
          0,
        ),
      [directory],
    ),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: these change when there is more to read
  const urls = useMemo(
    () => companionUrlsOfSession(readSnapshot(context, sessionID)),
    [context, sessionID, content, outputSize],
  );
  useEffect(() => {
    const url = nextCompanionUrl(memory, JSON.parse(urls));
    if (url && !workbench.state.getSnapshot().rightOpen) dispatchOpenDetail({ kind: "url", url });
  }, [memory, urls, workbench]);
  return null;
}
