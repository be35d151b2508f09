import { expect, test } from "vitest";
import { settle, testClock } from "../../../test/clock";
import { testEngine, testStream } from "../../../test/engine";
import { DIRECTORY, RUN, snapshotEvent, workflowRun } from "../../../test/workflowRuns";
import { createWorkflowHttpClient } from "./http";

const MIB = 1024 * 1024;

test.each([
  ["the engine's words", '{"message":"The workflow has ended"}', "The workflow has ended"],
  ["long words", JSON.stringify({ message: "x".repeat(300) }), "x".repeat(240)],
  ["empty words", '{"message":""}', "Workflow request returned HTTP 502."],
  ["other JSON", '{"error":"Busy","code":7}', "Workflow request returned HTTP 502."],
  ["a page", "<html><h1>Bad gateway</h1></html>", "Workflow request returned HTTP 502."],
])("a refusal with %s", async (_name, text, message) => {
  const refused = { status: 502, text };
  const engine = testEngine(
    [
      { get: "/workflow/*", ...refused },
      { get: "/workflow/*/events", ...refused },
    ],
    testClock(),
  );
  const http = createWorkflowHttpClient(engine);
  const detail = { kind: "http", status: 502, message };
  await expect(http.get(DIRECTORY, RUN)).rejects.toMatchObject({ detail });
  await expect(http.events(DIRECTORY, RUN, 0).next()).rejects.toMatchObject({ detail });
});

test("a stream is given up as soon as too much waits for its end", async () => {
  const stream = testStream();
  const engine = testEngine([{ get: "/workflow/*/events", stream }], testClock());
  const events = createWorkflowHttpClient(engine).events(DIRECTORY, RUN, 0);
  const large = snapshotEvent(workflowRun(1, { reason: "x".repeat(3 * MIB) }));
  const first = events.next();
  await settle();
  // The blank line that ends it comes in two pieces.
  stream.send(`event: x\r\ndata: ${JSON.stringify(large)}\r\n\r`);
  stream.send("\n: still there\n\n");
  expect((await first).value).toEqual(large);

  const second = expect(events.next()).rejects.toThrow("Workflow event frame exceeds the client limit.");
  stream.send(`data: ${"x".repeat(3 * MIB)}`);
  await settle();
  expect(stream.connections).toBe(1);
  stream.send("x".repeat(MIB));
  await second;
  expect(stream.connections).toBe(0);
});
