import type { AuthStatusSnapshot } from "@ostrel/protocol/engine";
import type { MessageKey } from "../../i18n/catalogue";
import { type MessageDescriptor, makeMessageDescriptor } from "../../i18n/translate";
import { classifyLoginFailure, isIdentityVerified } from "./loginPolicy";
import type { LoginSnapshot } from "./loginState";

export interface LoginModel {
  readonly busy: boolean;
  readonly verified: boolean;
  readonly status: MessageKey;
  readonly showEmployeeForm: boolean;
  /** The main button: it goes on with a sign-in, asks for the status, or starts anew. */
  readonly action: "recover" | "check" | "start" | "start-browser";
  readonly actionLabel: MessageKey;
  readonly showCancel: boolean;
  readonly pending: { readonly reason: string; readonly text: MessageKey } | undefined;
  readonly error: MessageKey | undefined;
  readonly details: MessageDescriptor | undefined;
}

const BUSY_PHASES: ReadonlySet<string> = new Set(["starting", "waiting", "checking", "confirming"]);

function pendingOf({ phase, pending, employeeFlow }: LoginSnapshot): LoginModel["pending"] {
  if (phase !== "waiting") return undefined;
  if (pending === "models") return { reason: pending, text: "login.pending.models" };
  if (pending === "device_limit") return { reason: pending, text: "login.pending.deviceLimit" };
  return { reason: "authorization", text: employeeFlow ? "login.employee.pending" : "login.waiting" };
}

/** What the sign-in card shows. */
export function loginModelOf(state: LoginSnapshot, auth: AuthStatusSnapshot | null, signingOut = false): LoginModel {
  const { phase, failure } = state;
  const busy = signingOut || BUSY_PHASES.has(phase);
  const kind = classifyLoginFailure(failure?.cause);
  const isOffline = auth?.status === "network_error";
  const hasCheckFailed =
    failure?.stage === "auth" && kind.kind !== "network" && (!auth || (isOffline && failure.cause !== undefined));
  const isUnreachable = !hasCheckFailed && (isOffline || (failure !== undefined && kind.kind === "network"));
  const isUnknown = hasCheckFailed || isUnreachable;
  const verified = isIdentityVerified(state, auth);
  const isEmployeeMode = state.employeeSupported === true && !verified && !isUnknown;

  const statusOf = (): MessageKey => {
    if (verified) return "login.verified";
    if (isUnknown) return "login.statusUnknown";
    return auth ? `login.state.${auth.status}` : "login.enterpriseName";
  };
  const errorOf = (): MessageKey | undefined => {
    if (state.verificationError || (phase !== "failed" && phase !== "recovery" && !isUnreachable)) return undefined;
    if (hasCheckFailed) return "login.statusCheckFailed";
    if (verified) return "login.recovery.providers";
    return isUnreachable ? "login.unreachable" : "login.failed";
  };
  const detailsOf = (): MessageDescriptor => {
    if (hasCheckFailed && kind.kind === "http") {
      return makeMessageDescriptor("login.statusCheckHttp", { status: kind.status });
    }
    if (hasCheckFailed) {
      return makeMessageDescriptor(kind.kind === "response" ? "login.invalidResponse" : "login.statusCheckDetails");
    }
    if (isUnreachable) return makeMessageDescriptor("ws.login.network");
    return makeMessageDescriptor(verified ? "login.recovery.providers" : "ws.login.failed");
  };
  const actionOf = (): LoginModel["action"] => {
    if (verified) return "recover";
    if (isUnknown) return "check";
    return isEmployeeMode ? "start-browser" : "start";
  };
  const labelOf = (): MessageKey => {
    if (isEmployeeMode) return "login.employee.browser";
    if (busy) return "login.waitingShort";
    if (verified) return "login.recover";
    if (isUnknown) return "login.refreshStatus";
    return phase === "failed" ? "login.retry" : "login.start";
  };

  const error = errorOf();
  return {
    busy,
    verified,
    status: statusOf(),
    showEmployeeForm: isEmployeeMode && (!busy || state.employeeFlow),
    action: actionOf(),
    actionLabel: labelOf(),
    showCancel: phase !== "checking" && !hasCheckFailed && (busy || phase === "failed"),
    pending: pendingOf(state),
    error,
    details: error && (failure || isUnreachable) ? detailsOf() : undefined,
  };
}
