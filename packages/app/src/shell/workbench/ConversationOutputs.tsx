import { Suspense, useContext, useEffect, useRef } from "react";
import { translate } from "../../i18n/translate";
import { BackgroundTaskRegistryContext } from "../../runtime/provider/hooks";
import type { WorkspaceMode } from "../../state/activeSession";
import { onFocusBackgroundTask } from "../../state/paneRequests";
import { FeatureErrorBoundary } from "../../ui/FeatureErrorBoundary";
import { useStoreValue } from "../../ui/hooks";
import { leadFocus } from "../../ui/writers";
import { OutputPopover } from "../lazyViews";
import { isOutputOpen, type Workbench } from "./workbench";

export interface ConversationOutputsProps {
  readonly workbench: Workbench;
  readonly directory: string;
  readonly sessionID: string | undefined;
  readonly mode: WorkspaceMode;
}

/** The summary of what a conversation has produced. Once it was needed it stays. */
export function ConversationOutputs({ workbench, directory, sessionID, mode }: ConversationOutputsProps) {
  const panels = useStoreValue(workbench.state);
  const registry = useContext(BackgroundTaskRegistryContext);
  useEffect(
    () =>
      onFocusBackgroundTask((taskID) => {
        const tasks = sessionID ? registry?.list(directory, sessionID) : undefined;
        if (tasks?.some((task) => task.taskId === taskID)) workbench.openOutput();
      }),
    [registry, workbench, directory, sessionID],
  );
  const wasWanted = useRef(false);
  const isOpen = sessionID !== undefined && isOutputOpen(panels);
  wasWanted.current ||= isOpen;
  if (!wasWanted.current) return null;
  return (
    <FeatureErrorBoundary name={translate("wb.output")} resetKey={sessionID ?? ""} onDismiss={workbench.closeOutput}>
      <Suspense fallback={null}>
        <OutputPopover
          open={isOpen}
          beside={panels.outputFits}
          sessionID={sessionID}
          mode={mode}
          onOpenDock={() => workbench.openRight()}
          onOpenPane={workbench.openPane}
          onClose={() => {
            workbench.closeOutput();
            leadFocus(document.querySelector<HTMLElement>('[data-testid="tb-toggle-output"]'));
          }}
        />
      </Suspense>
    </FeatureErrorBoundary>
  );
}
