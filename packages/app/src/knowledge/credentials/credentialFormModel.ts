import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { normalizeKnowledgeTarget } from "./credentialClient";
import { isUncertain, type KnowledgeCredentialState } from "./credentialState";

export interface CredentialFormModel {
  readonly busy: boolean;
  readonly stored: boolean;
  readonly needsAuthorization: boolean;
  readonly status: MessageKey;
  readonly source: MessageKey | undefined;
  /** What stands at the token's place: a field, dots, or why there is neither. */
  readonly field: "input" | "stored" | { readonly text: MessageKey };
  readonly enabled: Readonly<
    Record<"input" | "replace" | "import" | "authorize" | "test" | "save" | "remove", boolean>
  >;
}

const firstOf = (...keys: readonly (MessageKey | false | null)[]) => keys.find((key) => typeof key === "string");

/** Which texts, field and buttons the credential form shows. */
export function credentialFormModel(state: KnowledgeCredentialState): CredentialFormModel {
  const { phase, operation, snapshot, notice, editingToken } = state;
  const isLocal = state.storage === "local";
  const isUnread = phase === "idle" && !isLocal;
  const isUnsupported = phase === "unsupported";
  const isUnconfirmed = state.authorizationCancellationUnconfirmed;
  const uncertain = isUncertain(notice);
  const busy = operation !== null || isUnread;
  const stored = snapshot?.credential.stored === true && !isUnsupported;
  const needsAuthorization =
    !isLocal && (state.authorizationRequired || notice?.code === "credential_interaction_required");
  const isUnreadable =
    !isLocal &&
    phase === "error" &&
    !uncertain &&
    notice?.code === "credential_store_unavailable" &&
    typeof snapshot?.credential.stored !== "boolean";

  const authorizing =
    operation === "authorize" &&
    (state.authorizationCancelling
      ? "settings.knowledgeAuthorizationCancelling"
      : "settings.knowledgeLoading.authorize");
  const obstacle = firstOf(
    uncertain && "settings.knowledgeTokenUncertain",
    authorizing,
    isUnconfirmed && "settings.knowledgeAuthorizationCancellationUnconfirmed",
    needsAuthorization && "settings.knowledgeAuthorizationRequired",
    isUnreadable && "settings.knowledgeReadUnavailable",
  );
  const status = firstOf(
    authorizing,
    operation && `settings.knowledgeLoading.${operation}`,
    isUnsupported && "settings.knowledgeStatusUnavailable",
    obstacle ?? false,
    snapshot && `settings.knowledgeState.${snapshot.credential.state}`,
  );
  const text = operation === "status" || isUnread ? "settings.knowledgeTokenChecking" : obstacle;
  const hasSource = snapshot && !isUnreadable && !needsAuthorization && !isUnsupported;

  const isFree = !busy && !isUnsupported && !isUnconfirmed;
  const hasTarget = normalizeKnowledgeTarget(state.endpoint, state.tokenEnv) !== undefined;
  const mayUse = isFree && !uncertain && !needsAuthorization;
  const isBlank = state.token.trim() === "";
  return {
    busy,
    stored,
    needsAuthorization,
    status: status ?? "settings.knowledgeUnknown",
    source: hasSource ? `settings.knowledgeSource.${isLocal ? "local" : snapshot.credential.source}` : undefined,
    field: text ? { text } : stored && !editingToken ? "stored" : "input",
    enabled: {
      input: isFree && hasTarget,
      replace: isFree,
      import: isFree && !uncertain,
      authorize: isFree && hasTarget,
      // A blank field tests what the engine holds.
      test: mayUse && hasTarget && !(isBlank && (editingToken || (isLocal && !stored))),
      save: isFree && hasTarget && !isBlank,
      remove: mayUse && stored && !editingToken,
    },
  };
}

export function knowledgeNoticeText({ notice, storage }: KnowledgeCredentialState): string {
  if (!notice) return "";
  if (notice.kind === "success") return translate(`settings.knowledgeSuccess.${notice.code}`);
  if (storage === "local" && notice.code === "credential_store_unavailable") {
    return translate("settings.knowledgeLocalStorageError");
  }
  if (storage === "local" && notice.code === "unsupported")
    return translate("settings.knowledgeLocalVerifyUnavailable");
  return translate(`settings.knowledgeError.${notice.code}`);
}
