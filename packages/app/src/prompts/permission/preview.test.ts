import type { PermissionRequest } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { buildPermissionPreview, type DiffPreview, offersAlwaysAllow, permissionSubject, shownText } from "./preview";

const request = (permission: string, metadata: object, fields: Partial<PermissionRequest> = {}): PermissionRequest => ({
  id: "per_1",
  sessionID: "ses_1",
  permission,
  patterns: [],
  always: [],
  metadata: { ...metadata },
  ...fields,
});

function diffPreview(diff: string): DiffPreview {
  const preview = buildPermissionPreview(request("edit", { diff, filepath: "a.sql" }));
  if (preview?.kind !== "diff") throw new Error("no diff");
  return preview;
}

test("a long diff says how much it holds back", () => {
  const added = Array.from({ length: 25 }, (_, index) => `+line ${index}`);
  const { lines, hidden, additions } = diffPreview(`--- a.sql\n+++ a.sql\n@@ -0,0 +1,25 @@\n${added.join("\n")}\n`);
  expect(lines.map(({ text }) => text)).toEqual(["@@ -0,0 +1,25 @@", ...added.slice(0, 19)]);
  expect({ hidden, additions }).toEqual({ hidden: 6, additions: 25 });
});

test("a removed line that looks like a file header still shows", () => {
  const { lines, deletions } = diffPreview("--- a.sql\n+++ a.sql\n@@ -1,2 +1,1 @@\n--- drop the backups\n keep\n");
  expect(lines).toContainEqual({ kind: "del", text: "--- drop the backups" });
  expect(deletions).toBe(1);
});

test("a command shows exactly as it will run, except for its secrets", () => {
  const exact = String.raw`grep "a\"b" x | tee 'y z'`;
  expect(permissionSubject(request("bash", {}, { patterns: [exact] }), {})).toBe(exact);
  const parts = request("bash", { command: "git add a && rm b" }, { patterns: ["git add *", "rm *"] });
  expect(permissionSubject(parts, {})).toBe("git add a && rm b");
  const ssh = buildPermissionPreview(
    request("ssh_exec", { host: "h", username: "ada", port: 22, command: "deploy --token=s3cretvalue --now" }),
  );
  expect(ssh).toMatchObject({ kind: "ssh", target: "ada@h:22" });
  expect(JSON.stringify(ssh)).toContain("--now");
  expect(JSON.stringify(ssh)).not.toContain("s3cretvalue");
});

test.each([
  ["rm a\u202etxt.b", "rm a<U+202E>txt.b"],
  ["rm\u00a0a\u200b\rls", "rm<U+00A0>a<U+200B><U+000D>ls"],
  ["curl g\u0456thub.com", "curl g<U+0456>thub.com"],
  ["curl \u0430\u0440\u0440.com", "curl <U+0430><U+0440><U+0440>.com"],
  ["git commit -m '修复 файл.txt Δt 👩‍💻 ⚠️'\n\tls", "git commit -m '修复 файл.txt Δt 👩‍💻 ⚠️'\n\tls"],
])("no sign hides or imitates another: %j", (text, shown) => {
  expect(shownText(text)).toBe(shown);
});

test("a dangerous call can't be allowed for good", () => {
  expect(offersAlwaysAllow(request("bash", {}, { always: ["*"] }))).toBe(true);
  expect(offersAlwaysAllow(request("bash", {}))).toBe(false);
  const suppressed = { safetyCheck: { reason: "Restarts a service", suppressAlwaysAllow: true } };
  expect(offersAlwaysAllow(request("bash", suppressed, { always: ["*"] }))).toBe(false);
});
