import type { WorkflowCommand, WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { type RefObject, useId, useRef, useState } from "react";
import { inLanguage, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { Check, Select } from "../../ui/Choice";
import { Dialog } from "../../ui/Dialog";
import { TextArea, TextField } from "../../ui/Field";
import { Tab, TabList } from "../../ui/Tabs";
import {
  buildWorkflowEditCommand,
  canAppendWorkflowRequirements,
  followupDependencyNodes,
  isRevisionStale,
  type LostChoice,
  newPlanEditForm,
  PLAN_EDIT_LIMITS,
  type PlanEditForm,
  replaceableWorkflowNodes,
} from "./planEdit";
import "./runViews.css";

export interface WorkflowEditDialogProps {
  /** As it is now: it may go on while the dialog is open. */
  readonly run: WorkflowRun;
  readonly busy: boolean;
  readonly error?: string | undefined;
  /** What was written before and not carried out. */
  readonly draft?: PlanEditForm | undefined;
  /** Called with each change: when another tab of the panel is opened, the dialog goes without a further call. */
  readonly onWrite: (draft: PlanEditForm) => void;
  readonly onCancel: () => void;
  /** The dialog was closed by Escape or a click beside it, maybe by mistake: the draft is kept. */
  readonly onSlip: () => void;
  readonly onSubmit: (command: WorkflowCommand) => void;
}

/** Gives the steps to come more requirements, or changes the plan. */
export function WorkflowEditDialog(props: WorkflowEditDialogProps) {
  useLocale();
  const { run, busy, error, draft, onWrite, onCancel, onSlip, onSubmit } = props;
  const [written, setForm] = useState(() => newPlanEditForm(run, Date.now(), draft));
  const firstField = useRef<HTMLTextAreaElement>(null);
  const canAppend = canAppendWorkflowRequirements(run);
  const form: PlanEditForm = canAppend ? written : { ...written, mode: "plan" };
  const { mode } = form;
  const change = (fields: Partial<PlanEditForm>) => {
    const isChoice = "remove" in fields || "workspaceRef" in fields || "dependencies" in fields;
    const next = { ...written, ...fields, ...(isChoice && { lost: [] }) };
    setForm(next);
    onWrite(next);
  };
  const command = buildWorkflowEditCommand(run, form);
  const submit = mode === "plan" ? "workflow.applyRevision" : "workflow.appendRequirement";
  const fields = { run, form, change, firstField };
  return (
    <Dialog
      title={translate("workflow.editTitle")}
      description={run.title}
      closeLabel={translate("workflow.editClose")}
      width={520}
      busy={busy}
      onClose={onCancel}
      onSlip={onSlip}
      initialFocusRef={firstField}
      data-testid="workflow-edit-dialog"
      actions={
        <>
          <Button disabled={busy} onClick={onCancel}>
            {translate("workflow.editCancel")}
          </Button>
          <Button
            tone="primary"
            busy={busy}
            disabled={!command && !busy}
            data-testid="workflow-edit-submit"
            onClick={() => command && onSubmit(command)}
          >
            {translate(busy ? "workflow.pendingCommand" : submit)}
          </Button>
        </>
      }
    >
      <TabList
        label={translate("workflow.editTitle")}
        className="workflow-views"
        value={mode}
        onChange={(chosen) => {
          if (busy || (chosen === "requirements" && !canAppend)) return;
          change({ mode: chosen === "requirements" ? "requirements" : "plan" });
          requestAnimationFrame(() => firstField.current?.focus());
        }}
      >
        <Tab
          value="requirements"
          aria-disabled={!canAppend || undefined}
          data-tip={canAppend ? undefined : translate("workflow.requirementUnavailable")}
        >
          {translate("workflow.appendRequirement")}
        </Tab>
        <Tab value="plan">{translate("workflow.revisePlan")}</Tab>
      </TabList>
      <fieldset className="workflow-edit-fields" disabled={busy}>
        {mode === "plan" && <PlanFields {...fields} />}
        {/* One field for both tabs: it keeps the focus when the last open step begins, which closes the first tab. */}
        <TextArea
          ref={mode === "plan" ? undefined : firstField}
          label={translate(mode === "plan" ? "workflow.sharedRequirement" : "workflow.requirementLabel")}
          showLabel
          placeholder={translate(
            mode === "plan" ? "workflow.sharedRequirementPlaceholder" : "workflow.requirementPlaceholder",
          )}
          rows={mode === "plan" ? 2 : 5}
          maxLength={PLAN_EDIT_LIMITS.requirement}
          value={form.requirement}
          onChange={(event) => change({ requirement: event.currentTarget.value })}
        />
      </fieldset>
      {mode === "plan" && isRevisionStale(run, form) && (
        <p className="workflow-dialog-error" role="alert">
          {translate("workflow.revisionStale")}
        </p>
      )}
      {mode === "plan" &&
        form.lost.map((choice) => (
          <p key={choice} className="workflow-dialog-error" role="alert">
            {lostChoiceText(choice)}
          </p>
        ))}
      {error && (
        <p className="workflow-dialog-error" role="alert">
          {error}
        </p>
      )}
    </Dialog>
  );
}

function lostChoiceText(choice: LostChoice): string {
  if (choice === "remove") return translate("workflow.revisionStale");
  return choice === "workspaceRef"
    ? inLanguage(
        "之前选择的工作区已不可用，新步骤将在工作流目录中运行。",
        "The workspace chosen before is no longer available. The new step will run in the workflow directory.",
      )
    : inLanguage(
        "之前选择等待的部分步骤已不可用，请核对后重新选择。",
        "Some of the steps chosen to wait for are no longer available. Check the list and select again.",
      );
}

interface FieldsProps {
  readonly run: WorkflowRun;
  readonly form: PlanEditForm;
  readonly change: (fields: Partial<PlanEditForm>) => void;
  readonly firstField: RefObject<HTMLTextAreaElement | null>;
}

function PlanFields({ run, form, change, firstField }: FieldsProps) {
  const replaceable = replaceableWorkflowNodes(run);
  const workspaces = Object.entries(run.workspaces ?? {});
  return (
    <>
      <TextArea
        ref={firstField}
        label={translate("workflow.revisionReason")}
        showLabel
        placeholder={translate("workflow.revisionReasonPlaceholder")}
        rows={2}
        maxLength={PLAN_EDIT_LIMITS.reason}
        value={form.reason}
        onChange={(event) => change({ reason: event.currentTarget.value })}
      />
      <StepChoice
        title={translate("workflow.replacePending")}
        nodes={replaceable}
        chosen={form.remove}
        onChange={(remove) => change({ remove })}
      />
      <section className="workflow-followup">
        <h3>{translate("workflow.followupStep")}</h3>
        <p className="field-hint">{translate("workflow.followupHint")}</p>
        <TextField
          label={translate("workflow.followupTitle")}
          showLabel
          maxLength={PLAN_EDIT_LIMITS.title}
          value={form.title}
          onChange={(event) => change({ title: event.currentTarget.value })}
        />
        <TextArea
          label={translate("workflow.followupPrompt")}
          showLabel
          rows={3}
          maxLength={PLAN_EDIT_LIMITS.prompt}
          value={form.prompt}
          onChange={(event) => change({ prompt: event.currentTarget.value })}
        />
        <div className="workflow-edit-pair">
          <Choice
            label={translate("workflow.followupProfile")}
            value={form.profile}
            options={[
              { value: "research", label: translate("workflow.profileResearch") },
              { value: "build", label: translate("workflow.profileBuild") },
              { value: "verify", label: translate("workflow.profileVerify") },
            ]}
            onChange={(profile) => change({ profile })}
          />
          <Choice
            label={translate("workflow.followupWorkspace")}
            value={form.workspaceRef}
            options={[
              { value: "", label: translate("workflow.workspaceCurrent") },
              ...workspaces.map(([ref, { directory }]) => ({ value: ref, label: `${ref} · ${directory}` })),
            ]}
            onChange={(workspaceRef) => change({ workspaceRef })}
          />
        </div>
        <StepChoice
          title={translate("workflow.followupDependencies")}
          nodes={followupDependencyNodes(run, form.remove)}
          chosen={form.dependencies}
          onChange={(dependencies) => change({ dependencies })}
        />
      </section>
    </>
  );
}

interface ChoiceProps<T extends string> {
  readonly label: string;
  readonly value: T;
  readonly options: readonly { readonly value: T; readonly label: string }[];
  readonly onChange: (value: T) => void;
}

function Choice<T extends string>({ label, value, options, onChange }: ChoiceProps<T>) {
  const id = useId();
  return (
    <div className="field-group">
      <label htmlFor={id}>{label}</label>
      <Select
        id={id}
        label={label}
        value={value}
        options={options}
        onChange={(chosen) => {
          const option = options.find((each) => each.value === chosen);
          if (option) onChange(option.value);
        }}
      />
    </div>
  );
}

interface StepChoiceProps {
  readonly title: string;
  readonly nodes: readonly WorkflowNode[];
  readonly chosen: readonly string[];
  readonly onChange: (chosen: readonly string[]) => void;
}

function StepChoice({ title, nodes, chosen, onChange }: StepChoiceProps) {
  const fieldID = useId();
  if (nodes.length === 0) return null;
  return (
    <fieldset className="workflow-step-choice">
      <legend>{title}</legend>
      {nodes.map(({ id, spec }) => (
        <label key={id} htmlFor={`${fieldID}-${id}`}>
          <Check
            id={`${fieldID}-${id}`}
            label={spec.title}
            checked={chosen.includes(id)}
            onChange={(checked) => onChange(checked ? [...chosen, id] : chosen.filter((each) => each !== id))}
          />
          {spec.title}
        </label>
      ))}
    </fieldset>
  );
}
