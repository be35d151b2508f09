import {
  type DelegationMetadata,
  type DelegationTarget,
  hasDelegationOverrides,
  isValidDelegationPreferences,
  resolveDelegationSelection,
} from "@ostrel/protocol/delegation";
import type { MessageInfo } from "@ostrel/protocol/engine";
import { DEFAULT_MODEL } from "./turns";

/** Records which model and effort the user's preferences ask for; nothing when they ask for nothing. */
export function describeDelegation(user: MessageInfo, target: DelegationTarget): { delegation?: DelegationMetadata } {
  const preferences = user.delegationPreferences;
  if (!isValidDelegationPreferences(preferences) || !hasDelegationOverrides(preferences, target)) return {};
  const selection = resolveDelegationSelection(preferences, target);
  const parent = {
    model: user.model ?? DEFAULT_MODEL,
    ...(user.variant === undefined ? {} : { variant: user.variant }),
  };
  const model = selection.model.mode === "fixed" ? selection.model.model : parent.model;
  const { reasoning } = selection;
  const variant = reasoning.mode === "fixed" ? reasoning.variant : parent.variant;
  const effort = variant === undefined ? {} : { variant };
  const reasoningSource = reasoning.mode === "parent" && variant === undefined ? "parent-unspecified" : reasoning.mode;
  return {
    delegation: {
      version: 1,
      requested: { target, selection, parent, model, ...effort, reasoningSource },
      effective: { model, ...effort, status: "resolved" },
    },
  };
}
