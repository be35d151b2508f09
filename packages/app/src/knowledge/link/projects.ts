import { type KnowledgeProject, type KnowledgeProjectList, readAccountSummary } from "@ostrel/protocol/knowledge";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { KnowledgeCall } from "../../composer/knowledge/bridge";
import { inLanguage } from "../../i18n/translate";
import { isWorkspaceKnowledgeBinding } from "../../state/knowledgeBindings";
import { knowledgeAccountStatusText } from "./accountStatus";

export function canWriteKnowledgeProject({ role }: Pick<KnowledgeProject, "role">): boolean {
  return role === "editor" || role === "writer" || role === "admin";
}

export function knowledgeProjectKindLabel({ catalog }: Pick<KnowledgeProject, "catalog">): string {
  if (catalog?.kind === "public") return inLanguage("公共方法", "Public methods");
  return catalog?.kind === "enterprise"
    ? inLanguage("企业资料", "Company material")
    : inLanguage("项目资料", "Project material");
}

/** A list that a project can be shown from. Whether it still fits the account is the caller's question. */
export function readProjectList(value: unknown): KnowledgeProjectList | undefined {
  const isProject = (project: unknown) =>
    isPlainRecord(project) &&
    [project["id"], project["name"], project["role"]].every((text) => typeof text === "string");
  const isList = (list: unknown): list is KnowledgeProjectList =>
    isPlainRecord(list) &&
    typeof list["endpoint"] === "string" &&
    isPlainRecord(list["actor"]) &&
    typeof list["actor"]["id"] === "string" &&
    Number.isSafeInteger(list["accountVersion"]) &&
    Array.isArray(list["projects"]) &&
    list["projects"].every(isProject);
  return isList(value) ? value : undefined;
}

/** The projects of the signed-in account, live and all fit to be linked. Throws what the user has to do otherwise. */
export async function loadAccountProjects(call: KnowledgeCall): Promise<KnowledgeProjectList> {
  const summary = readAccountSummary(await call({ action: "account-summary" }));
  if (!summary || summary.configuration === "none") throw new Error("请先在知识库设置中连接账号");
  if (summary.configuration !== "saved" || summary.runtimeApply !== "ready") {
    throw new Error(knowledgeAccountStatusText(summary));
  }
  const { accountVersion } = summary;
  const list = readProjectList(await call({ action: "project-list", expectedAccountVersion: accountVersion }));
  const profile = readAccountSummary(list?.summary)?.profile;
  const isCurrent =
    list &&
    !list.cached &&
    list.accountVersion === accountVersion &&
    profile?.endpoint === list.endpoint &&
    profile.actor.id === list.actor.id &&
    list.projects.every(({ id, name }) =>
      isWorkspaceKnowledgeBinding({
        endpoint: list.endpoint,
        actorID: list.actor.id,
        projectId: id,
        projectName: name,
        maintain: false,
      }),
    );
  if (!isCurrent) throw new Error("账号或项目列表已变化，请重新打开");
  return list;
}
