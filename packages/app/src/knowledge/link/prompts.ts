import type { WorkspaceKnowledgeBinding } from "../../state/knowledgeBindings";
import type { KnowledgePage } from "./pages";

/** What the agent is asked when the user hands it a piece of work with the knowledge service. */

export function buildKnowledgeQueryPrompt(
  query: string,
  page?: Pick<KnowledgePage, "path" | "revision">,
  target?: { readonly endpoint: string; readonly projectId: string },
): string {
  const revision = page?.revision ? `，固定版本 ${JSON.stringify(page.revision)}` : "";
  return [
    "请使用 knowledge 技能查询知识库。",
    ...(target
      ? [`Nexil：${JSON.stringify(target.endpoint)}`, `项目：${JSON.stringify(target.projectId)}`]
      : ["使用本次选择的默认知识库项目"]),
    query.trim() || "概述项目的架构与关键设计。",
    ...(page ? [`优先读取知识页面 ${JSON.stringify(page.path)}${revision}。`] : []),
    "用显式 --url 与 --project 参数读取以上目标，不切换工作区绑定。核对执行账号与来源，身份变化时停止。项目选择不改变账号权限，以 Nexil 返回的访问权限为准。列出实际读取的来源页面与版本。本次只查询，不修改知识库。",
  ].join("\n");
}

export function buildKnowledgePublishPrompt(path: string, endpoint: string, projectId: string): string {
  return [
    "请使用 knowledge 技能，将指定的去敏资料整理并发布到共享知识库。",
    `目标 Nexil：${JSON.stringify(endpoint)}`,
    `目标项目：${JSON.stringify(projectId)}`,
    `唯一允许用于本次发布的本地资料路径：${JSON.stringify(path.trim())}`,
    "所有操作显式传入 --url 与 --project，先核对执行身份、目标项目与发布权限；不切换工作区默认。读取已有目录和相关正文，取得真实 baseRevision 与 baseBlob，保留已有有效内容。只读取上述指定资料，不读取私密原件、凭据目录、环境变量值或整个源码树；若发现凭据，停止并报告位置，不复述其值。",
    "新增使用 create；修改使用 put 和 baseBlob。核对当前 CLI 契约后生成请求文件，使用稳定幂等键提交，保留 Change ID，确认 committed 与 revision，再按发布版本读回核对。不要把 accepted/applying 当作完成。区分历史记录与实时核验，不操作生产服务器，不改自动同步策略。",
    "最后给出新增/更新页面、发布版本、查询示例与未确认事项。",
  ].join("\n");
}

/** Asks for the verified results of one turn to be published. */
export function buildSaveTurnPrompt(turnID: string, target: WorkspaceKnowledgeBinding): string {
  const { endpoint, projectId, actorID, projectName } = target;
  const place = JSON.stringify({ endpoint, projectId, actorID, projectName });
  return [
    `请使用 knowledge 技能，将刚完成这一轮（用户消息 ${JSON.stringify(turnID)}）中已验证、值得复用的项目结论整理到 ${place}。`,
    "这次操作授权整理并发布该轮相关项目知识，继续在当前对话完成，不修改业务代码。按需核对已有页面，优先更新而非重复创建；只读或未验证内容不能升格为当前事实。仅使用本轮已经确认可共享的项目结论，不整体上传个人 Memory、聊天记录、私密资料或凭据。不改变记忆开关和保存规则。使用显式 --url、--project、--actor，按既有 checkout/edit/diff/publish/cite 流程保留基线与回执，冲突保留草稿；读回核验后简短报告页面、revision 与来源。如无值得共享的结论，说明即可，不制造更新。",
  ].join("\n");
}
