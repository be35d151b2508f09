import { filledTexts, isPlainRecord } from "@ostrel/protocol/records";
import { inLanguage, type TextPair } from "../../i18n/translate";

/** Where the last publication of a project's knowledge stands. */
export interface KnowledgePublicationRecord {
  readonly status?: string;
  /** A publication that is still on its way. */
  readonly journal?: { readonly status?: string; readonly publishedRevision?: string; readonly changeId?: string };
  /** The publication was read back and found whole. */
  readonly verified?: boolean;
  /** Local edits made after it. */
  readonly deferred?: { readonly paths: readonly string[]; readonly truncated: boolean; readonly pathCount: number };
  /** There are edits that haven't been published. */
  readonly dirty?: boolean;
  readonly changes?: readonly { readonly type: string; readonly path: string }[];
  readonly lastPublication?: {
    readonly verified: boolean;
    readonly verifiedAt?: number;
    readonly revision?: string;
    readonly changeId?: string;
  };
  readonly revision?: string;
  readonly changeId?: string;
  readonly baseRevision?: string;
  readonly projectId?: string;
  readonly endpoint?: string;
  readonly actorId?: string;
  /** Only what this machine knows; neither network nor permissions were asked. */
  readonly local?: boolean;
}

export function readPublicationRecord(value: unknown): KnowledgePublicationRecord | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { journal, deferred, changes, lastPublication: last, verified, dirty } = value;
  const paths = isPlainRecord(deferred) && Array.isArray(deferred["paths"]) ? deferred["paths"] : [];
  return {
    ...filledTexts(value, "status", "revision", "changeId", "baseRevision", "projectId", "endpoint", "actorId"),
    ...(isPlainRecord(journal) && { journal: filledTexts(journal, "status", "publishedRevision", "changeId") }),
    ...(typeof verified === "boolean" && { verified }),
    ...(typeof dirty === "boolean" && { dirty }),
    ...(isPlainRecord(deferred) && {
      deferred: {
        paths: paths.filter((path) => typeof path === "string"),
        truncated: deferred["truncated"] === true,
        pathCount: typeof deferred["pathCount"] === "number" ? deferred["pathCount"] : paths.length,
      },
    }),
    ...(Array.isArray(changes) && {
      changes: changes.map((change) => {
        const { type = "", path = "" } = filledTexts(change, "type", "path");
        return { type, path };
      }),
    }),
    ...(isPlainRecord(last) && {
      lastPublication: {
        verified: last["verified"] === true,
        ...(typeof last["verifiedAt"] === "number" && { verifiedAt: last["verifiedAt"] }),
        ...filledTexts(last, "revision", "changeId"),
      },
    }),
  };
}

type Group =
  | "absent"
  | "deferred"
  | "conflict"
  | "offline"
  | "committed"
  | "open"
  | "accepted"
  | "permission"
  | "nothing"
  | "failed";

const GROUPS: Readonly<Record<string, Group>> = {
  "not-checked-out": "absent",
  "preserved-local-edits": "deferred",
  conflict: "conflict",
  reconcile_pending: "conflict",
  offline: "offline",
  committed: "committed",
  committed_unverified: "committed",
  committed_pending_verify: "committed",
  "committed-but-unverified": "committed",
  unknown: "open",
  submission_unknown: "open",
  submitting: "open",
  outcome_unknown: "open",
  accepted: "accepted",
  applying: "accepted",
  pending: "accepted",
  "submitted-pending-verification": "accepted",
  auth_required: "permission",
  "no-pending-publication": "nothing",
  failed: "failed",
  rejected: "failed",
};

const LABELS: Readonly<Partial<Record<Group, TextPair>>> = {
  conflict: ["发布冲突，需处理差异", "Publication conflict: resolve the differences"],
  offline: ["离线，尚未核验发布", "Offline; the publication is not verified yet"],
  committed: ["已提交，待读回核验", "Committed; to be read back and verified"],
  open: ["提交结果未知，先核验原请求", "The result is unknown; verify the original request first"],
  accepted: ["已受理，等待提交结果", "Accepted; waiting for the result"],
  permission: ["需要恢复原账号权限后核验", "Restore the original account's permission, then verify"],
  nothing: ["此目标没有待恢复的发布", "This target has no publication to recover"],
  failed: ["发布未完成", "The publication did not complete"],
};

const OUTCOME_OPEN: TextPair = [
  "提交回执未知或当前离线；已保留原幂等键，可直接恢复核验而无需重跑业务分析。",
  "The receipt is unknown, or you are offline. The original idempotency key is kept, so you can verify and recover without repeating the analysis.",
];

const GUIDANCE: Readonly<Partial<Record<Group, TextPair>>> = {
  conflict: [
    "远端版本已演进，存在版本冲突；请核对知识基线与差异后处理，不会自动覆盖。",
    "The remote version has moved on, so the versions conflict. Check the knowledge baseline and the differences; nothing is overwritten by itself.",
  ],
  committed: [
    "Nexil 已提交但本地正式内容待读回核验；可点击下方按钮核验并恢复。",
    "Nexil has committed it, but the published content has yet to be read back. Use the button below to verify and recover.",
  ],
  offline: OUTCOME_OPEN,
  open: OUTCOME_OPEN,
  accepted: OUTCOME_OPEN,
  permission: [
    "请恢复原发布账号权限后再执行核验。",
    "Restore the permission of the account that published, then verify.",
  ],
};

const RECOVERABLE: readonly Group[] = ["committed", "open", "accepted", "offline", "conflict", "permission"];

const statusOf = ({ status, journal }: KnowledgePublicationRecord) => status ?? journal?.status;

function groupOf(record: KnowledgePublicationRecord): Group | undefined {
  const status = statusOf(record) ?? "";
  return Object.hasOwn(GROUPS, status) ? GROUPS[status] : undefined;
}

export function knowledgePublicationLabel(record: KnowledgePublicationRecord): string {
  const { journal, verified, deferred, dirty, changes = [], lastPublication } = record;
  const group = groupOf(record);
  if (group === "absent") {
    return inLanguage(
      "当前无本地待恢复发布（尚未检出本地副本）",
      "Nothing to recover here (no local copy has been checked out)",
    );
  }
  if (deferred || group === "deferred") {
    return verified
      ? inLanguage("发布已核验，本地后续编辑待整合", "Publication verified; later local edits are to be integrated")
      : inLanguage(
          "本地后续编辑待整合；上次发布见独立回执",
          "Later local edits are to be integrated; the last publication has a receipt of its own",
        );
  }
  if (verified) return inLanguage("发布已核验", "Publication verified");
  const label = group && LABELS[group];
  if (label) return inLanguage(...label);
  if (journal) {
    const status = statusOf(record);
    return inLanguage(
      `发布待恢复（${status ?? "状态未知"}）`,
      `Publication to be recovered (${status ?? "state unknown"})`,
    );
  }
  if (dirty === undefined) {
    return inLanguage("尚未返回可核验的发布状态", "No verifiable publication state was returned yet");
  }
  if (dirty) {
    const count = changes.length;
    return inLanguage(
      `本地有候选变更${count > 0 ? `（${count} 处文件未发布）` : ""}，尚未发布`,
      `Local changes are not published yet${count > 0 ? ` (files: ${count})` : ""}`,
    );
  }
  return lastPublication?.verified
    ? inLanguage(
        "上次发布已核验，此目标没有待发布变更",
        "Last publication verified; this target has nothing to publish",
      )
    : inLanguage("此目标没有待发布变更", "This target has nothing to publish");
}

export function knowledgePublicationGuidance(record: KnowledgePublicationRecord): string | undefined {
  const { journal, verified, deferred, dirty, changes = [] } = record;
  const group = groupOf(record);
  if (group === "absent") {
    return inLanguage(
      "本地尚未创建该项目的知识工作副本，无需恢复操作。",
      "There is no local working copy of this project's knowledge, so nothing needs recovery.",
    );
  }
  if (group === "deferred" && !deferred) {
    return inLanguage(
      "存在延迟整合的本地编辑，请核对工作副本路径并整合后再发布。",
      "Local edits still wait to be integrated. Check the paths of the working copy and integrate them before you publish.",
    );
  }
  if (deferred || verified) return undefined;
  const guidance = group && GUIDANCE[group];
  if (guidance) return inLanguage(...guidance);
  if (journal || !dirty) return undefined;
  return changes.length > 0
    ? inLanguage(
        `本地工作副本有 ${changes.length} 个未提交草稿文件修改。`,
        `Changed draft files in the local working copy that are not committed: ${changes.length}.`,
      )
    : inLanguage("本地工作副本有未提交草稿修改。", "The local working copy has draft changes that are not committed.");
}

export function isKnowledgePublicationRecoverable(record: KnowledgePublicationRecord | undefined): boolean {
  if (!record || record.verified) return false;
  const group = groupOf(record);
  if (group === "absent" || group === "nothing") return false;
  return record.journal !== undefined || (group !== undefined && RECOVERABLE.includes(group));
}

export interface KnowledgeReceipt {
  readonly title: string;
  readonly revision?: string | undefined;
  readonly changeId?: string | undefined;
  readonly verifiedAt?: number | undefined;
}

/** Proof of the publication: this one's, else that of the last one. */
export function knowledgePublicationReceipt(record: KnowledgePublicationRecord): KnowledgeReceipt | undefined {
  const { journal, verified, lastPublication } = record;
  const revision = record.revision ?? journal?.publishedRevision;
  const changeId = record.changeId ?? journal?.changeId;
  const verifiedAt = lastPublication?.verifiedAt;
  if (verified && (revision || changeId)) {
    return { title: inLanguage("已核验发布", "Verified publication"), revision, changeId, verifiedAt };
  }
  if (!lastPublication?.verified) return undefined;
  return { title: inLanguage("上次已核验发布", "Last verified publication"), ...lastPublication };
}
