import { expect, it } from "vitest";
import { testPage } from "../../test/page";
import {
  readKnowledgeProjectName,
  readRecentKnowledgeProjects,
  rememberKnowledgeProjectNames,
} from "./knowledgeProjectNames";

const id = (number: number) => `prj_${String(number).padStart(36, "0")}`;
const account = { endpoint: "https://knowledge.example", actorID: "me" };

it("remembers the names of the last 100 projects, by account", () => {
  testPage();
  const projects = Array.from({ length: 101 }, (_, index) => ({ id: id(index), name: `Project ${index}` }));
  rememberKnowledgeProjectNames(account.endpoint, account.actorID, projects);
  expect(readRecentKnowledgeProjects(account.endpoint, account.actorID)).toHaveLength(100);
  expect(readRecentKnowledgeProjects(account.endpoint, "other")).toEqual([]);
  expect(readKnowledgeProjectName({ ...account, projectId: id(100) })).toBe("Project 100");
  expect(readKnowledgeProjectName({ ...account, projectId: id(0) })).toBe("已选项目");
});
