import { rmSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ShellTest } from "../src/chromium/test-channel";
import { startForTest } from "../src/chromium/testing";
import { buildTestHost } from "./build";
import { cases } from "./cases";

// Each case has a host, a browser and a data folder of its own.
let built: Awaited<ReturnType<typeof buildTestHost>>;
beforeAll(async () => {
  built = await buildTestHost("conformance-host.ts");
});
afterAll(() => rmSync(built.folder, { recursive: true, force: true }));

type FromCase = { result?: string; user?: keyof ShellTest; id: number; values: never[] };

test.concurrent.each(Object.keys(cases).map((name, index) => [name, index] as const))(
  "%s",
  async (name, index) => {
    const data = join(built.folder, `data-${index}`);
    const run = startForTest(built.main, { CASE_DATA: data, HOME: data, XDG_CONFIG_HOME: data });
    try {
      const result = await new Promise<string>((resolve) => {
        run.process.on("message", async ({ result, user, id, values }: FromCase) => {
          if (result !== undefined) resolve(result);
          if (!user) return;
          const act: (...given: never[]) => Promise<unknown> = run.shell[user];
          await act(...values).then(
            (value) => run.process.send({ answerTo: id, value }),
            (error: Error) => run.process.send({ answerTo: id, error: error.message }),
          );
        });
        run.process.send({ run: name });
        void run.ended.then((status) => resolve(`The host has ended with ${status}\n${run.output()}`));
      });
      expect(result).toBe("");
    } finally {
      await run.stop();
    }
  },
  30_000,
);
