import type { ModelRef } from "@ostrel/protocol/engine";
import { Check, RefreshCw } from "lucide-react";
import { type RefObject, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { Switch } from "../../ui/Choice";
import { SearchField } from "../../ui/Field";
import { Popover } from "../../ui/Popover";
import { displayedEffort, effortOptionsOf, selectedEffortIndex } from "../rules/effort";
import { formatModelRef, isTopEffortSelected, validVariantOf } from "../rules/models";
import type { ComposerBinding } from "../useComposer";
import { ContextPressureIndicator } from "./ContextUsage";
import { EffortSlider } from "./EffortSlider";
import "./ModelControls.css";
import type { ModelInventory } from "./useModelInventory";

const MAX_ROWS = 60;

interface MenuPartProps {
  readonly binding: ComposerBinding;
  readonly inventory: ModelInventory;
  /** What answers now, with its effort. */
  readonly selected: ModelRef | undefined;
  readonly variant: string | undefined;
}

function InventoryState({ inventory }: { inventory: ModelInventory }) {
  const { isReady, providers, refreshState, options, refresh } = inventory;
  if (isReady && refreshState !== "error") return null;
  const isLoading = refreshState === "loading" || (!providers && refreshState !== "error");
  const key = isLoading
    ? "composer.modelsLoading"
    : options.length > 0
      ? "composer.modelsCached"
      : "composer.modelsUnavailable";
  return (
    <p
      className="model-state"
      role="status"
      data-testid="composer-model-inventory-state"
      data-state={isLoading ? "loading" : "error"}
    >
      <span className="grow">{translate(key)}</span>
      {!isLoading && (
        <Button size="s" data-testid="composer-model-retry" onClick={refresh}>
          {translate("composer.modelsRetry")}
        </Button>
      )}
    </p>
  );
}

function ModelList(props: MenuPartProps & { filter: string; onChosen: () => void }) {
  const { binding, inventory, selected, variant, filter, onChosen } = props;
  const { core } = binding;
  const current = selected && formatModelRef(selected);
  const { options, isReady } = inventory;
  const wanted = filter.trim().toLowerCase();
  const rows = options.filter(({ label }) => label.toLowerCase().includes(wanted)).slice(0, MAX_ROWS);
  return (
    <div className="model-list">
      <InventoryState inventory={inventory} />
      {rows.map(({ id, label, accessibleName, description }) => (
        <button
          key={id}
          type="button"
          className="item"
          aria-label={`${accessibleName} ${description}`}
          aria-pressed={id === current}
          disabled={!isReady}
          onClick={() => {
            const effort = validVariantOf(id, variant, inventory.providers);
            core.setPrefs({ ...core.getSnapshot().prefs, model: id, variant: effort });
            onChosen();
          }}
        >
          <span className="grow cut">{label}</span>
          {id === current && <Check className="i i-s" />}
        </button>
      ))}
      {isReady && rows.length === 0 && (
        <p className="model-state" data-testid="composer-model-empty">
          {translate(options.length === 0 ? "composer.modelsEmpty" : "composer.noMatchingModels")}
        </p>
      )}
    </div>
  );
}

function Effort(props: MenuPartProps & { onDone: () => void }) {
  const { binding, inventory, selected, variant, onDone } = props;
  const { core } = binding;
  const { providers, isReady, refreshState } = inventory;
  const { canonical, custom } = effortOptionsOf(providers, selected);
  const selectedIndex = selectedEffortIndex(canonical, variant);
  const effort = displayedEffort(variant);
  const isTop = isTopEffortSelected({ modelInventoryReady: isReady, optionCount: canonical.length, selectedIndex });
  // The effort belongs to the model on show, which is chosen with it.
  const setVariant = (next: string | undefined) =>
    core.setPrefs({ ...core.getSnapshot().prefs, model: selected && formatModelRef(selected), variant: next });
  const emptyKey = isReady
    ? "composer.noEffortOptions"
    : refreshState === "loading"
      ? "composer.modelsLoading"
      : "composer.modelsUnavailable";
  return (
    <section className="model-effort" data-testid="composer-model-variant-options" data-highest-selected={isTop}>
      <p className="model-head">
        {translate("composer.effort")}
        <span data-testid="composer-variant-current">{effort}</span>
      </p>
      {canonical.length > 0 && (
        <EffortSlider options={canonical} selectedIndex={selectedIndex} value={effort} onSelect={setVariant} />
      )}
      {custom.length > 0 && (
        <p className="model-custom">
          {custom.map(({ label, value }) => (
            <Button
              key={value}
              size="s"
              pressed={value === variant}
              onClick={() => {
                setVariant(value === variant ? undefined : value);
                onDone();
              }}
            >
              {label}
            </Button>
          ))}
        </p>
      )}
      {canonical.length + custom.length === 0 && <p className="muted">{translate(emptyKey)}</p>}
    </section>
  );
}

function UltraSwitch({ binding }: { binding: ComposerBinding }) {
  const { ultra, facts } = binding;
  if (!ultra.supported) return null;
  const tip = ultra.pending
    ? "workflow.ultraPending"
    : ultra.enabled
      ? "workflow.ultraDisable"
      : "workflow.ultraEnable";
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the switch in it is the control
    <label className="model-ultra" data-tip={translate(tip)}>
      <span className="grow">Ultra</span>
      <Switch
        label={translate("workflow.ultra")}
        data-testid="composer-ultra"
        checked={ultra.enabled}
        disabled={ultra.loading || ultra.pending || facts.isSubmitting}
        onChange={ultra.set}
      />
    </label>
  );
}

export interface ModelMenuProps extends MenuPartProps {
  readonly triggerRef: RefObject<HTMLButtonElement | null>;
}

/** Model, effort and Ultra mode of the next prompts, and how full the context is. */
export function ModelMenu(props: ModelMenuProps) {
  const { binding, inventory, selected, variant, triggerRef } = props;
  const { core, facts } = binding;
  const [filter, setFilter] = useState("");
  const filterRef = useRef<HTMLInputElement>(null);
  const close = () => core.update({ menu: undefined });
  const isLoading = inventory.refreshState === "loading";
  return (
    <Popover
      label={translate("composer.modelAndEffort")}
      data-testid="composer-model-menu"
      className="model-menu"
      triggerRef={triggerRef}
      initialFocusRef={filterRef}
      side="above"
      align="end"
      onClose={close}
    >
      {facts.hasSession && (
        <p className="model-head">
          {translate("conversation.contextUsage")}
          <ContextPressureIndicator sessionID={core.sessionID} selectedModel={selected} />
        </p>
      )}
      <div className="model-filter">
        <SearchField
          ref={filterRef}
          label={translate("composer.filterModel")}
          placeholder={translate("composer.filterModel")}
          value={filter}
          onChange={(event) => setFilter(event.currentTarget.value)}
        />
        <Button
          tone="quiet"
          icon
          busy={isLoading}
          data-testid="composer-model-refresh"
          aria-label={translate("conversation.refreshModels")}
          tip={translate("conversation.refreshModels")}
          onClick={inventory.refresh}
        >
          <RefreshCw className="i" />
        </Button>
      </div>
      <ModelList
        binding={binding}
        inventory={inventory}
        selected={selected}
        variant={variant}
        filter={filter}
        onChosen={() => setFilter("")}
      />
      <Effort binding={binding} inventory={inventory} selected={selected} variant={variant} onDone={close} />
      <UltraSwitch binding={binding} />
    </Popover>
  );
}
