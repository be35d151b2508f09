import type { RuntimeServices } from "../runtime/core/services";
import { applyGoalEvent, bumpGoalMutation, readGoalEvent } from "../session/actions/goal";
import { createExecutionTracker, registerExecutionTracker } from "../session/execution/executionTracker";
import { createSessionStatusReconciler } from "../session/execution/statusReconciler";
import { createBackgroundTaskSync } from "../session/lifecycle/backgroundSync";
import {
  createWorkspaceSessionSummaries,
  getWorkspaceSessionSummaries,
  registerWorkspaceSessionSummaries,
} from "../session/lifecycle/summaries";
import { bindSummaryRefreshToRuntime } from "../session/lifecycle/summaryRefresh";
import { installSessionWorkSnapshots } from "../session/lifecycle/work";
import {
  disposeSessionCatalogLoader,
  invalidateCatalogOnConnect,
  routeSessionCatalogEvent,
} from "../session/lists/catalogue";
import { reconcileSessionMetadata } from "../session/lists/metadataIndex";
import {
  dropCachedSessionLists,
  installSharedSessionListCache,
  invalidateSessionListCache,
} from "../session/lists/sharedLists";
import { createQuestionNoticeStore, registerQuestionNoticeStore } from "../session/notices/questionNotices";
import { registerQuestionOwnershipResolver } from "../session/questions/ownership";
import { createQuestionOwnershipResolver } from "../session/questions/resolver";
import { createMessageOwnershipIndex } from "../session/revision/messageOwnership";
import { createSessionRevisionTracker } from "../session/revision/revisionTracker";
import { appendSessionErrorHistory, bindErrorToTurn, errorTraceId, hasSettledLastTurn } from "../session/turns/errors";
import { createWorkflowController } from "../workflow/client/controller";

/** What the runtime calls in the parts that are built on it. */
export const RUNTIME_SERVICES: RuntimeServices = {
  revisions: { createSessionRevisionTracker },
  messageOwners: { createMessageOwnershipIndex },
  metadata: { reconcileSessionMetadata },
  sessionLists: { installSharedSessionListCache, invalidateSessionListCache, dropCachedSessionLists },
  catalogue: { routeSessionCatalogEvent, invalidateCatalogOnConnect, disposeSessionCatalogLoader },
  errors: {
    appendSessionErrorHistory,
    bindErrorToTurn,
    errorTraceId: ({ payload }) => errorTraceId(payload.properties ?? {}),
    hasSettledLastTurn,
  },
  summaries: {
    createWorkspaceSessionSummaries,
    registerWorkspaceSessionSummaries,
    getWorkspaceSessionSummaries,
    bindSummaryRefreshToRuntime,
  },
  work: { installSessionWorkSnapshots },
  backgroundTasks: { createBackgroundTaskSync },
  questions: { createQuestionOwnershipResolver, registerQuestionOwnershipResolver },
  questionNotices: { createQuestionNoticeStore, registerQuestionNoticeStore },
  executions: { createExecutionTracker, registerExecutionTracker },
  statuses: { createSessionStatusReconciler },
  goals: { readGoalEvent, bumpGoalMutation, applyGoalEvent },
  workflows: { createWorkflowController },
};
