import { expect, it, vi } from "vitest";
import { createStopRequestRegistry } from "./stopRequests";

const S = ["/w", "ses_1"] as const;

it("keeps a request until it is acknowledged, or for two minutes, and tells of each change", () => {
  let time = 0;
  const stops = createStopRequestRegistry({ now: () => time });
  const heard = vi.fn();
  stops.subscribeStopRequests(heard);
  stops.acknowledgeStopRequest(...S);
  stops.clearStopRequests();
  expect(heard).not.toHaveBeenCalled();

  stops.recordStopRequest(...S);
  expect([stops.isStopRequestPending(...S), stops.isStopRequestPending("/w", "ses_2")]).toEqual([true, false]);
  stops.acknowledgeStopRequest(...S);
  expect(stops.isStopRequestPending(...S)).toBe(false);
  expect(heard).toHaveBeenCalledTimes(2);

  stops.recordStopRequest(...S);
  time = 120_000;
  expect(stops.isStopRequestPending(...S)).toBe(true);
  time += 1;
  expect(stops.isStopRequestPending(...S)).toBe(false);
});
