import { WorkspaceReadinessError, WorkspaceSwitchStatus } from "../runtime/provider/WorkspaceSwitchStatus";
import { unclaimedBootstrapFlag } from "../runtime/workspace/currentWorkspace";
import { WorkspaceScopeNotice } from "../runtime/worktrees/WorkspaceScopeNotice";
import { sessionRootOrSelf } from "../session/lists/sessionTree";
import { QuestionTaskNotice } from "../session/notices/QuestionTaskNotice";
import type { Shell } from "./createShell";
import type { ShellNotifications } from "./overlays/useNotifications";

export interface ShellNoticesProps {
  readonly shell: Shell;
  readonly notifications: ShellNotifications;
  readonly hasWorkspace: boolean;
  /** The conversation on show: it shows its own questions. */
  readonly shownSessionID?: string | undefined;
}

/** The notices that stand above every view. */
export function ShellNotices({ shell, notifications, hasWorkspace, shownSessionID }: ShellNoticesProps) {
  const { questions, dismissQuestion, entries } = notifications;
  const { directory, runtime } = shell.context;
  const sessions = runtime.store.get().instances[directory]?.sessions ?? [];
  const elsewhere = questions.filter(
    (question) =>
      question.directory !== directory || sessionRootOrSelf(sessions, question.sessionID) !== shownSessionID,
  );
  const logIn = (target: string) => shell.overlays.patch({ login: { directory: target } });
  return (
    <div className="shell-notices">
      <WorkspaceSwitchStatus />
      <WorkspaceReadinessError onLogin={logIn} />
      {hasWorkspace && !unclaimedBootstrapFlag && <WorkspaceScopeNotice directory={directory} />}
      {elsewhere.map((question) => (
        <QuestionTaskNotice
          key={question.id}
          notification={question}
          onOpen={(notification) => void entries.selectNotification(notification)}
          onDismiss={dismissQuestion}
        />
      ))}
    </div>
  );
}
