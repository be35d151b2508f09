import type { ModelInfo, ProviderInfo, ProviderInventory } from "@ostrel/protocol/engine";
import { translatePhrase } from "../../i18n/translate";

/** One model that the user can choose. Its texts follow the language of the page. */
export interface ModelOption {
  /** "provider/model" */
  readonly id: string;
  readonly label: string;
  readonly accessibleName: string;
  readonly description: string;
  readonly consumptionTier: string;
}

const UNKNOWN_TIER_TEXT = "消耗：未知";
const CONSUMPTION_TIER_TEXTS: ReadonlyMap<string, string> = new Map([
  ["low", "消耗：低"],
  ["medium", "消耗：中"],
  ["high", "消耗：高"],
  ["very_high", "消耗：极高"],
  ["unknown", UNKNOWN_TIER_TEXT],
]);

export function modelAllowsText(model: ModelInfo | undefined): boolean {
  return Boolean(model) && model?.capabilities?.output?.text !== false;
}

/** The connected providers; those of a company, if there are any, are the only ones to use. */
export function selectableProviders(inventory: ProviderInventory): readonly ProviderInfo[] {
  const connected = inventory.all.filter((provider) => inventory.connected.includes(provider.id));
  const enterprise = connected.filter((provider) => provider.options?.enterprise === true);
  return enterprise.length > 0 ? enterprise : connected;
}

export function listModelOptions(inventory: ProviderInventory | undefined): readonly ModelOption[] {
  if (!inventory) return [];
  const choices = new Map<string, { readonly name: string; readonly tier: string; readonly accessibleName: string }>();
  for (const provider of selectableProviders(inventory)) {
    for (const [key, model] of Object.entries(provider.models)) {
      if (!modelAllowsText(model)) continue;
      const id = `${provider.id}/${model.id || key}`;
      if (choices.has(id)) continue;
      const name = model.name || model.id || key;
      const accessibleName = `${provider.name || provider.id} · ${name}`;
      choices.set(id, { name, tier: model.consumptionTier ?? "unknown", accessibleName });
    }
  }
  const names = [...choices.values()].map((choice) => choice.accessibleName);
  return [...choices].map(([id, { name, tier, accessibleName }]) => ({
    id,
    get label() {
      return `${name} · ${this.description}`;
    },
    get description() {
      return translatePhrase(CONSUMPTION_TIER_TEXTS.get(tier) ?? UNKNOWN_TIER_TEXT);
    },
    accessibleName:
      names.filter((each) => each === accessibleName).length > 1 ? `${accessibleName} (${id})` : accessibleName,
    consumptionTier: tier,
  }));
}
