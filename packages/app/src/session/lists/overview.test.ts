import type { PermissionRequest } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { settle } from "../../../test/clock";
import { testRuntime } from "../../../test/runtime";
import {
  event,
  partsByMessage,
  question,
  reply,
  SESSION,
  testInstance,
  text,
  user,
} from "../../../test/sessionRecords";
import { NO_SESSION_WORK } from "../lifecycle/workPartition";
import { classifyOverviewSession } from "../notices/overviewCategory";
import { notifyOverviewListeners, type OverviewMetadata } from "./overviewEvents";
import { type OverviewSnapshots, startOverviewPoller } from "./overviewPoller";

const busy = { type: "busy" } as const;
const permission: PermissionRequest = {
  ...{ id: "p", sessionID: SESSION, permission: "edit", patterns: [], always: [], metadata: {} },
};

test("other projects are read in turn, and events during a read win", async () => {
  const { runtime, page } = testRuntime([
    { get: "/permission", reply: [permission], delayMs: 10, times: 1 },
    { get: "/session/status", reply: { [SESSION]: busy } },
  ]);
  const { clock, engine } = page;
  let snapshots: OverviewSnapshots = new Map();
  const stop = startOverviewPoller(
    runtime,
    ["/a", "/b"],
    (next) => {
      snapshots = next;
    },
    clock,
  );
  await clock.advance(5);
  notifyOverviewListeners(
    runtime,
    event("permission.replied", { sessionID: SESSION, requestID: "p", reply: "once" }, "/a"),
  );
  await clock.advance(10);
  expect([...snapshots.keys()].sort()).toEqual(["/a", "/b"]);
  expect(snapshots.get("/a")).toMatchObject({ permissions: [], statuses: { [SESSION]: busy } });

  notifyOverviewListeners(runtime, event("session.status", { sessionID: SESSION, status: { type: "idle" } }, "/a"));
  expect(snapshots.get("/a")?.settledAt).toEqual({ [SESSION]: 15 });

  // After a failed read nothing is known: the old answer may be wrong by now.
  engine.answer({ get: "/question", status: 500 });
  await clock.advance(15_000);
  expect(snapshots.size).toBe(0);

  const asked = engine.requests.length;
  stop();
  await clock.advance(60_000);
  await settle();
  expect(engine.requests).toHaveLength(asked);
});

test("a list that is built anew goes on with what the last one knew, unless that is old", async () => {
  const { runtime, page } = testRuntime([{ get: "/session/status", reply: { [SESSION]: busy } }]);
  const { clock, engine } = page;
  /** What a list knows when something happens before it has read anything. */
  const knownAtStart = () => {
    let snapshots: OverviewSnapshots = new Map();
    const stop = startOverviewPoller(
      runtime,
      ["/a", "/b"],
      (next) => {
        snapshots = next;
      },
      clock,
    );
    notifyOverviewListeners(runtime, event("session.status", { sessionID: "ses_other", status: busy }, "/a"));
    return { known: () => [...snapshots.keys()].sort(), stop };
  };
  const first = knownAtStart();
  expect(first.known()).toEqual([]);
  await clock.advance(5);
  first.stop();

  await clock.advance(20_000);
  engine.answer({ get: "/session/status", reply: {}, delayMs: 14_000 });
  const second = knownAtStart();
  expect(second.known()).toEqual(["/a", "/b"]);
  await clock.advance(11_000);
  expect(second.known()).toEqual([]);
  second.stop();
  const late = knownAtStart();
  late.stop();
  expect(late.known()).toEqual([]);
});

const done = {
  messages: { [SESSION]: [user("u1", 1), reply("a1", "u1", 2)] },
  parts: partsByMessage(text("u1", "Hi"), text("a1", "Hello")),
};

test.each<[category: string, name: string, metadata: Partial<OverviewMetadata> | undefined]>([
  ["results", "an answer", {}],
  ["running", "at work", { statuses: { [SESSION]: busy } }],
  ["running", "a child at work", { statuses: { ses_child: busy } }],
  ["needed", "a request", { statuses: { [SESSION]: busy }, permissions: [permission] }],
  ["needed", "a child's question", { questions: [question("q", { sessionID: "ses_child" })] }],
  ["unknown", "a project that doesn't answer", undefined],
])("%s: %s", (category, _name, metadata) => {
  const instance = testInstance(done);
  const context = { instance, session: instance.sessions[0], ...NO_SESSION_WORK };
  const known = metadata && { statuses: {}, permissions: [], questions: [], observedAt: 1, settledAt: {}, ...metadata };
  expect(classifyOverviewSession(context, known, [SESSION, "ses_child"], true)).toBe(category);
  expect(classifyOverviewSession(context, known, [SESSION], false)).toBe("unknown");
  const unloaded = classifyOverviewSession({ ...context, instance: undefined }, known, [SESSION, "ses_child"], true);
  expect(unloaded).toBe(category === "results" ? "unknown" : category);
});
