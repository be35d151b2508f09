import type { DelegationModel, DelegationPreference, DelegationPreferences } from "@ostrel/protocol/delegation";
import { isValidDelegationPreferences } from "@ostrel/protocol/delegation";
import type { Agent, ProviderInventory } from "@ostrel/protocol/engine";
import { useCallback, useEffect, useMemo, useState } from "react";
import { modelCapabilityStatus, parseModelRef } from "../../composer/rules/models";
import type { MessageKey } from "../../i18n/catalogue";
import { joinLabel } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { listModelOptions } from "../../runtime/account/modelOptions";
import { EMPTY_LIST, useOptionalRuntime, useOptionalRuntimeStore, useRuntimeBoot } from "../../runtime/provider/hooks";
import { loadSettings, saveDelegationPreferences } from "../../state/settings";
import { Button } from "../../ui/Button";
import { Select } from "../../ui/Choice";
import { Disclosure } from "../../ui/Disclosure";
import "./DelegationEditor.css";
import {
  catalogueNotice,
  type DelegationRowTarget,
  delegationRows,
  modelText,
  readRow,
  reasoningHint,
  rowName,
  selectionOf,
  targetModelOf,
  writeRow,
} from "./delegationModel";

const NOTHING_CHOSEN: DelegationModel = { providerID: "", modelID: "" };

type Capability = "checking" | "supported" | "oldEngine" | "connectionError" | "offline";

/** Whether the engine knows these preferences. They can be saved all the same. */
function useCapability() {
  const runtime = useOptionalRuntime();
  const [checks, setChecks] = useState(0);
  const [state, setState] = useState<Capability>("checking");
  // `checks` rises when the user has it checked again.
  useEffect(() => {
    if (!runtime) return setState("offline");
    let isWanted = true;
    const settle = (next: Capability) => {
      if (isWanted) setState(next);
    };
    setState("checking");
    runtime.api.delegationPreferencesSupported().then(
      (isSupported) => settle(isSupported ? "supported" : "oldEngine"),
      () => settle("connectionError"),
    );
    return () => {
      isWanted = false;
    };
  }, [runtime, checks]);
  const recheck = useCallback(() => {
    runtime?.api.invalidateCapabilities();
    setChecks((count) => count + 1);
  }, [runtime]);
  return { state, recheck };
}

/** Models and efforts for delegated work. It is a draft until it is saved. */
export function DelegationSettings() {
  const { directory } = useRuntimeBoot();
  const providers = useOptionalRuntimeStore(({ instances }) => instances[directory]?.providers, undefined);
  const agents = useOptionalRuntimeStore<readonly Agent[]>(
    ({ instances }) => instances[directory]?.agents ?? EMPTY_LIST,
    EMPTY_LIST,
  );
  const { state, recheck } = useCapability();
  const [draft, setDraft] = useState(
    (): DelegationPreferences => loadSettings().delegationPreferences ?? { version: 1 },
  );
  const [parent] = useState(() => parseModelRef(loadSettings().composerModel));
  const [status, setStatus] = useState<MessageKey>();
  const notice = catalogueNotice(providers);

  const save = () => {
    if (!isValidDelegationPreferences(draft)) return setStatus("delegation.invalid");
    if (!saveDelegationPreferences(draft)) return setStatus("delegation.saveFailed");
    setStatus("delegation.saved");
  };
  const renderRow = (target: DelegationRowTarget) => (
    <DelegationRow
      key={`${target.kind}:${rowName(target)}`}
      target={target}
      draft={draft}
      parent={parent}
      agents={agents}
      providers={providers}
      onChange={(row) => {
        setDraft(writeRow(draft, target, row));
        setStatus(undefined);
      }}
    />
  );
  const rows = delegationRows(agents);
  return (
    <section className="delegation" data-testid="delegation-settings">
      <h4>{translate("delegation.title")}</h4>
      <p className="muted">{translate("delegation.hint")}</p>
      <p className="muted">{translate("delegation.previewHint")}</p>
      <p className="delegation-state">
        <span role="status" className="grow">
          {translate(`delegation.${state}`)}
        </span>
        <Button size="s" onClick={recheck}>
          {translate("delegation.recheck")}
        </Button>
      </p>
      {notice && <p role="status">{translate(notice)}</p>}
      <h5>{translate("delegation.task")}</h5>
      <p className="muted">{translate("delegation.taskLegacy")}</p>
      {rows.filter(({ kind }) => kind === "task").map(renderRow)}
      <h5>{translate("delegation.workflow")}</h5>
      {rows.filter(({ kind }) => kind === "workflow").map(renderRow)}
      <footer>
        <span role="status" aria-live="polite" className="grow muted">
          {status && translate(status)}
        </span>
        <Button
          onClick={() => {
            setDraft({ version: 1 });
            setStatus("delegation.resetPending");
          }}
        >
          {translate("delegation.resetAll")}
        </Button>
        <Button tone="primary" data-testid="delegation-save" onClick={save}>
          {translate("delegation.save")}
        </Button>
      </footer>
    </section>
  );
}

interface DelegationRowProps {
  readonly target: DelegationRowTarget;
  readonly draft: DelegationPreferences;
  readonly parent: DelegationModel | undefined;
  readonly agents: readonly Agent[];
  readonly providers: ProviderInventory | undefined;
  readonly onChange: (row: DelegationPreference) => void;
}

function DelegationRow({ target, draft, parent, agents, providers, onChange }: DelegationRowProps) {
  const row = readRow(draft, target);
  const selection = selectionOf(draft, target);
  const model = targetModelOf(target, selection, parent, agents);
  const catalogue = modelCapabilityStatus(providers, modelText(model) ? model : undefined);
  const title = rowName(target) ?? translate("delegation.defaults");
  const { source, reasoning } = selection;
  const isChanged = row.model !== undefined || row.reasoning !== undefined;
  const summary = (
    <span className="delegation-summary">
      <span className="grow">{title}</span>
      <span className="muted">
        {modelText(model) ?? translate(`delegation.source.${source.model}`)}
        {reasoning.mode === "fixed" && reasoning.variant && ` · ${reasoning.variant}`}
      </span>
    </span>
  );
  return (
    <Disclosure className="delegation-row" summary={summary} defaultOpen={isChanged}>
      <fieldset aria-label={title}>
        <ModelChoice row={row} model={model} providers={providers} onChange={onChange} />
        <ReasoningChoice row={row} variants={catalogue.variants} onChange={onChange} />
        <p className="muted">{translate("delegation.groupHint")}</p>
        <ul className="muted">
          <li>
            {joinLabel(
              translate("delegation.source"),
              `${translate(`delegation.source.${source.model}`)} / ${translate(`delegation.source.${source.reasoning}`)}`,
            )}
          </li>
          <li>
            {modelText(model) ?? translate("delegation.pending")} · {translate(`delegation.${catalogue.status}`)}
          </li>
          <li>
            {reasoning.mode === "fixed" && `${reasoning.variant} · `}
            {translate(reasoningHint(selection, catalogue))}
          </li>
          {model && ["available", "incapable"].includes(catalogue.status) && catalogue.variants.length === 0 && (
            <li>{translate("delegation.noVariants")}</li>
          )}
        </ul>
        <Button size="s" disabled={!isChanged} onClick={() => onChange({})}>
          {translate("delegation.resetRow")}
        </Button>
      </fieldset>
    </Disclosure>
  );
}

interface ChoiceProps {
  readonly row: DelegationPreference;
  readonly onChange: (row: DelegationPreference) => void;
}

type Mode = "group" | "legacy" | "parent" | "fixed";
const MODES: readonly Mode[] = ["group", "legacy", "parent", "fixed"];

const modeOptions = (labels: Readonly<Record<Mode, MessageKey>>) =>
  MODES.map((value) => ({ value, label: translate(labels[value]) }));

function ModelChoice(
  props: ChoiceProps & Pick<DelegationRowProps, "providers"> & { model: DelegationModel | undefined },
) {
  const { row, model, providers, onChange } = props;
  const offered = useMemo(() => listModelOptions(providers), [providers]);
  const { model: own, ...rest } = row;
  const fixed = own?.mode === "fixed" ? modelText(own.model) : undefined;
  const isOffered = offered.some(({ id }) => id === fixed);
  const choose = (mode: string) => {
    if (mode === "fixed") onChange({ ...row, model: { mode, model: model ?? NOTHING_CHOSEN } });
    else if (mode === "legacy" || mode === "parent") onChange({ ...row, model: { mode } });
    else onChange(rest);
  };
  return (
    <div className="delegation-choice">
      <span>{translate("delegation.model")}</span>
      <Select
        label={translate("delegation.model")}
        value={own?.mode ?? "group"}
        options={modeOptions({
          group: "delegation.group",
          legacy: "delegation.legacyModel",
          parent: "delegation.parentModel",
          fixed: "delegation.fixedModel",
        })}
        onChange={choose}
      />
      {own?.mode === "fixed" && (
        <Select
          label={translate("delegation.chooseModel")}
          value={fixed ?? "/"}
          options={[
            { value: "/", label: translate("delegation.chooseModel") },
            ...(fixed && !isOffered
              ? [{ value: fixed, label: `${fixed} · ${translate("delegation.unavailable")}` }]
              : []),
            ...offered.map(({ id, accessibleName }) => ({ value: id, label: accessibleName })),
          ]}
          onChange={(value) => {
            const chosen = parseModelRef(value);
            if (chosen) onChange({ ...row, model: { mode: "fixed", model: chosen } });
          }}
        />
      )}
    </div>
  );
}

function ReasoningChoice({ row, variants, onChange }: ChoiceProps & { readonly variants: readonly string[] }) {
  const { reasoning: own, ...rest } = row;
  const variant = own?.mode === "fixed" ? own.variant : "";
  const choose = (mode: string) => {
    if (mode === "fixed") onChange({ ...row, reasoning: { mode, variant: "" } });
    else if (mode === "legacy" || mode === "parent") onChange({ ...row, reasoning: { mode } });
    else onChange(rest);
  };
  return (
    <div className="delegation-choice">
      <span>{translate("delegation.reasoning")}</span>
      <Select
        label={translate("delegation.reasoning")}
        value={own?.mode ?? "group"}
        options={modeOptions({
          group: "delegation.group",
          legacy: "delegation.legacyReasoning",
          parent: "delegation.parentReasoning",
          fixed: "delegation.fixedReasoning",
        })}
        onChange={choose}
      />
      {own?.mode === "fixed" && (
        <Select
          label={translate("delegation.chooseVariant")}
          value={variant}
          options={[
            { value: "", label: translate("delegation.chooseVariant") },
            ...(variant && !variants.includes(variant)
              ? [{ value: variant, label: `${variant} · ${translate("delegation.pending")}` }]
              : []),
            ...variants.map((each) => ({ value: each, label: each })),
          ]}
          onChange={(next) => onChange({ ...row, reasoning: { mode: "fixed", variant: next } })}
        />
      )}
    </div>
  );
}
