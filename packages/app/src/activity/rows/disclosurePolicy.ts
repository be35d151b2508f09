import { type MouseEvent, useContext, useState } from "react";
import type { DisclosurePolicy } from "../model/status";
import { DisclosureBeforeToggleContext } from "./contexts";

export interface DisclosurePolicyProps {
  /** Given together with `onDisclosurePolicyChange`, which has to store the changes. */
  readonly disclosurePolicy?: DisclosurePolicy | undefined;
  readonly onDisclosurePolicyChange?: ((policy: DisclosurePolicy) => void) | undefined;
}

/** The caller's policy where there is one, else the user's choice as long as the row is mounted. */
export function useDisclosurePolicyState({ disclosurePolicy, onDisclosurePolicyChange }: DisclosurePolicyProps) {
  const [own, setOwn] = useState<DisclosurePolicy>(disclosurePolicy ?? "auto");
  if (disclosurePolicy !== undefined && disclosurePolicy !== own) setOwn(disclosurePolicy);
  return {
    policy: disclosurePolicy ?? own,
    choose(policy: DisclosurePolicy) {
      if (disclosurePolicy === undefined) setOwn(policy);
      onDisclosurePolicyChange?.(policy);
    },
  };
}

/** The click that opens or closes a row. */
export function useToggleClick(open: boolean, choose: (policy: DisclosurePolicy) => void) {
  const beforeToggle = useContext(DisclosureBeforeToggleContext);
  return (event: MouseEvent<HTMLElement>) => {
    beforeToggle?.(event.currentTarget);
    choose(open ? "user-closed" : "user-open");
  };
}
