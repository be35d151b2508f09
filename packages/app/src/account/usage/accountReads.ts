import { waitWithAbort } from "@ostrel/protocol/async";
import { LimitedMap } from "@ostrel/protocol/collections";
import type { AuthStatusSnapshot } from "@ostrel/protocol/engine";
import { getModelInventoryCoordinator } from "../../runtime/account/modelInventory";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { perOwner } from "../../util/store";

/**
 * What is read of an account is kept for half a minute, so that all views of a window share a request. It is dropped as
 * soon as somebody signs in or out, or the connection is another one.
 */

const CACHE_MS = 30_000;
const MAX_ENTRIES = 16;

export interface AccountReadScope {
  /** By directory: whose account was read last. A new record is made for each change. */
  readonly owners: Map<string, { readonly owner: string; readonly generation: number }>;
  /** Nobody has signed in or out since. */
  current(): boolean;
}

export interface BoundReadScope {
  readonly scope: AccountReadScope;
  readonly generation: number;
  /** Nobody has signed in or out since, and the directory still belongs to the same account. */
  current(): boolean;
}

/** Names the account of a workspace. Changes with the user, the organisation and the state of the sign-in. */
export function accountOwnerKey(directory: string, auth: AuthStatusSnapshot | null): string {
  const { orgId = null, id = null, accountId = null } = auth?.user ?? {};
  return JSON.stringify([directory, auth?.status ?? null, orgId, id, accountId]);
}

const supersededRead = () => new DOMException("Usage/quota read superseded", "AbortError");

const scopes = new WeakMap<EngineRuntime, AccountReadScope>();

export function getAccountReadScope(runtime: EngineRuntime): AccountReadScope {
  const known = scopes.get(runtime);
  if (known?.current()) return known;
  const coordinator = getModelInventoryCoordinator(runtime);
  const epoch = coordinator.intentEpoch();
  const scope: AccountReadScope = {
    owners: new Map(),
    current: () => coordinator.intentEpoch() === epoch,
  };
  scopes.set(runtime, scope);
  return scope;
}

/** Another account in the same workspace ends all readers that were bound before. */
export function bindAccountReadOwner(runtime: EngineRuntime, directory: string, owner: string): BoundReadScope {
  const scope = getAccountReadScope(runtime);
  const last = scope.owners.get(directory);
  const record = last?.owner === owner ? last : { owner, generation: (last?.generation ?? 0) + 1 };
  scope.owners.set(directory, record);
  return {
    scope,
    generation: record.generation,
    current: () => scope.current() && scope.owners.get(directory) === record,
  };
}

export interface AccountRead<T> {
  readonly key: string;
  readonly load: () => Promise<T>;
  readonly isCacheable: (value: T) => boolean;
  /** Passes over a stored value; a request that runs is joined all the same. */
  readonly force?: boolean;
  /** Ends this caller's wait only: the request runs on for the others. */
  readonly signal?: AbortSignal | undefined;
}

interface CacheEntry<T> {
  at: number;
  value?: { readonly current: T };
  flight?: Promise<T> | undefined;
}

/** Reads of one kind, shared by all views of a window. */
export function createAccountCache<T>(): (bound: BoundReadScope, read: AccountRead<T>) => Promise<T> {
  const cacheOf = perOwner((_scope: AccountReadScope) => new LimitedMap<string, CacheEntry<T>>(MAX_ENTRIES));

  function start(bound: BoundReadScope, { key, load, isCacheable, force }: AccountRead<T>): Promise<T> {
    const cache = cacheOf(bound.scope);
    const now = Date.now();
    for (const [each, { flight, at }] of [...cache]) if (!flight && now - at >= CACHE_MS) cache.delete(each);
    // The key holds the generation: what was read before the account changed isn't used again, even if the same account
    // comes back.
    const ownKey = `${bound.generation}:${key}`;
    const known = cache.get(ownKey);
    if (known?.flight) return known.flight;
    if (!force && known?.value && isCacheable(known.value.current)) return Promise.resolve(known.value.current);
    const entry: CacheEntry<T> = { at: now };
    const run = async () => {
      try {
        const value = await load();
        if (!bound.current()) throw supersededRead();
        if (isCacheable(value)) Object.assign(entry, { value: { current: value }, at: Date.now() });
        return value;
      } finally {
        entry.flight = undefined;
        if (!entry.value && cache.get(ownKey) === entry) cache.delete(ownKey);
      }
    };
    cache.set(ownKey, entry);
    entry.flight = run();
    return entry.flight;
  }

  return async (bound, read) => {
    read.signal?.throwIfAborted();
    if (!bound.current()) throw supersededRead();
    return waitWithAbort(start(bound, read), read.signal);
  };
}
