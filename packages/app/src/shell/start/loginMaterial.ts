import { withTimeout } from "@ostrel/protocol/async";
import type { LoginMaterialState, OstrelBridge } from "@ostrel/protocol/bridge";
import { isLoginMaterialState } from "@ostrel/protocol/bridge-input";
import { useLayoutEffect } from "react";
import { getDesktopBridge } from "../../util/bridge";

const MATERIAL_TIMEOUT_MS = 5000;

type MaterialHost = Partial<Pick<OstrelBridge, "getLoginMaterial" | "setLoginMaterial" | "onLoginMaterialChanged">>;
type MaterialElement = Pick<Element, "setAttribute" | "removeAttribute" | "toggleAttribute">;

/** One stretch of time in which a view holds the material. */
interface MaterialRecord {
  epoch: string | undefined;
  generation: number;
  revision: number;
  failed: boolean;
  pending: LoginMaterialState | undefined;
  unsubscribe: () => void;
}

export interface LoginMaterialBridge {
  /** Asks for the translucent window until the returned function is called. */
  acquire(): () => void;
}

const limited = <T>(run: () => Promise<T>): Promise<T> =>
  withTimeout(run, { timeoutMs: MATERIAL_TIMEOUT_MS, reason: () => new Error("Material bridge timeout") });

/**
 * Asks the host for a translucent window while a sign-in surface shows, and mirrors what it got into the document.
 * Answers and events may overtake each other; epoch (this document), generation (our request) and revision (the host's
 * change) tell which is newer.
 */
export function createLoginMaterialBridge(
  element: MaterialElement,
  host: MaterialHost | undefined,
): LoginMaterialBridge {
  const holders = new Set<symbol>();
  let current: MaterialRecord | undefined;
  // Kept outside the records: a new request needs a higher number than all earlier ones of this document.
  let lastEpoch: string | undefined;
  let lastGeneration = 0;

  const isLive = (record: MaterialRecord) => record === current && holders.size > 0 && !record.failed;

  const fail = (record: MaterialRecord) => {
    if (record !== current) return;
    record.failed = true;
    element.setAttribute("data-login-material", "opaque");
  };

  const apply = (record: MaterialRecord, state: unknown) => {
    if (!isLive(record)) return;
    if (!isLoginMaterialState(state)) return fail(record);
    if (record.epoch === undefined) {
      if (!record.pending || state.revision > record.pending.revision) record.pending = state;
      return;
    }
    const isOld = state.generation !== record.generation || state.revision < record.revision;
    if (state.documentEpoch !== record.epoch || isOld) return;
    record.revision = state.revision;
    element.toggleAttribute("data-login-material-solid", state.highContrast || state.reducedTransparency);
    const isNative = state.active && state.reason === "native";
    element.setAttribute("data-login-material", isNative ? state.material : "opaque");
  };

  const start = async (record: MaterialRecord) => {
    const { getLoginMaterial, setLoginMaterial, onLoginMaterialChanged } = host ?? {};
    if (!getLoginMaterial || !setLoginMaterial || !onLoginMaterialChanged) return;
    try {
      record.unsubscribe = onLoginMaterialChanged((state) => apply(record, state));
      const answer: unknown = await limited(() => getLoginMaterial());
      if (!isLive(record)) return;
      if (!isLoginMaterialState(answer)) return fail(record);
      const { pending } = record;
      const isPendingNewer = pending?.documentEpoch === answer.documentEpoch && pending.revision > answer.revision;
      const base = isPendingNewer ? pending : answer;
      const generation = Math.max(base.generation, lastEpoch === base.documentEpoch ? lastGeneration : 0) + 1;
      if (!Number.isSafeInteger(generation)) return fail(record);
      record.epoch = lastEpoch = base.documentEpoch;
      record.revision = base.revision;
      record.generation = lastGeneration = generation;
      apply(
        record,
        await limited(() =>
          setLoginMaterial({ version: 1, documentEpoch: base.documentEpoch, generation, active: true }),
        ),
      );
    } catch {
      // The window stays opaque, which always works.
      if (isLive(record)) fail(record);
    }
  };

  const end = (record: MaterialRecord) => {
    current = undefined;
    element.removeAttribute("data-login-material");
    element.removeAttribute("data-login-material-solid");
    try {
      record.unsubscribe();
    } catch {
      // If this fails, later events still do nothing: the record is gone.
    }
    const { epoch } = record;
    const setLoginMaterial = host?.setLoginMaterial;
    if (epoch === undefined || !setLoginMaterial) return;
    const generation = Math.max(lastGeneration, record.generation) + 1;
    lastGeneration = generation;
    if (!Number.isSafeInteger(generation)) return;
    // The host also lets go by itself when the document ends.
    limited(() => setLoginMaterial({ version: 1, documentEpoch: epoch, generation, active: false })).catch(() => {});
  };

  return {
    acquire() {
      const token = Symbol();
      holders.add(token);
      if (!current) {
        current = {
          epoch: undefined,
          generation: 0,
          revision: -1,
          failed: false,
          pending: undefined,
          unsubscribe: () => {},
        };
        element.setAttribute("data-login-material", "opaque");
        void start(current);
      }
      return () => {
        if (!holders.delete(token)) return;
        const record = current;
        // The next surface may take over within this commit.
        queueMicrotask(() => {
          if (holders.size === 0 && record && record === current) end(record);
        });
      };
    },
  };
}

let pageMaterial: LoginMaterialBridge | undefined;

function acquireLoginWindowMaterial(): () => void {
  if (typeof document === "undefined") return () => {};
  pageMaterial ??= createLoginMaterialBridge(document.documentElement, getDesktopBridge());
  return pageMaterial.acquire();
}

export function useLoginWindowMaterial(): void {
  useLayoutEffect(acquireLoginWindowMaterial, []);
}
