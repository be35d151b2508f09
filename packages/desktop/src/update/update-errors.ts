const MESSAGES = {
  UPDATER_UNSUPPORTED: "Automatic updates are unsupported",
  UPDATER_DISPOSED: "Updater controller is disposed",
  UPDATER_CONFLICT: "Updater operation conflicts with current lifecycle",
  UPDATER_CHECK_TIMEOUT: "Update check timed out",
  UPDATER_CHECK_FAILED: "Update check failed",
  UPDATER_DOWNLOAD_TIMEOUT: "Update download timed out",
  UPDATER_DOWNLOAD_FAILED: "Update download failed",
  UPDATER_CANCEL_UNAVAILABLE: "Download cancellation is unavailable",
  UPDATER_CANCEL_FAILED: "Download cancellation could not be confirmed",
  UPDATER_CANCEL_TIMEOUT: "Download cancellation timed out",
  UPDATER_NOT_DOWNLOADED: "Install requires a downloaded update",
  UPDATER_INSTALL_FAILED: "Update install failed",
} as const;

/** The updater's own errors may hold feed addresses and tokens: outside, only these are seen. */
export function updaterError(code: keyof typeof MESSAGES): Error & { readonly code: string } {
  return Object.assign(new Error(MESSAGES[code]), { code });
}

type AuthorizationCode =
  | "UPDATER_BETA_UNAVAILABLE"
  | "UPDATER_CONTEXT_CHANGED"
  | "UPDATER_QUERY_SUPERSEDED"
  | "UPDATER_DISPOSED"
  | "UPDATER_CONFLICT";

/** One text for all of them: pages aren't told what went wrong between host, engine and feed. */
export function authorizationError(code: AuthorizationCode = "UPDATER_BETA_UNAVAILABLE") {
  return withCode(code);
}

/** The same text, with the code of the failure that has caused it. */
export function withCode(code: string): Error & { readonly code: string } {
  return Object.assign(new Error("Update authorization is unavailable; check for updates again"), { code });
}
