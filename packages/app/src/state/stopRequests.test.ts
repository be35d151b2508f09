import { expect, it, vi } from "vitest";
import { createStopRequestRegistry } from "./stopRequests";

const S = ["/w", "ses_1"] as const;

function open() {
  let time = 0;
  const registry = createStopRequestRegistry({ now: () => time });
  const heard = vi.fn();
  registry.subscribeStopRequests(heard);
  const types = () => heard.mock.calls.map(([change]) => change?.type);
  const pass = (ms: number) => {
    time += ms;
  };
  return { ...registry, types, pass };
}

it("takes the abort error for the result of a stop, also when the session became idle first", () => {
  const stops = open();
  expect(stops.consumeAbortForStopRequest(...S, "MessageAbortedError")).toBe(false);
  stops.recordStopRequest(...S);
  expect([stops.isStopRequestPending(...S), stops.isStopRequestPending("/w", "ses_2")]).toEqual([true, false]);
  expect(stops.consumeAbortForStopRequest(...S, new Error("Model is overloaded"))).toBe(false);
  stops.acknowledgeStopRequest(...S);
  expect(stops.isStopRequestPending(...S)).toBe(false);
  expect(stops.consumeAbortForStopRequest(...S, new Error("Session prompt  was canceled"))).toBe(true);
  expect(stops.consumeAbortForStopRequest(...S, "aborted by the user")).toBe(false);
  expect(stops.types()).toEqual(["requested", "acknowledged"]);
});

it("forgets a request after two minutes", () => {
  const stops = open();
  stops.recordStopRequest(...S);
  stops.pass(120_000);
  expect(stops.isStopRequestPending(...S)).toBe(true);
  stops.pass(1);
  expect(stops.isStopRequestPending(...S)).toBe(false);
  expect(stops.consumeAbortForStopRequest(...S, "aborted by user")).toBe(false);
});

it("tells only of what there was", () => {
  const stops = open();
  stops.failStopRequest(...S);
  stops.clearStopRequests();
  expect(stops.types()).toEqual([]);
  stops.recordStopRequest(...S);
  stops.failStopRequest(...S);
  expect(stops.types()).toEqual(["requested", "failed"]);
});
