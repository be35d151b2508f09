import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { askKnowledgeService } from "../../composer/knowledge/bridge";
import { createStore, type Store } from "../../util/store";
import { type KnowledgePublicationRecord, readPublicationRecord } from "./publication";

export interface PublicationTarget {
  readonly directory: string;
  readonly projectId: string;
  readonly endpoint: string;
  readonly actorID: string;
  readonly accountVersion: number;
}

interface PublicationCheckState {
  readonly record?: KnowledgePublicationRecord | undefined;
  readonly error?: string | undefined;
  readonly busy: boolean;
}

export interface PublicationCheck extends Store<PublicationCheckState> {
  check(): void;
  recover(): void;
  /** Something may have been published: every view of that workspace or project looks again. */
  refresh(detail: unknown): void;
  /** The window has the focus again. */
  resume(): void;
  dispose(): void;
}

async function ask(action: string, target: PublicationTarget): Promise<KnowledgePublicationRecord> {
  const { directory, projectId, endpoint, actorID, accountVersion } = target;
  const request = {
    action,
    projectId,
    expectedDirectory: directory,
    expectedAccountVersion: accountVersion,
    expectedEndpoint: endpoint,
    expectedActorID: actorID,
  };
  const value = asPlainRecord(await askKnowledgeService(request, "请在桌面 Ostrel 中检查发布")) ?? {};
  const record = readPublicationRecord(value["result"]);
  if (!record) throw new Error("发布状态格式不兼容，未确认成功");
  const isOwn = [
    [record.projectId, projectId],
    [record.endpoint, endpoint],
    [record.actorId, actorID],
  ].every(([given, expected]) => given === undefined || given === expected);
  if (!isOwn) throw new Error("发布记录归属不匹配，已停止恢复");
  return value["local"] === true ? { ...record, local: true } : record;
}

/** Asks for one target at a time. What is asked meanwhile becomes one check afterwards. */
export function createPublicationCheck(target: PublicationTarget): PublicationCheck {
  const store = createStore<PublicationCheckState>({ busy: false });
  let generation = 0;
  let isWanted = false;
  let hasSucceeded = false;

  const run = async (action: "publication-status" | "publication-recover"): Promise<void> => {
    if (store.getSnapshot().busy) {
      if (action === "publication-status") isWanted = true;
      return;
    }
    const mine = generation;
    store.update(({ record }) => ({ record, busy: true }));
    try {
      const record = await ask(action, target);
      if (mine !== generation) return;
      hasSucceeded = true;
      store.set({ record, busy: false });
    } catch (error) {
      if (mine !== generation) return;
      const message = error instanceof Error ? error.message : "未能核验发布";
      store.update(({ record }) => ({ record, error: message, busy: false }));
    }
    if (!isWanted) return;
    isWanted = false;
    await run("publication-status");
  };
  const check = () => void run("publication-status");

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    check,
    recover: () => void run("publication-recover"),
    refresh(detail) {
      const { directory, projectId } = isPlainRecord(detail) ? detail : {};
      const isMeant =
        (directory === undefined || directory === target.directory) &&
        (projectId === undefined || projectId === target.projectId);
      if (isMeant) check();
    },
    resume() {
      if (hasSucceeded && !store.getSnapshot().busy) check();
    },
    dispose() {
      generation += 1;
      isWanted = false;
      store.set({ busy: false });
    },
  };
}
