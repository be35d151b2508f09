import { stat } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { singleFlight } from "@ostrel/protocol/async";
import type {
  KnowledgeAccountSummary,
  KnowledgeChange,
  KnowledgeConfiguration,
  KnowledgeProject,
  KnowledgeProjectList,
} from "@ostrel/protocol/knowledge";
import { asPlainRecord, isPlainRecord, type PlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import { errorCode, inTurnOf } from "../util/paths";
import type { KnowledgeCall, KnowledgeCliView } from "./knowledge-cli";
import { buildKnowledgeContext } from "./knowledge-context";
import { type KnowledgeDefaults, type KnowledgeState, parseProfile } from "./knowledge-defaults";
import { KnowledgeError } from "./knowledge-error";

const PROJECT_ID = /^prj_[a-f0-9-]{36}$/;
const SESSION_ID = /^ses_[A-Za-z0-9_-]{1,176}$/;
const SEARCH_MODES = ["hybrid", "keyword", "vector"];
const MAX_TEXT_CHARS = 8_000;
const MAX_REFERENCES = 20;
const LOOK_MS = 1_000;

const CONFIGURATIONS: Readonly<Record<string, KnowledgeConfiguration>> = {
  configured: "saved",
  missing: "none",
  invalid: "credential_invalid",
  unavailable: "storage_unavailable",
  credential_missing: "none",
  credential_invalid: "credential_invalid",
  credential_interaction_required: "authorization_required",
  credential_noninteractive_unsupported: "authorization_required",
  credential_store_timeout: "storage_locked",
  credential_store_unavailable: "storage_unavailable",
};

const STORE_MESSAGE = "共享凭据存储暂不可用，请检查系统安全存储。";
const TOKEN_MESSAGE = "知识库当前不可用，请在设置中检查个人令牌";
const TIMEOUT_MESSAGE = "读取超时，请稍后重试。";

/** Chinese messages for the engine's error codes. The pages have the English ones. */
const MESSAGES: Readonly<Record<string, string>> = {
  credential_missing: "请先在设置中保存知识库个人令牌",
  credential_invalid: TOKEN_MESSAGE,
  nexil_unauthorized: TOKEN_MESSAGE,
  nexil_personal_required: TOKEN_MESSAGE,
  credential_store_unavailable: STORE_MESSAGE,
  credential_store_timeout: STORE_MESSAGE,
  credential_interaction_required: STORE_MESSAGE,
  nexil_forbidden: "当前账号没有此项目的访问权限。",
  nexil_timeout: TIMEOUT_MESSAGE,
  timeout: TIMEOUT_MESSAGE,
  nexil_unreachable: "连接未完成，请检查 Nexil 网络和所选项目权限。",
  unsupported: "当前 Engine 暂不支持共享凭据连接，请更新配套 Engine 后重试。",
  conflict: "知识库连接已变化，请重新选择项目",
  cancelled: "操作已取消",
  workspace_missing: "工作区文件夹不存在",
  workspace_denied: "没有访问工作区的权限",
  workspace_unavailable: "工作区暂时无法访问",
  workspace_not_directory: "工作区路径不是文件夹",
};
const OFFLINE = ["nexil_unreachable", "nexil_timeout", "timeout"];

const refusal = (code: string) => new KnowledgeError(code, MESSAGES[code] ?? "知识库操作失败");
const invalid = () => refusal("invalid_request");
const conflict = () => refusal("conflict");

function toServiceError(error: unknown): unknown {
  if (!(error instanceof KnowledgeError)) return error;
  if (error.uncertain) {
    return new KnowledgeError("uncertain", "连接结果尚未确认，请刷新当前工作区状态后再操作。", { uncertain: true });
  }
  return error.code === "nexil_forbidden"
    ? new KnowledgeError("forbidden", refusal(error.code).message)
    : refusal(error.code);
}

function projectID(value: unknown): string {
  if (typeof value !== "string" || !PROJECT_ID.test(value)) throw invalid();
  return value;
}

function sessionID({ sessionID: value }: PlainRecord): string {
  if (typeof value !== "string" || !SESSION_ID.test(value)) throw invalid();
  return value;
}

function text(value: unknown): string {
  if (typeof value !== "string" || value.trim() === "" || value.length > MAX_TEXT_CHARS || value.includes("\0")) {
    throw invalid();
  }
  return value;
}

const optionalText = (value: unknown) => (value === undefined || value === "" ? undefined : text(value));

function isProject(value: unknown): value is KnowledgeProject {
  if (!isPlainRecord(value)) return false;
  const { id, name, role } = value;
  return typeof id === "string" && PROJECT_ID.test(id) && typeof name === "string" && typeof role === "string";
}

/**
 * The folder that a prompt will work in must be there, or the user would only learn it from the agent. The prompt doesn't
 * wait for good: one linked file on a drive that has gone holds up all looks at the workspace.
 */
async function checkWorkspace(directory: string): Promise<void> {
  const look = inTurnOf(directory, () => stat(directory));
  const facts = await Promise.race([look, sleep(LOOK_MS, undefined, { ref: false })]).catch((error: unknown) => {
    const code = errorCode(error);
    if (code === "ENOENT") throw refusal("workspace_missing");
    if (code === "EACCES" || code === "EPERM") throw refusal("workspace_denied");
    throw refusal("workspace_unavailable");
  });
  if (facts?.isDirectory() === false) throw refusal("workspace_not_directory");
}

/**
 * Answers the pages' knowledge requests. It knows the account, the links of conversations and, for each window, the last
 * project list; everything else comes from the engine's command-line tool.
 */
export function createKnowledgeGlobalService(parts: {
  readonly cli: KnowledgeCliView;
  readonly defaults: KnowledgeDefaults;
  readonly write: <T>(operation: () => Promise<T>, signal?: AbortSignal) => Promise<T>;
  readonly broadcast: (change?: KnowledgeChange) => void;
  readonly now?: () => number;
}) {
  const { cli, defaults, broadcast, now = Date.now } = parts;
  /** The last project list of each window, shown while the knowledge service can't be reached. */
  const lastLists = new Map<number, KnowledgeProjectList>();
  const readOnce = singleFlight<string, KnowledgeConfiguration>();

  /** Views of several windows ask at once: they share one process, which no single view's signal may end. */
  const readConfiguration = (directory: string) =>
    readOnce(directory, async () => {
      try {
        const { credential } = asPlainRecord(await cli.credential("status", {}, { directory })) ?? {};
        const known = CONFIGURATIONS[stringOrEmpty(asPlainRecord(credential)?.["state"])];
        if (!known) throw refusal("invalid_response");
        return known;
      } catch (error) {
        const known = error instanceof KnowledgeError ? CONFIGURATIONS[error.code] : undefined;
        if (!known) throw error;
        return known;
      }
    });

  const summarize = (
    { accountVersion, profile, lastCheck }: KnowledgeState,
    configuration: KnowledgeConfiguration,
  ): KnowledgeAccountSummary => ({
    configuration,
    runtimeApply: configuration === "saved" ? "ready" : "pending",
    accountVersion,
    ...(configuration !== "none" && { ...(profile && { profile }), ...(lastCheck && { lastCheck }) }),
  });

  const checkVersion = async ({ expectedAccountVersion }: PlainRecord): Promise<KnowledgeState> => {
    const state = await defaults.read();
    if (state.accountVersion !== expectedAccountVersion) throw conflict();
    return state;
  };

  /** The account that the user chose a project with must still be the present one. */
  const checkTarget = async (input: PlainRecord): Promise<KnowledgeState> => {
    const state = await checkVersion(input);
    const isSame =
      state.profile?.endpoint === input["expectedEndpoint"] && state.profile?.actor.id === input["expectedActorID"];
    if (!isSame) throw conflict();
    return state;
  };

  const listProjects = async (
    pageId: number,
    input: PlainRecord,
    call: KnowledgeCall,
    isCheck: boolean,
  ): Promise<KnowledgeProjectList> => {
    const before = await checkVersion(input);
    const check = (outcome: "passed" | "failed") => (isCheck ? { lastCheck: { outcome, checkedAt: now() } } : {});
    try {
      const answer = await cli.projects(call);
      const profile = parseProfile(answer);
      const projects = asPlainRecord(answer)?.["projects"];
      if (!profile || !Array.isArray(projects) || !projects.every(isProject)) {
        throw refusal("invalid_response");
      }
      const known = before.profile;
      const isOther = known && (known.endpoint !== profile.endpoint || known.actor.id !== profile.actor.id);
      const state =
        known && !isOther && !isCheck
          ? before
          : await defaults.update((current) => ({
              ...current,
              accountVersion: current.accountVersion + (isOther ? 1 : 0),
              profile,
              ...check("passed"),
            }));
      if (isOther) broadcast();
      else if (!known) broadcast({ kind: "account" });
      const { accountVersion } = state;
      const list = { ...profile, projects, accountVersion, summary: summarize(state, "saved") };
      lastLists.set(pageId, list);
      return list;
    } catch (error) {
      const code = error instanceof KnowledgeError ? error.code : "";
      if (isCheck && code !== "cancelled") await defaults.update((state) => ({ ...state, ...check("failed") }));
      const last = lastLists.get(pageId);
      if (isCheck || !OFFLINE.includes(code) || last?.accountVersion !== before.accountVersion) throw error;
      return { ...last, cached: true };
    }
  };

  /** A link counts only for the account that it was made with. */
  const sessionStatus = ({ sessions, profile, accountVersion }: KnowledgeState, id: string) => {
    const { binding: made, generation = 0 } = sessions.get(id) ?? {};
    const isOurs = made && made.endpoint === profile?.endpoint && made.actorID === profile.actor.id;
    const binding = isOurs ? { ...made, accountVersion } : null;
    return { version: 1, sessionID: id, mode: binding ? "session" : "off", generation, binding };
  };

  const linkSession = async (input: PlainRecord, call: KnowledgeCall) => {
    const id = sessionID(input);
    const projectId = projectID(input["projectId"]);
    await checkTarget(input);
    await cli.projectAccess(projectId, call);
    const state = await defaults.update((current) => {
      const generation = current.sessions.get(id)?.generation ?? 0;
      const { accountVersion, profile } = current;
      const isCurrent = generation === input["generation"] && accountVersion === input["expectedAccountVersion"];
      if (!isCurrent || !profile) throw conflict();
      const sessions = new Map(current.sessions);
      sessions.delete(id); // so that the link that was changed last comes last
      const { endpoint, actor } = profile;
      const binding = { endpoint, projectId, actorID: actor.id, accountVersion };
      return { ...current, sessions: sessions.set(id, { generation: generation + 1, binding }) };
    });
    broadcast({ kind: "session", sessionID: id });
    return sessionStatus(state, id);
  };

  const prepareContext = async (input: PlainRecord, directory: string): Promise<{ system?: string }> => {
    const id = sessionID(input);
    await checkWorkspace(directory);
    const state = await defaults.read();
    const status = sessionStatus(state, id);
    const selection = asPlainRecord(input["selection"]);
    if (!selection) {
      if (!status.binding) return {};
      const { endpoint, actorID, projectId } = status.binding;
      const references = [projectId];
      const target = { endpoint, actorID, references, publishProjectId: null, projectDetails: [] };
      return { system: buildKnowledgeContext(target) };
    }
    const { endpoint, actorID, accountVersion, generation } = selection;
    await checkTarget({
      expectedAccountVersion: accountVersion,
      expectedEndpoint: endpoint,
      expectedActorID: actorID,
    });
    if (generation !== status.generation) throw conflict();
    const references = input["references"] ?? [projectID(selection["projectId"])];
    if (!Array.isArray(references) || references.length > MAX_REFERENCES) throw invalid();
    const publish = input["publishProjectId"];
    const details = input["projectDetails"];
    return {
      system: buildKnowledgeContext({
        endpoint: text(endpoint),
        actorID: text(actorID),
        references: references.map(projectID),
        publishProjectId: publish === undefined || publish === null ? null : projectID(publish),
        projectDetails: Array.isArray(details) ? details : [],
      }),
    };
  };

  const answer = async (pageId: number, input: PlainRecord, call: KnowledgeCall): Promise<unknown> => {
    const { directory } = call;
    switch (input["action"]) {
      case "account-summary": {
        const configuration = await readConfiguration(directory);
        return summarize(await defaults.read(), configuration);
      }
      case "project-list":
        return listProjects(pageId, input, call, false);
      case "account-check":
        return listProjects(pageId, input, call, true);
      case "documents": {
        const projectId = projectID(input["projectId"]);
        await checkTarget(input);
        return { result: await cli.browse({ action: "documents", projectId }, call) };
      }
      case "search": {
        const projectId = projectID(input["projectId"]);
        const mode = stringOrEmpty(input["mode"]);
        if (!SEARCH_MODES.includes(mode)) throw invalid();
        const query = text(input["query"]);
        const revision = optionalText(input["revision"]);
        await checkTarget(input);
        return { result: await cli.browse({ action: "search", projectId, query, mode, revision }, call) };
      }
      case "read": {
        const projectId = projectID(input["projectId"]);
        const path = text(input["path"]);
        const revision = optionalText(input["revision"]);
        await checkTarget(input);
        return { result: await cli.browse({ action: "read", projectId, path, revision }, call) };
      }
      case "publication-status":
      case "publication-recover": {
        const projectId = projectID(input["projectId"]);
        await checkTarget(input);
        const action = input["action"] === "publication-recover" ? "recover" : "status";
        const record = await cli.publication(action, projectId, call);
        const local = asPlainRecord(record)?.["local"];
        return { result: record, ...(typeof local === "boolean" && { local }) };
      }
      case "workspace-connect": {
        const projectId = projectID(input["projectId"]);
        await checkVersion(input);
        return parts.write(() => cli.connect(projectId, call), call.signal);
      }
      case "session-status": {
        const id = sessionID(input);
        await checkWorkspace(directory);
        return sessionStatus(await defaults.read(), id);
      }
      case "session-link":
        return linkSession(input, call);
      case "prepare-context":
        return prepareContext(input, directory);
      default:
        throw refusal("unsupported");
    }
  };

  return {
    async request(pageId: number, directory: string, input: unknown, signal: AbortSignal): Promise<unknown> {
      try {
        if (!isPlainRecord(input)) throw invalid();
        return await answer(pageId, input, { directory, signal });
      } catch (error) {
        throw toServiceError(error);
      }
    },
    /**
     * The token is about to change: what a page has read of the account no longer holds. The account itself stays
     * known, since the change may be refused.
     */
    async accountChanging(): Promise<void> {
      lastLists.clear();
      await defaults.update((state) => ({ ...state, accountVersion: state.accountVersion + 1 }));
      broadcast();
    },
    async accountRemoved(): Promise<void> {
      await defaults.update(({ accountVersion, sessions }) => ({ accountVersion, sessions }));
      broadcast({ kind: "account" });
    },
    /** A token was saved, and the knowledge service said whose it is. */
    async accountSaved(result: unknown): Promise<void> {
      const { target, verification } = asPlainRecord(result) ?? {};
      const profile = parseProfile({
        endpoint: asPlainRecord(target)?.["endpoint"],
        actor: asPlainRecord(verification)?.["actor"],
      });
      if (!profile) return;
      await defaults.update((state) => ({ ...state, profile, lastCheck: { outcome: "passed", checkedAt: now() } }));
      broadcast({ kind: "account" });
    },
    release: (pageId: number) => void lastLists.delete(pageId),
    dispose: () => lastLists.clear(),
  };
}
