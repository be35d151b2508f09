import { type FormEvent, useEffect, useRef, useState } from "react";
import { translate, translateDynamic } from "../../i18n/translate";
import type { EmployeeFields } from "../../runtime/account/loginClient";
import { Button } from "../../ui/Button";
import { TextField } from "../../ui/Field";
import { keepTypedFields, type TypedFields, typedFields } from "./typedFields";

const EMPLOYEE_ERROR_CODES: ReadonlySet<string> = new Set([
  "ROSTER_MISMATCH",
  "AMBIGUOUS_ORGANIZATION",
  "AMBIGUOUS_USER",
  "ACCOUNT_SUSPENDED",
  "DEVICE_LIMIT_EXCEEDED",
  "DEVICE_REVOKED",
  "DEVICE_PROOF_INVALID",
  "DEVICE_UPGRADE_REQUIRED",
  "MAAS_PROVISIONING",
  "RATE_LIMITED",
  "NETWORK_ERROR",
  "ATTEMPT_EXPIRED",
  "INVALID_ATTEMPT",
  "CONFLICT",
]);

export interface EmployeeLoginFormProps {
  readonly disabled: boolean;
  /** The code with which the engine refused the last try. */
  readonly error: string | undefined;
  readonly submit: (fields: EmployeeFields) => void;
}

/** Signs in by name and employee id. */
export function EmployeeLoginForm({ disabled, error, submit }: EmployeeLoginFormProps) {
  const [fields, setFields] = useState(typedFields);
  const { name = "", employeeId = "", organization } = fields;
  const asksOrganization = error === "AMBIGUOUS_ORGANIZATION" || organization !== undefined;
  const isComplete = Boolean(name.trim() && employeeId.trim());

  const begin = useRef<HTMLInputElement>(null);
  useEffect(() => {
    // Until the next frame the start-up screen may still cover the form. A field that the user has focused by then
    // keeps the focus.
    const frame = requestAnimationFrame(() => {
      const field = begin.current;
      if (!field?.form?.contains(document.activeElement)) field?.focus();
    });
    return () => cancelAnimationFrame(frame);
  }, []);

  const change = (part: TypedFields) => {
    const next = { ...fields, ...part };
    setFields(next);
    keepTypedFields(next);
  };
  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    if (disabled || !isComplete) return;
    const orgSlug = organization?.trim();
    submit({ name: name.trim(), employeeId: employeeId.trim(), ...(orgSlug && { orgSlug }) });
  };

  const common = { showLabel: true, required: true, autoComplete: "off", disabled };
  return (
    <form className="login-form" data-testid="login-employee-form" onSubmit={onSubmit} noValidate>
      <TextField
        {...common}
        ref={employeeId === "" ? begin : undefined}
        label={translate("login.employee.name")}
        maxLength={200}
        value={name}
        onChange={(event) => change({ name: event.currentTarget.value })}
      />
      <TextField
        {...common}
        ref={employeeId === "" ? undefined : begin}
        label={translate("login.employee.id")}
        maxLength={100}
        value={employeeId}
        onChange={(event) => change({ employeeId: event.currentTarget.value })}
      />
      {asksOrganization && (
        <TextField
          {...common}
          label={translate("login.employee.organization")}
          maxLength={100}
          value={organization ?? ""}
          onChange={(event) => change({ organization: event.currentTarget.value })}
        />
      )}
      {error && (
        <p className="login-error" role="alert" data-testid="login-verify-error">
          {translateDynamic(`login.employee.error.${EMPLOYEE_ERROR_CODES.has(error) ? error : "UNKNOWN"}`)}
        </p>
      )}
      <Button
        tone="primary"
        size="l"
        type="submit"
        data-testid="login-employee-submit"
        disabled={disabled || !isComplete}
        busy={disabled}
      >
        {translate(disabled ? "login.employee.working" : "login.start")}
      </Button>
    </form>
  );
}
