import { expect, test } from "vitest";
import type { DiffHunkJob } from "./hunkJobs";
import { classifyDiffSize, computeHunksInWorker, countTextLines, type DiffHunkWorker } from "./workerHunks";

test.each([
  [16_384, 16_384, "inline"],
  [16_384, 16_385, "worker"],
  [1_048_576, 1_048_576, "worker"],
  [1_048_576, 1_048_577, "too-large"],
])("texts of %d and %d characters are compared: %s", (before, after, kind) => {
  expect(classifyDiffSize("x".repeat(before), "y".repeat(after)).kind).toBe(kind);
});

test.each([
  [undefined, undefined],
  ["", 0],
  ["a", 1],
  ["a\n", 1],
  ["a\r\nb", 2],
])("%j has %s lines", (text, lines) => expect(countTextLines(text)).toBe(lines));

function fakeWorker() {
  const jobs: DiffHunkJob[] = [];
  const worker: DiffHunkWorker = {
    onmessage: null,
    onerror: null,
    postMessage: (job) => void jobs.push(job),
    terminate: () => {},
  };
  return { worker, jobs };
}

test("answers find their caller in any order, and a dead worker fails them all and is replaced", async () => {
  const made = [fakeWorker(), fakeWorker()];
  let count = 0;
  const workerFactory = () => made[count++]?.worker ?? null;
  const [first, second] = [1, 2].map((name) => computeHunksInWorker(`${name}`, "a", "b", { workerFactory }));
  const [one, two] = made;
  const [a, b] = one?.jobs ?? [];
  const reply = (id = 0, file = "") =>
    one?.worker.onmessage?.(
      new MessageEvent("message", {
        data: { id, ok: true, hunks: [{ oldStart: 0, oldLines: 0, newStart: 0, newLines: 0, lines: [file] }] },
      }),
    );
  reply(b?.id, "second");
  await expect(second).resolves.toMatchObject([{ lines: ["second"] }]);
  one?.worker.onerror?.(Object.assign(new Event("error"), { message: "" }) as ErrorEvent);
  await expect(first).rejects.toThrow("diff hunk worker failed");
  reply(a?.id, "late");
  // This job is never answered: the next test has no worker.
  computeHunksInWorker("3", "a", "b", { workerFactory }).catch(() => {});
  expect(two?.jobs).toHaveLength(1);
});

test("without workers the page compares by itself", async () => {
  const hunks = await computeHunksInWorker("a", "1\n", "2\n", { workerFactory: () => null });
  expect(hunks[0]?.lines).toEqual(["-1", "+2"]);
});
