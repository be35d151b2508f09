import { type ConcurrencyLimiter, createConcurrencyLimiter } from "../../util/limiter";
import type { EngineFetch } from "../wire/transport";

const FILE_READ = /\/(?:file|file\/content|find\/file)$/;
const MAX_RUNNING = 2;

/**
 * Lets each workspace read two files or folders at a time. On a network drive that has gone each read hangs, without a
 * time limit, and a browser has six connections to the engine: those of other workspaces would soon wait, too. Electron
 * lets requests have more, but not the preflights before them.
 */
export function createFileReads(): (next: EngineFetch) => EngineFetch {
  const limits = new Map<string, ConcurrencyLimiter>();
  return (next) => (input, init) => {
    if (!FILE_READ.test(new URL(input).pathname)) return next(input, init);
    const directory = new Headers(init?.headers).get("x-orvane-directory") ?? "";
    const limit = limits.get(directory) ?? createConcurrencyLimiter(MAX_RUNNING);
    limits.set(directory, limit);
    return limit(() => next(input, init));
  };
}
