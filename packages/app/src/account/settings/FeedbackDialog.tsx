import { useEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { TextArea } from "../../ui/Field";
import { type ElementRef, isComposingKey } from "../../ui/layers";
import { Notice } from "../../ui/Notice";
import "./FeedbackDialog.css";
import {
  type FeedbackErrorKind,
  type FeedbackVersions,
  feedbackErrorKind,
  feedbackTextLimit,
  validateFeedbackText,
} from "./feedback";

export interface FeedbackDialogProps {
  readonly returnFocusRef: ElementRef;
  readonly onClose: () => void;
  readonly onSubmit: (text: string, signal: AbortSignal) => Promise<void>;
  readonly versions?: FeedbackVersions | undefined;
  readonly versionLoading?: boolean;
}

function validText(text: string, limit: number): string | undefined {
  try {
    return validateFeedbackText(text, limit);
  } catch {
    return undefined;
  }
}

/** Sends a report to those who make the application. What was typed survives every failure. */
export function FeedbackDialog(props: FeedbackDialogProps) {
  const { returnFocusRef, onClose, onSubmit, versions, versionLoading = false } = props;
  useLocale();
  const inputRef = useRef<HTMLTextAreaElement>(null);
  const doneRef = useRef<HTMLButtonElement>(null);
  const submission = useRef<AbortController>(undefined);
  const [text, setText] = useState("");
  const [state, setState] = useState<"editing" | "submitting" | "succeeded">("editing");
  const [error, setError] = useState<FeedbackErrorKind>();
  const limit = feedbackTextLimit(versions);
  const valid = validText(text, limit);
  const isSubmitting = state === "submitting";
  const canSubmit = valid !== undefined && !versionLoading && state === "editing";

  useEffect(() => {
    if (state === "succeeded") doneRef.current?.focus();
    if (state === "editing" && error) inputRef.current?.focus();
  }, [state, error]);

  const close = () => {
    submission.current?.abort();
    onClose();
  };
  const submit = async () => {
    if (!canSubmit) return;
    const controller = new AbortController();
    submission.current = controller;
    setState("submitting");
    setError(undefined);
    try {
      await onSubmit(valid, controller.signal);
      if (!controller.signal.aborted) setState("succeeded");
    } catch (failure) {
      if (controller.signal.aborted) return;
      setError(feedbackErrorKind(failure));
      setState("editing");
    }
  };

  if (state === "succeeded") {
    return (
      <Dialog
        title={translate("feedback.successTitle")}
        description={translate("feedback.successBody")}
        closeLabel={translate("feedback.close")}
        data-testid="feedback-dialog"
        width={520}
        returnFocusRef={returnFocusRef}
        onClose={close}
        actions={
          <Button ref={doneRef} tone="primary" onClick={close}>
            {translate("feedback.done")}
          </Button>
        }
      >
        <p role="status">{translate("feedback.successDetail")}</p>
      </Dialog>
    );
  }
  return (
    <Dialog
      title={translate("feedback.title")}
      description={translate("feedback.subtitle")}
      closeLabel={translate("feedback.close")}
      data-testid="feedback-dialog"
      width={520}
      initialFocusRef={inputRef}
      returnFocusRef={returnFocusRef}
      onClose={close}
      actions={
        <>
          <Button onClick={close}>{translate("feedback.cancel")}</Button>
          <Button
            tone="primary"
            data-testid="feedback-submit"
            busy={isSubmitting}
            disabled={!canSubmit && !isSubmitting}
            onClick={() => void submit()}
          >
            {translate(isSubmitting ? "feedback.submitting" : "feedback.submit")}
          </Button>
        </>
      }
    >
      <TextArea
        ref={inputRef}
        showLabel
        label={translate("feedback.contentLabel")}
        placeholder={translate("feedback.placeholder")}
        rows={6}
        maxLength={limit}
        disabled={isSubmitting}
        value={text}
        onChange={(event) => {
          setText(event.currentTarget.value);
          setError(undefined);
        }}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey) || isComposingKey(event.nativeEvent)) return;
          event.preventDefault();
          void submit();
        }}
      />
      <div className="feedback-notes">
        {versions && (
          <p>
            {versionLoading
              ? translate("feedback.versions.loading")
              : translate("feedback.versions", {
                  ostrel: versions.ostrel ?? "unknown",
                  engine: versions.engine ?? "unknown",
                })}
          </p>
        )}
        <p>
          <span className="grow">{translate("feedback.privacy")}</span>
          <output>
            {text.length} / {limit}
          </output>
        </p>
      </div>
      {text.trim().length > limit && <Notice tone="error">{translate("feedback.error.limit", { n: limit })}</Notice>}
      {error && <Notice tone="error">{translate(`feedback.error.${error}`)}</Notice>}
    </Dialog>
  );
}
