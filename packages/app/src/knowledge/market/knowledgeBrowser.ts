import { systemTimers, type Timers } from "@ostrel/protocol/async";
import {
  type KnowledgeAccountSummary,
  type KnowledgeProjectList,
  readAccountSummary,
} from "@ostrel/protocol/knowledge";
import { asPlainRecord } from "@ostrel/protocol/records";
import { askKnowledgeService } from "../../composer/knowledge/bridge";
import { readRecentKnowledgeProjects, rememberKnowledgeProjectNames } from "../../state/knowledgeProjectNames";
import { getDesktopBridge } from "../../util/bridge";
import { createStore } from "../../util/store";
import { type KnowledgePage, readKnowledgePage, readKnowledgePageList } from "../link/pages";
import { readProjectList } from "../link/projects";

export interface KnowledgeBrowserState {
  readonly summary?: KnowledgeAccountSummary | undefined;
  readonly list?: KnowledgeProjectList | undefined;
  /** Whose pages are read. */
  readonly browseProjectId: string;
  /** Where results go; chosen apart from the source. */
  readonly publishProjectId: string;
  readonly running?: { readonly label: string; readonly since: number } | undefined;
  readonly error?: string | undefined;
  readonly notice?: string | undefined;
  readonly pages?: readonly KnowledgePage[] | undefined;
  readonly page?: KnowledgePage | undefined;
}

export interface KnowledgeSearch {
  readonly query: string;
  readonly method: string;
  /** Empty for the newest one. */
  readonly revision: string;
}

type Change = Partial<KnowledgeBrowserState>;

const messageOf = (error: unknown, fallback: string) => (error instanceof Error && error.message) || fallback;

export const hasAccount = ({ summary }: KnowledgeBrowserState): boolean =>
  summary !== undefined && summary.configuration !== "none";

const ask = (action: string, input: object = {}) =>
  askKnowledgeService({ action, ...input }, "请在桌面 Ostrel 中连接知识库");

/** What was seen of this account's projects before: names only, no permissions. */
function rememberedList(summary: KnowledgeAccountSummary): KnowledgeProjectList | undefined {
  const { profile, accountVersion } = summary;
  if (!profile) return undefined;
  const projects = readRecentKnowledgeProjects(profile.endpoint, profile.actor.id);
  return projects.length > 0 ? { ...profile, summary, accountVersion, projects, cached: true } : undefined;
}

/** The account, its projects and their pages. One operation at a time; what was given up leaves no trace. */
export function createKnowledgeBrowser(timers: Timers = systemTimers) {
  const store = createStore<KnowledgeBrowserState>({ browseProjectId: "", publishProjectId: "" });
  const get = store.getSnapshot;
  const patch = (change: Change) => store.update((state) => ({ ...state, ...change }));
  let epoch = 0;
  let summaryReads = 0;
  let autoLoadedVersion: number | undefined;

  const readSummary = async (): Promise<void> => {
    summaryReads += 1;
    const [myEpoch, myRead] = [epoch, summaryReads];
    const isCurrent = () => myEpoch === epoch && myRead === summaryReads;
    try {
      const summary = readAccountSummary(await ask("account-summary"));
      if (!summary) throw new Error("无法读取账号");
      if (!isCurrent()) return;
      const { list, running } = get();
      patch({ summary, list: list?.accountVersion === summary.accountVersion ? list : rememberedList(summary) });
      if (!hasAccount(get()) || running || autoLoadedVersion === summary.accountVersion) return;
      autoLoadedVersion = summary.accountVersion;
      loadProjects();
    } catch (error) {
      if (isCurrent()) patch({ error: messageOf(error, "无法读取账号") });
    }
  };

  const run = async (label: string, operation: () => Promise<Change>): Promise<void> => {
    if (get().running) return;
    const mine = epoch;
    patch({ running: { label, since: timers.now() }, error: undefined, notice: undefined });
    try {
      const change = await operation();
      if (mine !== epoch) return;
      if (change.list) rememberKnowledgeProjectNames(change.list.endpoint, change.list.actor.id, change.list.projects);
      patch({ ...change, running: undefined });
    } catch (error) {
      if (mine !== epoch) return;
      patch({ error: messageOf(error, "操作失败，请重试"), running: undefined });
      await readSummary(); // the account may be what has changed
    }
  };

  const askForProjects = async (action: "project-list" | "account-check"): Promise<Change> => {
    const { summary } = get();
    if (!summary) throw new Error("请稍后重试");
    const list = readProjectList(await ask(action, { expectedAccountVersion: summary.accountVersion }));
    if (!list) throw new Error("操作失败，请重试");
    return { list, summary: readAccountSummary(list.summary) ?? summary };
  };
  const loadProjects = () => void run("正在加载项目", () => askForProjects("project-list"));

  /** A project of a list from before the account changed is never asked for. */
  const askProject = async (action: "documents" | "search" | "read", input: object = {}): Promise<unknown> => {
    const { summary, list, browseProjectId: projectId } = get();
    if (!list?.projects.some(({ id }) => id === projectId) || list.accountVersion !== summary?.accountVersion) {
      throw new Error("请重新选择知识库项目");
    }
    const answer = await ask(action, {
      projectId,
      expectedAccountVersion: list.accountVersion,
      expectedEndpoint: list.endpoint,
      expectedActorID: list.actor.id,
      ...input,
    });
    return asPlainRecord(answer)?.["result"];
  };
  const listed = (result: unknown): Change => ({ pages: readKnowledgePageList(result), page: undefined });

  const cancel = () => {
    epoch += 1;
    if (!get().running) return;
    // The host takes one request at a time: the next one would be refused as long as this one runs.
    getDesktopBridge()?.cancelKnowledge?.();
    patch({ running: undefined });
  };
  const forgetAccount = () => {
    cancel();
    autoLoadedVersion = undefined;
    patch({ list: undefined, browseProjectId: "", publishProjectId: "", pages: undefined, page: undefined });
  };

  return {
    getSnapshot: get,
    subscribe: store.subscribe,
    /** Follows the account until the returned function is called. */
    start(): () => void {
      void readSummary();
      const stop = getDesktopBridge()?.onKnowledgeChanged?.((change) => {
        if (!change || change.kind === "session") return;
        if (change.kind === "configuration") forgetAccount();
        void readSummary();
      });
      return () => {
        stop?.();
        forgetAccount();
      };
    },
    cancel,
    loadProjects,
    checkConnection: () =>
      void run("正在检查连接", async () => ({ ...(await askForProjects("account-check")), notice: "连接检查通过" })),
    browse: (browseProjectId: string) => patch({ browseProjectId, pages: undefined, page: undefined }),
    publishTo: (publishProjectId: string) => patch({ publishProjectId }),
    listPages: () => void run("正在读取文档目录", async () => listed(await askProject("documents"))),
    search: ({ query, method, revision }: KnowledgeSearch) =>
      void run("正在搜索资料", async () =>
        listed(await askProject("search", { query, mode: method, ...(revision && { revision }) })),
      ),
    /** A page that was found in one revision is read in that one. */
    openPage: ({ path, revision: own }: KnowledgePage, typedRevision: string) =>
      void run("正在读取文档", async () => {
        const revision = own ?? typedRevision;
        const result = await askProject("read", { path, ...(revision && { revision }) });
        return { page: readKnowledgePage(result, path, revision) };
      }),
    showError: (error: string | undefined) => patch({ error }),
  };
}

type KnowledgeBrowser = ReturnType<typeof createKnowledgeBrowser>;

/** What each section of the panel gets. */
export interface KnowledgeSectionProps {
  readonly browser: KnowledgeBrowser;
  readonly state: KnowledgeBrowserState;
  /** Puts a text into the draft of the present conversation. */
  readonly onAsk?: ((prompt: string) => void) | undefined;
}
