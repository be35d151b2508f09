import { createLoginClient, type LoginClient } from "../../runtime/account/loginClient";
import { getModelInventoryCoordinator } from "../../runtime/account/modelInventory";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { selectSchedulerDirectory } from "../../runtime/wrappers/metadataScheduler";
import type { LoginBinding } from "./loginController";

/** The engine's part in a sign-in. It ends when somebody signs in or out elsewhere meanwhile. */
export function createLoginBinding(
  runtime: EngineRuntime,
  directory: string,
  client: LoginClient = createLoginClient(runtime.transport, directory),
): LoginBinding {
  const coordinator = getModelInventoryCoordinator(runtime);
  const epochs = new WeakMap<AbortSignal, number>();
  let latest: AbortSignal | undefined;

  const check = (signal = latest) => {
    if (!signal) return;
    latest = signal;
    signal.throwIfAborted();
    const epoch = epochs.get(signal) ?? coordinator.intentEpoch();
    epochs.set(signal, epoch);
    if (epoch !== coordinator.intentEpoch()) {
      throw new DOMException("Login superseded by an account change", "AbortError");
    }
  };

  const guarded = async <T>(signal: AbortSignal | undefined, run: () => Promise<T>): Promise<T> => {
    check(signal);
    const result = await run();
    check(signal);
    return result;
  };

  return {
    api: {
      employeeSupported: (signal) => guarded(signal, () => client.employeeSupported(signal)),
      employeeAttempt: (signal) => guarded(signal, () => client.employeeAttempt(signal)),
      verifyEmployee: (attemptId, fields, signal) =>
        guarded(signal, () => client.verifyEmployee(attemptId, fields, signal)),
      cancelEmployee: (attemptId) => client.cancelEmployee(attemptId),
      status: (signal) => guarded(signal, () => coordinator.readAuth(directory, () => client.status(signal))),
      attempt: (signal) => guarded(signal, () => client.attempt(signal)),
      exchange: (attemptId, signal) => guarded(signal, () => client.exchange(attemptId, signal)),
      providers: (signal) =>
        guarded(signal, async () => {
          runtime.actions.ensureInstance(directory);
          selectSchedulerDirectory(runtime, directory);
          check(signal);
          return coordinator.refreshProviders(directory, { load: () => client.providers(signal) });
        }),
    },
    publishAuth: (_auth, signal) => check(signal),
    beginProviders() {
      check();
      const generation = coordinator.beginLogin(directory);
      // This very sign-in has changed the account: it goes on, any other one ends.
      if (latest) epochs.set(latest, coordinator.intentEpoch());
      return generation;
    },
    commitProviders(generation) {
      check();
      if (!coordinator.commitLogin(directory, generation)) return false;
      // Each workspace tells by itself when its models can't be loaded.
      coordinator.refreshAll({ exclude: directory }).catch(() => {});
      return true;
    },
  };
}
