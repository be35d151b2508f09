import { describe, expect, it } from "vitest";
import { createMemoryPressureWatch, memoryPressure, memoryPressureChanged } from "./memory-watch";
import { maxRendererWorkingSetBytes, parsePsRssBytes, parseTasklistRssBytes } from "./process-memory";

const MIB = 1024 ** 2;

describe("memory pressure", () => {
  it.each([
    [{ engineRSSBytes: 2_600_000_000, rendererBytes: 500 * MIB }, "warn", 0.81],
    [{ engineRSSBytes: 2_900_000_000 }, "critical", 0.9],
    [{ engineRSSBytes: 3 * 1024 * MIB * 0.795 }, "warn", 0.8],
    [{ engineRSSBytes: 100 * MIB }, "ok", 0.03],
  ])("%o", (reading, level, ratio) => {
    expect(memoryPressure(reading)).toMatchObject({ level, engine: { ratio } });
  });

  it("is told when it changes, and an empty sample clears no alarm", () => {
    const at = (engine: number) => memoryPressure({ engineRSSBytes: engine * 3 * 1024 * MIB });
    expect(memoryPressureChanged(null, at(0.5))).toBe(false);
    expect(memoryPressureChanged(null, at(0.85))).toBe(true);
    expect(memoryPressureChanged(at(0.85), at(0.851))).toBe(false);
    expect(memoryPressureChanged(at(0.85), at(0.86))).toBe(true);
    expect(memoryPressureChanged(at(0.85), null)).toBe(false);
    expect(memoryPressureChanged(at(0.85), at(0.5))).toBe(true);
    expect(memoryPressureChanged(at(0.5), at(0.6))).toBe(false);
  });

  it("samples one after another until it is disposed", async () => {
    const due: (() => void)[] = [];
    const sent: string[] = [];
    const readings = [0.85, Number.NaN, 0.1].map((part) => ({ rendererBytes: part * 1536 * MIB }));
    const watch = createMemoryPressureWatch({
      sample: async () => readings.shift() ?? {},
      onChange: ({ level }) => sent.push(level),
      timers: {
        now: () => 0,
        after(_delay, run) {
          due.push(run);
          return () => due.splice(due.indexOf(run) >>> 0, 1);
        },
      },
    });
    watch.start();
    for (let round = 0; round < 4; round += 1) {
      due.shift()?.();
      await new Promise(setImmediate);
    }
    expect(sent).toEqual(["warn", "ok"]);
    watch.dispose();
    watch.start();
    expect(due).toEqual([]);
  });
});

it("reads what the system's tools print", () => {
  expect([" 512000\n", "512000 kB", "1\n2", "", "-1"].map(parsePsRssBytes)).toEqual([
    524_288_000,
    undefined,
    undefined,
    undefined,
    undefined,
  ]);
  const row = '\r\n"orvane.exe","42","Console","1","123,456 K"\r\n';
  const french = '"orvane.exe","42","Console","1","123\u00a0456 Ko"';
  expect([row, french, "INFO: No tasks are running"].map(parseTasklistRssBytes)).toEqual([
    126_418_944,
    126_418_944,
    undefined,
  ]);
  const processes = [
    { type: "Browser", workingSetKiB: 900 },
    { type: "Renderer", workingSetKiB: 5 },
    { type: "Renderer", workingSetKiB: 7 },
  ];
  expect(maxRendererWorkingSetBytes(processes)).toBe(7168);
  expect(maxRendererWorkingSetBytes([])).toBeUndefined();
});
