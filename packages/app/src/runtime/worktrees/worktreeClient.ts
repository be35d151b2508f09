import { asPlainRecord, isNonBlankText, isPlainRecord } from "@ostrel/protocol/records";
import { engineRequest } from "../../util/engineHttp";
import type { EngineTransport } from "../wire/transport";

const NO_REPOSITORY = "当前目录不是 Git 仓库，无法创建隔离工作树。";

export interface CreatedWorktree {
  readonly name: string;
  readonly branch: string;
  readonly directory: string;
}

async function requestWorktrees(
  transport: EngineTransport,
  directory: string,
  method: "GET" | "POST",
  body?: object,
): Promise<unknown> {
  const response = await engineRequest(transport, "/experimental/worktree", { directory, method, body });
  if (response.ok) return response.json();
  const reply = asPlainRecord(await response.json().catch(() => undefined)) ?? {};
  const detail = asPlainRecord(reply["data"])?.["message"] ?? reply["error"];
  const isOutsideGit =
    reply["name"] === "WorktreeNotGitError" || (typeof detail === "string" && /only supported for git/i.test(detail));
  if (isOutsideGit) throw new Error(NO_REPOSITORY);
  throw new Error(isNonBlankText(detail) ? detail.trim() : `HTTP ${response.status}`);
}

export async function listWorktrees(transport: EngineTransport, directory: string): Promise<string[]> {
  const reply = await requestWorktrees(transport, directory, "GET");
  if (!Array.isArray(reply) || !reply.every(isNonBlankText)) throw new Error("Invalid worktree list");
  return [...new Set(reply)];
}

export async function createWorktree(
  transport: EngineTransport,
  directory: string,
  body: object = {},
): Promise<CreatedWorktree> {
  const reply = await requestWorktrees(transport, directory, "POST", body);
  if (isPlainRecord(reply)) {
    const { name, branch, directory: created } = reply;
    if (typeof name === "string" && typeof branch === "string" && typeof created === "string") {
      return { name, branch, directory: created };
    }
  }
  throw new Error("Invalid worktree response");
}
