import type { MessagePart } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";

/** Marks the message that asks the local agent to fetch a cloud result. */
export const CLOUD_RETRIEVAL_METADATA_KEY = "ostrelCloudRetrieval";

/** Where the code lies inside the sandbox: no folder of this machine. */
const SANDBOX_PROJECT = "/workspace/project";

export function cloudRetrievalPrompt(taskID: string, worktree: string | undefined, directory: string): string {
  const isChildRepository = worktree && worktree !== SANDBOX_PROJECT && worktree !== directory;
  return [
    `请使用 cloud-ombrix 技能取回云端任务 ${taskID} 的成果，并接着帮我处理。`,
    isChildRepository
      ? `该云端任务关联的本地子仓库目录为 ${worktree}，若本地存在该目录请直接在其内取回独立 cloud 分支。`
      : "",
    `先读取该任务的结果与摘要；代码取回到独立 cloud 分支，当前仓库不匹配时保存到当前工作区下独立的 cloud-results/${taskID} 目录。`,
    "不要覆盖当前未提交修改、不要自动合并或应用补丁。取回后说明成果所在位置和关键变更，等待我的下一步要求。不要创建或重跑云端任务。",
  ].join("");
}

/** The task that a message fetches; nothing for any other message. */
export function cloudRetrievalTaskId(parts: readonly MessagePart[]): string | undefined {
  const [part] = parts;
  if (parts.length !== 1 || part?.type !== "text" || typeof part.text !== "string") return undefined;
  const mark = isPlainRecord(part.metadata) ? part.metadata[CLOUD_RETRIEVAL_METADATA_KEY] : undefined;
  const taskID = isPlainRecord(mark) ? mark["taskID"] : undefined;
  const isID = typeof taskID === "string" && /^\S{1,200}$/.test(taskID);
  return isID && part.text.includes(taskID) ? taskID : undefined;
}
