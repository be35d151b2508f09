import {
  type BridgeSubscriptions,
  CHANNELS,
  type CloudStreamFrame,
  type EngineStateEvent,
  FILE_MENU_COMMANDS,
  type MemoryPressure,
  type MemoryTarget,
  type Unsubscribe,
} from "@ostrel/protocol/bridge";
import {
  browserGuestHealth,
  loginMaterialPayload,
  onboardingSnapshot,
  validBrowserID,
  validSessionID,
} from "@ostrel/protocol/bridge-input";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { BridgeHost } from "@ostrel/shell/bridge-host";

/** A function of the page. What it takes and returns is unknown. */
type PageCallback = (...values: unknown[]) => unknown;
type Deliver = (...values: unknown[]) => void;

const CLOUD_STREAM_FAILED = "无法订阅云端实时记录";
const BETA_STATUSES = ["unknown", "eligible", "ineligible", "login_required", "unavailable", "unsupported"];

/** The `on…` members: one listener per call, which sees payloads of the expected shape only. */
export function createSubscriptions(host: BridgeHost, now: () => number = Date.now) {
  const subscribe =
    (channel: string, admit: (payload: unknown, deliver: Deliver) => void) =>
    (callback: unknown): Unsubscribe => {
      if (!isCallback(callback)) return () => {};
      // Dropped on unsubscribing: the page can't free its callback while anything here refers to it.
      let heard: PageCallback | undefined = callback;
      const stop = host.on(channel, (payload) => admit(payload, (...values) => heard?.(...values)));
      return () => {
        heard = undefined;
        stop();
      };
    };
  const pass = (payload: unknown, deliver: Deliver) => deliver(payload);
  const onLoginMaterial = subscribe(CHANNELS.onLoginMaterialChanged, (payload, deliver) => {
    const state = accepted(() => loginMaterialPayload(payload, "snapshot"));
    if (state) deliver(state);
  });

  return {
    onEngineState: subscribe(CHANNELS.onEngineState, (payload, deliver) => {
      const event = engineStateEvent(payload);
      if (event) deliver(event);
    }),
    onMemoryPressure: subscribe(CHANNELS.onMemoryPressure, (payload, deliver) => {
      const pressure = memoryPressure(payload);
      if (pressure) deliver(pressure);
    }),
    onUpdateState: subscribe(CHANNELS.onUpdateState, pass),
    onUpdateBetaState: subscribe(CHANNELS.onUpdateBetaState, (payload, deliver) => {
      const { enabled, eligible, status } = isPlainRecord(payload) ? payload : {};
      deliver({
        enabled: enabled === true,
        eligible: eligible === true,
        status: BETA_STATUSES.find((known) => known === status) ?? "unsupported",
      });
    }),
    onUpdateOpenRequested: subscribe(CHANNELS.onUpdateOpenRequested, (payload, deliver) =>
      deliver({ check: isPlainRecord(payload) && payload["check"] === true }),
    ),
    onOpenSettingsRequested: subscribe(CHANNELS.onOpenSettingsRequested, (_payload, deliver) => deliver()),
    onFileMenuAction: subscribe(CHANNELS.onFileMenuAction, (payload, deliver) => {
      const command = FILE_MENU_COMMANDS.find((known) => known === payload);
      if (command) deliver(command);
    }),
    onTaskNotificationOpen: subscribe(CHANNELS.onTaskNotificationOpen, pass),
    onOnboardingChanged: subscribe(CHANNELS.onOnboardingChanged, (payload, deliver) => {
      const state = accepted(() => onboardingSnapshot(payload));
      if (state) deliver(state);
    }),
    onLoginMaterialChanged(callback: unknown): Unsubscribe {
      if (!isCallback(callback)) throw new TypeError("Invalid login material listener");
      return onLoginMaterial(callback);
    },
    onWindowState: subscribe(CHANNELS.onWindowState, (payload, deliver) => {
      const { maximized, fullscreen } = isPlainRecord(payload) ? payload : {};
      if (typeof maximized === "boolean" && typeof fullscreen === "boolean") deliver({ maximized, fullscreen });
    }),
    onBrowserMcpState: subscribe(CHANNELS.onBrowserMcpState, pass),
    onBrowserUseActivity: subscribe(CHANNELS.onBrowserUseActivity, pass),
    onBrowserGuestHealth: subscribe(CHANNELS.onBrowserGuestHealth, (payload, deliver) => {
      const health = browserGuestHealth(payload);
      if (health) deliver(health);
    }),
    onBrowserUseOpenRequested: subscribe(CHANNELS.onBrowserUseOpenRequested, (payload, deliver) => {
      const { browserID, sessionID } = isPlainRecord(payload) ? payload : {};
      if (validBrowserID(browserID) && validSessionID(sessionID)) deliver({ browserID, sessionID });
    }),
    onBrowserUseSessionCheck: (callback: unknown): Unsubscribe => {
      if (!isCallback(callback)) return () => {};
      return host.on(CHANNELS.onBrowserUseSessionCheck, (payload) => {
        const { sessionID, requestID } = isPlainRecord(payload) ? payload : {};
        if (!validSessionID(sessionID) || typeof requestID !== "string") return;
        const answer = (active: boolean) => {
          host.invoke(CHANNELS.browserSessionCheckResult, { requestID, active }).catch(() => {
            // The host waits no longer; it has taken the missing answer as "no".
          });
        };
        Promise.resolve({ sessionID })
          .then(callback)
          .then(
            (active) => answer(active === true),
            () => answer(false),
          );
      });
    },
    cloudTaskStream: cloudTaskStream(host, now),
  } satisfies Record<Exclude<keyof BridgeSubscriptions, "onKnowledgeChanged">, PageCallback>;
}

function isCallback(value: unknown): value is PageCallback {
  return typeof value === "function";
}

function accepted<T>(check: () => T): T | undefined {
  try {
    return check();
  } catch {
    return undefined; // malformed events are dropped in silence
  }
}

function engineStateEvent(payload: unknown): EngineStateEvent | undefined {
  if (!isPlainRecord(payload)) return undefined;
  const { status, reason, exitCode, signal, oom, logTail, attempt, maxAttempts, delayMs } = payload;
  if (status !== "unavailable" && status !== "restarting" && status !== "restarted") return undefined;
  return {
    status,
    ...(typeof reason === "string" ? { reason } : {}),
    ...(exitCode === null || isInteger(exitCode) ? { exitCode } : {}),
    ...(signal === null || typeof signal === "string" ? { signal } : {}),
    ...(typeof oom === "boolean" ? { oom } : {}),
    ...(typeof logTail === "string" && logTail !== "" ? { logTail } : {}),
    ...(isInteger(attempt) ? { attempt } : {}),
    ...(isInteger(maxAttempts) ? { maxAttempts } : {}),
    ...(isInteger(delayMs) ? { delayMs } : {}),
    ...(payload["autoRestartExhausted"] === true ? { autoRestartExhausted: true } : {}),
  };
}

function isInteger(value: unknown): value is number {
  return Number.isInteger(value);
}

function memoryPressure(payload: unknown): MemoryPressure | undefined {
  if (!isPlainRecord(payload)) return undefined;
  const { level } = payload;
  if (level !== "warn" && level !== "critical" && level !== "ok") return undefined;
  const engine = memoryTarget(payload["engine"]);
  const renderer = memoryTarget(payload["renderer"]);
  if (!engine && !renderer) return undefined;
  return { level, ...(engine ? { engine } : {}), ...(renderer ? { renderer } : {}) };
}

function memoryTarget(value: unknown): MemoryTarget | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { usedBytes, budgetBytes, ratio } = value;
  if (typeof usedBytes !== "number" || typeof budgetBytes !== "number" || typeof ratio !== "number") return undefined;
  if (![usedBytes, budgetBytes, ratio].every(Number.isFinite) || usedBytes < 0 || budgetBytes <= 0) return undefined;
  return { usedBytes, budgetBytes, ratio };
}

/** Follows the frames of one cloud task. The host ends a stream by itself; reconnecting is the page's decision. */
function cloudTaskStream(host: BridgeHost, now: () => number) {
  let cloudStreamSequence = 0;
  return (input: unknown, onFrame: unknown): Unsubscribe => {
    if (!isCallback(onFrame)) return () => {};
    cloudStreamSequence += 1;
    const id = `cloud-${now()}-${cloudStreamSequence}`;
    let open = true;
    const stop = host.on(CHANNELS.cloudTaskStreamFrame, (stream, frame) => {
      if (open && stream === id) onFrame(frame);
    });
    const close = () => {
      if (!open) return;
      open = false;
      stop();
      host.invoke(CHANNELS.cancelCloudTaskStream, id).catch(() => {
        // The host ends the stream with the page in any case.
      });
    };
    const fail = (message: string) => {
      if (!open) return;
      const frame: CloudStreamFrame = { event: "connection", connected: false, message };
      try {
        onFrame(frame);
      } finally {
        close();
      }
    };
    host.invoke(CHANNELS.cloudTaskStream, input, id).then(
      (reply) => {
        if (!isPlainRecord(reply) || reply["ok"] !== false) return;
        fail(typeof reply["message"] === "string" && reply["message"] ? reply["message"] : CLOUD_STREAM_FAILED);
      },
      () => fail(CLOUD_STREAM_FAILED),
    );
    return close;
  };
}
