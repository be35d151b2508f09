import { useContext, useMemo } from "react";

import { BackgroundTaskRegistryContext, useRuntime } from "../../runtime/provider/hooks";
import type { PromptPlace } from "./takeBack";

export function usePromptPlace(directory: string, sessionID: string, messageID: string): PromptPlace {
  const runtime = useRuntime();
  const registry = useContext(BackgroundTaskRegistryContext);
  return useMemo(
    () => ({
      runtime,
      directory,
      sessionID,
      messageID,
      childTasks: () => registry?.list(directory, sessionID) ?? [],
    }),
    [runtime, registry, directory, sessionID, messageID],
  );
}
