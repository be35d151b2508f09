import { type ReactNode, type Ref, Suspense, useEffect } from "react";
import { cloudSlots } from "../../cloud/slots";
import type { CloudTaskPageProps } from "../../cloud/task/CloudTaskPage";
import type { ConversationStart } from "../../composer/composerProps";
import { translate } from "../../i18n/translate";
import type { BriefViewProps } from "../../knowledge/brief/BriefView";
import { watchKeys } from "../../prompts/cardKeys";
import type { WorkspaceMode } from "../../state/activeSession";
import type { ThreadViewHandle, ThreadViewProps } from "../../transcript/view/ThreadView";
import { WelcomeHero } from "../../transcript/view/WelcomeHero";
import { BrandMark } from "../../ui/brand/BrandMark";
import { Orbit } from "../../ui/brand/Orbit";
import { FeatureErrorBoundary } from "../../ui/FeatureErrorBoundary";
import { BriefView, Composer, ThreadView } from "../lazyViews";
import "./workbench.css";

function ThreadViewLoading() {
  return (
    <div className="thread-loading" role="status" aria-live="polite">
      <BrandMark size={48} busy />
      <span className="sr">{translate("thread.loading")}</span>
    </div>
  );
}

type PassedOn = Pick<
  ThreadViewProps,
  | "onWorkspacePreview"
  | "onWorkspaceDownload"
  | "onExportAvailabilityChange"
  | "onCompactionFindMessages"
  | "onForkAnswer"
  | "forkInFlight"
  | "onLocalCommand"
  | "onSetGoal"
  | "onWorkflowHistory"
>;

export interface ConversationPaneProps extends PassedOn {
  readonly directory: string;
  readonly sessionID: string | undefined;
  /** It isn't known yet which conversation is to be shown. */
  readonly isAwaited: boolean;
  readonly mode: WorkspaceMode;
  readonly creatingSession: boolean;
  /** Rises with each start of a new conversation. */
  readonly startNumber: number;
  readonly startConversation: () => ConversationStart;
  readonly onDismiss: () => void;
  readonly threadRef: Ref<ThreadViewHandle>;
  /** Given while the board of the project stands in the conversation's place. */
  readonly brief?: Pick<BriefViewProps, "onSelectSession" | "onNewSession"> | undefined;
  /** Given while a cloud task stands in the conversation's place. */
  readonly cloudPage?: CloudTaskPageProps | undefined;
  readonly children?: ReactNode;
}

/** The conversation on show, or the start of a new one. */
export function ConversationPane(props: ConversationPaneProps) {
  const {
    directory,
    sessionID,
    isAwaited,
    mode,
    creatingSession,
    startNumber,
    startConversation,
    onDismiss,
    threadRef,
    brief,
    cloudPage,
    children,
    ...rest
  } = props;
  // Also before the first conversation: what is typed after a look into a file belongs into the composer.
  useEffect(watchKeys, []);
  const firstComposer = (
    <Suspense fallback={null}>
      <Composer
        key={startNumber}
        sessionID=""
        variant="hero"
        cloud={cloudSlots?.composer}
        mode={mode}
        startConversation={startConversation}
        onLocalCommand={rest.onLocalCommand}
        onSetGoal={rest.onSetGoal}
      />
    </Suspense>
  );
  if (cloudPage && cloudSlots) {
    return (
      <FeatureErrorBoundary
        name={translate("cloud.rail.title")}
        resetKey={cloudPage.taskID ?? ""}
        onDismiss={cloudPage.onBack}
      >
        <Suspense fallback={<ThreadViewLoading />}>
          <cloudSlots.TaskPage {...cloudPage} />
        </Suspense>
      </FeatureErrorBoundary>
    );
  }
  if (brief) {
    return (
      <Suspense fallback={<div className="thread-loading" />}>
        <BriefView {...brief} directory={directory} creatingSession={creatingSession} composer={firstComposer} />
      </Suspense>
    );
  }
  // Not the start of a new conversation: it would vanish while the user types there.
  if (isAwaited) return <ThreadViewLoading />;
  if (!sessionID) {
    return (
      <section className="new-session" data-testid="new-session">
        <Orbit />
        <WelcomeHero mode={mode} disabled={creatingSession} />
        {firstComposer}
      </section>
    );
  }
  return (
    <FeatureErrorBoundary
      name={translate("shell.conversation")}
      resetKey={`${directory}\0${sessionID}`}
      onDismiss={onDismiss}
    >
      <Suspense fallback={<ThreadViewLoading />}>
        <ThreadView key={sessionID} sessionID={sessionID} mode={mode} ref={threadRef} {...rest}>
          {children}
        </ThreadView>
      </Suspense>
    </FeatureErrorBoundary>
  );
}
