import { expect, it } from "vitest";
import { testPage } from "../../test/page";
import {
  getWorkspaceKnowledgeBinding,
  isValidKnowledgeSelection,
  readKnowledgeProjectName,
  readRecentKnowledgeProjects,
  rememberKnowledgeProjectNames,
  saveWorkspaceKnowledgeBinding,
} from "./knowledgeLink";
import { SETTINGS_STORAGE_KEY } from "./settings";

const id = (number: number) => `prj_${String(number).padStart(36, "0")}`;
const account = { endpoint: "https://knowledge.example", actorID: "me" };
const selection = { ...account, projectId: id(1), projectName: "One", generation: 0 };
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

it("links a workspace, follows other windows and reports a failed save", () => {
  const page = testPage();
  const binding = { ...account, projectId: id(1), projectName: "One", maintain: true };
  saveWorkspaceKnowledgeBinding("/a", binding);
  expect(getWorkspaceKnowledgeBinding("/a")).toEqual(binding);
  expect(getWorkspaceKnowledgeBinding("/a")).toBe(getWorkspaceKnowledgeBinding("/a"));
  expect(page.events.map((event) => event.name)).toEqual(["ostrel:workspace-knowledge-changed"]);
  page.storage.refuseWrites();
  expect(() => saveWorkspaceKnowledgeBinding("/a")).toThrow("项目关联未能保存，请重试");
  page.storage.refuseWrites(false);
  page.writeElsewhere(SETTINGS_STORAGE_KEY);
  expect(getWorkspaceKnowledgeBinding("/a")).toBeUndefined();
});

it("remembers the names of the last 100 projects, by account", () => {
  testPage();
  const projects = Array.from({ length: 101 }, (_, index) => ({ id: id(index), name: `Project ${index}` }));
  rememberKnowledgeProjectNames(account.endpoint, account.actorID, projects);
  expect(readRecentKnowledgeProjects(account.endpoint, account.actorID)).toHaveLength(100);
  expect(readRecentKnowledgeProjects(account.endpoint, "other")).toEqual([]);
  expect(readKnowledgeProjectName({ ...account, projectId: id(100) })).toBe("Project 100");
  expect(readKnowledgeProjectName({ ...account, projectId: id(0) })).toBe("已选项目");
});
