import type { AuthStatusSnapshot } from "@ostrel/protocol/engine";
import type { MessageKey } from "../../i18n/catalogue";

/** What is shown of an account, from the engine's answer about the sign-in. */

const ACCOUNT_AUTH_STATUSES = ["ready", "missing", "expired", "disabled", "network_error", "superseded"] as const;
export type AccountAuthStatus = (typeof ACCOUNT_AUTH_STATUSES)[number];

type Snapshot = AuthStatusSnapshot | null | undefined;

const MAX_TITLE_CHARS = 22;
/** The account service's word for "not set". */
const NO_DEPARTMENT = "未设置";

const knownStatus = (auth: Snapshot) => ACCOUNT_AUTH_STATUSES.find((status) => status === auth?.status);

export const accountAuthStatus = (auth: Snapshot): AccountAuthStatus => knownStatus(auth) ?? "missing";

export const isSignedIn = (auth: Snapshot): boolean => auth?.status === "ready";

/** There is something on this machine that signing out would clear. */
export function hasAccountCredentials(auth: Snapshot): boolean {
  const status = knownStatus(auth);
  return status !== undefined && status !== "missing";
}

export const authStateKey = (auth: Snapshot): MessageKey => `login.state.${accountAuthStatus(auth)}`;

/** The title of an account that isn't signed in. */
export function accountStatusKey(auth: Snapshot): MessageKey {
  const status = knownStatus(auth);
  if (status === undefined || status === "network_error") return "acct.statusUnknown";
  return status === "missing" ? "acct.signedOut" : authStateKey(auth);
}

const text = (value: unknown): string | undefined => (typeof value === "string" && value.trim()) || undefined;

export function accountDisplayName(auth: Snapshot): string | undefined {
  if (!isSignedIn(auth)) return undefined;
  const { name, email, employeeId, accountId, id } = auth?.user ?? {};
  return [name, email, employeeId, accountId, id].map(text).find(Boolean);
}

export function accountOrgLine(auth: Snapshot): string | undefined {
  if (!isSignedIn(auth)) return undefined;
  const department = text(auth?.user?.department);
  const parts = [department === NO_DEPARTMENT ? undefined : department, text(auth?.user?.employeeId)];
  return parts.filter(Boolean).join(" · ") || undefined;
}

export const accountEmail = (auth: Snapshot): string | undefined =>
  isSignedIn(auth) ? text(auth?.user?.email) : undefined;

export const accountInitial = (name: string): string => ([...name.trim()][0] ?? "").toUpperCase();

/** Keeps the beginning and the end. */
export function middleTruncate(value: string, max = MAX_TITLE_CHARS): string {
  const characters = [...value];
  if (characters.length <= max) return value;
  const tail = Math.floor((max - 1) / 2);
  return `${characters.slice(0, Math.ceil((max - 1) / 2)).join("")}…${characters.slice(-tail).join("")}`;
}
