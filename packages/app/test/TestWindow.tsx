import { type ReactNode, useMemo, useState } from "react";
import type { EngineRuntime } from "../src/runtime/core/engineRuntime";
import { RuntimeBootContext, RuntimeContext } from "../src/runtime/provider/hooks";
import { setCurrentWorkspace } from "../src/runtime/workspace/currentWorkspace";

export interface TestWindowProps {
  readonly runtime: EngineRuntime;
  readonly directory: string;
  readonly children: ReactNode;
}

/** Views as they stand in a window that shows this workspace. */
export function TestWindow({ runtime, directory, children }: TestWindowProps) {
  useState(() => setCurrentWorkspace(directory, false));
  const boot = useMemo(() => ({ bootId: 0, directory, changeDirectory: async () => false }), [directory]);
  return (
    <RuntimeBootContext value={boot}>
      <RuntimeContext value={runtime}>{children}</RuntimeContext>
    </RuntimeBootContext>
  );
}
