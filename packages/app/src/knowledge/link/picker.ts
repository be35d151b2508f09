import type { KnowledgeProject, KnowledgeProjectList } from "@ostrel/protocol/knowledge";
import { asPlainRecord, type PlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import { askKnowledgeService, type KnowledgeCall } from "../../composer/knowledge/bridge";
import { knowledgeSelectionKey, knowledgeSelectionStore } from "../../composer/knowledge/selections";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import type { WorkspaceKnowledgeBinding } from "../../state/knowledgeBindings";
import {
  getWorkspaceKnowledgeBinding,
  type KnowledgeSaveTurnRequest,
  saveWorkspaceKnowledgeBinding,
  type WorkspaceKnowledgePickerRequest,
} from "../../state/knowledgeLink";
import { createStore } from "../../util/store";
import { canWriteKnowledgeProject, loadAccountProjects } from "./projects";
import { saveTurnKnowledge } from "./saveTurn";

export interface KnowledgePickerState {
  readonly open: boolean;
  readonly busy: boolean;
  readonly error?: string | undefined;
  /** Present: the results of a turn are to be saved. Else the workspace is to be linked. */
  readonly saveTurn?: KnowledgeSaveTurnRequest | undefined;
  readonly list?: KnowledgeProjectList | undefined;
  readonly projectId?: string | undefined;
  /** The agent may keep the project's knowledge up to date. */
  readonly maintain: boolean;
}

/** The request, if it is meant for this conversation's picker. */
export function readPickerRequest(
  detail: PlainRecord,
  directory: string,
  sessionID: string,
): WorkspaceKnowledgePickerRequest | undefined {
  if (detail["directory"] !== directory) return undefined;
  if (detail["saveTurn"] === undefined) return { directory };
  const turn = asPlainRecord(detail["saveTurn"]);
  if (turn?.["sessionID"] !== sessionID) return undefined;
  const saveTurn = { directory: stringOrEmpty(turn["directory"]), sessionID, turnID: stringOrEmpty(turn["turnID"]) };
  return { directory, saveTurn };
}

/** Chooses the knowledge project of a workspace, or the one that a turn's results go to. */
export function createKnowledgePicker(owner: {
  readonly runtime: EngineRuntime;
  readonly directory: string;
  readonly sessionID: string;
}) {
  const { directory, sessionID } = owner;
  const store = createStore<KnowledgePickerState>({ open: false, busy: false, maintain: true });
  const patch = (change: Partial<KnowledgePickerState>) => store.update((state) => ({ ...state, ...change }));
  const saved = new Set<string>();
  let generation = 0;
  let lastRequest: WorkspaceKnowledgePickerRequest = { directory };

  const call: KnowledgeCall = (request) => askKnowledgeService(request, "请先连接知识库账号");

  /** Runs one task at a time. Its result counts only while workspace and link are the same as at its beginning. */
  const guarded = async (task: (isCurrent: () => boolean) => Promise<void>): Promise<void> => {
    if (store.getSnapshot().busy) return;
    generation += 1;
    const mine = generation;
    const link = JSON.stringify(getWorkspaceKnowledgeBinding(directory));
    const isCurrent = () =>
      mine === generation && isWindowAt(directory) && JSON.stringify(getWorkspaceKnowledgeBinding(directory)) === link;
    patch({ busy: true, error: undefined });
    try {
      await task(isCurrent);
    } catch (error) {
      const message = (error instanceof Error && error.message) || "知识操作未完成";
      if (mine === generation) patch({ open: true, error: message });
    } finally {
      if (mine === generation) patch({ busy: false });
    }
  };

  const close = () => {
    generation += 1;
    patch({ open: false, busy: false, error: undefined });
  };

  const saveTurnWith = async (
    list: KnowledgeProjectList,
    target: WorkspaceKnowledgeBinding,
    request: KnowledgeSaveTurnRequest,
    isCurrent: () => boolean,
  ) => {
    const isSaved = (turnID: string) => saved.has(turnID);
    if (!(await saveTurnKnowledge(list, target, request, { ...owner, call, isCurrent, isSaved }))) return;
    saved.add(request.turnID);
    close();
  };

  const open = (request: WorkspaceKnowledgePickerRequest): void => {
    if (store.getSnapshot().busy) return;
    lastRequest = request;
    const { saveTurn } = request;
    const link = getWorkspaceKnowledgeBinding(directory);
    const isDirect = saveTurn !== undefined && link?.maintain === true;
    patch({ saveTurn, projectId: link?.projectId, maintain: link?.maintain ?? true, ...(!isDirect && { open: true }) });
    void guarded(async (isCurrent) => {
      const list = await loadAccountProjects(call);
      if (!isCurrent()) return;
      const isSameAccount = link?.endpoint === list.endpoint && link.actorID === list.actor.id;
      patch({ list, ...(!isSameAccount && { projectId: undefined }) });
      if (saveTurn && link?.maintain && isSameAccount) await saveTurnWith(list, link, saveTurn, isCurrent);
      else patch({ open: true });
    });
  };

  const save = (projectId = store.getSnapshot().projectId): void => {
    const { list: loaded, maintain, saveTurn } = store.getSnapshot();
    if (!loaded) return;
    void guarded(async (isCurrent) => {
      const list = await loadAccountProjects(call);
      if (!isCurrent()) return;
      const isSameAccount =
        list.accountVersion === loaded.accountVersion &&
        list.endpoint === loaded.endpoint &&
        list.actor.id === loaded.actor.id;
      if (!isSameAccount) throw new Error("知识库账号已变化，请重新打开");
      const project = list.projects.find(({ id }) => id === projectId);
      if (!project) throw new Error("请选择知识项目");
      const isWritable = canWriteKnowledgeProject(project);
      const wasWritable = loaded.projects.some((each) => each.id === projectId && canWriteKnowledgeProject(each));
      if (!saveTurn && maintain && wasWritable && !isWritable) {
        throw new Error("项目发布权限已变化，请重新加载项目");
      }
      const binding: WorkspaceKnowledgeBinding = {
        endpoint: list.endpoint,
        actorID: list.actor.id,
        projectId: project.id,
        projectName: project.name,
        maintain: maintain && isWritable,
      };
      if (saveTurn) return saveTurnWith(list, binding, saveTurn, isCurrent);
      saveWorkspaceKnowledgeBinding(directory, binding);
      knowledgeSelectionStore.clear(directory, knowledgeSelectionKey(sessionID));
      close();
    });
  };

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    open,
    close,
    save,
    reload: () => open(lastRequest),
    choose: ({ id }: KnowledgeProject) => (store.getSnapshot().saveTurn ? save(id) : patch({ projectId: id })),
    setMaintain: (maintain: boolean) => patch({ maintain }),
    unlink(): void {
      try {
        saveWorkspaceKnowledgeBinding(directory);
        close();
      } catch (error) {
        patch({ error: (error instanceof Error && error.message) || "取消关联失败" });
      }
    },
    /** The account behind the list has changed. */
    configurationChanged(): void {
      generation += 1;
      const isConcerned = store.getSnapshot().open || getWorkspaceKnowledgeBinding(directory) !== undefined;
      patch({
        busy: false,
        list: undefined,
        projectId: undefined,
        ...(isConcerned && { error: "知识库账号已变化，请重新加载项目" }),
      });
    },
    dispose(): void {
      generation += 1;
    },
  };
}
