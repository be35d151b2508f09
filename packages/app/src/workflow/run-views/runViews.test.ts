import type { WorkflowCommand, WorkflowDelivery, WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { beforeEach, describe, expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import { expandNode, workflowNode as node, workflowAttempts, workflowRun } from "../../../test/workflowRuns";
import { buildWorkflowNodeHierarchy } from "../model/hierarchy";
import { createWorkflowStructureMemo } from "../model/phases";
import { listWorkflowReports } from "./deliveries";
import { summarizeExpansion } from "./expansion";
import { buildWorkflowPhaseRows, isPhaseOpenByDefault, phaseState, windowPhases } from "./phaseRows";
import {
  buildWorkflowEditCommand,
  canAppendWorkflowRequirements,
  newPlanEditForm,
  type PlanEditForm,
} from "./planEdit";
import { formatCompactTokens, groupCurrentWorkflowWork, workflowNodeRelations } from "./workGroups";

beforeEach(speakEnglish);

describe("phases", () => {
  const rowsOf = (nodes: readonly WorkflowNode[]) => buildWorkflowPhaseRows(createWorkflowStructureMemo()(nodes));
  /** One step a phase. */
  const chain = (length: number, statusOf: (index: number) => WorkflowNode["status"]) =>
    Array.from({ length }, (_, index) =>
      node(`n${index}`, statusOf(index), index === 0 ? {} : { after: [`n${index - 1}`] }),
    );

  test("an expansion gives its phase the title, and its place to its children", () => {
    const children = [node("a", "succeeded", { parentID: "Each file" })];
    const [row] = rowsOf([expandNode("Each file", "succeeded", ["a"]), ...children]);
    expect([row?.title, row?.nodes.map(({ id }) => id)]).toEqual(["Each file", ["a"]]);
    const [broken] = rowsOf([expandNode("Each file", "failed", ["a"]), ...children]);
    expect(broken?.nodes.map(({ id }) => id)).toEqual(["Each file", "a"]);
    expect(rowsOf([node("a"), node("b")])[0]?.title).toBe("Phase 1");
  });

  test("a long run opens where something happens", () => {
    const rows = rowsOf(
      chain(60, (index) => (index < 29 ? "succeeded" : index === 29 || index === 55 ? "running" : "pending")),
    );
    const { earlier, shown, remaining } = windowPhases(rows, 20, false);
    expect([earlier, shown.length, remaining]).toEqual([28, 21, 11]);
    expect(shown.at(-1)).toMatchObject({ row: { id: "depth-55" }, followsGap: true });
    expect(windowPhases(rows, 20, true)).toMatchObject({ earlier: 0, remaining: 38 });
  });

  test("finished phases are folded, unless the whole run is small and over", () => {
    const done = chain(2, () => "succeeded");
    const [row] = rowsOf(done);
    if (!row) throw new Error("No phase");
    expect(isPhaseOpenByDefault(row, workflowRun(1, { nodes: done }))).toBe(false);
    expect(isPhaseOpenByDefault(row, workflowRun(1, { nodes: done, status: "succeeded" }))).toBe(true);
    const large = workflowRun(1, { nodes: chain(31, () => "succeeded"), status: "succeeded" });
    expect(isPhaseOpenByDefault(row, large)).toBe(false);
    expect([phaseState(row, "synced"), phaseState(row, "reconnecting")]).toEqual(["succeeded", "unknown"]);
  });
});

test("steps are grouped by what they ask of the user", () => {
  const nodes = [
    expandNode("x", "failed", ["a", "gone"]),
    node("a", "running", { parentID: "x" }),
    node("b", "cancelled"),
    node("c", "interrupted"),
    node("d", "superseded"),
  ];
  const { groups, stopped, unresolved } = groupCurrentWorkflowWork(nodes, buildWorkflowNodeHierarchy(nodes));
  expect(groups.map(({ id, nodes: members }) => `${id}: ${members.map((each) => each.id).join(" ")}`)).toEqual([
    "working: a",
    "attention: x c",
    "pending: ",
    "ended: b",
  ]);
  expect([stopped, unresolved]).toEqual([1, 1]);
});

test.each<[status: string, count: string, nodes: readonly WorkflowNode[], run?: WorkflowRun["status"]]>([
  ["failed", "1/3", [expandNode("x", "waiting", ["a", "b", "gone"]), node("a", "succeeded"), node("b", "failed")]],
  ["running", "0/1", [expandNode("x", "running", ["a"]), node("a", "interrupted")]],
  ["pending", "Awaiting expansion", [expandNode("x", "pending")]],
  ["pending", "Incomplete", [expandNode("x", "pending")], "interrupted"],
  ["succeeded", "Incomplete", [expandNode("x", "succeeded")]],
  ["succeeded", "No subtasks", [expandNode("x", "succeeded", [])]],
])("an expansion is %s: %s", (status, count, nodes, run = "running") => {
  const [entry] = buildWorkflowNodeHierarchy(nodes).roots;
  expect(entry && summarizeExpansion(entry, { status: run })).toMatchObject({ status, count });
});

test("a step's neighbours may be gone", () => {
  const nodes = [node("a"), node("b", "pending", { after: ["a", "gone"] }), node("c", "superseded", { after: ["b"] })];
  const { predecessors, successors } = workflowNodeRelations(nodes, "b");
  expect(predecessors).toEqual([
    { id: "a", node: nodes[0] },
    { id: "gone", node: undefined },
  ]);
  expect(successors).toEqual([{ id: "c", node: nodes[2] }]);
  expect([999, 1000, 999_999, 1_000_000].map(formatCompactTokens)).toEqual(["999", "1.0k", "1000.0k", "1.0m"]);
});

describe("changing a run", () => {
  const nodes = [node("a", "running"), node("b", "pending", { after: ["a"] }), node("c", "pending", { after: ["b"] })];
  const run = workflowRun(1, { nodes });
  const build = (fields: Partial<PlanEditForm>, of: WorkflowRun = run): WorkflowCommand | undefined =>
    buildWorkflowEditCommand(of, { ...newPlanEditForm(run, 1), mode: "plan", reason: "Because", ...fields });

  test.each<[name: string, fields: Partial<PlanEditForm>, run?: WorkflowRun]>([
    ["only blanks", { mode: "requirements", requirement: "  " }],
    ["no reason", { reason: " ", remove: ["c"] }],
    ["nothing to change", { requirement: "Name the units" }],
    ["a title without a task", { title: "Publish", remove: ["c"] }],
    ["a step that others wait for", { remove: ["b"] }],
    [
      "a step that has begun",
      { remove: ["c"] },
      workflowRun(2, { nodes: [...nodes.slice(0, 2), node("c", "running")] }),
    ],
    ["a finished run without a new step", { remove: ["c"] }, workflowRun(2, { nodes, status: "succeeded" })],
  ])("not with %s", (_name, fields, of) => {
    expect(build(fields, of)).toBeUndefined();
  });

  test("the command says what was written", () => {
    expect(build({ mode: "requirements", requirement: " Name the units " })).toEqual({
      type: "requirements.append",
      text: "Name the units",
    });
    expect(build({ remove: ["c", "c"] })).toEqual({ type: "plan.revise", reason: "Because", remove: ["c"], add: [] });
    const followup = build({
      title: "Publish",
      prompt: "Do it",
      remove: ["c"],
      dependencies: ["a", "c"],
      requirement: "Soon",
    });
    expect(followup).toMatchObject({
      remove: ["c"],
      add: [{ id: "ostrel_followup_1", title: "Publish", dependencies: ["a"], profile: "research" }],
      requirements: "Soon",
    });
    expect(followup).not.toHaveProperty("add.0.workspaceRef");
  });

  test("a revision that was put aside goes on with all that can still be chosen", () => {
    const workspaces = { docs: { directory: "/docs" }, site: { directory: "/site" } };
    const written: PlanEditForm = {
      ...newPlanEditForm(run, 1),
      mode: "plan",
      reason: "Because",
      remove: ["c"],
      workspaceRef: "docs",
      dependencies: ["a", "b"],
    };
    const again = (changes: Partial<WorkflowRun>, form = written) =>
      newPlanEditForm(workflowRun(2, { nodes, workspaces, ...changes }), 1, form);
    expect(again({})).toEqual(written);
    const later = again({ nodes: [node("a"), node("b", "superseded"), node("c", "running")], workspaces: {} });
    expect(later).toMatchObject({ remove: [], workspaceRef: "", dependencies: ["a"] });
    expect(later.lost).toEqual(["remove", "dependencies", "workspaceRef"]);
    expect(again({}, later).lost).toEqual(later.lost);
  });

  test("requirements need a step that can still follow them", () => {
    const failed = node("a", "failed", { attempts: workflowAttempts(2) });
    const used = workflowRun(1, { status: "failed", plan: { nodes: [], maxAttempts: 2 }, nodes: [failed] });
    expect(canAppendWorkflowRequirements(used)).toBe(false);
    expect(canAppendWorkflowRequirements({ ...used, plan: { nodes: [] } })).toBe(true);
    expect(newPlanEditForm(used, 1).mode).toBe("plan");
    const taken = workflowRun(1, { nodes: [node("ostrel_followup_1"), node("ostrel_followup_1_1")] });
    expect(newPlanEditForm(taken, 1).nodeID).toBe("ostrel_followup_1_2");
  });
});

test("the report that counts comes first, then the newest", () => {
  const report = (id: string, createdAt: number, fields: Partial<WorkflowDelivery> = {}): WorkflowDelivery => ({
    id,
    nodeID: "a",
    artifactID: id,
    title: id,
    planVersion: 1,
    createdAt,
    kind: "stage",
    ...fields,
  });
  const list = (...deliveries: readonly WorkflowDelivery[]) =>
    listWorkflowReports({ deliveries, planVersion: 2 }).map(({ id }) => id);
  expect(list(report("a", 1), report("b", 3), report("c", 2, { kind: "final", planVersion: 2 }))).toEqual([
    "c",
    "b",
    "a",
  ]);
  expect(list(report("a", 1), report("b", 3, { kind: "final" }))).toEqual(["a", "b"]);
  expect(list(report("a", 1), report("b", 3, { artifactID: "a" }))).toEqual(["b"]);
});
