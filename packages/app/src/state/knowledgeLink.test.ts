import { expect, it } from "vitest";
import { testPage } from "../../test/page";
import { getWorkspaceKnowledgeBinding, saveWorkspaceKnowledgeBinding } from "./knowledgeLink";
import { SETTINGS_STORAGE_KEY } from "./settings";

it("links a workspace, follows other windows and reports a failed save", () => {
  const page = testPage();
  const binding = {
    endpoint: "https://knowledge.example",
    actorID: "me",
    projectId: `prj_${"1".padStart(36, "0")}`,
    projectName: "One",
    maintain: true,
  };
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
