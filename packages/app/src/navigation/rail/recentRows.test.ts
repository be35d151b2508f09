import { expect, test } from "vitest";
import { testSession } from "../../../test/runtime";
import { DEFAULT_SESSION_FILTER } from "../../session/lists/catalogue";
import { storedSessionKey } from "../../util/ids";
import { buildRecentSessionRows, groupRecentSessions, orderRecentSection, type RecentSessionRow } from "./recentRows";

const HOUR = 3_600_000;
const NOW = Date.UTC(2026, 11, 26, 12);

function row(id: string, hoursAgo: number, fields: Partial<RecentSessionRow> = {}): RecentSessionRow {
  const time = NOW - hoursAgo * HOUR;
  return {
    directory: "/a",
    projectName: "a",
    session: testSession(id, { time: { created: time, updated: time } }),
    status: "done",
    running: false,
    interactionTime: time,
    attention: false,
    ...fields,
  };
}
const names = (rows: readonly RecentSessionRow[]) => rows.map(({ session }) => session.id).join(" ");

test("the recent section holds what runs, what waits and the last five of a day", () => {
  const rows = [
    row("old", 40),
    row("waits", 50, { attention: true }),
    row("runs", 60, { running: true }),
    ...[1, 2, 3, 4, 5, 6].map((age) => row(`r${age}`, age)),
  ];
  expect(names(orderRecentSection(rows, [], NOW))).toBe("r1 r2 r3 r4 r5 waits runs");
});

test("rows keep their places, and a new one comes in at the top", () => {
  const order = ["r3", "gone", "r1"].map((id) => storedSessionKey("/a", id));
  const rows = [row("r1", 1), row("r2", 2), row("r3", 3)];
  expect(names(orderRecentSection(rows, order, NOW))).toBe("r2 r3 r1");
});

test("an older row neither comes in while a newer one runs, nor jumps over others when one is gone", () => {
  const ages = [1, 2, 3, 4, 5, 6];
  const order = ages.slice(0, 5).map((age) => storedSessionKey("/a", `r${age}`));
  const rows = ages.map((age) => row(`r${age}`, age, { running: age === 2 }));
  expect(names(orderRecentSection(rows, order, NOW))).toBe("r1 r2 r3 r4 r5");
  expect(names(orderRecentSection(rows.slice(1), order, NOW))).toBe("r2 r3 r4 r5 r6");
});

test("while nothing is known of the conversations, after a start, all that stood there stay", () => {
  const order = ["r1", "waits", "r2", "r3", "r4", "r5"].map((id) => storedSessionKey("/a", id));
  const fields = { status: "unknown" } as const;
  const rows = [...[1, 2, 3, 4, 5, 6].map((age) => row(`r${age}`, age, fields)), row("waits", 30, fields)];
  expect(names(orderRecentSection(rows, order, NOW))).toBe("r1 waits r2 r3 r4 r5");
});

test("a copy counts as used when it was made, however old its requests are", () => {
  const facts = { status: "done", running: false, userTime: NOW - 50 * HOUR } as const;
  const [copy] = buildRecentSessionRows([{ ...row("copy", 1), activity: NOW }], () => facts);
  expect(copy?.interactionTime).toBe(NOW - HOUR);
});

test("projects stand in the order of their last use, those without a conversation at the end", () => {
  const rows = [row("a1", 5), row("b1", 1, { directory: "/b" }), row("a2", 2)];
  const groupsOf = (filter = {}) =>
    groupRecentSessions(rows, ["/empty", "/a", "/b"], { ...DEFAULT_SESSION_FILTER, ...filter }, NOW).map(
      ({ directory, rows: shown }) => `${directory}: ${names(shown)}`,
    );
  expect(groupsOf()).toEqual(["/b: b1", "/a: a2 a1", "/empty: "]);
  expect(groupsOf({ direction: "asc" })[1]).toBe("/a: a1 a2");
});
