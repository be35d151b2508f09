import { type RefObject, Suspense } from "react";
import { SessionTimelineErrorBoundary } from "../../thread/find/SessionTimelineError";
import type { ThreadViewHandle } from "../../transcript/view/ThreadView";
import { CompactDialog, SessionTimelineDialog } from "../lazyViews";
import type { Shell } from "../operations";
import { useStoreValue } from "../useStoreValue";

export interface ConversationDialogsProps {
  readonly shell: Shell;
  readonly sessionID: string;
  readonly thread: RefObject<ThreadViewHandle | null>;
}

/** What the commands of the composer open for the conversation on show. */
export function ConversationDialogs({ shell, sessionID, thread }: ConversationDialogsProps) {
  const { context, operations, overlays } = shell;
  const { timeline, compact } = useStoreValue(overlays);
  const closeTimeline = () => overlays.patch({ timeline: undefined });
  return (
    <Suspense fallback={null}>
      {timeline === sessionID && (
        <SessionTimelineErrorBoundary onClose={closeTimeline}>
          <SessionTimelineDialog
            sessionID={sessionID}
            onClose={closeTimeline}
            revealMessage={async (messageID) => (await thread.current?.revealMessage(messageID)) ?? false}
            onSelectSession={(directory, id) => operations.navigateToSession(directory, id)}
            onForkTurn={async (messageID, showError) => {
              await operations.forkSession(context.directory, sessionID, messageID, showError);
              closeTimeline();
            }}
          />
        </SessionTimelineErrorBoundary>
      )}
      {compact === sessionID && (
        <CompactDialog sessionID={sessionID} onClose={() => overlays.patch({ compact: undefined })} />
      )}
    </Suspense>
  );
}
