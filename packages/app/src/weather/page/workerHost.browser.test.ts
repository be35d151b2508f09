import { expect, test, vi } from "vitest";
import { testClock } from "../../../test/clock";
import { defaultWeatherStats, type PageMessage } from "../renderer/protocol";
import { createWeatherWorkerHost } from "./workerHost";

const GPU = "ANGLE (Intel, Mesa Intel(R) UHD Graphics 620 (KBL GT2), OpenGL 4.6)";
const RAIN = { code: "rain", part: "day", night: false } as const;

function start(canvas = document.createElement("canvas"), graphics = GPU) {
  const clock = testClock();
  const posted: PageMessage[] = [];
  const worker = Object.assign(new EventTarget(), {
    postMessage: (message: PageMessage) => void posted.push(message),
    terminate: vi.fn(),
    onmessage: null,
    onmessageerror: null,
    onerror: null,
  });
  const heard = { onError: vi.fn(), onStateChange: vi.fn(), onSample: vi.fn() };
  const startWorker = vi.fn(() => worker as Worker);
  const host = createWeatherWorkerHost(canvas, { ...heard, timers: clock, graphics: () => graphics, startWorker });
  posted.length = 0;
  heard.onStateChange.mockClear();
  const say = (data: object) => worker.dispatchEvent(new MessageEvent("message", { data }));
  const ready = (sequence: number, input: object, transitioning = false) =>
    say({
      type: "ack",
      sequence,
      stats: {
        ...defaultWeatherStats,
        phase: "ready",
        transitioning,
        resources: { programs: 2, textures: 1, buffers: 0 },
        assets: { inputKey: JSON.stringify(input) },
      },
    });
  const showRain = async () => {
    host?.update(RAIN, true);
    host?.resize(800, 600, 1);
    host?.resume();
    await clock.advance(0);
  };
  return { host, canvas, clock, posted, worker, startWorker, say, ready, showRain, ...heard };
}

test("sends a burst of wishes as one, and of a dragged window only the size where it rests", async () => {
  const { host, canvas, clock, posted, showRain } = start();
  await showRain();
  expect(posted.splice(0)).toMatchObject([{ sequence: 3, state: { input: RAIN, active: true, immediate: true } }]);
  for (const width of [810, 820, 830]) {
    host?.resize(width, 600, 1);
    await clock.advance(100);
  }
  await clock.advance(20);
  expect(posted).toMatchObject([
    { state: { size: { width: 800 }, qualitySuspended: true, immediate: false } },
    { state: { size: { width: 830 }, qualitySuspended: false } },
  ]);
  expect(start(canvas).host).toBeNull();
});

test("tells of readiness only for what is wished now, once, and again when the fade ends", async () => {
  const { ready, showRain, onStateChange, onSample } = start();
  await showRain();
  ready(2, RAIN);
  expect(onSample).not.toHaveBeenCalled();
  ready(3, { ...RAIN, code: "snow" });
  expect(onStateChange).not.toHaveBeenCalled();
  for (const transitioning of [true, true, false]) ready(3, RAIN, transitioning);
  expect(onStateChange.mock.calls).toMatchObject([
    ["ready", { transitioning: true }],
    ["ready", { transitioning: false }],
  ]);
});

test("gives a worker half a second to release the GPU, and hears nothing of it afterwards", async () => {
  const { host, clock, worker, say, ready, showRain, onError } = start();
  await showRain();
  ready(3, RAIN);
  host?.dispose();
  say({ type: "error", message: "late" });
  await clock.advance(499);
  expect(worker.terminate).not.toHaveBeenCalled();
  await clock.advance(1);
  expect([worker.terminate.mock.calls.length, onError.mock.calls.length]).toEqual([1, 0]);
});

test("ends a worker that fails", () => {
  const { host, worker, say, onError } = start();
  say({ type: "error", message: "Worker WebGL2 is unavailable" });
  expect(onError.mock.calls).toEqual([[new Error("Worker WebGL2 is unavailable")]]);
  expect([worker.terminate.mock.calls.length, host?.getStats().phase]).toEqual([1, "failed"]);
});

test.each([
  "ANGLE (Google, Vulkan 1.3.0 (SwiftShader Device (Subzero) (0x0000C0DE)), SwiftShader driver)",
  "ANGLE (Mesa, llvmpipe (LLVM 15.0.6, 256 bits), OpenGL 4.5)",
  "ANGLE (Microsoft, Microsoft Basic Render Driver (0x0000008C) Direct3D11 vs_5_0 ps_5_0, D3D11)",
  "Apple Software Renderer",
])("starts no worker without a GPU: %s", (graphics) => {
  const { host, startWorker } = start(undefined, graphics);
  expect([host, startWorker.mock.calls.length]).toEqual([null, 0]);
});
