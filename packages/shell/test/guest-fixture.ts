import { rmSync } from "node:fs";
import { afterAll, beforeAll, vi } from "vitest";
import { buildTestHost } from "./build";
import { openSite, type Site } from "./site";

/** For `expect.poll` while two browsers start, one after the other, on a busy machine. */
export const STARTING = { timeout: 60_000 };

/** The built host that shows one guest, and a site for it, for all tests of a file. */
export function shareGuestHost(): Readonly<{ folder: string; main: string; site: Site }> {
  vi.setConfig({ testTimeout: 2 * STARTING.timeout });
  let made: { folder: string; main: string; site: Site };
  beforeAll(async () => {
    made = { ...(await buildTestHost("guest-host.ts")), site: await openSite() };
  });
  afterAll(() => {
    made.site.close();
    rmSync(made.folder, { recursive: true, force: true, maxRetries: 5 });
  });
  return {
    get folder() {
      return made.folder;
    },
    get main() {
      return made.main;
    },
    get site() {
      return made.site;
    },
  };
}
