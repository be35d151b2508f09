import type { MemoryFeatureSupport } from "@ostrel/protocol/bridge";
import { type EngineAddress, engineFetch } from "../util/http";

const MEMORY_SUPPORT_TIMEOUT_MS = 8_000;

/**
 * What the engine says of its memory feature. The host asks in the page's place, since the engine hides these reply
 * headers from pages; the configuration itself is thrown away unread.
 *
 * @param check throws when the asking window, its workspace or the engine has changed
 */
export async function readMemorySupport(
  engine: EngineAddress,
  directory: string,
  check: () => void,
  fetcher?: typeof fetch,
): Promise<MemoryFeatureSupport> {
  check();
  if (directory === "" || /[\r\n\0]/.test(directory)) throw new Error("Invalid memory workspace");
  const response = await engineFetch(engine, "/config", {
    directory,
    timeoutMs: MEMORY_SUPPORT_TIMEOUT_MS,
    ...(fetcher ? { fetch: fetcher } : {}),
  });
  await response.body?.cancel();
  check();
  if (!response.ok) throw new Error("Memory capability unavailable");
  const support = response.headers.get("x-orvane-memory-beta-control");
  return {
    support: support === "ready" || support === "blocked" ? support : "unsupported",
    defaultOn: response.headers.get("x-orvane-memory-beta-default") === "on",
  };
}
