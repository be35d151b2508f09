import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { DEFAULT_SESSION_FILTER, type SessionFilter } from "../../session/lists/catalogue";
import { Button } from "../../ui/Button";
import { Select } from "../../ui/Choice";
import { Dialog } from "../../ui/Dialog";
import "../../ui/Field.css";
import "./find.css";

type Choices<T extends string> = readonly (readonly [value: T, label: MessageKey])[];

const DATES: Choices<SessionFilter["date"]> = [
  ["all", "session.filterAll"],
  ["today", "session.filterToday"],
  ["7", "session.filter7"],
  ["30", "session.filter30"],
];
const SORTS: Choices<SessionFilter["sort"]> = [
  ["activity", "session.filterActivity"],
  ["created", "session.filterCreated"],
];
const DIRECTIONS: Choices<SessionFilter["direction"]> = [
  ["desc", "session.filterDesc"],
  ["asc", "session.filterAsc"],
];

interface FilterFieldProps<T extends string> {
  readonly label: MessageKey;
  readonly choices: Choices<T>;
  readonly value: T;
  readonly onChange: (value: T) => void;
}

function FilterField<T extends string>({ label, choices, value, onChange }: FilterFieldProps<T>) {
  return (
    <div className="field-group">
      <span aria-hidden="true">{translate(label)}</span>
      <Select
        label={translate(label)}
        value={value}
        options={choices.map(([choice, text]) => ({ value: choice, label: translate(text) }))}
        onChange={(wanted) => {
          const chosen = choices.find(([choice]) => choice === wanted);
          if (chosen) onChange(chosen[0]);
        }}
      />
    </div>
  );
}

export interface SessionFilterFieldsProps {
  readonly filters: SessionFilter;
  readonly onChange: (filters: SessionFilter) => void;
}

export function SessionFilterFields({ filters, onChange }: SessionFilterFieldsProps) {
  return (
    <div className="filter-fields">
      <FilterField
        label="session.filterDate"
        choices={DATES}
        value={filters.date}
        onChange={(date) => onChange({ ...filters, date })}
      />
      <FilterField
        label="session.filterSort"
        choices={SORTS}
        value={filters.sort}
        onChange={(sort) => onChange({ ...filters, sort })}
      />
      <FilterField
        label="session.filterDirection"
        choices={DIRECTIONS}
        value={filters.direction}
        onChange={(direction) => onChange({ ...filters, direction })}
      />
    </div>
  );
}

export interface SessionFilterDialogProps extends SessionFilterFieldsProps {
  readonly onClose: () => void;
}

/** Which conversations the lists show, and in which order. */
export function SessionFilterDialog({ filters, onChange, onClose }: SessionFilterDialogProps) {
  useLocale();
  return (
    <Dialog
      title={translate("session.filter")}
      description={translate("session.filterHint")}
      closeLabel={translate("session.filterClose")}
      className="session-filter"
      data-testid="session-filter"
      actions={
        <Button data-testid="session-filter-reset" onClick={() => onChange({ ...DEFAULT_SESSION_FILTER })}>
          {translate("session.filterReset")}
        </Button>
      }
      onClose={onClose}
    >
      <SessionFilterFields filters={filters} onChange={onChange} />
    </Dialog>
  );
}
