import type { WorkspaceMode } from "../../state/activeSession";
import { TranscriptErrorList } from "../../thread/errors/TranscriptErrorList";
import type { ThreadModel } from "./useThreadModel";

/** Errors that belong to no turn: they stand where the user writes. */
export function ComposerErrors({ model, mode }: { readonly model: ThreadModel; readonly mode: WorkspaceMode }) {
  return (
    <div className="composer-notice-outlet" data-testid="composer-notice-outlet">
      <TranscriptErrorList
        errors={model.errors.currentUnbound}
        mode={mode}
        backgroundState={model.background.errorBackgroundState}
      />
    </div>
  );
}
