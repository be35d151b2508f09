import type { ShellRecord } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { filterShellRunGroups, groupShellRuns } from "./shellRuns";

const run = (id: string, startedAt: number, fields: Partial<ShellRecord> = {}): ShellRecord => ({
  id,
  sessionID: "ses_1",
  type: "shell",
  command: "npm test",
  status: "exited",
  exitCode: 0,
  startedAt,
  exitedAt: startedAt + 1,
  ...fields,
});

test("failures that a later run has mended are resolved", () => {
  const runs = [run("c", 3), run("a", 1, { exitCode: 1 }), run("b", 2, { status: "killed", termination: "timeout" })];
  const groups = groupShellRuns(runs, "/work");
  expect(groups).toMatchObject([{ attemptCount: 3, resolvedFailureCount: 2, resolved: true, latest: { id: "c" } }]);
  expect(filterShellRunGroups(groups, { hideResolved: true })).toEqual([]);
  const [stillRunning] = groupShellRuns([...runs, run("d", 0, { status: "running" })], "/work");
  expect(stillRunning).toMatchObject({ displayOutcome: "running", resolved: false });
});

test("test runs that differ in their ports are one command, empty commands never are", () => {
  const ports = [1, 2].map((port) =>
    run(`p${port}`, port, { command: `env ORVANE_E2E_PORT=${port} bun run e2e:road` }),
  );
  expect(groupShellRuns(ports, "/work")).toHaveLength(2);
  expect(groupShellRuns(ports, "/work", { normalizeDynamicE2EPorts: true })).toMatchObject([
    { command: "bun run e2e:road" },
  ]);
  expect(groupShellRuns([run("x", 1, { command: " " }), run("y", 2, { command: "" })], "/work")).toHaveLength(2);
});

test.each([
  ["without its password", "DB_PASSWORD=tide npm test", "DB_PASSWORD=[REDACTED] npm test"],
  ["as it was written if it has none", String.raw`sh -c "echo \"tide\""`, String.raw`sh -c "echo \"tide\""`],
])("a command is shown %s", (_, written, command) => {
  const [group] = groupShellRuns([run("a", 1, { command: written })], "/work");
  expect(group).toMatchObject({ description: command, display: { command } });
});
