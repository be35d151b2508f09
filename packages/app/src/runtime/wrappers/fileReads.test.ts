import { expect, test } from "vitest";
import { settle, testClock } from "../../../test/clock";
import { testEngine } from "../../../test/engine";
import { engineRequest } from "../../util/engineHttp";
import { wrapFetch } from "../wire/transport";
import { createFileReads } from "./fileReads";

test("files that can't be read hold up only the files of their own workspace", async () => {
  const clock = testClock();
  const engine = testEngine(
    [
      { get: "/file", reply: [], delayMs: 100 },
      { get: "/vcs", reply: {} },
    ],
    clock,
  );
  const transport = wrapFetch(engine, createFileReads());
  const read = (directory: string, path = "/file") => engineRequest(transport, path, { directory });
  const reads = [read("/a"), read("/a"), read("/a"), read("/a", "/vcs"), read("/b")];
  await settle();
  const running = () => engine.requests.map((request) => request.headers["x-orvane-directory"]);
  expect(running()).toEqual(["/a", "/a", "/a", "/b"]);
  await clock.advance(200);
  expect((await Promise.all(reads)).every((response) => response.ok)).toBe(true);
});
