import {
  BUILTIN_KNOWLEDGE_ENDPOINT,
  DEFAULT_KNOWLEDGE_TOKEN_ENV,
  type KnowledgeProjectList,
  type KnowledgeWorkspaceStatus,
  readAccountSummary,
} from "@ostrel/protocol/knowledge";
import { asPlainRecord, filledTexts, isPlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import { askKnowledgeService, KnowledgeServiceError } from "../../composer/knowledge/bridge";
import { getDesktopBridge } from "../../util/bridge";
import { createStore } from "../../util/store";
import { type KnowledgeCredentialCode, KnowledgeCredentialError } from "../credentials/credentialError";
import { runKnowledgeCredentialRequest } from "../credentials/credentialRequest";
import { readProjectList } from "./projects";

/** A refusal of the knowledge service, with its own reason. */
class KnowledgeServiceReplyError extends KnowledgeCredentialError {
  override name = "KnowledgeServiceReplyError";
  readonly reason: string;

  constructor(reason: string) {
    const codes: Readonly<Record<string, KnowledgeCredentialCode>> = {
      unsupported: "unsupported",
      forbidden: "nexil_forbidden",
    };
    super(
      Object.hasOwn(codes, reason) ? (codes[reason] ?? "request_failed") : "request_failed",
      reason === "uncertain",
    );
    this.reason = reason;
  }
}

const NEEDS_TOKEN: readonly string[] = [
  "credential_missing",
  "credential_invalid",
  "nexil_unauthorized",
  "nexil_personal_required",
];

/** What went wrong, and what to do about it. */
function knowledgeWorkspaceFailure(error: unknown): string {
  if (!(error instanceof KnowledgeCredentialError)) return "暂时无法读取知识库连接。";
  const { code, uncertain } = error;
  if (uncertain) return "连接结果尚未确认，请刷新当前工作区状态后再操作。";
  if (error instanceof KnowledgeServiceReplyError && error.reason === "conflict") {
    return "账号或工作区已变化，请重新获取项目后再设置默认项目。";
  }
  if (code === "unsupported") return "当前 Engine 暂不支持共享凭据连接，请更新配套 Engine 后重试。";
  if (NEEDS_TOKEN.includes(code)) return "请先在 Knowledge Nexil 设置中保存并验证个人令牌。";
  if (code === "nexil_forbidden") return "当前账号没有此项目的访问权限。";
  if (code === "credential_store_unavailable") return "共享凭据存储暂不可用，请检查系统安全存储。";
  if (code === "nexil_timeout" || code === "timeout") return "读取超时，请稍后重试。";
  return "连接未完成，请检查 Nexil 网络和所选项目权限。";
}

type Action = "status" | "projects" | "connect";

export interface WorkspaceDefaultState {
  readonly status?: KnowledgeWorkspaceStatus | undefined;
  readonly list?: KnowledgeProjectList | undefined;
  readonly selected: string;
  readonly action?: Action | undefined;
  readonly error?: string | undefined;
  readonly saved: boolean;
  /** The user was asked whether to replace the present project. */
  readonly confirming: boolean;
  /** It isn't known whether the last connection was made. */
  readonly uncertain: boolean;
}

const INITIAL: WorkspaceDefaultState = {
  action: "status",
  selected: "",
  saved: false,
  confirming: false,
  uncertain: false,
};

const invalid = (uncertain = false) => new KnowledgeCredentialError("invalid_response", uncertain);

function readStatus(value: unknown): KnowledgeWorkspaceStatus {
  if (!isPlainRecord(value)) throw invalid();
  return {
    connection: stringOrEmpty(value["connection"]),
    verified: value["verified"] === true,
    ...filledTexts(value, "workspace", "endpoint", "projectId", "tokenEnv"),
  };
}

/** The project that the engine's command line uses in a workspace by default. */
export function createWorkspaceDefault(directory: string) {
  const store = createStore<WorkspaceDefaultState>(INITIAL);
  const patch = (change: Partial<WorkspaceDefaultState>) => store.update((state) => ({ ...state, ...change }));
  let running: AbortController | undefined;

  /** One action at a time: a new one ends the one before. */
  const run = async (action: Action, task: (signal: AbortSignal) => Promise<Partial<WorkspaceDefaultState>>) => {
    running?.abort();
    const controller = new AbortController();
    running = controller;
    const { signal } = controller;
    patch({ action, error: undefined, saved: false });
    try {
      const change = await task(signal);
      if (!signal.aborted) patch({ ...change, action: undefined });
    } catch (error) {
      if (signal.aborted) return;
      const isConflict = error instanceof KnowledgeServiceReplyError && error.reason === "conflict";
      const isUncertain = action === "connect" && error instanceof KnowledgeCredentialError && error.uncertain;
      patch({
        action: undefined,
        error: knowledgeWorkspaceFailure(error),
        ...(action === "status" && { status: undefined, confirming: false }),
        ...(isConflict && { list: undefined, selected: "", confirming: false }),
        ...(isUncertain && { uncertain: true }),
      });
    }
  };

  const ask = (request: Record<string, unknown> & { readonly action: string }, signal: AbortSignal, mutating = false) =>
    runKnowledgeCredentialRequest(
      async () => {
        try {
          return { ok: true, result: await askKnowledgeService(request, "") };
        } catch (error) {
          throw error instanceof KnowledgeServiceError ? new KnowledgeServiceReplyError(error.code) : error;
        }
      },
      { signal, mutating },
    );

  const refresh = () =>
    void run("status", async (signal) => {
      const read = getDesktopBridge()?.knowledgeWorkspaceStatus;
      if (!read) throw new KnowledgeCredentialError("unsupported");
      const result = await runKnowledgeCredentialRequest(() => read({ expectedDirectory: directory }), { signal });
      return { status: readStatus(result), uncertain: false, confirming: false };
    });

  const loadProjects = () => {
    patch({ list: undefined, selected: "", confirming: false });
    void run("projects", async (signal) => {
      const summary = readAccountSummary(await ask({ action: "account-summary" }, signal));
      if (!summary || summary.accountVersion < 0) throw invalid();
      // Without a token the service would only say that it can't be reached.
      if (summary.configuration === "none") throw new KnowledgeCredentialError("credential_missing");
      const { accountVersion } = summary;
      const list = readProjectList(
        await ask({ action: "project-list", expectedAccountVersion: accountVersion }, signal),
      );
      if (list?.accountVersion !== accountVersion || list.endpoint !== BUILTIN_KNOWLEDGE_ENDPOINT) throw invalid();
      return { list };
    });
  };

  const connect = () => {
    const { uncertain, status, list, selected } = store.getSnapshot();
    if (uncertain || !status) return;
    void run("connect", async (signal) => {
      if (!list?.projects.some(({ id }) => id === selected)) throw new KnowledgeCredentialError("invalid_request");
      const reply = asPlainRecord(
        await ask(
          {
            action: "workspace-connect",
            expectedDirectory: directory,
            projectId: selected,
            expectedAccountVersion: list.accountVersion,
          },
          signal,
          true,
        ),
      );
      const workspace = reply?.["workspace"];
      const isDone =
        reply?.["connected"] === true &&
        typeof workspace === "string" &&
        reply["endpoint"] === BUILTIN_KNOWLEDGE_ENDPOINT &&
        reply["projectId"] === selected;
      if (!isDone) throw invalid(true);
      return {
        status: {
          connection: "configured",
          verified: false,
          workspace,
          endpoint: BUILTIN_KNOWLEDGE_ENDPOINT,
          projectId: selected,
          tokenEnv: DEFAULT_KNOWLEDGE_TOKEN_ENV,
        },
        saved: true,
        confirming: false,
      };
    });
  };

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    refresh,
    loadProjects,
    select: (selected: string) => patch({ selected, confirming: false, saved: false }),
    /** A project that is there already is replaced only after a second press. */
    connect(): void {
      const { status, selected, confirming } = store.getSnapshot();
      const replaces = status?.projectId !== undefined && status.projectId !== selected;
      if (replaces && !confirming) patch({ confirming: true });
      else connect();
    },
    configurationChanged(): void {
      patch({ list: undefined, selected: "", confirming: false, saved: false });
      refresh();
    },
    dispose: () => running?.abort(),
  };
}

/** The chosen project is the workspace's default already, on the built-in service with its own token. */
export function isPresentDefault({ status, selected }: WorkspaceDefaultState): boolean {
  return (
    status?.projectId === selected &&
    status.endpoint === BUILTIN_KNOWLEDGE_ENDPOINT &&
    status.tokenEnv === DEFAULT_KNOWLEDGE_TOKEN_ENV
  );
}
