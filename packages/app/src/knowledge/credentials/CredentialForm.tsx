import { KNOWLEDGE_TOKEN_MAX_LENGTH } from "@ostrel/protocol/knowledge";
import { useLayoutEffect, useRef } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { TextField } from "../../ui/Field";
import { Notice } from "../../ui/Notice";
import { RefreshButton } from "../RefreshButton";
import "./CredentialForm.css";
import type { KnowledgeCredentialController } from "./credentialController";
import { type CredentialFormModel, credentialFormModel, knowledgeNoticeText } from "./credentialFormModel";
import type { KnowledgeCredentialState } from "./credentialState";

export interface CredentialFormProps {
  readonly state: KnowledgeCredentialState;
  readonly actions: KnowledgeCredentialController;
}

type PartProps = CredentialFormProps & { readonly form: CredentialFormModel };

/** The personal token for the knowledge service: how it stands, and what can be done with it. */
export function CredentialForm({ state, actions }: CredentialFormProps) {
  useLocale();
  const form = credentialFormModel(state);
  const { notice, deleteConfirmation, storage } = state;
  const parts = { state, actions, form };
  return (
    <form
      className="knowledge-settings"
      data-testid="knowledge-settings"
      aria-label={translate("settings.knowledgeTitle")}
      onSubmit={(event) => {
        event.preventDefault();
        // Without the engine's store a token can only be checked.
        void (storage === "local" ? actions.test() : actions.save());
      }}
    >
      <h4>{translate("settings.knowledgeTitle")}</h4>
      <Status {...parts} />
      <Token {...parts} />
      <Buttons {...parts} />
      {deleteConfirmation && (
        <div className="knowledge-line" role="alert">
          <span className="grow">
            {translate(
              storage === "local" ? "settings.knowledgeLocalDeleteQuestion" : "settings.knowledgeDeleteQuestion",
            )}
          </span>
          <Button onClick={actions.cancelDelete}>{translate("settings.knowledgeCancel")}</Button>
          <Button tone="danger" onClick={actions.remove}>
            {translate("settings.knowledgeDeleteConfirm")}
          </Button>
        </div>
      )}
      {notice && (
        <Notice tone={notice.kind === "error" ? "error" : "plain"} title={knowledgeNoticeText(state)}>
          {notice.kind === "success"
            ? notice.identity && translate("settings.knowledgeVerifiedIdentity", { identity: notice.identity })
            : notice.uncertain && translate("settings.knowledgeWriteUncertain")}
        </Notice>
      )}
    </form>
  );
}

function Status({ state, actions, form }: PartProps) {
  const { snapshot, localImportAvailable, localCleanupPending } = state;
  return (
    <div className="knowledge-status" aria-live="polite" aria-busy={form.busy}>
      <div className="knowledge-line">
        <div className="grow">
          <p>{translate(form.status)}</p>
          <p className="muted">{form.source ? translate(form.source) : "\u00a0"}</p>
        </div>
        <RefreshButton label={translate("settings.knowledgeRefresh")} busy={form.busy} onClick={actions.refresh} />
      </div>
      {snapshot?.credential.environmentPresent && <p>{translate("settings.knowledgeEnvironmentWarning")}</p>}
      {localImportAvailable && !localCleanupPending && (
        <p className="knowledge-line">
          <span className="grow">{translate("settings.knowledgeLocalCopyAvailable")}</span>
          <Button disabled={!form.enabled.import} onClick={actions.importLocal}>
            {translate(form.stored ? "settings.knowledgeReplaceWithLocal" : "settings.knowledgeImportLocal")}
          </Button>
        </p>
      )}
      {localCleanupPending && (
        <p className="knowledge-line">
          <span className="grow">{translate("settings.knowledgeLocalCleanupPending")}</span>
          <Button disabled={form.busy} onClick={actions.clearLocalCopy}>
            {translate("settings.knowledgeClearLocalCopy")}
          </Button>
        </p>
      )}
    </div>
  );
}

function Token({ state, actions, form }: PartProps) {
  const { field, stored, enabled } = form;
  const replaceRef = useRef<HTMLButtonElement>(null);
  // Once the token is saved, its field goes, and the focus with it: the "replace" button gets it then.
  useLayoutEffect(() => {
    if (field === "stored" && document.activeElement?.contains(replaceRef.current)) replaceRef.current?.focus();
  }, [field]);
  const label = translate("settings.knowledgeToken");
  if (field === "input") {
    return (
      <TextField
        showLabel
        type="password"
        label={label}
        placeholder={translate(
          stored ? "settings.knowledgeReplacementPlaceholder" : "settings.knowledgeTokenPlaceholder",
        )}
        value={state.token}
        maxLength={KNOWLEDGE_TOKEN_MAX_LENGTH}
        spellCheck={false}
        autoComplete="new-password"
        autoFocus={state.editingToken}
        disabled={!enabled.input}
        onChange={(event) => actions.setToken(event.currentTarget.value)}
      />
    );
  }
  return (
    <fieldset>
      <legend className="muted">{label}</legend>
      <div className="knowledge-line knowledge-token">
        {field === "stored" ? (
          <>
            <span aria-hidden="true">••••••••</span>
            <span className="muted grow">{translate("settings.knowledgeTokenSaved")}</span>
            <Button ref={replaceRef} size="s" disabled={!enabled.replace} onClick={actions.editToken}>
              {translate("settings.knowledgeReplace")}
            </Button>
          </>
        ) : (
          <span className="muted">{translate(field.text)}</span>
        )}
      </div>
    </fieldset>
  );
}

function Buttons({ state, actions, form }: PartProps) {
  const { enabled } = form;
  return (
    <div className="knowledge-line">
      {form.needsAuthorization && (
        <Button tone="primary" disabled={!enabled.authorize} onClick={actions.authorize}>
          {translate("settings.knowledgeAuthorize")}
        </Button>
      )}
      {state.operation === "authorize" && (
        <Button disabled={state.authorizationCancelling} onClick={actions.cancelAuthorization}>
          {translate("settings.knowledgeCancel")}
        </Button>
      )}
      <Button disabled={!enabled.test} onClick={actions.test}>
        {translate("settings.knowledgeTest")}
      </Button>
      {form.field === "input" && state.storage === "engine" && (
        <Button type="submit" tone="primary" disabled={!enabled.save}>
          {translate(form.stored ? "settings.knowledgeSaveReplacement" : "settings.knowledgeSave")}
        </Button>
      )}
      {state.editingToken && (
        <Button disabled={form.busy} onClick={actions.cancelTokenEdit}>
          {translate("settings.knowledgeCancel")}
        </Button>
      )}
      <Button tone="danger" disabled={!enabled.remove} onClick={actions.confirmDelete}>
        {translate("settings.knowledgeDelete")}
      </Button>
    </div>
  );
}
