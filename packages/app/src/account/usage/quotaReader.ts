import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { callEngine, EngineError, type RequestTransport } from "../../util/engineHttp";
import { bindAccountReadOwner, createAccountCache } from "./accountReads";
import {
  buildModelQuotaView,
  ModelQuotaProtocolError,
  type ModelQuotaView,
  type QuotaReason,
  quotaDayOf,
  recheckQuotaDay,
} from "./quota";

const TIMEOUT_MS = 20_000;

interface QuotaRequest {
  /** Asks the account's service anew. */
  readonly sync?: boolean;
  readonly signal?: AbortSignal | undefined;
}

export interface ModelQuotaSource {
  getQuota(request?: QuotaRequest): Promise<ModelQuotaView>;
}

function createModelQuotaClient(transport: RequestTransport, directory: string): ModelQuotaSource {
  return {
    async getQuota({ sync = false, signal } = {}) {
      const quota = await callEngine(transport, sync ? "/auth/maas/quota/sync" : "/auth/maas/quota", {
        directory,
        ...(sync && { method: "POST", body: {} }),
        signal,
        timeoutMs: TIMEOUT_MS,
      });
      return buildModelQuotaView(quota);
    },
  };
}

/** What a failed read shows in place of the quota. */
export function quotaFailureReason(error: unknown): QuotaReason {
  if (error instanceof ModelQuotaProtocolError) return "invalid_response";
  if (!(error instanceof EngineError)) return "network_error";
  if (error.reason === "refused") return error.status === 401 ? "expired" : "http_error";
  return error.reason === "unreadable" ? "invalid_response" : "network_error";
}

const readShared = createAccountCache<ModelQuotaView>();

/** Reads of the same account and day share one request; with `sync` what was read a moment ago doesn't count. */
export function createModelQuotaReader(runtime: EngineRuntime, directory: string, owner: string): ModelQuotaSource {
  const bound = bindAccountReadOwner(runtime, directory, owner);
  const client = createModelQuotaClient(runtime.transport, directory);
  return {
    async getQuota({ sync = false, signal } = {}) {
      const view = await readShared(bound, {
        key: JSON.stringify([directory, owner, quotaDayOf(Date.now())]),
        load: () => client.getQuota({ sync: true }),
        isCacheable: (each) => each.status === "disabled" || recheckQuotaDay(each).status === "ready",
        force: sync,
        signal,
      });
      return recheckQuotaDay(view);
    },
  };
}
