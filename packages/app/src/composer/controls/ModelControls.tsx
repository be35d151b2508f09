import { ChevronDown } from "lucide-react";
import { useRef } from "react";
import { translate } from "../../i18n/translate";
import { displayedEffort } from "../rules/effort";
import { formatModelRef, modelInUse, resolveSelectedModel } from "../rules/models";
import type { ComposerBinding } from "../useComposer";
import { ModelCapacityPerimeter } from "./CapacityPerimeter";
import { contextPercentText, useContextPressure } from "./ContextUsage";
import { ModelMenu } from "./ModelMenu";
import { useModelInventory } from "./useModelInventory";

/** The model pill: what answers, with how much effort, and how full its context is. */
export function ModelControls({ binding }: { binding: ComposerBinding }) {
  const { core, state } = binding;
  const triggerRef = useRef<HTMLButtonElement>(null);
  const isOpen = state.menu === "model";
  const inventory = useModelInventory(core, isOpen);
  const { providers } = inventory;
  const { model: selected, variant } = modelInUse(state.prefs, providers);
  const model = selected && formatModelRef(selected);
  const pressure = useContextPressure(core.directory, core.sessionID, resolveSelectedModel(selected, providers));
  const effort = displayedEffort(variant);
  const name = model ?? translate("composer.model");
  const context = pressure
    ? [contextPercentText(pressure), pressure.estimated ? translate("conversation.contextEstimated") : ""]
    : [translate("conversation.contextUnavailable")];
  return (
    <>
      <button
        ref={triggerRef}
        type="button"
        className="tool pill-model"
        data-testid="pill-model"
        data-selected-reasoning-effort={variant ?? "default"}
        data-tip={[`${name} / ${effort}`, ...context.filter(Boolean)].join(" · ")}
        aria-label={`${translate("composer.modelAndEffort")}：${name}，${effort}`}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => core.update({ completion: undefined, menu: isOpen ? undefined : "model" })}
      >
        <ModelCapacityPerimeter used={pressure && pressure.context.ratio * 100} />
        <span className="pill-model-name cut">{selected?.modelID ?? name}</span>
        <span className="pill-effort muted" data-testid="pill-effort">
          <span aria-hidden="true">· </span>
          {effort}
        </span>
        <ChevronDown className="i i-s" />
      </button>
      {isOpen && (
        <ModelMenu
          binding={binding}
          inventory={inventory}
          selected={selected}
          variant={variant}
          triggerRef={triggerRef}
        />
      )}
    </>
  );
}
