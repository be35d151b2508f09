import { type RefObject, Suspense } from "react";
import { SessionTimelineErrorBoundary } from "../../thread/find/SessionTimelineError";
import type { ThreadViewHandle } from "../../transcript/view/ThreadView";
import { useStoreValue } from "../../ui/hooks";
import type { Shell } from "../createShell";
import { CompactDialog, SessionTimelineDialog } from "../lazyViews";

export interface ConversationDialogsProps {
  readonly shell: Shell;
  readonly sessionID: string;
  readonly thread: RefObject<ThreadViewHandle | null>;
}

/** What the commands of the composer open for the conversation on show. */
export function ConversationDialogs({ shell, sessionID, thread }: ConversationDialogsProps) {
  const { context, navigation, overlays, forkSession } = shell;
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
            onSelectSession={(directory, id) => navigation.navigateToSession(directory, id)}
            onForkTurn={async (messageID, showError) => {
              await forkSession(context.directory, sessionID, { messageID, showError });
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
