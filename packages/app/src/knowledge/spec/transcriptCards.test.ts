import { expect, test } from "vitest";
import { answerMessage, partsIn, toolPart } from "../../../test/records";
import { createArchivedSelectionResolver } from "./archivedSelection";
import { buildSpecTranscriptCards, createSpecTranscriptSelector } from "./transcriptCards";

type Call = readonly [command: string, output?: object, status?: string];

const ACTIVE = "specs/changes/a";
const ARCHIVED = "specs/changes/archive/2026-03-01-a";
const ARCHIVE: Call = ["archive", { archivedTo: `/w/${ARCHIVED}` }];

const turn = (...calls: readonly Call[]) => ({
  directory: "/w",
  sessionID: "ses_1",
  messages: [answerMessage("msg_a", 1)],
  parts: partsIn(
    "msg_a",
    ...calls.map(([command, output = {}, status = "completed"], at) =>
      toolPart("spec", { status, input: { command, change: "a" }, output: JSON.stringify(output) }, { id: `p${at}` }),
    ),
  ),
});

test.each<[string, Call[], object[]]>([
  ["a running or unknown call", [["new", {}, "running"], ["list"]], []],
  [
    "a failure keeps what was known",
    [
      ["validate", { phase: "apply", tasks: { total: 2, done: 1 } }],
      ["validate", {}, "error"],
    ],
    [{ failed: true, phase: "apply", tasks: { total: 2, done: 1 } }],
  ],
  [
    "a status of the named change alone",
    [["status", { activeChanges: [{ slug: "b" }, { slug: "a", validation: { errors: 2 } }] }]],
    [{ slug: "a", errors: 2 }],
  ],
  [
    "a name used again after its archiving",
    [["new"], ARCHIVE, ["new"]],
    [
      { phase: "archived", changePath: ARCHIVED },
      { phase: "propose", changePath: ACTIVE },
    ],
  ],
  [
    "an archive outside the workspace",
    [["new"], ["archive", { archivedTo: `/else/${ARCHIVED}` }]],
    [{ phase: "propose", changePath: ACTIVE }],
  ],
])("cards: %s", (_, calls, cards) => {
  expect(buildSpecTranscriptCards(turn(...calls))).toMatchObject(cards);
});

test("the same calls give the same list", () => {
  const select = createSpecTranscriptSelector();
  const first = select(turn(["new"]));
  expect(select(turn(["new"]))).toBe(first);
  expect(select(turn(["new"], ARCHIVE))).not.toBe(first);
});

test.each([
  ["2026-03-01", ARCHIVED],
  ["2026-02-28", undefined],
])("on %s the panel follows an archived change to %s", (day, path) => {
  const input = { ...turn(ARCHIVE), selectedPath: ACTIVE, now: Date.parse(day) };
  expect(createArchivedSelectionResolver()(input)).toBe(path);
});
