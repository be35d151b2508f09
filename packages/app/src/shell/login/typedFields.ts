import { filledTexts } from "@ostrel/protocol/records";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";

/** What has been typed at the sign-in, until somebody is signed in. */
export interface TypedFields {
  readonly name?: string;
  readonly employeeId?: string;
  /** Nothing until something was typed there. */
  readonly organization?: string;
}

const CARRIED_KEY = "ostrel.login.typed.v1";

// The page remembers it. It is written down for one moment only: while the page loads again for another engine.
let typed: TypedFields = filledTexts(
  readStoredJson(CARRIED_KEY, globalThis.sessionStorage),
  "name",
  "employeeId",
  "organization",
);
globalThis.sessionStorage?.removeItem(CARRIED_KEY);

export const typedFields = (): TypedFields => typed;
export const hasTypedFields = (): boolean => Object.values(typed).some(Boolean);

export function keepTypedFields(fields: TypedFields): void {
  typed = fields;
}

export function carryTypedFields(): void {
  if (hasTypedFields()) writeStoredJson(CARRIED_KEY, typed, globalThis.sessionStorage);
}
