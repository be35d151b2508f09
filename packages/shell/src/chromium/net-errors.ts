/** Chromium's numbers for the failures that a page's navigation meets; any other one counts as FAILED. */
const CODES: Readonly<Record<string, number>> = {
  FAILED: -2,
  ABORTED: -3,
  FILE_NOT_FOUND: -6,
  TIMED_OUT: -7,
  ACCESS_DENIED: -10,
  BLOCKED_BY_CLIENT: -20,
  BLOCKED_BY_RESPONSE: -27,
  CONNECTION_CLOSED: -100,
  CONNECTION_RESET: -101,
  CONNECTION_REFUSED: -102,
  CONNECTION_ABORTED: -103,
  CONNECTION_FAILED: -104,
  NAME_NOT_RESOLVED: -105,
  INTERNET_DISCONNECTED: -106,
  SSL_PROTOCOL_ERROR: -107,
  ADDRESS_INVALID: -108,
  ADDRESS_UNREACHABLE: -109,
  CONNECTION_TIMED_OUT: -118,
  CERT_COMMON_NAME_INVALID: -200,
  CERT_DATE_INVALID: -201,
  CERT_AUTHORITY_INVALID: -202,
  INVALID_URL: -300,
  DISALLOWED_URL_SCHEME: -301,
  UNKNOWN_URL_SCHEME: -302,
  TOO_MANY_REDIRECTS: -310,
  UNSAFE_PORT: -312,
  INVALID_RESPONSE: -320,
  EMPTY_RESPONSE: -324,
};

export interface NetError {
  code: number;
  /** As in "ERR_CONNECTION_REFUSED" */
  text: string;
}

/** From "net::ERR_CONNECTION_REFUSED", or from the protocol's short form "ConnectionRefused". */
export function netError(reason: string): NetError {
  const name = reason.startsWith("net::ERR_")
    ? reason.slice("net::ERR_".length)
    : reason.replace(/(?<=[a-z])(?=[A-Z])/g, "_").toUpperCase();
  return { code: CODES[name] ?? -2, text: `ERR_${name}` };
}
