import type { MessageInfo, ModelRef, ProviderInventory } from "@ostrel/protocol/engine";
import { useRef, useState } from "react";
import { formatModelRef, parseModelRef, resolveSelectedModel } from "../../composer/rules/models";
import { readComposerPrefs } from "../../composer/rules/preferences";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime, useRuntimeBoot, useRuntimeSelector } from "../../runtime/provider/hooks";
import { useWorkObstacle } from "../../runtime/workspace/workObstacle";
import { capabilityErrorMessage, summarizeSession } from "../../session/actions/capabilityClient";
import { isAtWork } from "../../session/lists/overviewEvents";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { Notice } from "../../ui/Notice";
import "./CompactDialog.css";

/** The chosen model, else the one that the conversation has used last; if it is gone, the one that stands in for it. */
export function resolveSessionModel(
  selected: string | undefined,
  messages: readonly MessageInfo[],
  providers?: ProviderInventory,
): ModelRef | undefined {
  const modelOf = ({ role, model, providerID, modelID }: MessageInfo) => {
    const ids = role === "user" ? model : { providerID, modelID };
    return parseModelRef(`${ids?.providerID ?? ""}/${ids?.modelID ?? ""}`);
  };
  const latest = (role: MessageInfo["role"]) =>
    messages.flatMap((message) => (message.role === role ? (modelOf(message) ?? []) : [])).at(-1);
  const wanted = parseModelRef(selected) ?? latest("user") ?? latest("assistant");
  return wanted && resolveSelectedModel(wanted, providers);
}

export interface CompactDialogProps {
  readonly sessionID: string;
  readonly onClose: () => void;
}

/** Has the engine sum the conversation up, which frees room for what comes. */
export function CompactDialog({ sessionID, onClose }: CompactDialogProps) {
  const { directory } = useRuntimeBoot();
  const runtime = useRuntime();
  useLocale();
  const submitRef = useRef<HTMLButtonElement>(null);
  const [outcome, setOutcome] = useState<"running" | "done" | { readonly error: unknown }>();
  const isReady = useWorkObstacle(runtime, directory) === undefined;
  const isBusy = useRuntimeSelector((state) => isAtWork(state.instances[directory]?.statuses[sessionID]));
  const [model] = useState(() => {
    const { messages, providers } = runtime.store.get().instances[directory] ?? {};
    return resolveSessionModel(readComposerPrefs(sessionID).model, messages?.[sessionID] ?? [], providers);
  });
  const isRunning = outcome === "running";
  const canSubmit = model !== undefined && !isBusy && isReady && !isRunning && outcome !== "done";

  const submit = async () => {
    if (!canSubmit) return;
    setOutcome("running");
    try {
      const isAccepted = await summarizeSession(runtime.transport, directory, sessionID, model);
      if (!isAccepted) throw new Error("The engine declined");
      await runtime.actions.resync(directory);
      setOutcome("done");
    } catch (error) {
      setOutcome({ error });
    }
  };
  const hint = () => {
    if (isRunning) return translate("compact.background");
    if (!isReady) return translate("workspace.taskNotReady");
    if (isBusy) return translate("compact.busy");
    return model ? undefined : translate("compact.noModel");
  };
  const submitText = isRunning ? "compact.submitting" : outcome === "done" ? "compact.done" : "compact.submit";
  const shownHint = hint();
  return (
    <Dialog
      title={translate("compact.title")}
      description={translate("compact.subtitle")}
      closeLabel={translate("compact.close")}
      width={480}
      initialFocusRef={canSubmit ? submitRef : undefined}
      onClose={onClose}
      className="compact-dialog"
      data-testid="compact-dialog"
      actions={
        <>
          <Button onClick={onClose}>{translate(isRunning ? "common.close" : "compact.cancel")}</Button>
          <Button
            ref={submitRef}
            tone="primary"
            busy={isRunning}
            disabled={!canSubmit && !isRunning}
            onClick={() => void submit()}
          >
            {translate(submitText)}
          </Button>
        </>
      }
    >
      <p>
        <span className="muted">{translate("compact.model")}</span>{" "}
        <b>{model ? formatModelRef(model) : translate("compact.modelMissing")}</b>
      </p>
      <p>{translate("compact.confirm")}</p>
      {shownHint && (
        <p role="status" className="muted">
          {shownHint}
        </p>
      )}
      {outcome === "done" && <Notice>{translate("compact.success")}</Notice>}
      {typeof outcome === "object" && (
        <Notice tone="error">{capabilityErrorMessage(outcome.error, translate("compact.error"))}</Notice>
      )}
    </Dialog>
  );
}
