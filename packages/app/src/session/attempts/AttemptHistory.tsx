import type { WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import {
  createContext,
  type FunctionComponent,
  type ReactNode,
  useCallback,
  useContext,
  useMemo,
  useSyncExternalStore,
} from "react";
import { useHistoryWindowState } from "../../runtime/history/historyWindows";
import { useRuntime, useRuntimeSelector } from "../../runtime/provider/hooks";
import { errorHistoryVersion, readSessionErrorHistory, subscribeSessionErrorHistory } from "../turns/errors";
import { type FailedAttemptTarget, resolveAttemptTraceId, resolveFailedAttemptTarget } from "./failedAttempts";

/** Loads the session of a failed step when the user points at it, to find the trace id of its failure. */
export interface AttemptLoader {
  readonly traceID?: string | undefined;
  readonly load: () => void;
}

const NO_LOADER: AttemptLoader = Object.freeze({ load: () => {} });

function useAttemptTraceLoader(target: FailedAttemptTarget | undefined): AttemptLoader {
  const runtime = useRuntime();
  const { directory = "", childSessionID: sessionID = "" } = target ?? {};
  const { loading } = useHistoryWindowState(directory, sessionID);
  const version = useSyncExternalStore(
    useCallback(
      (listener: () => void) => subscribeSessionErrorHistory(directory, sessionID, listener),
      [directory, sessionID],
    ),
    () => errorHistoryVersion(directory, sessionID),
  );
  // `version` rises when this page has added to the stored history.
  const history = useMemo(() => readSessionErrorHistory(directory, sessionID), [version, directory, sessionID]);
  const traceID = useRuntimeSelector(
    (state) => target && resolveAttemptTraceId(target, state.instances[directory]?.messages[sessionID] ?? [], history),
    [target, directory, sessionID, history],
  );
  const load = useCallback(() => {
    if (sessionID === "" || traceID !== undefined || loading) return;
    // Without the messages the step shows no trace id, as before.
    runtime.actions.hydrateSession(directory, sessionID).catch(() => {});
  }, [runtime, directory, sessionID, traceID, loading]);
  return useMemo(() => ({ traceID, load }), [traceID, load]);
}

export interface AttemptHistoryLoaderProps {
  readonly run: WorkflowRun | undefined;
  readonly node: WorkflowNode | undefined;
  readonly attemptID?: string | undefined;
  readonly expectedChildSessionID?: string | undefined;
  readonly children: (loader: AttemptLoader) => ReactNode;
}

export function AppAttemptHistoryLoader(props: AttemptHistoryLoaderProps) {
  const { run, node, attemptID, expectedChildSessionID, children } = props;
  const target = useMemo(() => {
    const found = resolveFailedAttemptTarget(run, node, attemptID);
    const isExpected = expectedChildSessionID === undefined || found?.childSessionID === expectedChildSessionID;
    return isExpected ? found : undefined;
  }, [run, node, attemptID, expectedChildSessionID]);
  const loader = useAttemptTraceLoader(target);
  return children(target ? loader : NO_LOADER);
}

function IdleAttemptHistoryLoader({ children }: AttemptHistoryLoaderProps) {
  return children(NO_LOADER);
}

/** Provided by the application root: the component that loads. */
export const AttemptHistoryLoaderContext =
  createContext<FunctionComponent<AttemptHistoryLoaderProps>>(IdleAttemptHistoryLoader);

export function AttemptHistoryLoader(props: AttemptHistoryLoaderProps) {
  const Loader = useContext(AttemptHistoryLoaderContext);
  return <Loader {...props} />;
}
