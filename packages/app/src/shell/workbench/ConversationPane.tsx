import { type ReactNode, type Ref, Suspense, useState } from "react";
import { translate } from "../../i18n/translate";
import type { WorkspaceMode } from "../../state/activeSession";
import type { ThreadViewHandle, ThreadViewProps } from "../../transcript/view/ThreadView";
import { WelcomeHero } from "../../transcript/view/WelcomeHero";
import { BrandMark } from "../../ui/brand/BrandMark";
import { Orbit } from "../../ui/brand/Orbit";
import { FeatureErrorBoundary } from "../../ui/FeatureErrorBoundary";
import { Composer, ThreadView } from "../lazyViews";
import "./workbench.module.css";

export function ThreadViewLoading() {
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
  readonly mode: WorkspaceMode;
  readonly creatingSession: boolean;
  readonly ensureSession: () => Promise<string>;
  readonly onDismiss: () => void;
  readonly threadRef: Ref<ThreadViewHandle>;
  readonly children?: ReactNode;
}

/** The conversation on show, or the start of a new one. */
export function ConversationPane(props: ConversationPaneProps) {
  const { directory, sessionID, mode, creatingSession, ensureSession, onDismiss, threadRef, children, ...rest } = props;
  // The first prompt is still being sent when the conversation takes the place of its start.
  const [isSubmitting, setSubmitting] = useState(false);
  const submission = { submissionPending: isSubmitting, onSubmissionPendingChange: setSubmitting };
  if (!sessionID) {
    return (
      <section className="new-session" data-testid="new-session">
        <Orbit />
        <WelcomeHero mode={mode} disabled={creatingSession} />
        <Suspense fallback={null}>
          <Composer
            sessionID=""
            variant="hero"
            mode={mode}
            ensureSession={ensureSession}
            onLocalCommand={rest.onLocalCommand}
            onSetGoal={rest.onSetGoal}
            {...submission}
          />
        </Suspense>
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
        <ThreadView key={sessionID} sessionID={sessionID} mode={mode} ref={threadRef} {...rest} {...submission}>
          {children}
        </ThreadView>
      </Suspense>
    </FeatureErrorBoundary>
  );
}
