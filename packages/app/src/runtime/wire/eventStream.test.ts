import type { EngineEvent } from "@ostrel/protocol/engine";
import { expect, test, vi } from "vitest";
import { testStream } from "../../../test/engine";
import { testPage } from "../../../test/page";
import { openGlobalEventStream } from "./eventStream";
import { createEngineTransport } from "./transport";

test("waits longer after each attempt without data, and starts over after one with data", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const stream = testStream();
  const { engine, clock } = testPage({
    engine: [
      { get: "/global/event", status: 503, times: 3 },
      { get: "/global/event", stream },
    ],
  });
  const states: string[] = [];
  const events: EngineEvent[] = [];
  const opened = openGlobalEventStream(engine, {
    timers: clock,
    onEvent: (event) => events.push(event),
    onState: (state) => states.push(state),
  });
  const attempts = () => engine.requests.length;
  await clock.advance(0);
  for (const [waitMs, total] of [
    [250, 2],
    [500, 3],
    [1000, 4],
  ] as const) {
    await clock.advance(waitMs - 1);
    expect(attempts()).toBe(total - 1);
    await clock.advance(1);
    expect(attempts()).toBe(total);
  }
  stream.send({ payload: { type: "server.connected" } });
  stream.send("data: {broken}\n\n");
  stream.send('data: {"payload":\ndata: {"type":"split"}}\n\n');
  await clock.advance(0);
  expect(events.map((event) => event.payload.type)).toEqual(["server.connected", "split"]);
  stream.end();
  await clock.advance(1999);
  expect(attempts()).toBe(4);
  await clock.advance(1);
  expect(attempts()).toBe(5);
  stream.end(new Error("gone"));
  await clock.advance(250);
  expect(attempts()).toBe(6);
  expect(states).toEqual([
    ...["connecting", "connecting", "connecting", "connecting", "connected"],
    ...["reconnecting", "connected", "reconnecting", "connected"],
  ]);
  opened.close();
  await clock.advance(60_000);
  expect(attempts()).toBe(6);
  expect(clock.pending).toBe(0);
});

test("addresses with the password", () => {
  const { wsUrl, authedUrl, baseUrl } = createEngineTransport("https://host:1///", "a/b c");
  expect(baseUrl).toBe("https://host:1");
  expect(wsUrl("/pty/1/connect", { directory: "/w", rows: 3 })).toBe(
    "wss://host:1/pty/1/connect?directory=%2Fw&password=a%2Fb%20c",
  );
  expect(authedUrl("/x?a=1")).toBe("https://host:1/x?a=1&password=a%2Fb%20c");
  expect(createEngineTransport("http://host").authedUrl("/x")).toBe("http://host/x");
});
