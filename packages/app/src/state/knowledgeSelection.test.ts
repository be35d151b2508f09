import { expect, it } from "vitest";
import { isValidKnowledgeSelection } from "./knowledgeSelection";

const id = (number: number) => `prj_${String(number).padStart(36, "0")}`;
const selection = {
  endpoint: "https://knowledge.example",
  actorID: "me",
  projectId: id(1),
  projectName: "One",
  generation: 0,
};
const reference = { projectId: id(2), projectName: "Two" };
const many = (count: number) => Array.from({ length: count }, (_, index) => ({ ...reference, projectId: id(index) }));

it.each<[fields: object, isValid: boolean]>([
  [{ extra: 1 }, true],
  [{ projectId: "prj_1" }, false],
  [{ endpoint: "ftp://x" }, false],
  [{ actorID: "" }, false],
  [{ generation: 0.5 }, false],
  [{ scope: "always" }, false],
  [{ references: [reference] }, false],
  [{ publishProjectId: id(1) }, false],
  [{ references: [], publishProjectId: null }, false],
  [{ references: [], publishProjectId: id(1) }, true],
  [{ references: [reference], publishProjectId: null }, true],
  [{ references: [reference, reference], publishProjectId: null }, false],
  [{ references: many(20), publishProjectId: null }, true],
  [{ references: many(21), publishProjectId: null }, false],
  [{ projectDetails: [{ projectId: id(1), role: "editor", entryPath: "a/b" }] }, true],
  [{ projectDetails: [{ projectId: id(1), extra: 1 }] }, false],
  [{ projectDetails: [{ projectId: id(1), entryPath: "--help" }] }, false],
])("a selection with %j is valid: %s", (fields, isValid) => {
  expect(isValidKnowledgeSelection({ ...selection, ...fields })).toBe(isValid);
});
