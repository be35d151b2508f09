import type { ReactNode } from "react";
import { translate } from "../i18n/translate";
import type { CardKey } from "./cardKeys";

const SIGNS: Readonly<Record<CardKey, string>> = { enter: "⏎", "shift+enter": "⇧⏎", escape: "esc", digit: "" };

export interface KeySignProps {
  readonly of: CardKey;
  readonly digit?: number | undefined;
  /** What the key does. */
  readonly children?: ReactNode;
}

/** A key of a card. It shows only while the card takes it, and keeps its room. */
export function KeySign({ of, digit, children }: KeySignProps) {
  return (
    <span className="key-sign" data-key={of}>
      {children && <span>{children}</span>} <kbd>{digit ?? SIGNS[of]}</kbd>
    </span>
  );
}

/** The number that chooses an answer. Once it is chosen, Enter sends it. */
export function ChoiceSign({ isChosen, ...props }: Omit<KeySignProps, "of"> & { readonly isChosen: boolean }) {
  return isChosen ? <KeySign of="enter">{props.children}</KeySign> : <KeySign of="digit" {...props} />;
}

/** On a card that has no button to reject with: Escape does it. */
export function RejectSign() {
  return (
    <span className="key-sign" data-key="escape">
      <kbd>esc {translate("approval.reject")}</kbd>
    </span>
  );
}
