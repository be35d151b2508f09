import type { MessageInfo, MessagePart, TurnFileDiff } from "@ostrel/protocol/engine";
import type { TurnClock } from "../../../activity/model/items";
import type { DisclosurePolicy } from "../../../activity/model/status";
import type { ProgressModel } from "../../../activity/model/wording";
import type { KnowledgePublishOutcome } from "../../../knowledge/link/publishOutcome";
import type { SpecTranscriptCard } from "../../../knowledge/spec/transcriptCards";
import type { CompletedGoalMarker } from "../../../runtime/session-clients/completedGoals";
import type { PlacedError } from "../../../session/turns/placement";
import type { CompactionNotice, CompactionPhase } from "../../../thread/models/compaction";
import type { RowWorkflowActivity } from "../../../thread/models/outputs/workflowRows";
import type { LiveTodoProjection } from "../../timeline/turnProjections";
import { changedProp } from "../base/changedProp";
import type { RowSurroundings } from "../base/surroundings";

export interface MessageRowProps {
  readonly surroundings: RowSurroundings;
  readonly rowID: string;
  readonly message: MessageInfo;
  /** The parts of the message that this row shows. */
  readonly parts: readonly MessagePart[];
  /** Stands for the message and its parts. */
  readonly fingerprint: string;
  /** Of the session; only on replies of the running turn. */
  readonly status?: string | undefined;
  readonly errors: readonly PlacedError[];
  readonly errorFingerprint: string;
  readonly turnFailed: boolean;
  /** Part of the message, or of its turn, isn't loaded. */
  readonly historyPartial: boolean;
  /** The row continues the turn of the row above. */
  readonly continuation: boolean;

  // User messages
  /** Replies of which nothing is loaded. They have no row of their own. */
  readonly lostReplies?: readonly string[] | undefined;
  readonly editableLast: boolean;
  /** The turn has no row of its own that tells how long it took. */
  readonly tellsTurnTime: boolean;
  readonly turnClock?: TurnClock | undefined;

  // Compactions
  readonly compactionPhase?: CompactionPhase | undefined;
  readonly compactionNotice?: CompactionNotice | undefined;

  // Answers
  readonly activeTurnID?: string | undefined;
  readonly progressModel?: ProgressModel | undefined;
  /** Earlier answers of a turn can only be copied. */
  readonly footer?: "full" | "copy" | undefined;
  readonly resultContinuation: boolean;
  readonly resultTurnID?: string | undefined;
  readonly actionsPinned: boolean;
  readonly goalCompletions: readonly CompletedGoalMarker[];
  readonly outcomeKey?: string | undefined;
  readonly liveTodos?: LiveTodoProjection | undefined;
  readonly turnDiffs: readonly TurnFileDiff[];
  readonly turnDiffFingerprint: string;
  readonly workflowActivity?: RowWorkflowActivity | undefined;
  readonly specCards?: readonly SpecTranscriptCard[] | undefined;
  readonly knowledgeOutcome?: KnowledgePublishOutcome | undefined;
  readonly disclosurePolicy: DisclosurePolicy;
  readonly disclosurePolicyKey: string;

  readonly copied: boolean;
  readonly copyError: boolean;
}

const CARRIED: ReadonlySet<keyof MessageRowProps> = new Set([
  "message",
  "parts",
  "errors",
  "liveTodos",
  "turnDiffs",
  "workflowActivity",
  "compactionNotice",
] as const);

/** Why a row has to render again; nothing when it needn't. */
export function compareMessageRowProps(previous: MessageRowProps, next: MessageRowProps): string | undefined {
  return changedProp(previous, next, CARRIED);
}
