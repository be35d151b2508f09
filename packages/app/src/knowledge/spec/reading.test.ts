import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { testPage } from "../../../test/page";
import { workspaceFiles } from "../../../test/workspaceFiles";
import { onPageEvent } from "../../util/pageEvents";
import { listSpecChanges, parseSpecChangeRef, readSpecChangeDetail, requirementBodies } from "./changes";
import { loadFirstActiveSpecChange } from "./firstChange";
import { createSpecPanel } from "./panel";
import type { SpecFiles } from "./reader";

const ROOT = "specs/changes/smooth";
const REF = parseSpecChangeRef(ROOT);
const change = (): Record<string, string> => ({
  [`${ROOT}/proposal.md`]: "# **Smooth** `it`\n## Why\n## What Changes\n## Grounding",
  [`${ROOT}/tasks.md`]: "- [ ] One",
  [`${ROOT}/deltas/a/spec.md`]: "## ADDED Requirements\n### Requirement: A\nIt MUST.\n#### Scenario: s",
});
const read = (texts: Record<string, string>) => readSpecChangeDetail(workspaceFiles(texts), "/w", REF);
const many = (count: number, path: (at: number) => string, text = "") =>
  Object.fromEntries(Array.from({ length: count }, (_, at) => [path(at), text]));

test.each<[string, Record<string, string>, string | undefined]>([
  ["six levels of deltas", { [`${ROOT}/deltas/1/2/3/4/5/6/spec.md`]: "" }, undefined],
  ["seven levels", { [`${ROOT}/deltas/1/2/3/4/5/6/7/spec.md`]: "" }, "limit"],
  ["a document with too many bytes", { [`${ROOT}/tasks.md`]: "é".repeat(140_000) }, "limit"],
  ["too many bytes in all", many(9, (at) => `${ROOT}/deltas/${at}/spec.md`, "x".repeat(240 * 1024)), "limit"],
  ["a file with an odd name", { [`${ROOT}/Notes #2?.md`]: "" }, undefined],
  ["requirements in a folder with an odd name", { [`${ROOT}/deltas/a:b/spec.md`]: "" }, "invalid-path"],
  ["deltas as a file", { [`${ROOT}/deltas`]: "" }, "invalid-response"],
  ["a change that is gone", { "specs/changes/other/tasks.md": "" }, "not-found"],
])("reading a change: %s", async (_, texts, code) => {
  const failure = await read(texts).then(
    () => undefined,
    (error) => error.code,
  );
  expect(failure).toBe(code);
});

test("odd folders are named and hide no change, nor does a change that can't be read", async () => {
  const { panel, request, load } = openPanel("ses_odd", {
    ...change(),
    "specs/changes/Big Plan?/tasks.md": "",
    "specs/changes/_template/tasks.md": "",
    "specs/changes/archive/2025-13-01-a/tasks.md": "",
    "specs/changes/broken/tasks.md": "x".repeat(300_000),
  });
  request(1, "specs/changes/broken");
  await load();
  expect(panel.getSnapshot()).toMatchObject({
    changes: [{ slug: "broken" }, { slug: "smooth" }],
    others: ["Big Plan?", "_template", "archive/2025-13-01-a"],
    archiveWarning: undefined,
    error: { text: "wb.spec.limit", path: "specs/changes/broken/tasks.md" },
  });
  panel.choose(ROOT);
  await load();
  expect(panel.getSnapshot()).toMatchObject({ error: undefined, detail: { ref: { slug: "smooth" } } });
});

test("of a long archive the newest changes are listed, and the panel says that there are more", async () => {
  const dayOf = (at: number) => new Date(Date.UTC(2025, 0, 1 + at)).toISOString().slice(0, 10);
  const archive = many(101, (at) => `specs/changes/archive/${dayOf(at)}-a/tasks.md`);
  const { panel, load } = openPanel("ses_long", { ...change(), ...archive });
  await load();
  const { changes, archiveWarning } = panel.getSnapshot();
  expect([changes.length, changes[1]?.slug, archiveWarning]).toEqual([101, "2025-01-02-a", "wb.spec.archiveWarning"]);
});

test("nothing outside the changes is read, whatever the engine lists", async () => {
  const files = workspaceFiles(change());
  const escaping: SpecFiles = {
    ...files,
    listFiles: async (...where) => (await files.listFiles(...where)).map((entry) => ({ ...entry, path: "etc/smooth" })),
  };
  await expect(listSpecChanges(escaping, "/w")).rejects.toMatchObject({ code: "invalid-path" });
  for (const path of ["specs/changes/../x", "specs/changes/archive", "specs/changes/archive/2025-02-30-a"]) {
    expect(() => parseSpecChangeRef(path), path).toThrow();
  }
});

test("a silent engine ends in a time-out", async () => {
  const timers = testClock();
  const silent: SpecFiles = { ...workspaceFiles({}), listFiles: () => new Promise(() => {}) };
  const failure = listSpecChanges(silent, "/w", { timers }).catch((error) => error.code);
  await timers.advance(15_000);
  expect(await failure).toBe("timeout");
});

test("the revision follows the documents, but not the record of knowledge", async () => {
  const first = await read(change());
  expect(requirementBodies(first)).toEqual(["It MUST.\n#### Scenario: s"]);
  expect((await read({ ...change(), [`${ROOT}/knowledge.md`]: "k" })).revision).toBe(first.revision);
  expect((await read({ ...change(), [`${ROOT}/design.md`]: "" })).revision).not.toBe(first.revision);
});

test("the brief takes the first active change", async () => {
  const texts = { "specs/changes/zeta/tasks.md": "", "specs/changes/archive/2025-01-01-a/tasks.md": "", ...change() };
  expect(await loadFirstActiveSpecChange(workspaceFiles(texts), "/w")).toMatchObject({
    slug: "smooth",
    phase: "apply",
  });
  expect(await loadFirstActiveSpecChange(workspaceFiles({}), "/w")).toBeNull();
});

function openPanel(sessionID: string, texts: Record<string, string>) {
  const timers = testClock();
  const files = workspaceFiles(texts);
  const panel = createSpecPanel({ files, directory: "/w", sessionID, isGoalActive: () => false, timers });
  const request = (id: number, changePath: string) => panel.follow({ directory: "/w", sessionID, changePath, id });
  const load = (archivedPath?: string) => Promise.all([panel.load(archivedPath), timers.advance(200)]);
  return { panel, request, load };
}

test("only what the user has seen is implemented", async () => {
  testPage();
  const sent: unknown[] = [];
  onPageEvent("ostrel:spec-submit-action", (detail) => {
    sent.push(Object.assign(Object(detail), { result: { status: "queued", queueID: "q" } }));
  });
  const texts = change();
  const { panel, request, load } = openPanel("ses_seen", texts);
  const confirm = async () => {
    panel.confirm();
    await expect.poll(() => panel.getSnapshot().busy).toBe(false);
  };
  request(1, ROOT);
  await load();
  panel.prepare("implement");
  texts[`${ROOT}/tasks.md`] = "- [ ] Something else";
  await confirm();
  await confirm();
  expect(sent).toEqual([]);
  expect(panel.getSnapshot()).toMatchObject({ actionError: "wb.spec.updated", confirmation: { stale: true } });

  panel.cancel();
  panel.prepare("implement");
  await confirm();
  expect(sent).toMatchObject([{ action: "implement", title: "Smooth it" }]);
  expect(panel.getSnapshot().confirmation).toBeUndefined();
});

test("the panel follows a change into the archive, but not while there is one of its name", async () => {
  const archived = "specs/changes/archive/2025-01-01-smooth";
  const texts: Record<string, string> = { ...change(), [`${archived}/tasks.md`]: "" };
  const { panel, request, load } = openPanel("ses_archived", texts);
  request(1, ROOT);
  await load(archived);
  expect(panel.getSnapshot().detail?.ref.id).toBe(ROOT);
  for (const path of Object.keys(change())) delete texts[path];
  await load(archived);
  expect(panel.getSnapshot()).toMatchObject({ selectedID: archived, detail: { ref: { id: archived } } });
});

test("the user's choice outlives the panel, until another change is asked for", async () => {
  const other = "specs/changes/other";
  const texts = { ...change(), [`${other}/tasks.md`]: "" };
  const first = openPanel("ses_choice", texts);
  first.request(1, ROOT);
  await first.load();
  first.panel.choose(other);

  const { panel, request, load } = openPanel("ses_choice", texts);
  request(1, ROOT);
  expect(panel.getSnapshot().selectedID).toBe(other);
  request(2, "specs/changes/gone");
  await load();
  expect(panel.getSnapshot()).toMatchObject({ error: { text: "wb.spec.selectCurrent" }, changes: { length: 2 } });
});
