import { type ReactNode, useId } from "react";
import { Select, type SelectProps, Switch } from "../../ui/Choice";

interface RowText {
  readonly label: string;
  readonly hint?: ReactNode;
}

export interface SettingRowProps extends RowText {
  /** The control; it gets the id of the hint. */
  readonly children: (hintID: string) => ReactNode;
}

/** One setting: what it is, what it does, and its control at the right edge. */
export function SettingRow({ label, hint, children }: SettingRowProps) {
  const id = useId();
  return (
    <div className="setting">
      <div className="grow">
        {label}
        {hint && <small id={id}>{hint}</small>}
      </div>
      {children(id)}
    </div>
  );
}

export interface SwitchRowProps extends RowText {
  readonly checked: boolean;
  readonly disabled?: boolean;
  readonly onChange: (checked: boolean) => void;
  readonly "data-testid"?: string;
}

export function SwitchRow({ label, hint, ...rest }: SwitchRowProps) {
  return (
    <SettingRow label={label} hint={hint}>
      {(hintID) => <Switch {...rest} label={label} aria-describedby={hintID} />}
    </SettingRow>
  );
}

export interface SelectRowProps extends RowText, Pick<SelectProps, "value" | "options" | "onChange" | "id"> {
  readonly "data-testid"?: string;
}

export function SelectRow({ label, hint, ...rest }: SelectRowProps) {
  return (
    <SettingRow label={label} hint={hint}>
      {(hintID) => <Select {...rest} label={label} aria-describedby={hintID} />}
    </SettingRow>
  );
}
