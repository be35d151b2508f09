import { abortableWait, systemTimers, type Timers } from "@ostrel/protocol/async";
import type { AuthStatusSnapshot, ProviderInventory } from "@ostrel/protocol/engine";
import { type EmployeeFields, type LoginClient, LoginResponseError } from "../../runtime/account/loginClient";
import { listModelOptions } from "../../runtime/account/modelOptions";
import { createStore, type Store } from "../../util/store";
import { isRetryableExchangeError, loginPollDelay } from "./loginPolicy";
import type { LoginFailure, LoginSnapshot, LoginStage } from "./loginState";

export const LOGIN_DEADLINE_MS = 300_000;
/** A status that was read less than this ago isn't read again. */
const CHECK_LASTS_MS = 1_000;

export interface LoginBinding {
  readonly api: LoginClient;
  /** Throws when the account was changed elsewhere. */
  publishAuth(status: AuthStatusSnapshot, signal: AbortSignal): void;
  beginProviders(): number;
  commitProviders(generation: number): boolean;
}

export interface LoginParts extends LoginBinding {
  readonly initialAuth: AuthStatusSnapshot | null;
  /** The user has begun to fill in the form: it is shown at once. */
  readonly employeeSupported?: boolean | undefined;
  readonly openBrowser: (url: string) => unknown;
  readonly timers?: Timers;
  readonly random?: () => number;
}

export interface LoginController extends Store<LoginSnapshot> {
  canResume(): boolean;
  /** Ends what is under way without a word. */
  close(): void;
  /** Opens the sign-in page again. */
  reopen(): void;
  cancel(): void;
  check(): Promise<void>;
  /** Goes on with an unfinished sign-in, or confirms account and models. */
  recover(): Promise<void>;
  start(browserOnly?: boolean): Promise<void>;
  submitEmployee(fields: EmployeeFields): Promise<void>;
}

interface Operation {
  readonly id: number;
  readonly abort: AbortController;
  readonly deadline: number;
  readonly stopTimer: () => void;
  providerGeneration?: number;
}

interface Attempt {
  readonly attemptId: string;
  readonly employee: boolean;
  ready: boolean;
  round: number;
  /** When to ask for it next. */
  after: number;
}

class StageError extends Error {
  readonly stage: LoginStage;

  constructor(stage: LoginStage, cause?: unknown) {
    super(`Login stage ${stage}`, { cause });
    this.stage = stage;
  }
}

const NO_SIGN_IN: ReadonlySet<string> = new Set(["missing", "expired", "disabled", "superseded"]);

/** Leads through a sign-in. There is one operation at a time; what an older one still learns is dropped. */
export function createLoginController(parts: LoginParts): LoginController {
  const { api, initialAuth, employeeSupported, openBrowser, timers = systemTimers, random = Math.random } = parts;
  const store = createStore<LoginSnapshot>({
    phase: "idle",
    auth: initialAuth,
    verified: initialAuth?.status === "ready",
    employeeSupported,
    employeeFlow: false,
  });
  const publish = (change: Partial<LoginSnapshot>) => store.update((current) => ({ ...current, ...change }));
  let counter = 0;
  let operation: Operation | undefined;
  let attempt: Attempt | undefined;
  let checked: { readonly auth: AuthStatusSnapshot; readonly at: number } | undefined;

  const isCurrent = (run: Operation) => counter === run.id;
  const isLive = (run: Operation) => isCurrent(run) && !run.abort.signal.aborted;

  const cancelEmployeeAttempt = () => {
    if (!attempt?.employee || attempt.ready) return;
    // If this fails, the attempt runs out in the engine by itself.
    api.cancelEmployee(attempt.attemptId).catch(() => {});
    attempt = undefined;
  };

  const end = () => {
    counter += 1;
    operation?.stopTimer();
    operation?.abort.abort(new DOMException("Login closed", "AbortError"));
    operation = undefined;
  };

  const begin = (): Operation => {
    end();
    const abort = new AbortController();
    const run: Operation = {
      id: counter,
      abort,
      deadline: timers.now() + LOGIN_DEADLINE_MS,
      stopTimer: timers.after(LOGIN_DEADLINE_MS, () =>
        abort.abort(new DOMException("Login timed out", "TimeoutError")),
      ),
    };
    operation = run;
    return run;
  };

  const finish = (run: Operation) => {
    run.stopTimer();
    if (operation === run) operation = undefined;
  };

  const fail = (run: Operation, reached: LoginStage, error: unknown) => {
    if (!isCurrent(run)) return;
    const { reason } = run.abort.signal;
    const isTimeout = reason instanceof DOMException && reason.name === "TimeoutError";
    const failure: LoginFailure = isTimeout
      ? { stage: "timeout", cause: reason }
      : error instanceof StageError
        ? { stage: error.stage, cause: error.cause }
        : { stage: reached, cause: error };
    const { verified, employeeFlow } = store.getSnapshot();
    if (!verified && (isTimeout || employeeFlow)) cancelEmployeeAttempt();
    publish({ phase: verified ? "recovery" : "failed", failure, attemptUrl: undefined });
  };

  /** Runs one operation from its start to its outcome. */
  const run = async (
    steps: (run: Operation, reach: (stage: LoginStage) => void) => Promise<void>,
    first: LoginStage,
  ) => {
    const current = begin();
    let reached = first;
    try {
      await steps(current, (stage) => {
        reached = stage;
      });
    } catch (error) {
      fail(current, reached, error);
    } finally {
      finish(current);
    }
  };

  const beginProviders = (current: Operation) => {
    if (isLive(current)) current.providerGeneration ??= parts.beginProviders();
  };

  const confirm = async (current: Operation, known?: AuthStatusSnapshot) => {
    const { signal } = current.abort;
    publish({ phase: "confirming", failure: undefined });
    const auth =
      known ??
      (await api.status(signal).catch((error: unknown) => {
        throw new StageError("auth", error);
      }));
    if (!isLive(current)) return;
    parts.publishAuth(auth, signal);
    if (!isLive(current)) return;
    if (NO_SIGN_IN.has(auth.status)) {
      attempt = undefined;
      publish({ attemptUrl: undefined, pending: undefined, message: undefined });
    }
    const { verified } = store.getSnapshot();
    publish({ auth, verified: auth.status === "ready" || (auth.status === "network_error" && verified) });
    if (auth.status !== "ready") throw new StageError("auth");
    beginProviders(current);
    if (!isLive(current)) return;
    const inventory = await api.providers(signal).catch((error: unknown): ProviderInventory => {
      throw new StageError("providers", error);
    });
    if (!isLive(current)) return;
    const { providerGeneration } = current;
    const isCommitted = providerGeneration !== undefined && parts.commitProviders(providerGeneration);
    if (!isCommitted || listModelOptions(inventory).length === 0) throw new StageError("providers");
    attempt = undefined;
    publish({ phase: "done", failure: undefined, pending: undefined, message: undefined, attemptUrl: undefined });
  };

  const pollLater = (polled: Attempt, hintMs: unknown) => {
    polled.round += 1;
    polled.after = timers.now() + loginPollDelay(polled.round, hintMs, random);
  };

  const poll = async (current: Operation, polled: Attempt) => {
    const { signal } = current.abort;
    while (isLive(current)) {
      const wait = Math.min(polled.after, current.deadline) - timers.now();
      if (wait > 0) await abortableWait(wait, signal, timers);
      signal.throwIfAborted();
      const exchange = await api.exchange(polled.attemptId, signal).catch((error: unknown) => {
        if (!isLive(current)) throw error;
        if (!isRetryableExchangeError(error)) {
          attempt = undefined;
          throw error;
        }
        return { status: "unknown", error } as const;
      });
      if (!isLive(current)) return;
      if (exchange.status === "unknown") {
        const { error } = exchange;
        pollLater(polled, error instanceof Error && "retryAfterMs" in error ? error.retryAfterMs : undefined);
      } else if (exchange.status === "failed") {
        attempt = undefined;
        publish({ verified: false });
        throw new StageError("exchange", exchange.error);
      } else if (exchange.status === "ready") {
        polled.ready = true;
        publish({ verified: true });
        beginProviders(current);
        return confirm(current);
      } else {
        if (exchange.reason === "models") beginProviders(current);
        const { pending, message, verified } = store.getSnapshot();
        publish({
          pending: exchange.reason ?? pending,
          message: exchange.message ?? message,
          verified: verified || exchange.reason === "models",
        });
        pollLater(polled, exchange.retryAfterMs);
      }
    }
  };

  const showBrowser = async (url: string) => {
    const started = counter;
    try {
      await openBrowser(url);
    } catch {
      if (counter === started && store.getSnapshot().attemptUrl === url) publish({ browserError: true });
    }
  };

  const remember = (attemptId: string, employee: boolean): Attempt => {
    const after = timers.now() + (employee ? 0 : loginPollDelay(0, undefined, random));
    attempt = { attemptId, employee, ready: false, round: 0, after };
    return attempt;
  };

  const CLEARED = {
    pending: undefined,
    message: undefined,
    failure: undefined,
    verificationError: undefined,
    attemptUrl: undefined,
    browserError: undefined,
  } satisfies Partial<LoginSnapshot>;

  const close = () => {
    cancelEmployeeAttempt();
    end();
    if (store.getSnapshot().attemptUrl) publish({ attemptUrl: undefined, browserError: undefined });
  };

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    canResume: () => attempt !== undefined,
    close,
    reopen() {
      const { attemptUrl } = store.getSnapshot();
      if (operation && isLive(operation) && attemptUrl) void showBrowser(attemptUrl);
    },
    cancel() {
      close();
      attempt = undefined;
      const { verified, failure } = store.getSnapshot();
      publish({ ...CLEARED, phase: verified ? "recovery" : "idle", failure: verified ? failure : undefined });
    },
    check() {
      cancelEmployeeAttempt();
      return run(async (current) => {
        publish({ phase: "checking", failure: undefined });
        const auth = await api.status(current.abort.signal);
        if (!isLive(current)) return;
        checked = auth.status === "ready" ? { auth, at: timers.now() } : undefined;
        const { verified } = store.getSnapshot();
        publish({
          phase: "idle",
          auth,
          verified: auth.status === "ready" || (auth.status === "network_error" && verified),
        });
      }, "auth");
    },
    recover() {
      const unfinished = attempt && !attempt.ready ? attempt : undefined;
      const known = checked && timers.now() - checked.at < CHECK_LASTS_MS ? checked.auth : undefined;
      checked = undefined;
      return run(async (current) => {
        if (!unfinished) return confirm(current, known);
        publish({ phase: "waiting", failure: undefined });
        await poll(current, unfinished);
      }, "providers");
    },
    start(browserOnly = false) {
      cancelEmployeeAttempt();
      attempt = undefined;
      return run(async (current, reach) => {
        const { signal } = current.abort;
        publish({ ...CLEARED, phase: "starting", auth: null, verified: false, employeeFlow: false });
        if (!browserOnly) {
          const employeeSupported = await api.employeeSupported(signal);
          if (!isLive(current)) return;
          publish({ employeeSupported });
          if (employeeSupported) return publish({ phase: "idle" });
        }
        const created = await api.attempt(signal);
        if (!isLive(current)) return;
        if (!created.ok) throw new StageError("attempt", created.error);
        publish({ phase: "waiting", attemptUrl: created.url });
        void showBrowser(created.url);
        reach("exchange");
        await poll(current, remember(created.attemptId, false));
      }, "attempt");
    },
    async submitEmployee(fields) {
      if (operation || !store.getSnapshot().employeeSupported) return;
      attempt = undefined;
      await run(async (current, reach) => {
        const { signal } = current.abort;
        publish({ ...CLEARED, phase: "starting", verified: false, employeeFlow: true });
        const created = await api.employeeAttempt(signal);
        if (!isLive(current)) {
          if (created.ok) api.cancelEmployee(created.attemptId).catch(() => {}); // it runs out by itself
          return;
        }
        if (!created.ok) throw new StageError("attempt", created.error);
        const remembered = remember(created.attemptId, true);
        reach("verify");
        const verification = await api.verifyEmployee(created.attemptId, fields, signal);
        if (!isLive(current)) return;
        if (verification.status === "failed") {
          publish({ verificationError: verification.code });
          throw new LoginResponseError();
        }
        publish({ phase: "waiting", attemptUrl: created.url });
        reach("exchange");
        await poll(current, remembered);
      }, "attempt");
    },
  };
}
