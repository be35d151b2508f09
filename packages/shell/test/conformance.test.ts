import { mkdtempSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import type { ShellTest } from "../src/chromium/test-channel";
import { startForTest } from "../src/chromium/testing";
import { buildTestHost } from "./build";
import { cases, lonelyCases } from "./cases";

// A case may have to wait for three starts of a browser on a busy machine.
vi.setConfig({ testTimeout: 120_000 });
let built: Awaited<ReturnType<typeof buildTestHost>>;
beforeAll(async () => {
  built = await buildTestHost("conformance-host.ts");
});
afterAll(() => rmSync(built.folder, { recursive: true, force: true, maxRetries: 5 }));

type FromHost = { finished?: string; failure: string; user?: keyof ShellTest; id: number; values: never[] };

/** A host with a browser and a data folder of its own, and a user who does what its cases ask for. */
async function startHost() {
  const data = mkdtempSync(join(built.folder, "data-"));
  const run = startForTest(built.main, { CASE_DATA: data, HOME: data, XDG_CONFIG_HOME: data, TMPDIR: data });
  run.process.on("message", async ({ user, id, values }: FromHost) => {
    if (!user) return;
    const act: (...given: never[]) => Promise<unknown> = run.shell[user];
    await act(...values).then(
      (value) => run.process.send({ answerTo: id, value }),
      (error: Error) => run.process.send({ answerTo: id, error: error.message }),
    );
  });
  const failureOf = (name: string) =>
    new Promise<string>((resolve) => {
      const hear = ({ finished, failure }: FromHost) => {
        if (finished !== name) return;
        run.process.off("message", hear);
        resolve(failure);
      };
      run.process.on("message", hear);
      void run.ended.then((status) => resolve(`The host has ended with ${status}\n${run.output()}`));
    });
  await failureOf("start");
  return {
    stop: run.stop,
    async check(name: string) {
      run.process.send({ run: name });
      expect(await failureOf(name)).toBe("");
    },
  };
}

test.concurrent.for(Object.keys(lonelyCases))("%s", async (name, { onTestFinished }) => {
  const host = await startHost();
  onTestFinished(host.stop);
  await host.check(name);
});

describe.concurrent("in one host", () => {
  let host: Awaited<ReturnType<typeof startHost>>;
  beforeAll(async () => {
    host = await startHost();
  });
  afterAll(() => host.stop());
  test.sequential.for(Object.keys(cases))("%s", (name) => host.check(name));
});
