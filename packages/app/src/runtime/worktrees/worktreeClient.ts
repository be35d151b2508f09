import { asPlainRecord, isNonBlankText, isPlainRecord } from "@ostrel/protocol/records";
import { ApiResponseError, callEngine } from "../../util/engineHttp";
import type { EngineTransport } from "../wire/transport";

const NO_REPOSITORY = "当前目录不是 Git 仓库，无法创建隔离工作树。";

export interface CreatedWorktree {
  readonly name: string;
  readonly branch: string;
  readonly directory: string;
}

const ROUTE = "/experimental/worktree";

function isOutsideGit(error: unknown): boolean {
  if (!(error instanceof ApiResponseError)) return false;
  return asPlainRecord(error.body)?.["name"] === "WorktreeNotGitError" || /only supported for git/i.test(error.message);
}

export async function listWorktrees(transport: EngineTransport, directory: string): Promise<string[]> {
  const reply = await callEngine(transport, ROUTE, { directory });
  if (!Array.isArray(reply) || !reply.every(isNonBlankText)) throw new Error("Invalid worktree list");
  return [...new Set(reply)];
}

export async function createWorktree(
  transport: EngineTransport,
  directory: string,
  body: object = {},
): Promise<CreatedWorktree> {
  const reply = await callEngine(transport, ROUTE, { directory, method: "POST", body }).catch((error: unknown) => {
    throw isOutsideGit(error) ? new Error(NO_REPOSITORY) : error;
  });
  if (isPlainRecord(reply)) {
    const { name, branch, directory: created } = reply;
    if (typeof name === "string" && typeof branch === "string" && typeof created === "string") {
      return { name, branch, directory: created };
    }
  }
  throw new Error("Invalid worktree response");
}
