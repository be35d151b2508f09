import type { AuthStatusSnapshot } from "@ostrel/protocol/engine";
import { useEffect, useMemo } from "react";
import { getAuthSnapshot, useAuthStatus } from "../../runtime/account/authStatus";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntime, useRuntimeBoot } from "../../runtime/provider/hooks";
import { useStoreValue } from "../../ui/hooks";
import { openExternalLink } from "../../util/bridge";
import { perOwner } from "../../util/store";
import { createLoginBinding } from "./loginBinding";
import { createLoginController, type LoginController } from "./loginController";
import type { LoginSnapshot } from "./loginState";
import { hasTypedFields, keepTypedFields } from "./typedFields";

const sharedControllers = perOwner<EngineRuntime, Map<string, LoginController>>(() => new Map());

function makeController(runtime: EngineRuntime, directory: string): LoginController {
  return createLoginController({
    ...createLoginBinding(runtime, directory),
    initialAuth: getAuthSnapshot(directory),
    employeeSupported: hasTypedFields() || undefined,
    openBrowser: openExternalLink,
  });
}

function sharedController(runtime: EngineRuntime, directory: string): LoginController {
  const controllers = sharedControllers(runtime);
  const controller = controllers.get(directory) ?? makeController(runtime, directory);
  controllers.set(directory, controller);
  return controller;
}

export interface LoginView {
  readonly controller: LoginController;
  readonly state: LoginSnapshot;
  readonly auth: AuthStatusSnapshot | null;
  readonly runtime: EngineRuntime;
  readonly directory: string;
}

/** The sign-in of a workspace. A standalone one belongs to its view alone. */
export function useLoginController(standalone = false, wanted?: string): LoginView {
  const runtime = useRuntime();
  const boot = useRuntimeBoot();
  const directory = wanted ?? boot.directory;
  const controller = useMemo(
    () => (standalone ? makeController(runtime, directory) : sharedController(runtime, directory)),
    [standalone, runtime, directory],
  );
  const state = useStoreValue(controller);
  const isDone = state.phase === "done";
  useEffect(() => {
    if (isDone) keepTypedFields({});
  }, [isDone]);
  return { controller, state, auth: useAuthStatus(directory), runtime, directory };
}
