import type { WorkflowNode } from "@ostrel/protocol/workflow";
import { describe, expect, test } from "vitest";
import { expandNode, workflowNode as node } from "../../../test/workflowRuns";
import { buildWorkflowNodeHierarchy, type WorkflowNodeEntry } from "./hierarchy";
import { createWorkflowStructureMemo, workflowDependencyPhases } from "./phases";
import { aggregateProgressCells, countWorkflowProgress, workflowProgressItems } from "./progress";

/** "a(b c(d))" */
const draw = (entries: readonly WorkflowNodeEntry[]): string =>
  entries.map(({ node: { id }, children }) => (children.length > 0 ? `${id}(${draw(children)})` : id)).join(" ");

const under = (parentID: string) => ({ parentID });

test.each<[name: string, tree: string, nodes: readonly WorkflowNode[]]>([
  [
    "children by their parent",
    "x(a b)",
    [expandNode("x", "running"), node("a", "running", under("x")), node("b", "pending", under("x"))],
  ],
  ["children by their expansion", "x(a)", [expandNode("x", "running", ["a", "gone"]), node("a")]],
  [
    "a child of two expansions belongs to none",
    "x y a",
    [expandNode("x", "running", ["a"]), expandNode("y", "running", ["a"]), node("a")],
  ],
  ["an agent has no children", "a b", [node("a"), node("b", "pending", under("a"))]],
  [
    "a wrong parent isn't replaced by a claim",
    "x a",
    [expandNode("x", "running", ["a"]), node("a", "pending", under("gone"))],
  ],
  ["replaced steps are left out", "a", [node("a"), node("b", "superseded")]],
  [
    "parents of each other",
    "x y",
    [expandNode("x", "running", [], under("y")), expandNode("y", "running", [], under("x"))],
  ],
  ["the first of two with one id", "a", [node("a", "running"), node("a", "failed")]],
])("%s", (_name, tree, nodes) => {
  expect(draw(buildWorkflowNodeHierarchy(nodes).roots)).toBe(tree);
});

test("a branch ends below its 16th ancestor", () => {
  const chain = Array.from({ length: 18 }, (_, index) =>
    expandNode(`n${index}`, "running", undefined, index === 0 ? {} : under(`n${index - 1}`)),
  );
  const { roots, byID } = buildWorkflowNodeHierarchy(chain);
  expect(roots.map(({ node: { id } }) => id)).toEqual(["n0", "n17"]);
  expect(byID.get("n15")?.children).toHaveLength(1);
});

test.each<[name: string, items: readonly string[], nodes: readonly WorkflowNode[]]>([
  ["nothing", [], []],
  [
    "announced children come before the present ones",
    ["x:missing:a pending ?", "b succeeded"],
    [expandNode("x", "waiting", ["a", "b"]), node("b", "succeeded", under("x"))],
  ],
  [
    "a replaced child is neither present nor missing",
    ["x waiting ?"],
    [expandNode("x", "waiting", ["a"]), node("a", "superseded")],
  ],
  ["an expansion without work counts for nothing", [], [expandNode("x", "succeeded", [])]],
  ["an expansion that told nothing is open", ["x succeeded ?"], [expandNode("x", "succeeded")]],
])("progress: %s", (_name, items, nodes) => {
  const seen = workflowProgressItems(nodes).map(
    ({ id, status, unresolved }) => `${id} ${status}${unresolved ? " ?" : ""}`,
  );
  expect(seen).toEqual(items);
});

test("steps are counted, and a long strip shows a cell a status", () => {
  const nodes = Array.from({ length: 25 }, (_, index) => node(`n${index}`, index < 5 ? "succeeded" : "pending"));
  expect(countWorkflowProgress([...nodes, node("old", "superseded")])).toEqual({ done: 5, total: 25 });
  expect(aggregateProgressCells(workflowProgressItems(nodes.slice(1)))).toHaveLength(24);
  expect(aggregateProgressCells(workflowProgressItems(nodes))).toEqual([
    { id: "succeeded", status: "succeeded", count: 5 },
    { id: "pending", status: "pending", count: 20 },
  ]);
});

describe("phases", () => {
  const phases = (nodes: readonly WorkflowNode[]) =>
    workflowDependencyPhases(nodes).map(
      ({ id, nodes: members }) => `${id}: ${members.map((each) => each.id).join(" ")}`,
    );

  test.each<[name: string, phases: readonly string[], nodes: readonly WorkflowNode[]]>([
    ["none", [], []],
    [
      "the longest way counts",
      ["depth-0: a", "depth-1: b", "depth-2: c"],
      [node("c", "pending", { after: ["a", "b"] }), node("a"), node("b", "pending", { after: ["a"] })],
    ],
    [
      "a step inside an expansion stands for all of it",
      ["depth-0: x", "depth-1: b"],
      [expandNode("x", "running", ["a"]), node("a"), node("b", "pending", { after: ["a", "gone"] })],
    ],
    [
      "a circle is one phase",
      ["depth-0: a b c"],
      [node("a", "pending", { after: ["b"] }), node("b", "pending", { after: ["a"] }), node("c")],
    ],
  ])("%s", (_name, expected, nodes) => {
    expect(phases(nodes)).toEqual(expected);
  });

  test("a remembered structure holds the nodes of now", () => {
    const read = createWorkflowStructureMemo();
    const before = [expandNode("x", "running", ["a"]), node("a"), node("b", "pending", { after: ["x"] })];
    read(before);
    const now = before.map((each) => ({ ...each, status: "succeeded" as const }));
    const { hierarchy, phases: current } = read(now);
    expect(hierarchy.byID.get("a")?.node).toBe(now[1]);
    expect(hierarchy.roots[0]?.children[0]?.node).toBe(now[1]);
    expect(current[1]?.nodes[0]).toBe(now[2]);
    expect(read([...now, node("c")]).phases[0]?.nodes).toHaveLength(2);
  });
});
